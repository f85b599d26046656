#include <QTemporaryDir>
#include <QTimeZone>
#include <filesystem>

#include "app/data/file_kinds.h"
#include "app/data/resume_records.h"
#include "app/data/ui_state.h"
#include "app/library/device/camera_videos_view_controller.h"
#include "app/library/device/device_library_view_controller.h"
#include "app/library/device/device_media_view_controller.h"
#include "app/library/playlists/recently_played_view_controller.h"
#include "platform/foundation/disk_names.h"
#include "platform/media/library/media_address.h"
#include "platform/media/library/media_notes.h"
#include "tests/app/library/device/device_test_screen.h"

namespace {

bool never() {
    return false;
}

class DeviceListsTest : public DeviceTestScreen {
  protected:
    void fillLibrary() {
        for (const char* name : {"a.flac", "b.ogg", "c.m4a", "bob.mp3", "untagged.wav"})
            put(name, music + "/Some 100% & more/" + name);
        put("film.mkv", movies + "/film.mkv");
    }
    void openSource(const char* name) {
        openMenu("Sources");
        tapRow(screens().panesController()->panes().first()->top()->view()->findChild<TableView*>(), name);
        finishWork();
    }
    static TableView* table() { return top<ViewController>()->view()->findChild<TableView*>(); }
    static void go(const char* row) {
        tapRow(table(), row);
        finishWork();
    }
    static void back() { top<ViewController>()->navigationController()->pop(); }
    static void sortBy(SortColumn column) { table()->findChild<SegmentedControl*>()->tap(int(column)); }
    static std::string titles() {
        QStringList all;
        const QList<DeviceSongEntry> songs = *DeviceSongs::renewedSnapshot(never);
        for (const DeviceSongEntry& song : songs) all.append(song.title);
        all.sort();
        return all.join(' ').toStdString();
    }
};

TEST_F(DeviceListsTest, AnEmptyLibrarySaysWhereTheFilmsAre) {
    put("film.mkv", movies + "/Series/film.mkv");
    openSource("My Documents");
    const QList<Label*> labels = table()->findChildren<Label*>();
    EXPECT_TRUE(std::ranges::any_of(labels, [&](Label* one) { return one->text().contains(movies); }));
}

TEST_F(DeviceListsTest, ListFilmsArtistsAndAlbumsAndPlayThem) {
    fillLibrary();
    openSource("iPod Library");
    go("Movies");
    EXPECT_EQ(rows(table()), "film");
    back();
    go("Artists");
    EXPECT_EQ(rows(table()), "Ann, Bob, Unknown Artist");
    back();
    go("Albums");
    EXPECT_EQ(rows(table()), "Blue, Unknown Album");
    go("Blue");
    EXPECT_EQ(rows(table()), "First, Second, Last");
    EXPECT_EQ(row(table(), "Last")->detailLabel()->text(), "Blue - Ann");

    sortBy(SortColumn::Name);
    EXPECT_EQ(rows(table()), "First, Last, Second");
    sortBy(SortColumn::Kind);
    EXPECT_EQ(rows(table()), "Last, Second, First");
    type(table(), "st");
    ASSERT_TRUE(touch::waitFor([] { return table()->rowCount(0) == 2; }, 30'000));
    go("First");
    ASSERT_TRUE(player());
    ASSERT_EQ(player()->playlist().size(), 2);
    EXPECT_EQ(player()->playlistIndex(), 1);
    const QString address = player()->url();
    EXPECT_TRUE(FileKinds::isDeviceLibraryAddress(address));
    EXPECT_EQ(MediaAddress::resolve(address), music + "/Some 100% & more/c.m4a");
    EXPECT_EQ(player()->session().title(), "First");
    player()->closeScreen();

    addToRecentPlayedList("First", address);
    top<ViewController>()->navigationController()->push(new RecentlyPlayedViewController);
    EXPECT_EQ(rows(table()), "First");
}

TEST_F(DeviceListsTest, AlbumsOfTheSameNameFollowEachOther) {
    const auto order = [] {
        QStringList places;
        const auto songs = DeviceSongs::renewedSnapshot(never);
        for (const DeviceSongEntry& song : *songs) places.append(MediaAddress::resolve(song.url).section(u'/', -2));
        return places.join(' ').toStdString();
    };
    put("c.m4a", music + "/Zoe/1.m4a");
    put("a.flac", music + "/Ann/2.flac");
    EXPECT_EQ(order(), "Zoe/1.m4a Ann/2.flac") << "a compilation";
    put("c.m4a", music + "/Ann/1.m4a");
    put("a.flac", music + "/Zoe/2.flac");
    EXPECT_EQ(order(), "Ann/1.m4a Ann/2.flac Zoe/1.m4a Zoe/2.flac");
}

TEST_F(DeviceListsTest, NamesWithOtherCapitalsHaveOneRowEach) {
    for (const char* name : {"b.ogg", "c.m4a", "d.flac"}) put(name, music + "/" + name);
    openSource("iPod Library");
    go("Albums");
    EXPECT_EQ(rows(table()), "BLUE, Blue");
    back();
    go("Artists");
    EXPECT_EQ(rows(table()), "ANN, Ann");
}

TEST_F(DeviceListsTest, DeleteRowsButNoFiles) {
    fillLibrary();
    openSource("iPod Library");
    go("Albums");
    go("Blue");
    QWidget* list = top<ViewController>()->view();
    top<ViewController>()->setEditing(true);
    EXPECT_FALSE(touch::button(list, "Delete files")->isEnabled());
    go("Second");
    tap(list, "Delete files");
    ASSERT_TRUE(answer("OK"));
    EXPECT_EQ(rows(table()), "First, Last");
    EXPECT_FALSE(touch::button(list, "Cut files")) << "what was cut in the library can still be pasted";
    top<ViewController>()->setEditing(false);
    top<FileListViewController>()->readRows();  // as after a search
    EXPECT_EQ(rows(table()), "First, Last");
    back();
    go("Blue");
    EXPECT_EQ(rows(table()), "First, Second, Last");
}

TEST_F(DeviceListsTest, ShowTheStoredTitlesInPlaylistsOnceTheyAreRead) {
    if (DeviceSongs::snapshotInMemory()) GTEST_SKIP() << "needs a process of its own";
    const QString address = MediaAddress::ofLibraryItem({MediaFolder::music, "song.mp3"}, false);
    const QString title = QString("Alone").repeated(40);
    PropertyList::at(DeviceSongs::deviceSongsFile())
        .setList({QVariantMap{{"ipodSongTitle", title}, {"ipodSongURL", address}}});
    EXPECT_EQ(DeviceSongs::titleOfSong(address), "song.mp3");
    addToRecentPlayedList("song.mp3", address);
    top<ViewController>()->navigationController()->push(new RecentlyPlayedViewController);
    finishWork();
    EXPECT_EQ(rows(table()), title.toStdString());
    EXPECT_GT(table()->rowRect({0, 0}).height(), measure::row) << "there is room for two lines";
}

TEST_F(DeviceListsTest, FollowTheFoldersAndLeaveOutWhatIsHiddenOrOurOwn) {
    put("bob.mp3", music + "/song.mp3");
    put("film.mkv", movies + "/film.mkv");
    put("a.flac", music + "/.hidden/a.flac");
    put("a.flac", root + "/Locked/a.flac");
    QFile::link(root, music + "/library");
    QFile::link(music, music + "/circle");
    EXPECT_EQ(titles(), "Alone film");

    put("c.m4a", music + "/song.mp3");  // tagged anew
    QFile(music + "/broken.flac").open(QIODevice::WriteOnly);
    EXPECT_EQ(titles(), "First broken film");
    QDir(movies).removeRecursively();
    EXPECT_EQ(titles(), "First broken");
}

TEST_F(DeviceListsTest, HaveFilesWhoseNamesArentUtf8) {
    namespace fs = std::filesystem;
    const fs::path song = music.toStdString() + "/Zo\xEB/caf\xE9.wav",
                   clip = pictures.toStdString() + "/\xE9t\xE9/b.mov";
    for (const auto& [sample, place] : {std::pair("untagged.wav", song), {"clip.mov", clip}}) {
        fs::create_directories(place.parent_path());
        fs::copy(this->sample(sample).toStdString(), place);
    }
    EXPECT_EQ(titles(), "café");
    const CameraVideoEntry video = readCameraRoll(never)->value(0);
    EXPECT_FALSE(video.albumVideoThumbImage.isEmpty());
    EXPECT_EQ(DiskNames::pathOnDisk(MediaAddress::resolve(video.albumVideoURL)).toStdString(), clip);
    for (const fs::path& place : {song, clip}) fs::remove_all(place.parent_path());
}

TEST_F(DeviceListsTest, KeepTheDateOnlyWithTheSnapshot) {
    put("bob.mp3", music + "/song.mp3");
    const auto isDated = [] { return !titles().empty() && uiState().contains("iPodLibraryLastModifiedDate"); };
    ASSERT_TRUE(touch::waitFor(isDated, 30'000));
    const QString file = DeviceSongs::deviceSongsFile();
    QFile::remove(file);
    QDir().mkpath(file);  // now it can't be written
    EXPECT_EQ(titles(), "Alone");
    EXPECT_FALSE(isDated());
    QDir().rmdir(file);
    EXPECT_TRUE(isDated());
    EXPECT_EQ(PropertyList::at(file).list().value(0).toMap()["ipodSongAlbum"], "Unknown Album");
    for (const qsizetype readAgain : {1, 0}) {
        if (readAgain) QFile(Paths::caches() + "/songs").open(QIODevice::WriteOnly);  // an earlier version's notes
        PropertyList::at(file).setList({});
        EXPECT_TRUE(isDated());
        EXPECT_EQ(PropertyList::at(file).list().size(), readAgain);
    }
    finishWork();
    EXPECT_TRUE(answer("OK")) << "it is told";
}

TEST(MediaNotesTest, ReadEachFileOnceAlsoWhenCancelled) {
    static QString read;
    const auto note = [](const QString& path) {
        read += path;
        return MediaNote{path.toUpper()};
    };
    QList<MediaFile> files{{.path = "a"}, {.path = "b"}, {.path = "c"}};
    EXPECT_FALSE(notesOn(files, "test", note, [] { return read == "ab"; }));
    files[0].changed = 1;
    EXPECT_EQ(notesOn(files, "test", note, never)->at(1).title, "B");
    EXPECT_EQ(read, "abac");
    QFile::resize(Paths::caches() + "/test", 30);
    EXPECT_EQ(notesOn(files, "test", note, never)->at(2).title, "C");
}

TEST(MediaNotesTest, StayForADiskThatIsAway) {
    const QTemporaryDir disk("/dev/shm/XXXXXX"), home;
    const QString stick = home.filePath("stick");
    static int readings = 0;
    const auto note = [](const QString&) {
        readings++;
        return MediaNote();
    };
    for (const bool isThere : {true, false, true}) {
        ASSERT_TRUE(isThere ? QFile::link(disk.path(), stick) : QFile::remove(stick));
        notesOn(QList<MediaFile>{{.path = isThere ? stick + "/a.mp3" : home.filePath("b.mp3")}}, "away", note, never);
    }
    EXPECT_EQ(readings, 2);
}

TEST(MediaAddressTest, LeadNowhereElse) {
    for (const QString id : {"123", "music", "music%2F%2E%2E%2Fsecret", "music/a/../../secret", "etc%2Fpasswd"}) {
        const QString address = "ipod-library://item/item.mp3?id=" + id;
        EXPECT_EQ(MediaAddress::resolve(address), address);
    }
}

TEST_F(DeviceListsTest, ListTheCamerasVideosOldestFirst) {
    put("clip.mov", pictures + "/Camera/b.mov");
    put("flag.jpg", pictures + "/c.jpg");
    put("level.mov", movies + "/film.mov");
    put("level.mov", movies + "/Camera/d.mov");
    put("level.mov", pictures + "/a.mov");
    uiState().setValues({{"SortWayKey", 0}, {"AscFlagKey", 1}});
    openSource("Camera Videos");
    EXPECT_EQ(rows(table()), "b.mov, d.mov, a.mov");
    EXPECT_EQ(row(table(), "b.mov")->detailLabel()->text(),
              QDateTime({2013, 5, 4}, {18, 7, 33}, QTimeZone::utc()).toLocalTime().toString("yyyy-MM-dd HH:mm:ss"));
    const CameraVideoEntry video = readCameraRoll(never)->first();
    EXPECT_EQ(MediaAddress::resolve(video.albumVideoURL), pictures + "/Camera/b.mov");
    const QImage turned = QImage::fromData(video.albumVideoThumbImage);
    EXPECT_TRUE(isRed(turned.pixelColor(turned.width() - 5, 5)));

    ASSERT_TRUE(Playlists::add("Holiday"));
    tap(row(table(), "b.mov"), "Add to Playlist");
    tapRow(sheet()->findChild<TableView*>(), "Holiday");
    EXPECT_EQ(Playlists::all().first().items, (QList<PlaylistItem>{{"b.mov", video.albumVideoURL}}));
}

TEST_F(DeviceListsTest, ShowWhatHasComeWhenTheyAreSeenAgain) {
    const auto comeBack = [this] {
        openMenu("Playlists");
        tap(screens().menuViewController()->view(), "Sources");
        finishWork();
    };
    put("level.mov", pictures + "/a.mov");
    openSource("Camera Videos");
    EXPECT_EQ(rows(table()), "a.mov");
    put("level.mov", pictures + "/b.mov");
    comeBack();
    EXPECT_EQ(rows(table()), "a.mov, b.mov");
    put("level.mov", pictures + "/c.mov");
    app->enteredForeground();
    finishWork();
    EXPECT_EQ(rows(table()), "a.mov, b.mov, c.mov");

    put("a.flac", music + "/a.flac");
    put("b.ogg", music + "/b.ogg");
    openSource("iPod Library");
    go("Albums");
    go("Blue");
    top<ViewController>()->setEditing(true);
    go("Second");
    tap(top<ViewController>()->view(), "Delete files");
    ASSERT_TRUE(answer("OK"));
    go("Last");
    put("c.m4a", music + "/c.m4a");
    comeBack();
    EXPECT_EQ(top<FileListViewController>()->selectedFiles().size(), 1) << "whoever chooses isn't disturbed";
    top<ViewController>()->setEditing(false);
    finishWork();
    EXPECT_EQ(rows(table()), "First, Last") << "what was taken out stays out";
}

TEST_F(DeviceListsTest, ComeAlsoToWhoIsQuickToEditThem) {
    put("level.mov", pictures + "/a.mov");
    openSource("My Documents");
    top<ViewController>()->navigationController()->push(new CameraVideosViewController);
    top<ViewController>()->setEditing(true);
    finishWork();
    EXPECT_EQ(rows(table()), "a.mov");
}

TEST_F(DeviceListsTest, TellWhenTheFolderForPicturesCantBeRead) {
    QDir(pictures).removeRecursively();
    openSource("Camera Videos");
    EXPECT_FALSE(answer("Close")) << "A folder that isn't there yet is only empty";
    put("clip.mov", pictures);  // a file in its place: nothing else keeps an administrator out
    openSource("Camera Videos");
    EXPECT_EQ(rows(table()), "");
    EXPECT_TRUE(answer("Close"));
    app->enteredForeground();
    finishWork();
    EXPECT_FALSE(answer("Close")) << "once is enough";
    QFile::remove(pictures);
}

}  // namespace
