/*
 * Moves, pastes and deletes real files below the library folder, then checks both the disk and the
 * records that refer to paths: passcodes, resume positions, playlists, clipboard, settings and
 * chosen tracks. The fixture empties the library folder before each test and offers short helpers
 * to write and read files there. Tests that need a second file system mount a small disk or use
 * /dev/shm, and those that mount one skip or stop early where that fails. Two tests fork a child
 * that is killed during a paste, to see what the next start would find.
 */
#include "app/library/files/file_operations.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/wait.h>
#include <unistd.h>

#include <QDirIterator>
#include <QScopeGuard>
#include <QThreadPool>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <thread>

#include "app/data/file_settings_record.h"
#include "app/data/library_files.h"
#include "app/data/passcodes.h"
#include "app/data/resume_records.h"
#include "app/data/settings_store.h"
#include "app/library/file_entry.h"
#include "app/library/files/clipboard.h"
#include "app/library/files/path_records.h"
#include "app/library/files/work_folder.h"
#include "app/playback/series_tracks.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/property_list.h"
#include "platform/foundation/text_encoding.h"
#include "tests/support/disk.h"

namespace {

// SetUp removes the whole library folder, so two processes that share that folder can't run these
// tests at once.
class FileOperationsTest : public testing::Test {
  protected:
    void SetUp() override {
        QDir(root).removeRecursively();
        QDir().mkpath(root);
    }

    QString path(const char* name) const { return root + '/' + name; }

    // Takes a full path, makes the folders above it and replaces what the file held. The content
    // reaches the disk when the file object goes at the end, and the path is returned so that a
    // call can stand inside a paste.
    QString write(const QString& path, const QByteArray& content = "film") const {
        QDir().mkpath(QFileInfo(path).path());
        QFile file(path);
        EXPECT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(content);
        return path;
    }
    // A plain literal picks this overload and is taken as a name below the library; a QString
    // picks the other and is taken as a full path.
    QString write(const char* name, const QByteArray& content = "film") const { return write(path(name), content); }

    // A file that can't be opened reads as "none", so a missing film differs from an empty one and
    // shows up in a failed comparison.
    static QByteArray read(const QString& path) {
        QFile file(path);
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray("none");
    }

    const QString root = LibraryFiles::libraryFolder();
};

TEST_F(FileOperationsTest, NamesThatArentUtf8BecomeOrdinaryOnes) {
    // The long name has 14 letters and spaces, 15 times over: 210 bytes in windows-1251, which
    // fits the usual limit of 255 for a name. In UTF-8 it would take 390, so it has to be
    // shortened, and the test finds it by its ending alone.
    const QString film = "Москва слезам не верит", tooLong = QString("ирония судьбы ").repeated(15);
    const auto legacy = [&](const QString& name) {
        return root.toStdString() + '/' + TextEncodings::encode(name, "windows-1251")->toStdString();
    };
    // This name is already there in UTF-8, so the old film of the same name has to become " 2"
    // rather than replace it.
    write(root + '/' + film + ".avi", "mine");
    for (const QString& name : {film + ".avi", tooLong + ".mkv"}) std::ofstream(legacy(name)) << "old";
    for (const char* name : {"Сериалы", "Ещё копируется"}) std::filesystem::create_directory(legacy(name));
    const auto now = std::filesystem::file_time_type::clock::now();
    // Of the two folders, just this one is expected to get an ordinary name below. Its last change
    // is put an hour back, while the other is written to throughout.
    std::filesystem::last_write_time(legacy("Сериалы"), now - std::chrono::hours(1));

    // Somebody is filling this one, however long we take to look.
    const auto copy = [&] { std::ofstream(legacy("Ещё копируется/1.avi")) << "more"; };
    // Called once before the thread starts, so that the folder surely holds its film when it is
    // first read. After the folder has been moved the stream merely fails to open, as it makes no
    // folders, so the root can still end up empty.
    copy();
    std::jthread copier([&](const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
            copy();
        }
    });
    QStringList rows;
    for (const FileEntry& entry : readFolder(root)) rows.append(entry.path);
    // Two films of the same name, the long one and two folders.
    EXPECT_EQ(rows.size(), 5);
    EXPECT_EQ(read(root + '/' + film + ".avi"), "mine");
    EXPECT_EQ(read(root + '/' + film + " 2.avi"), "old");
    EXPECT_EQ(read(rows.filter(".mkv").value(0)), "old");
    EXPECT_TRUE(rows.contains(path("Сериалы")));

    const QStringList unconverted{DiskNames::pathAsText(legacy("Ещё копируется").c_str())};
    EXPECT_EQ(readFolder(unconverted[0]).size(), 1) << "it opens all the same";
    EXPECT_TRUE(FileOperations::paste(unconverted, path("Сериалы")).left.isEmpty()) << "and moves if that is wanted";
    EXPECT_EQ(readFolder(path("Сериалы")).size(), 1);
    // One of these rows has moved into another by now. A path that is already gone must not be
    // reported as one that couldn't be removed.
    EXPECT_TRUE(FileOperations::remove(rows).isEmpty());
    EXPECT_TRUE(readFolder(root).isEmpty());
}

TEST_F(FileOperationsTest, NamesThatMightSaySomethingElseKeepTheirBytes) {
    // The byte 0xEB is ë in Windows-1252 and ė in the Baltic code page 1257. It isn't valid UTF-8
    // here either. The escape ends at the dot, which is no hexadecimal digit; a letter from a to f
    // there would be swallowed.
    const std::string bytes = "/Zo\xEB.avi";  // in Lithuanian it would end otherwise
    std::ofstream(root.toStdString() + bytes) << "old";
    QDir().mkpath(path("a"));
    const QStringList rows = pathsOf(readFolder(root)).filter(".avi");
    // The row shows readable text while the name on disk stays as it was, so the text has to lead
    // back to the bytes when the film is opened, pasted or removed.
    EXPECT_EQ(rows, QStringList(path("Zoë.avi")));
    EXPECT_TRUE(std::filesystem::exists(root.toStdString() + bytes));
    EXPECT_EQ(DiskNames::open(rows[0])->readAll(), "old");

    EXPECT_TRUE(FileOperations::paste(rows, path("a")).left.isEmpty());
    EXPECT_TRUE(std::filesystem::exists(root.toStdString() + "/a" + bytes));
    const QStringList moved = pathsOf(readFolder(path("a")));
    EXPECT_EQ(moved, QStringList(path("a/Zoë.avi")));
    EXPECT_TRUE(FileOperations::remove(moved).isEmpty());
    EXPECT_TRUE(QDir(path("a")).isEmpty());
}

TEST_F(FileOperationsTest, MovesBetweenFoldersWithOldNamesAndDisks) {
    const std::string bytes = "/Zo\xEB.avi",
                      places[] = {root.toStdString() + "/Zo\xEB", root.toStdString() + "/Cit\xE9"};
    // Set up before the folders are made, so it also runs when the test is skipped half way. It
    // works on the bytes of the names and needs no conversion.
    const auto clean = qScopeGuard([&] {
        for (const std::string& place : places) std::filesystem::remove_all(place);
    });
    for (const std::string& place : places) std::filesystem::create_directory(place);
    std::ofstream(places[0] + bytes) << "old";
    // Expects exactly one entry in the source folder, and hands both folders over as text, though
    // their names aren't UTF-8 either.
    const auto move = [](const std::string& from, const std::string& to) {
        const QStringList cut = pathsOf(readFolder(DiskNames::pathAsText(from.c_str())));
        EXPECT_EQ(cut.size(), 1);
        EXPECT_TRUE(FileOperations::paste(cut, DiskNames::pathAsText(to.c_str())).left.isEmpty());
    };
    move(places[0], places[1]);
    EXPECT_TRUE(std::filesystem::exists(places[1] + bytes));
    move(places[1], places[1]);
    EXPECT_TRUE(std::filesystem::exists(places[1] + bytes)) << "pasted where it was cut";

    const SmallDisk card(1024);
    if (!card.isMounted()) GTEST_SKIP() << "may not mount";
    const std::string away = card.path().toStdString();
    // From here on the move crosses file systems, where a rename can't do it, so the bytes of the
    // name have to survive a copy as well.
    move(places[1], away);
    EXPECT_TRUE(std::filesystem::exists(away + bytes));
    move(away, places[0]);
    EXPECT_TRUE(std::filesystem::exists(places[0] + bytes));
    EXPECT_TRUE(std::filesystem::is_empty(away) && std::filesystem::is_empty(places[1]));
}

TEST_F(FileOperationsTest, MovesNeverReplace) {
    write("a/x.avi", "mine");
    write("a/x.srt", "my subtitles");
    write("b/x.avi", "yours");
    // A plain move refuses a taken name and returns false; finding a free one is left to paste.
    EXPECT_FALSE(FileOperations::move(path("a/x.avi"), path("b/x.avi")));
    for (const char* folder : {"a/1. Season", "b/1. Season", "a/Season.1", "b/Season.1"}) QDir().mkpath(path(folder));
    // The list also holds a file that doesn't exist and the target folder itself. Just the folder
    // comes back as left: what is already gone isn't counted as a failure.
    const QStringList cut{path("a/x.avi"),     path("a/x.srt"),    path("gone.avi"),
                          path("a/1. Season"), path("a/Season.1"), path("b")};
    EXPECT_EQ(FileOperations::paste(cut, path("b")).left, QStringList{path("b")}) << "a folder doesn't go into itself";
    EXPECT_EQ(read(path("b/x.avi")), "yours");
    EXPECT_EQ(read(path("b/x 2.avi")), "mine");
    // The name x.srt was free in b, but the subtitles take the number of their film, or they would
    // end up beside the other one.
    EXPECT_EQ(read(path("b/x 2.srt")), "my subtitles");
    // In a folder's name a dot starts no extension: "Season.1" becomes "Season.1 2", not "Season
    // 2.1".
    EXPECT_EQ(QDir(path("b")).entryList(QDir::Dirs | QDir::NoDotAndDotDot),
              QStringList({"1. Season", "1. Season 2", "Season.1", "Season.1 2"}));
    EXPECT_TRUE(QDir(path("a")).isEmpty());
    EXPECT_TRUE(FileOperations::paste({path("b/x.avi")}, path("b")).left.isEmpty());
    EXPECT_EQ(read(path("b/x.avi")), "yours") << "pasted where it was cut";

    // A search finds them in several folders.
    const QStringList found{path("c/1.avi"), path("d/1.avi"),    path("d/1.srt"),
                            path("c/1.srt"), path("d/1.en.srt"), path("d/1.avi.srt")};
    // Each file holds the name of its folder, "c" or "d", so the checks below can tell where it
    // came from. The list mixes both folders, so files belong together by folder and name and not
    // by their order.
    for (const QString& file : found) write(file, file.section('/', -2, -2).toUtf8());
    QDir().mkpath(path("e"));
    EXPECT_TRUE(FileOperations::paste(found, path("e")).left.isEmpty());
    EXPECT_EQ(read(path("e/1.avi")) + read(path("e/1.srt")), "cc");
    EXPECT_EQ(read(path("e/1 2.avi")) + read(path("e/1 2.srt")) + read(path("e/1 2.en.srt")), "ddd");
    EXPECT_EQ(read(path("e/1 2.avi.srt")), "d") << "not beside the other film";
}

TEST_F(FileOperationsTest, WhatIsRememberedFollows) {
    write("a/L/x.avi");
    QDir().mkpath(path("a/L/sub"));
    QDir().mkpath(path("b"));
    // "a/Lx" begins with the same letters as "a/L" but isn't inside it. Comparing beginnings
    // without the slash would carry its lock along.
    for (const char* folder : {"a/L", "a/L/sub", "a/Lx"}) Passcodes::setLocked(path(folder), true);
    ResumeRecords::save(path("a/L/x.avi"), {600, 3600});
    PropertyList& playlists = PropertyList::at(LibraryFiles::playlistsFile());
    // Playlists store places from the library folder on, with a leading slash, and not full paths.
    const auto playlist = [](const char* name, const char* place) {
        const QVariantMap item{{"MovieName", name}, {"MoviePath", place}};
        return QVariantList{QVariantMap{{"MovieName", "Evening"}, {"MovieDetail", QVariantList{item}}}};
    };
    playlists.setList(playlist("x.avi", "/a/L/x.avi"));
    Clipboard::set({path("a/L/x.avi")});
    SettingsStore::set("DownloadPath", "/a/Lx");
    // No slash in front, and a slash and a space behind: it still has to be recognised as a folder
    // inside a/L, and comes out below as "/b/L/sub".
    SettingsStore::set("BrowserDownloadPath", "a/L/sub/ ");  // as somebody typed it

    EXPECT_TRUE(FileOperations::move(path("a/L"), path("a/M")));
    // Nothing but the move itself has run yet, so the locks have to go along with it and can't
    // wait for a later step.
    EXPECT_TRUE(Passcodes::isLocked(path("a/M/sub"))) << "even if we were ended now";
    // The folder "gone" doesn't exist, so the move fails, and the lock must not stay behind on a
    // place that was never reached.
    EXPECT_FALSE(FileOperations::move(path("a/M"), path("gone/M")));
    EXPECT_FALSE(Passcodes::isLocked(path("gone/M")));
    EXPECT_TRUE(FileOperations::move(path("a/M"), path("a/L")));

    EXPECT_TRUE(FileOperations::paste({path("a/L")}, path("b")).left.isEmpty());
    EXPECT_TRUE(Passcodes::isLocked(path("b/L")) && Passcodes::isLocked(path("b/L/sub")));
    EXPECT_TRUE(Passcodes::isLocked(path("a/Lx")) && !Passcodes::isLocked(path("a/L")));
    EXPECT_EQ(ResumeRecords::find(path("b/L/x.avi")).value().position, 600);
    EXPECT_EQ(playlists.list(), playlist("x.avi", "/b/L/x.avi"));
    EXPECT_EQ(Clipboard::files(), QStringList{path("b/L/x.avi")});
    EXPECT_EQ(SettingsStore::text("DownloadPath"), "/a/Lx");
    EXPECT_EQ(SettingsStore::text("BrowserDownloadPath"), "/b/L/sub");
}

TEST_F(FileOperationsTest, ASeriesKeepsItsTracksWhereverItGoes) {
    // The films needn't exist for this: tracks are found by folder and by the series that the name
    // gives, which is why the checks ask for episodes that were never written.
    const auto choose = [&](const char* film, const char* sound) { SeriesTracks::keep(path(film), {sound, {}}); };
    const auto sound = [&](const char* film) { return SeriesTracks::of(path(film)).sound.toStdString(); };
    const auto paste = [&](const char* film, const char* folder) {
        QDir().mkpath(path(folder));
        EXPECT_TRUE(FileOperations::paste({write(film)}, path(folder)).left.isEmpty());
    };
    // The move changes the disk, and follow then takes the records along. The assertion leaves
    // only the lambda, not the test.
    const auto rename = [&](const char* from, const char* to) {
        ASSERT_TRUE(FileOperations::move(path(from), path(to)));
        PathRecords::follow({{path(from), path(to)}});
    };
    choose("Show S01E01.mkv", "German");
    paste("Show S01E01.mkv", "Show");
    EXPECT_EQ(sound("Show/Show S01E02.mkv"), "German");
    // Moving one episode gives the new folder the choice too but doesn't take it from the old one,
    // where other episodes remain.
    EXPECT_EQ(sound("Show S01E03.mkv"), "German") << "still to be moved";
    choose("Show/Show S01E02.mkv", "French");
    // This episode comes from the folder where German was chosen. The French chosen since in the
    // target folder must not be overwritten.
    paste("Show S01E03.mkv", "Show");
    EXPECT_EQ(sound("Show/Show S01E03.mkv"), "French") << "chosen later";
    rename("Show/Show S01E03.mkv", "Show/Episode 3.mkv");
    EXPECT_EQ(sound("Show/Episode 4.mkv"), "French");

    rename("Show", "Old");
    EXPECT_EQ(sound("Old/Show S01E02.mkv"), "French");
    // Chosen while the folder was called Old. After renaming it back, this has to win over
    // whatever may still be kept under Show.
    choose("Old/Show S01E02.mkv", "English");
    rename("Old", "Show");
    EXPECT_EQ(sound("Show/Show S01E02.mkv"), "English");

    // Chosen before the last launch
    QThreadPool::globalInstance()->waitForDone();
    PropertyList& store = PropertyList::at(LibraryFiles::storeFile(".ChosenTracks.plist"));
    QVariantList full;
    // Fills the store with 500 series. "/499/film" is the one that fits 499/Film 1.mkv: the
    // folder, then the name in small letters without its number.
    for (int i = 0; i < 500; i++)
        full.append(QVariantMap{{"Series", QString("/%1/film").arg(i)}, {"SoundTrack", "[de]"}});
    store.setList(full);
    paste("499/Film 1.mkv", "Films");
    EXPECT_EQ(sound("Films/Film 2.mkv"), "[de]");
    // Films has got an entry of its own, yet the list is no longer than before, so another one has
    // to make room.
    EXPECT_EQ(store.list().size(), 500);
}

TEST_F(FileOperationsTest, ARenamedFilmDoesntTakeOverWhatADeletedOneLeft) {
    for (const char* name : {"gone.avi", "new.avi"}) {
        ResumeRecords::save(write(name), {600, 3600});
        addToRecentPlayedList(name, path(name));
    }
    const QString unseen = write("unseen.avi");
    // The first round renames a film that has records of its own, the second one that has none.
    // Each time gone.avi is deleted first, as a move doesn't replace.
    for (const QString& other : {path("new.avi"), unseen}) {
        FileOperations::remove({path("gone.avi")});
        ASSERT_TRUE(FileOperations::move(other, path("gone.avi")));
        PathRecords::follow({{other, path("gone.avi")}});
        const auto recent = PropertyList::at(LibraryFiles::recentlyPlayedFile()).list();
        // Two entries at the start. After the first round one is left, that of new.avi under its
        // new name; after the second none, as its film was deleted and unseen.avi was never
        // played.
        EXPECT_EQ(recent.size(), other == unseen ? 0 : 1);
    }
    EXPECT_FALSE(ResumeRecords::find(path("gone.avi")));
}

TEST_F(FileOperationsTest, DeletesWhatWasChosenAndNothingElse) {
    const QTemporaryDir elsewhere;
    const QString precious = write(elsewhere.filePath("precious.avi"));
    write("Series/.hidden");
    write("Series/sub/x y.avi");
    write("keep.avi");
    // The target comes first and the link's own place second. One link lies inside the folder to
    // be deleted and one is chosen itself; in both cases the link goes and what it points to
    // stays.
    QFile::link(elsewhere.path(), path("Series/link"));
    QFile::link(elsewhere.path(), path("link"));
    Passcodes::setLocked(path("Series/sub"), true);
    PropertyList& settings = PropertyList::at(FileSettingsRecord::storePath());
    // The key is made of a name and a size: 4 is the length of "film", which write puts in by
    // default. Other content would need another number here.
    const QString kept = FileSettingsRecord::keyOf("keep.avi", 4);
    settings.setMap({{FileSettingsRecord::keyOf("x y.avi", 4), "1"}, {kept, "2"}});

    EXPECT_TRUE(FileOperations::remove({path("Series"), path("link")}).isEmpty());
    EXPECT_EQ(QDir(root).entryList(QDir::AllEntries | QDir::NoDotAndDotDot), QStringList{"keep.avi"});
    EXPECT_EQ(read(precious), "film");
    EXPECT_FALSE(Passcodes::isLocked(path("Series/sub")));
    EXPECT_EQ(settings.map(), (QVariantMap{{kept, "2"}}));
}

TEST_F(FileOperationsTest, ReadOnlyFoldersStayAsTheyAre) {
    SmallDisk disk(256);
    if (!disk.isMounted()) GTEST_SKIP() << "may not mount";
    const QString film = write(disk.path() + "/Series/film.avi");
    const QString incoming = write("new.avi");
    // Has to come after the film is written, as nothing can be changed on the disk from here on.
    ASSERT_TRUE(disk.protect());
    Passcodes::setLocked(disk.path() + "/Series", true);
    EXPECT_EQ(FileOperations::remove({disk.path() + "/Series"}).size(), 1);
    EXPECT_TRUE(Passcodes::isLocked(disk.path() + "/Series")) << "still there, so still locked";
    // The film could be read and copied, but its original can't be taken away, so the move counts
    // as not done.
    EXPECT_EQ(FileOperations::paste({film}, root).left, QStringList{film});
    EXPECT_EQ(FileOperations::paste({incoming}, disk.path()).left, QStringList{incoming});
    EXPECT_EQ(read(film) + read(incoming), "filmfilm");
}

TEST_F(FileOperationsTest, LeavesOutTheSignsThatACardRefuses) {
    const WindowsCard card(path("card"));
    if (!card.isMounted()) GTEST_SKIP() << "may not mount";
    const QStringList films{write("Who?.avi"), write("Who?.srt"), write("Series: 1/1: Me.avi")};
    // The third film goes along inside its folder, so both the folder's name and the film's lose
    // their colons.
    EXPECT_TRUE(FileOperations::paste({films[0], films[1], path("Series: 1")}, path("card")).left.isEmpty());
    EXPECT_EQ(read(path("card/Who.avi")) + read(path("card/Who.srt")) + read(path("card/Series 1/1 Me.avi")),
              "filmfilmfilm");
    EXPECT_EQ(QDir(root).entryList(QDir::AllEntries | QDir::NoDotAndDotDot), QStringList("card"));

    // Now Who.srt is free on the card while Who.avi is taken. The new subtitles still have to
    // become "Who 2.srt", or they would belong to the earlier film.
    EXPECT_TRUE(QFile::remove(path("card/Who.srt")));
    EXPECT_TRUE(FileOperations::paste({write("Who:.avi"), write("Who:.srt")}, path("card")).left.isEmpty());
    EXPECT_EQ(read(path("card/Who 2.avi")) + read(path("card/Who 2.srt")), "filmfilm") << "not those of the other one";
}

TEST_F(FileOperationsTest, WhatACardRenamesStaysLockedAndKnown) {
    const WindowsCard card(path("card"));
    if (!card.isMounted()) GTEST_SKIP() << "may not mount";
    write("Series/My: own?/1.avi");
    Passcodes::setLocked(path("Series/My: own?"), true);
    const QString late = path("Series/My: own?/2: Late.avi"), now = path("card/Series 2/My own/2 Late.avi");
    // Writes a film into the folder while it is being copied. It returns true, as the path is
    // never empty, and so lets the paste go on.
    const auto addLate = [&](double) { return !write(late).isEmpty(); };
    // The folder got something new meanwhile, so the original stays and is reported as left,
    // though the copy on the card is whole. Both are locked from then on.
    EXPECT_EQ(FileOperations::paste({path("Series")}, path("card"), addLate).left, QStringList(path("Series")));
    EXPECT_EQ(read(path("card/Series/My own/1.avi")), "film");
    EXPECT_TRUE(Passcodes::isLocked(path("card/Series/My own")) && Passcodes::isLocked(path("Series/My: own?")));

    // Each file holds its own name, which shows below who got which. The card doesn't tell Cover
    // from cover, and "Late?" without its sign meets "Late", so the later ones get a number,
    // subtitles along with their film.
    for (const char* name : {"Cover.jpg", "cover.jpg", "Late.avi", "Late.srt", "Late?.avi", "Late?.srt"})
        write(path("Series/") + name, name);
    ResumeRecords::save(late, {600, 3600});
    // The first copy still has the name Series on the card, so this one becomes "Series 2".
    EXPECT_TRUE(FileOperations::paste({path("Series")}, path("card")).left.isEmpty());
    EXPECT_TRUE(Passcodes::isLocked(path("card/Series 2/My own")));
    EXPECT_EQ(ResumeRecords::find(now).value_or(ResumeRecord()).position, 600);
    QByteArrayList formerNames;
    for (const char* name : {"Cover.jpg", "cover 2.jpg", "Late.avi", "Late.srt", "Late 2.avi", "Late 2.srt"})
        formerNames.append(read(path("card/Series 2/") + name));
    EXPECT_EQ(formerNames.join(' '), "Cover.jpg cover.jpg Late.avi Late.srt Late?.avi Late?.srt");
}

// A library that reaches over two disks, as with a memory card.
TEST_F(FileOperationsTest, BetweenDisks) {
    // On Linux /dev/shm is held in memory and is a file system of its own, so a paste through the
    // link has to copy and then delete.
    const QTemporaryDir card("/dev/shm/vesmira-XXXXXX");
    ASSERT_TRUE(QFile::link(card.path(), path("card")));
    const QByteArray film(3'000'000, 'x');
    const std::string original = write("Series/1.avi", film).toStdString();
    const auto date = std::filesystem::file_time_type::clock::now() - std::chrono::hours(24);
    // A day back, so that a copy with a fresh date would be noticed.
    std::filesystem::last_write_time(original, date);
    write("Series/Sub/.hidden");
    QFile::link("1.avi", path("Series/link"));
    Passcodes::setLocked(path("Series"), true);
    ResumeRecords::save(path("Series/1.avi"), {600, 3600});
    const auto filesIn = [&](const char* folder, QDir::Filters hidden = {}) {
        const QStringList names = QDir(path(folder)).entryList(QDir::AllEntries | QDir::NoDotAndDotDot | hidden);
        return names.join(' ').toStdString();
    };

    double last = 0;
    // Progress must never fall and has to end at 1. Until then the card shows nothing to those who
    // don't list hidden files.
    FileOperations::Pasted pasted = FileOperations::paste({path("Series")}, path("card"), [&](double progress) {
        EXPECT_GE(progress, last);
        last = progress;
        EXPECT_EQ(filesIn("card"), "") << "it isn't whole yet";
        return true;
    });
    EXPECT_TRUE(pasted.left.isEmpty()) << strerror(pasted.error);
    EXPECT_EQ(last, 1);
    // The first part shows that Series has left the library, the second that no hidden work folder
    // stayed on the card: "card" + "/" + "Series".
    EXPECT_EQ(filesIn("") + '/' + filesIn("card", QDir::Hidden), "card/Series");
    EXPECT_EQ(read(path("card/Series/1.avi")), film);
    EXPECT_EQ(std::filesystem::last_write_time(path("card/Series/1.avi").toStdString()), date);
    EXPECT_EQ(read(path("card/Series/Sub/.hidden")), "film");
    // The link was made with the bare name "1.avi". Copied unchanged, it points to the film beside
    // it and not back to the old place.
    EXPECT_EQ(QFile::symLinkTarget(path("card/Series/link")), path("card/Series/1.avi"));
    EXPECT_TRUE(Passcodes::isLocked(path("card/Series")));
    EXPECT_EQ(ResumeRecords::find(path("card/Series/1.avi")).value().position, 600);

    // The folder is reached through the link both times, and must still be recognised as going
    // into itself.
    EXPECT_EQ(FileOperations::paste({path("card")}, path("card")).left, QStringList{path("card")});
    const auto isHere = [&] { return filesIn("") == "card" && read(path("card/Series/1.avi")) == film; };
    const QStringList cut{path("card/Series")};
    // Returning false stops the paste, here at the first report of 0.6 or more. It ends with
    // ECANCELED, and the original has to be untouched.
    pasted = FileOperations::paste(cut, root, [](double progress) { return progress < 0.6; });
    EXPECT_EQ(pasted.error, ECANCELED);
    EXPECT_TRUE(isHere());
    const pid_t child = fork();
    // The child kills itself at 0.9 or later, so none of its destructors run and its work folder
    // stays behind, which a plain cancel wouldn't show.
    if (child == 0) FileOperations::paste(cut, root, [](double done) { return done < 0.9 || raise(SIGKILL) == 0; });
    waitpid(child, nullptr, 0);
    EXPECT_TRUE(isHere());
    EXPECT_TRUE(QDir(path(".Unfinished")).exists());
    WorkFolder::removeLeftovers(root);
    EXPECT_FALSE(QDir(path(".Unfinished")).exists());

    // A film that arrives in the folder meanwhile isn't part of the copy, nor is what somebody has just changed.
    pasted = FileOperations::paste(cut, root, [&](double progress) {
        write("card/Series/new.avi");
        if (progress == 1) write("card/Series/1.avi", "edited");
        return true;
    });
    EXPECT_EQ(pasted.left, cut);
    // What was copied and hasn't changed is gone from the source, such as Sub and the link. The
    // edited film and the new one stay, and the copy in the library keeps the film as it was
    // before the edit.
    EXPECT_EQ(filesIn("card/Series"), "1.avi new.avi");
    EXPECT_EQ(read(path("card/Series/1.avi")), "edited");
    EXPECT_EQ(read(path("Series/1.avi")), film);

    // A search finds them on both.
    const QStringList found{write("a/2.avi"), write("card/3.avi"), write("a/2.srt")};
    write("b/2.avi");
    EXPECT_TRUE(FileOperations::paste(found, path("b")).left.isEmpty());
    EXPECT_EQ(filesIn("b"), "2 2.avi 2 2.srt 2.avi 3.avi") << "not those of the other film";

    // For errors that can be foreseen: the paste has to give up before it reports any progress at
    // all.
    const auto isKnownBefore = [](double) {
        ADD_FAILURE() << "something has been copied";
        return true;
    };
    fatPlace = card.path().toUtf8();
    // 4 << 30 is 4,294,967,296 bytes, one more than a file on FAT32 can have. Resizing leaves a
    // hole instead of writing, so the disk needn't have that much room.
    std::filesystem::resize_file(write("Long/film.avi").toStdString(), 4LL << 30);
    EXPECT_EQ(FileOperations::paste({path("Long")}, card.path(), isKnownBefore).error, EFBIG);
    std::filesystem::resize_file(path("Long/film.avi").toStdString(), film.size());
    EXPECT_EQ(FileOperations::paste({path("Long")}, card.path()).error, 0);
    // Not a member of the fixture, so it would outlast this test and change the pastes that
    // follow.
    fatPlace.clear();

    SmallDisk full(2048);
    // Returns instead of skipping, as all the checks above have already run and should count.
    if (!full.isMounted()) return;
    pasted = FileOperations::paste({path("Series/1.avi")}, full.path(), isKnownBefore);
    EXPECT_EQ(pasted.error, ENOSPC);
    EXPECT_EQ(read(path("Series/1.avi")), film);
}

TEST_F(FileOperationsTest, WhoLooksForLeftoversLeavesNewWorkFoldersAlone) {
    // Looks for leftovers without a pause while the loop makes work folders, so that it meets them
    // at different stages of being set up. Its destructor stops and joins it, also when an
    // assertion ends the test early.
    const std::jthread looker([&](const std::stop_token& stop) {
        while (!stop.stop_requested()) WorkFolder::removeLeftovers(root);
    });
    for (int i = 0; i < 200; i++) {
        const WorkFolder work(root);
        // Making a folder inside fails if the looker has removed the work folder in between, even
        // though it was ready a moment ago.
        ASSERT_TRUE(work.isReady() && QDir().mkdir(work.path() + "/new")) << i << ' ' << strerror(errno);
    }
}

// Like a script that keeps others off while it copies a library for hours.
TEST_F(FileOperationsTest, AFolderThatAnotherProgramHasLockedIsUsedAllTheSame) {
    const int other = open(qPrintable(root), O_RDONLY | O_DIRECTORY);
    // A flock belongs to the opened descriptor, so a second opening in the same process meets this
    // lock just as another program would.
    ASSERT_EQ(flock(other, LOCK_EX), 0);
    EXPECT_TRUE(WorkFolder(root).isReady());
    close(other);
}

TEST_F(FileOperationsTest, PlaylistsThatCouldntBeStoredFollowAtTheNextLaunch) {
    const QString file = LibraryFiles::playlistsFile(), wayToWrite = file + ".new";
    PropertyList& playlists = PropertyList::at(file);
    playlists.setList({QVariantMap{{"MovieDetail", QVariantList{QVariantMap{{"MoviePath", "/a/1.avi"}}}}}});
    const auto place = [&] {
        return playlists.list().value(0).toMap()["MovieDetail"].toList().value(0).toMap()["MoviePath"].toString();
    };
    write("b/2.avi");
    // A folder in the place where the new file would be written makes storing the playlists fail.
    ASSERT_TRUE(QDir().mkdir(wayToWrite));  // as if the disk were full
    // The film has moved, so the paste reports no error; the playlists catch up later through what
    // was announced.
    EXPECT_EQ(FileOperations::paste({write("a/1.avi")}, path("b")).error, 0);
    PathRecords::followAnnounced();
    EXPECT_EQ(place(), "/a/1.avi");
    ASSERT_TRUE(QDir().rmdir(wayToWrite));
    PathRecords::followAnnounced();
    EXPECT_EQ(place(), "/b/1.avi");
    EXPECT_FALSE(QFile::exists(LibraryFiles::storeFile(".Moving.plist")));
    // Both films exist, so this move never happened. A target that is there isn't proof enough:
    // the original would have to be gone too.
    PathRecords::announce({{path("b/1.avi"), write("c/1.avi")}});
    PathRecords::followAnnounced();
    EXPECT_EQ(place(), "/b/1.avi") << "it never got there";
}

// Power goes whenever it likes.
TEST_F(FileOperationsTest, NothingIsLostWhenItIsEndedHalfWay) {
    constexpr int files = 200;
    QVariantList items;
    // The playlist item's name is also the file's content, so at the end each item can be checked
    // against the film it leads to.
    const auto make = [&](const QString& place, const char* content) {
        write(root + place, content);
        items.append(QVariantMap{{"MovieName", content}, {"MoviePath", place}});
    };
    for (int i = 0; i < files; i++) {
        make("/a/" + QString::number(i) + ".avi", "mine");
        // Numbers go up in threes, from 0 to 597. Those up to 198 are also in a, so 67 names are
        // taken when the folders are poured together and need a new one.
        make("/b/" + QString::number(i * 3) + ".avi", "yours");
    }
    PropertyList& playlists = PropertyList::at(LibraryFiles::playlistsFile());
    playlists.setList({QVariantMap{{"MovieName", "Everything"}, {"MovieDetail", items}}});
    for (int round = 0; round < 10; round++) {
        const QDir from(path(round % 2 ? "b" : "a"));
        QStringList cut;
        for (const QString& name : from.entryList(QDir::Files)) cut.append(from.filePath(name));
        QThreadPool::globalInstance()->waitForDone();  // the child has none of our threads, but their locks
        const pid_t child = fork();
        if (child == 0) {
            FileOperations::paste(cut, path(round % 2 ? "a" : "b"));
            // Leaves without running the exit handlers and destructors that the child has
            // inherited from the test program.
            _exit(0);
        }
        // The first film leaving its folder shows that the paste has begun. It waits 10,000 times
        // a millisecond, about ten seconds, and then goes on regardless.
        for (int waited = 0; QFile::exists(cut[0]) && waited < 10'000; waited++) usleep(1000);
        // From 0 to 13.5 milliseconds more, depending on the round, so that the kill comes at
        // different points of the paste.
        usleep(useconds_t(round * 1500));
        kill(child, SIGKILL);
        // The child has to be gone before the records are followed, or it might still be moving
        // films.
        waitpid(child, nullptr, 0);
        PathRecords::followAnnounced();
    }
    QStringList lost;
    for (const QVariant& item : playlists.list().value(0).toMap()["MovieDetail"].toList()) {
        const QString place = item.toMap()["MoviePath"].toString();
        if (read(root + place) != item.toMap()["MovieName"].toString()) lost.append(place);
    }
    EXPECT_TRUE(lost.isEmpty()) << lost.size() << " places, such as " << lost.value(0).toStdString();
    int mine = 0, yours = 0;
    // Counts the films wherever they are, which would also show one that was doubled or that no
    // playlist item leads to.
    for (QDirIterator all(root, {"*.avi"}, QDir::Files, QDirIterator::Subdirectories); all.hasNext();)
        ++(read(all.next()) == "mine" ? mine : yours);
    EXPECT_EQ(mine, files);
    EXPECT_EQ(yours, files);
}

}  // namespace
