#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>
#include <QThreadPool>

#include "app/data/file_kinds.h"
#include "app/data/library_files.h"
#include "app/data/resume_records.h"
#include "app/data/settings_store.h"
#include "platform/foundation/property_list.h"

namespace {

TEST(LibraryFilesTest, KeysFollowTheLibrary) {
    const QString root = LibraryFiles::libraryFolder();
    EXPECT_TRUE(root.endsWith("/Documents"));
    EXPECT_EQ(LibraryFiles::recordKey(root + "/Series/../Series//One.mkv"), "/Series/One.mkv");
    EXPECT_EQ(LibraryFiles::recordKey("file://" + root + "/A%20b.mkv"), "/A b.mkv");
    EXPECT_EQ(LibraryFiles::recordKey("/media/Documents/a.mkv"), "file:///media/Documents/a.mkv");
    EXPECT_EQ(LibraryFiles::recordKey(root + "2/a.mkv"), "file://" + root + "2/a.mkv");
    EXPECT_EQ(LibraryFiles::recordKey("smb://nas/Documents/a.mkv"), "smb://nas/Documents/a.mkv");

    QTemporaryDir elsewhere;
    const QString link = elsewhere.filePath("link");
    ASSERT_TRUE(QFile::link(root, link));
    QDir(root).mkdir("Series");
    EXPECT_EQ(LibraryFiles::recordKey(link + "/Series"), "/Series");
}

TEST(LibraryFilesTest, TellsFilesByTheirNames) {
    const struct {
        const char* name;
        // film, music, text, picture, archive, system player, its films, convertible, plays with its folder
        const char* kinds;
    } cases[] = {
        {"A.MKV", "f......cl"},
        {"a.mp4", "f....sq.l"},
        {"http://host/a.mp4?session=1", "f....sq.l"},
        {"a.flac", ".m......l"},
        {"ipod-library://item/item.mp3?id=123", ".m...s..l"},
        {"a.srt", "..t......"},
        {"a.jpeg", "...p....."},
        {"a.7z", "....a...."},
        {"film.mp4/readme", "........l"},
        {"mkv", "........l"},
        {"a.NFO", "........."},
        {"a.pdf", "........."},
        {"a.m3u", "........."},
    };
    for (const auto& [name, kinds] : cases) {
        const std::string found{FileKinds::isFilmName(name) ? 'f' : '.',
                                FileKinds::isMusicName(name) ? 'm' : '.',
                                FileKinds::isSubtitleName(name) ? 't' : '.',
                                FileKinds::isPictureName(name) ? 'p' : '.',
                                FileKinds::isArchiveName(name) ? 'a' : '.',
                                FileKinds::isForSystemPlayer(name) ? 's' : '.',
                                FileKinds::isFilmForSystemPlayer(name) ? 'q' : '.',
                                FileKinds::canBeConverted(name) ? 'c' : '.',
                                FileKinds::playsWithItsFolder(name) ? 'l' : '.'};
        EXPECT_EQ(found, kinds) << name;
    }
    EXPECT_TRUE(FileKinds::isDeviceLibraryAddress("ipod-library://item/item.mp3?id=123"));
    EXPECT_FALSE(FileKinds::isDeviceLibraryAddress("/item.mp3"));
}

TEST(LibraryFilesTest, ListsAndMeasures) {
    QTemporaryDir folder;
    for (const char* name : {"part 10.avi", "Part 2.avi", ".hidden"}) {
        QFile file(folder.filePath(name));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    }
    QDir(folder.path()).mkdir("folder");
    EXPECT_EQ(LibraryFiles::visibleFiles(folder.path()),
              (QStringList{folder.filePath("Part 2.avi"), folder.filePath("part 10.avi")}));

    EXPECT_EQ(LibraryFiles::fileSizeText(1), "1 byte");
    EXPECT_EQ(LibraryFiles::fileSizeText(999), "999 bytes");
    EXPECT_EQ(LibraryFiles::fileSizeText(38'400), "38 KB");
    EXPECT_EQ(LibraryFiles::fileSizeText(812'440'000), "812.4 MB");
    EXPECT_EQ(LibraryFiles::fileSizeText(4'370'000'000), "4.37 GB");
}

TEST(SettingsStoreTest, IsMadeAndCompletedAtLaunch) {
    const QString path = LibraryFiles::settingsFile();
    QFile::remove(path);
    EXPECT_EQ(SettingsStore::text("SeekInterval"), "10 SEC") << "a default needs no file";
    SettingsStore::complete();
    PropertyList& file = SettingsStore::file();
    EXPECT_EQ(file.value("SeekInterval"), "10 SEC");
    EXPECT_EQ(file.value("PhotoSlideTime").typeId(), QMetaType::LongLong);
    EXPECT_EQ(file.value("DownloadPath"), "/");
    EXPECT_FALSE(file.contains("AutoDiscover"));
    EXPECT_TRUE(SettingsStore::isOn("AutoDiscover"));

    // An older store keeps what it has, and gets what every store needs.
    file.setMap({{"CacheSizeKey", "50"}, {"FolderPasswordKey", "secret"}});
    SettingsStore::complete();
    EXPECT_EQ(SettingsStore::text("CacheSizeKey"), "50");
    EXPECT_EQ(SettingsStore::text("FolderPasswordKey"), "secret");
    EXPECT_EQ(file.value("SimpleUI"), "0");
    EXPECT_FALSE(file.contains("DownloadPath"));

    QFile damaged(path);
    ASSERT_TRUE(damaged.open(QIODevice::WriteOnly));
    damaged.write("<plist><di");
    damaged.close();
    SettingsStore::complete();
    EXPECT_TRUE(SettingsStore::setOn("SimpleUI", true)) << "settings are kept again";
    EXPECT_TRUE(QFile::exists(path + ".damaged"));
}

TEST(ResumeRecordsTest, CountAtOnceAndAreWrittenBeforeTheApplicationEnds) {
    PropertyList& records = PropertyList::at(LibraryFiles::storeFile(".Playing.plist"));
    records.setList({QVariantMap{{"FilePath", "/b.mkv"}, {"FilePosition", 70}, {"Key_PlayingFile_Balance", 3.0}}});
    const QString a = LibraryFiles::libraryFolder() + "/a.mkv", b = LibraryFiles::libraryFolder() + "/b.mkv";
    EXPECT_EQ(ResumeRecords::find(b)->balance, 1);
    for (const int place : {10, 20, 30}) ResumeRecords::keep(a, {.position = place, .end = 100});
    ResumeRecords::forget(b);
    EXPECT_EQ(ResumeRecords::known(a)->position, 30);
    EXPECT_EQ(ResumeRecords::find(a)->position, 30);
    EXPECT_FALSE(ResumeRecords::find(b) || ResumeRecords::known(b));
    ResumeRecords::keepBalance(a, -1);

    QThreadPool::globalInstance()->waitForDone();  // as it does
    ASSERT_EQ(records.list().size(), 1);
    EXPECT_EQ(records.list()[0].toMap()["FilePosition"], 30);
    EXPECT_EQ(ResumeRecords::find(a)->balance, -1);
}

}  // namespace
