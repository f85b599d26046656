#include "app/library/playlists/playlists.h"

#include "app/data/passcodes.h"
#include "app/data/passwords.h"
#include "app/data/resume_records.h"
#include "app/library/playlists/choose_playlist_view_controller.h"
#include "app/library/playlists/playlist_view_controller.h"
#include "app/library/playlists/playlists_view_controller.h"
#include "app/library/playlists/recently_played_view_controller.h"
#include "platform/foundation/property_list.h"
#include "tests/app/library/library_test_screen.h"

namespace {

QVariantMap record(const char* name, const char* path) {
    return {{"MovieName", name}, {"MoviePath", path}};
}

class PlaylistsTest : public LibraryTestScreen {
  protected:
    static PropertyList& store() { return PropertyList::at(LibraryFiles::playlistsFile()); }
    static std::string items(int playlist) {
        QStringList names;
        const QList<PlaylistItem> items = Playlists::all().value(playlist).items;
        for (const PlaylistItem& item : items) names.append(item.title);
        return names.join(' ').toStdString();
    }
    static TableView* pane() { return top<PlaylistsViewController>()->table(); }
};

TEST_F(PlaylistsTest, TakeOverTheOldList) {
    const QString path = LibraryFiles::storeFile(".PlayList.plist");
    const QVariantList old{record("a.avi", "/a.avi"), record("b.avi", "/b.avi")};
    for (int start = 0; start < 2; start++) {  // as if the first one had been ended before the file was gone
        PropertyList::at(path).setList(old);
        EXPECT_EQ(Playlists::all().size(), 1);
        EXPECT_EQ(items(0), "a.avi b.avi");
        EXPECT_FALSE(QFile::exists(path));
    }
    EXPECT_EQ(store().list(), (QVariantList{QVariantMap{{"MovieName", "Default"}, {"MovieDetail", old}}}));
}

TEST_F(PlaylistsTest, KeepWhatOthersHaveWritten) {
    Playlists::add("Evening");
    const int id = Playlists::all()[0].id;
    store().setList(
        {QVariantMap{{"MovieName", "Evening"}, {"MovieDetail", QVariantList{record("a.avi", "/b/a.avi")}}}});
    Playlists::append(id, {{"b.avi", "/b.avi"}});
    EXPECT_EQ(items(0), "a.avi b.avi");
}

TEST_F(PlaylistsTest, DamagedFilesAreSetAside) {
    write(".NewPlaylistSettings.plist", "damaged");
    EXPECT_TRUE(Playlists::all().isEmpty());
    EXPECT_TRUE(Playlists::add("New"));
    EXPECT_EQ(Playlists::all().size(), 1);
    EXPECT_EQ(QDir(root).entryList({"*.damaged"}, QDir::Files | QDir::Hidden).size(), 1);
    touch::settle();
    tap(app->window(), "OK");  // it says so
}

TEST_F(PlaylistsTest, FillFromTheLibrary) {
    for (const char* name : {"a.avi", "b.srt", "Series/1.avi", "Series/1.srt", "Series/Sub/2.avi", "Artist/Album/1.mp3",
                             "Secret/x.avi", "Secret/Sub/y.avi"})
        write(name);
    Passcodes::set(PasscodeOf::folders, "1234");
    Passcodes::setLocked(root + "/Secret/Sub", true);

    openMenu("Sources");
    auto* list = top<LibraryFolderViewController>();
    list->setEditing(true);
    tap(list->view()->window(), "Add to Playlist");
    EXPECT_FALSE(screens().presented()) << "nothing is chosen";
    list->toggleAllSelected();
    tap(list->view()->window(), "Add to Playlist");
    ASSERT_TRUE(touch::waitFor([] { return screens().presented(); }));
    tap(sheet(), "Add Playlist");  // there is none yet
    type(sheet(), "Evening");
    tap(sheet(), "Save");
    EXPECT_EQ(store().list(), (QVariantList{QVariantMap{{"MovieName", "Evening"}}}));
    tapRow(sheet()->findChild<TableView*>(), "Evening");
    EXPECT_EQ(items(0), "1.avi a.avi b.srt") << "not what is locked, nor what holds it";
    list->setEditing(false);

    tap(row(list->table(), "Secret"), "Add to Playlist");
    type(sheet(), "1234");
    ASSERT_TRUE(touch::waitFor([] { return screens().presented() && sheet()->findChild<TableView*>(); }));
    tapRow(sheet()->findChild<TableView*>(), "Evening");
    EXPECT_EQ(items(0), "1.avi a.avi b.srt x.avi");

    tap(row(list->table(), "Artist"), "Add to Playlist");
    EXPECT_TRUE(touch::waitFor([] { return says(app->window(), "There is nothing to play here"); }));
    EXPECT_FALSE(screens().presented());
    Passcodes::set(PasscodeOf::folders, {});
}

TEST_F(PlaylistsTest, PlayInTheirOrder) {
    for (const char* name : {"b", "A10", "a2"}) Playlists::add(name);
    Playlists::append(Playlists::all()[1].id, {{"1.avi", "/1.avi"},
                                               {"1.srt", "smb://me:secret@host/1.srt"},
                                               {"2.avi", "smb://me:secret@host/2.avi"},
                                               {"2.srt", "/2.srt"},
                                               {"3.avi", "/3.avi"},
                                               {"3.nfo", "/3.nfo"},
                                               {"News.m3u8", "http://host/News.m3u8"}});
    QFile stored(store().path());
    ASSERT_TRUE(stored.open(QIODevice::ReadOnly));
    EXPECT_FALSE(stored.readAll().contains("secret"));
    openMenu("Playlists");
    EXPECT_EQ(rows(pane()), "Recently Played, a2, A10, b");
    TableView* playlists = pane();
    tapRow(playlists, "A10");
    TableView* films = top<PlaylistViewController>()->table();
    EXPECT_EQ(touch::cell(films, {0, 2})->detailLabel()->text(), "smb://host/2.avi");
    tapRow(films, "1.srt");
    EXPECT_EQ(playlist(), "nothing");
    tapRow(films, "3.avi");
    EXPECT_EQ(playlist(), "1.avi smb://me@host/2.avi *3.avi http://host/News.m3u8");
    EXPECT_EQ(requestFor({{"Jazz.pls", "/Jazz.pls"}, {"Folk.m3u", "/Folk.m3u"}}, 1, 0).playlist.size(), 2)
        << "stations";

    // The mark stays with what plays, whatever happens around it.
    const auto marked = [](TableView* table) {
        QStringList names;
        for (const RowIndex row : table->visibleRows()) {
            const TableCell* cell = touch::cell(table, row);
            if (cell->accessibleDescription().contains("Playing")) names.append(cell->textLabel()->text());
        }
        return names.join(' ').toStdString();
    };
    player()->showPlaylist();
    touch::settle();
    EXPECT_EQ(marked(playlists) + '/' + marked(films), "A10/3.avi");
    Playlists::remove(Playlists::all()[0].id);
    Playlists::rename(Playlists::all()[0].id, "z");
    Playlists::change(Playlists::all()[1].id, [](QList<PlaylistItem>& items) { items.move(4, 0); });
    touch::settle();
    EXPECT_EQ(rows(playlists), "Recently Played, b, z");
    EXPECT_EQ(marked(playlists) + '/' + marked(films), "z/3.avi");
    PlaybackViewController::play({.playlist = {root + "/3.avi"}});
    player()->showPlaylist();
    touch::settle();
    EXPECT_EQ(marked(playlists) + '/' + marked(films), "/") << "it comes from elsewhere this time";
}

TEST_F(PlaylistsTest, ShowTheirPictures) {
    Playlists::add("Trip");
    const QString onServer = "ftp://me@host/3.png";
    Playlists::append(Playlists::all()[0].id,
                      {{"1.png", "/1.png"}, {"a.avi", "/a.avi"}, {"2.png", "/2.png"}, {"3.png", onServer}});
    openMenu("Playlists");
    tapRow(pane(), "Trip");
    TableView* list = top<PlaylistViewController>()->table();
    tapRow(list, "2.png");
    const auto* viewer = qobject_cast<NavigationController*>(screens().presented());
    ASSERT_TRUE(viewer);
    EXPECT_EQ(viewer->top()->title(), "2 of 3");
    screens().dismiss();

    for (const bool isKept : {false, true}) {  // and refused
        if (isKept) Passwords::noteRefusal(Passwords::accountOf(onServer));
        tapRow(list, "3.png");
        EXPECT_TRUE(touch::waitFor([] { return says(app->window(), "The server asks for the password of me@host."); }));
        tap(app->window(), "Cancel");
        EXPECT_FALSE(screens().presented());
    }
}

TEST_F(PlaylistsTest, GiveLongNamesASecondLineOnlyWhereTheyNeedIt) {
    QList<PlaylistItem> films;
    for (int letters = 34; letters > 15; letters -= 2) films.append({QString(letters, 'n'), "/1.avi"});
    Playlists::add("Evening");
    Playlists::append(Playlists::all()[0].id, films);
    const QSize size = app->window()->size();
    app->window()->resize(390, 844);
    openMenu("Playlists");
    tapRow(pane(), "Evening");
    auto* list = top<PlaylistViewController>();
    expectSecondLinesOnlyWhereNamesNeedThem(list->table());
    list->setEditing(true);
    expectSecondLinesOnlyWhereNamesNeedThem(list->table());
    app->window()->resize(size);
}

TEST_F(PlaylistsTest, AreMadeRenamedAndDeleted) {
    openMenu("Playlists");
    const auto save = [](const char* button, const char* name) {
        tap(app->window(), button);
        type(sheet(), name);
        tap(sheet(), "Save");
    };
    save("Add Playlist", "Evening");
    save("Add Playlist", "Morning");
    EXPECT_EQ(rows(pane()), "Recently Played, Evening, Morning");
    save("Add Playlist", "Morning");
    EXPECT_EQ(Playlists::all().size(), 2);
    tap(app->window(), "OK");  // it says so
    EXPECT_TRUE(sheet()->findChild<TextField*>()->isAncestorOf(app->window()->focusWidget()))
        << "another name can be typed at once";
    tap(sheet(), "Cancel");

    auto* playlists = top<PlaylistsViewController>();
    playlists->setEditing(true);
    tap(row(pane(), "Evening"), "Rename");
    type(sheet(), "Night");
    tap(sheet(), "Save");
    EXPECT_EQ(rows(pane()), "Recently Played, Morning, Night");
    playlists->setEditing(false);

    tapRow(playlists->table(), "Night");
    EXPECT_EQ(screens().panesController()->panes().size(), 2);
    const QRect place = playlists->table()->rowRect({0, 2});
    touch::drag(playlists->table(), place.center(), place.center() - QPoint(150, 0));
    tap(playlists->table(), "Delete");
    EXPECT_EQ(rows(playlists->table()), "Recently Played, Morning");
    EXPECT_EQ(screens().panesController()->panes().size(), 1) << "its films went, the playlists stayed";
}

TEST_F(PlaylistsTest, RecentlyPlayed) {
    PropertyList& recent = PropertyList::at(LibraryFiles::recentlyPlayedFile());
    const auto entry = [](const char* name, const char* url) {
        return QVariantMap{{"RecentPlayedName", name}, {"RecentPlayedUrl", url}};
    };
    recent.setList({entry("1.avi", "/1.avi"), entry("x.srt", "/x.srt"), entry("2.avi", "/Series/2.avi")});
    openMenu("Playlists");
    tapRow(pane(), "Recently Played");
    auto* list = top<RecentlyPlayedViewController>();
    EXPECT_EQ(rows(list->table()), "1.avi, x.srt, 2.avi");
    tapRow(list->table(), "2.avi");
    EXPECT_EQ(playlist(), "1.avi *Series/2.avi");
    player()->closeScreen();
    touch::settle();

    const QRect place = list->table()->rowRect({0, 0});
    touch::drag(list->table(), place.center(), place.center() - QPoint(150, 0));
    tap(list->table(), "Delete");
    EXPECT_EQ(recent.list(), (QVariantList{entry("x.srt", "/x.srt"), entry("2.avi", "/Series/2.avi")}));
    tap(app->window(), "Clear");
    tap(app->window(), "OK");
    EXPECT_TRUE(recent.list().isEmpty());
    EXPECT_TRUE(recent.state() == PropertyList::State::good);

    for (int i = 1; i <= 21; i++) {
        addToRecentPlayedList(QString::number(i) + ".avi", root + QString("/%1.avi").arg(i));
        addToRecentPlayedList("1.avi", root + "/1.avi");
    }
    EXPECT_EQ(recent.list().size(), 20);
    EXPECT_EQ(recent.list().last(), entry("1.avi", "/1.avi")) << "what is played again is the newest";
    openMenu("Sources");
    openMenu("Playlists");
    tapRow(pane(), "Recently Played");
    TableView* table = top<RecentlyPlayedViewController>()->table();
    EXPECT_TRUE(table->rect().contains(table->rowRect({0, 19})));
}

}  // namespace
