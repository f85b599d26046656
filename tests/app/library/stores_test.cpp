/*
 * Checks what the app's stored lists do on a full or read-only disk, with damaged contents, with
 * passwords in addresses and with folders that are locked later. The tests go through menus, rows
 * and buttons as a user would, then compare the labels on screen, the files under root or the
 * playlist with what is expected. Locking takes two steps that belong together, a passcode for
 * folders and a mark on the folder itself.
 */
#include <sys/mount.h>

#include "app/data/passcodes.h"
#include "app/data/resume_records.h"
#include "app/library/playlists/playlist_view_controller.h"
#include "app/library/playlists/playlists_view_controller.h"
#include "app/library/playlists/recently_played_view_controller.h"
#include "platform/foundation/property_list.h"
#include "platform/ui/controls/label.h"
#include "tests/app/library/library_test_screen.h"

namespace {

class StoresTest : public LibraryTestScreen {
  protected:
    // Lets the screen settle first, so that a message just raised is counted. Hidden labels don't
    // count, so a message closed with OK is gone from the next count.
    static int timesShown(const QString& text) {
        touch::settle();
        const QList<Label*> labels = app->window()->findChildren<Label*>();
        return int(std::count_if(labels.begin(), labels.end(),
                                 [&](Label* label) { return label->isVisible() && label->text().contains(text); }));
    }
    void lockSecret() const {
        Passcodes::set(PasscodeOf::folders, "1234");
        Passcodes::setLocked(root + "/Secret", true);
    }
    void openPlaylist(const char* name) const {
        openMenu("Playlists");
        tapRow(top<PlaylistsViewController>()->table(), name);
    }
};

TEST_F(StoresTest, AFullDiskIsMentionedOnceAndKeepsThePasscode) {
    // Covers root with a disk of 65536 bytes, which needs the right to mount.
    if (mount("vesmira", qPrintable(root), "tmpfs", 0, "size=64k") != 0) GTEST_SKIP() << "no disk can be mounted here";
    // MNT_DETACH takes the disk away even while files on it are open, and the guard does so after
    // a failed ASSERT, too.
    const auto unmount = qScopeGuard([this] { umount2(qPrintable(root), MNT_DETACH); });
    write("a.avi");
    Passcodes::set(PasscodeOf::application, "1234");
    // 100000 bytes are more than the whole disk holds, so nothing is left for the stores.
    write(".filler", QByteArray(100000, 'x'));
    openMenu("Settings");
    TableView* settings = sheet()->findChild<TableView*>();
    row(settings, "Simple Player Screen")->switchControl()->toggle();
    EXPECT_FALSE(row(settings, "Simple Player Screen")->isChecked()) << "it couldn't be stored";
    ResumeRecords::save(root + "/a.avi", {7, 100});
    // Two saves have failed by now, the switch and the resume record, yet there is one message.
    EXPECT_EQ(timesShown("The disk is full"), 1);
    tap(app->window(), "OK");
    tap(sheet(), "Close");
    // The passcode was stored while there was room, and the failed saves after it mustn't cost it.
    EXPECT_TRUE(Passcodes::isSet(PasscodeOf::application));

    QFile::remove(root + "/.filler");
    EXPECT_TRUE(SettingsStore::setOn("SimpleUI", true));
    openMenu("Sources");
    auto* list = top<LibraryFolderViewController>();
    ASSERT_TRUE(touch::waitFor([&] { return list->table()->rowCount(0) == 1; }, 30000));
    // From here on writing fails because the disk is read-only, no longer for want of room.
    ASSERT_EQ(mount("", qPrintable(root), "", MS_REMOUNT | MS_RDONLY, ""), 0);
    list->setEditing(true);
    list->toggleAllSelected();
    tap(app->window(), "Cut files");
    EXPECT_EQ(timesShown("couldn't be cut"), 1);
    // The earlier message was closed with OK, so this one is new.
    EXPECT_EQ(timesShown("The disk is full"), 1);
    tap(app->window(), "OK");
    list->setEditing(false);
}

TEST_F(StoresTest, DamagedOnesStartAnewAndSaySo) {
    write(".Playing.plist", "");
    ResumeRecords::save(root + "/a.avi", {7, 100});
    EXPECT_TRUE(ResumeRecords::find(root + "/a.avi"));
    EXPECT_EQ(timesShown(".Playing.plist"), 1);
    tap(app->window(), "OK");

    // This is a readable property list, but its root is an array where the settings need keys.
    write(".Settings.plist", "<plist><array/></plist>");
    SettingsStore::complete();
    EXPECT_EQ(SettingsStore::file().value("DownloadPath"), "/") << "as at the first start";
    EXPECT_EQ(timesShown(".Settings.plist"), 1);
    tap(app->window(), "OK");
}

TEST_F(StoresTest, HoldNoPasswords) {
    // The password has an @ of its own. Cutting the address at the first @ would leave
    // "cret@host", which the search for "cret" finds as well.
    const QString address = "ftp://me:se@cret@host/a.avi";
    // Puts a record with the password in the list beforehand, so that saving the same address has
    // to clean up the old one, too.
    PropertyList::at(root + "/.Playing.plist").setList({QVariantMap{{"FilePath", address}}});
    ResumeRecords::save(address, {7, 100});
    addToRecentPlayedList(address, address);
    SettingsStore::set("BrowserStartPage", address);
    for (const char* name : {"/.Playing.plist", "/.RecentPlayed.plist", "/.Settings.plist"}) {
        QFile file(root + name);
        ASSERT_TRUE(file.open(QIODevice::ReadOnly)) << name;
        EXPECT_FALSE(file.readAll().contains("cret")) << name;
    }
}

TEST_F(StoresTest, RecentlyPlayedLeavesOutWhatWasLockedSince) {
    // Sub shows that the lock reaches deeper folders, Secret2 that a folder whose name merely
    // begins alike stays open.
    for (const char* name : {"Secret/Sub/x.avi", "a.avi", "Secret2/b.avi"})
        addToRecentPlayedList(QFileInfo(name).fileName(), root + '/' + name);
    // While Secret is locked, a.avi is the first row though x.avi comes before it in the list.
    // Deleting row 0 must therefore take a.avi and leave "x.avi, b.avi"; the second round takes
    // b.avi and leaves x.avi.
    for (const auto& [shown, left] : {std::pair("a.avi, b.avi", "x.avi, b.avi"), {"b.avi", "x.avi"}}) {
        lockSecret();
        openPlaylist("Recently Played");
        TableView* table = top<RecentlyPlayedViewController>()->table();
        EXPECT_TRUE(touch::waitFor([&] { return rows(table) == shown; }));
        const QPoint first = table->rowRect({0, 0}).center();
        touch::drag(table, first, first - QPoint(150, 0));
        tap(table, "Delete");
        Passcodes::setLocked(root + "/Secret", false);
        openMenu("Sources");
        openPlaylist("Recently Played");
        EXPECT_EQ(rows(top<RecentlyPlayedViewController>()->table()), left);
        openMenu("Sources");
    }
}

TEST_F(StoresTest, PlaylistsAskForThePasscode) {
    Playlists::add("Evening");
    Playlists::append(Playlists::all()[0].id, {{"x.avi", "/Secret/x.avi"}, {"a.avi", "/a.avi"}, {"b.avi", "/b.avi"}});
    lockSecret();
    openPlaylist("Evening");
    TableView* table = top<PlaylistViewController>()->table();
    tapRow(table, "a.avi");
    // The star marks what is playing. The locked x.avi is left out without a question, since it
    // wasn't the one tapped.
    ASSERT_TRUE(plays("*a.avi b.avi"));
    player()->closeScreen();
    tapRow(table, "x.avi");
    EXPECT_TRUE(touch::waitFor([] { return screens().presented(); }));
    EXPECT_EQ(playlist(), "nothing");
    type(sheet(), "1234");
    ASSERT_TRUE(touch::waitFor([] { return player(); }, 30000));
    // With the passcode given, the list holds the locked file as well.
    EXPECT_EQ(playlist(), "*Secret/x.avi a.avi b.avi");
}

}  // namespace
