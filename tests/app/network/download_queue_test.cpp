/*
 * Tests the download queue against a server that lives in the fixture: a transport function that
 * needs a permit from a semaphore for every byte of a ten-byte film. Flags make that server
 * unreachable, forbidding, crowded or silent while a transfer runs. A test adds rows, releases
 * bytes, waits until a row reaches a status, and then compares the files, the stored list and the
 * alerts. Tests about full or missing disks mount small ones and are skipped where that isn't
 * possible.
 */
#include <sys/mount.h>

#include <QScopeGuard>
#include <QSemaphore>
#include <filesystem>

#include "app/data/arriving_files.h"
#include "app/data/passcodes.h"
#include "app/data/passwords.h"
#include "app/network/downloads/download_cell.h"
#include "app/network/downloads/downloads_view_controller.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/disks.h"
#include "platform/foundation/notification_center.h"
#include "platform/foundation/property_list.h"
#include "tests/app/network/network_test_screen.h"
#include "tests/support/disk.h"

namespace {

// Ten different digits, so a byte that is lost, doubled or put in the wrong place shows in a
// comparison.
const QByteArray film = "0123456789";

// A server that sends a byte whenever the test lets it.
class DownloadQueueTest : public NetworkTestScreen {
  protected:
    void SetUp() override {
        NetworkTestScreen::SetUp();
        restart();
    }
    // Ends the old queue before the new one is made, so that two never work on the same list. The
    // new one starts from what is stored under root, which lets tests write a list first and then
    // restart.
    void restart() {
        queue.reset();
        // Plays one visit to the server. The checks come in the order in which a visit can fail:
        // no connection, no permission, no room, wrong login, and then trouble with the file or in
        // the middle of the transfer.
        const auto fetch = [this](const DownloadRecord& row, const QString& password, DownloadFile& file,
                                  std::stop_token stop) -> Failure {
            if (isAway) return FailureCode::serverUnreachable;
            if (isForbidden) return FailureCode::serverForbids;
            // The visitor is counted before the limit is checked, and the guard takes it off again
            // on every way out. With mostVisitors at 2, a third raises the count to 3, is told
            // that the server is busy and lowers it to 2.
            const bool hasRoom = ++visitors <= mostVisitors;
            const auto leave = qScopeGuard([this] { --visitors; });
            if (!hasRoom) return FailureCode::serverBusy;
            // Rows without a user name get in without a password. The refusals are counted so that
            // a test can tell whether a wrong password was sent twice.
            if (!row.remoteUsername.isEmpty() && password != "geheim") {
                refusals++;
                return FailureCode::noAccess;
            }
            // Begins at the size the file has already, which is how a paused download goes on. If
            // begin refuses, the reason is in the file's own failure, so none is returned here.
            if (!file.begin(file.size(), total, nameOnServer)) return {};
            while (file.size() < film.size()) {
                // Waits in steps of 5 ms, so that a server gone away or a request to stop is
                // noticed without a byte. A deaf transfer ignores the request until the next byte
                // comes.
                while (!bytes.tryAcquire(1, 5)) {
                    if (isAway) return FailureCode::serverLost;
                    if (stop.stop_requested() && !deaf) return FailureCode::stopped;
                }
                // The size of the file picks the next byte of the film. After a request to stop,
                // the byte in hand is still written before the loop ends.
                if (!file.write(film.constData() + file.size(), 1) || stop.stop_requested()) break;
            }
            while (isMute && !stop.stop_requested()) QThread::msleep(5);
            // A curt server breaks off even after the last byte.
            return isCurt ? FailureCode::serverLost : FailureCode::none;
        };
        queue.emplace(Transports{{"SMB", fetch}});
    }
    // A deaf transfer would ignore the request to stop and keep waiting for a byte, so it gets its
    // hearing back before the queue goes.
    void TearDown() override {
        deaf = false;
        queue.reset();
    }

    // Returns the path that the queue has chosen, which can differ from the name when that is
    // taken or unfit.
    QString add(const QString& name) { return queue->add({{"SMB", "smb://nas/films/" + name}, name}); }
    // Looks the row up anew at each try, since rows may change their path or vanish meanwhile.
    bool reaches(const QString& path, DownloadStatus status) {
        return waitFor([&] { return queue->find(path) && queue->find(path)->status == status; });
    }

    // Shared by all transfers. Permits that nobody has used stay for the next one, so the tests
    // count what they release.
    QSemaphore bytes;
    // Atomic because the test changes them while transfers read them. total and nameOnServer are
    // plain, so change those when no transfer is at work.
    std::atomic<bool> deaf = false, isAway = false, isForbidden = false, isCurt = false, isMute = false;
    std::atomic<int> visitors = 0, mostVisitors = 100, refusals = 0;
    qint64 total = film.size();
    QString nameOnServer;
    // Declared last and so destroyed first, while the members that its transport uses still exist.
    std::optional<DownloadQueue> queue;
};

TEST_F(DownloadQueueTest, GivesEachDownloadASafeNameOfItsOwn) {
    write("a.avi");
    write("a(1).avi");
    write("README");
    // a.avi and a(1).avi are taken, so the next is a(2).avi; README has no ending, so its number
    // goes to the end. Folders in a name are dropped, a leading dot goes so that no hidden store
    // can be hit, and ".." leaves nothing, which gives "download".
    const std::pair<const char*, const char*> cases[] = {
        {"a.avi", "/a(2).avi"},    {"README", "/README(1)"},
        {"../../b.avi", "/b.avi"}, {".folderpwdconfig.plist", "/folderpwdconfig.plist"},
        {"..", "/download"},
    };
    bytes.release(100);
    for (const auto& [name, path] : cases) {
        add(name);
        EXPECT_TRUE(reaches(path, DownloadCompleted)) << path;
    }
    // A missing folder is made, a missing slash and a trailing blank are mended, and a path that
    // leads out of root falls back to root itself.
    for (const auto& [folder, path] :
         {std::pair{"/New", "/New/c"}, {"Films/New ", "/Films/New/c"}, {"/../Out", "/c"}}) {
        SettingsStore::set("DownloadPath", folder);
        add("c");
        EXPECT_TRUE(reaches(path, DownloadCompleted)) << path;
    }
}

TEST_F(DownloadQueueTest, TakesTheNameThatTheServerGives) {
    // The given name loses its folders, too, and replaces the asked one even when that has a
    // longer ending. The row moves to the new path, so it is looked for there.
    const struct {
        const char *asked, *given, *path;
    } cases[] = {
        {"get.php", "../Film.mkv", "/Film.mkv"},
        {"Song.mp3.html", "Song.mp3", "/Song.mp3"},
        {"Film 2.mp4", "Film 2", "/Film 2.mp4"},  // without the ending it would be none
    };
    for (const auto& [asked, given, path] : cases) {
        nameOnServer = given;
        bytes.release(10);
        add(asked);
        ASSERT_TRUE(reaches(path, DownloadCompleted)) << path;
        EXPECT_EQ(contentOf(root + path), film);
    }
    // Nothing may be left behind under the names that were asked for.
    EXPECT_EQ(filesIn(), "Film 2.mp4 Film.mkv Song.mp3");
}

TEST_F(DownloadQueueTest, FillsAFolderWhoseNameIsntUtf8) {
    // The byte EB is ë in Latin-1 but no valid UTF-8 here. The app calls the folder "/Zoë" and has
    // to find this one instead of making a second beside it.
    const std::string folder = root.toStdString() + "/Zo\xEB";
    const auto clean = qScopeGuard([&] { std::filesystem::remove_all(folder); });
    ASSERT_TRUE(std::filesystem::create_directory(folder));
    SettingsStore::set("DownloadPath", "/Zoë");
    nameOnServer = "Film.mkv";
    bytes.release(10);
    add("get.php");
    ASSERT_TRUE(reaches("/Zoë/Film.mkv", DownloadCompleted));
    EXPECT_EQ(std::filesystem::file_size(folder + "/Film.mkv"), 10);
    EXPECT_EQ(DiskNames::entriesIn(root + "/Zoë").size(), 1);
}

TEST_F(DownloadQueueTest, ResumesOnlyWhenTheOldTransferHasEnded) {
    deaf = true;
    const QString path = add("a.avi");
    ASSERT_TRUE(reaches(path, DownloadRunning));
    queue->pause(path);
    // The deaf transfer is still waiting for a byte, so the row stays queued. Two transfers in one
    // file would spoil it.
    queue->resume(path);
    touch::settle(50);
    EXPECT_EQ(queue->find(path)->status, DownloadQueued);
    // The old transfer takes one byte and ends, the new one needs the other nine; 20 is enough for
    // both.
    bytes.release(20);
    ASSERT_TRUE(reaches(path, DownloadCompleted));
    EXPECT_EQ(contentOf(root + path), film);
    EXPECT_EQ(closeAlert(), "no alert");
}

TEST_F(DownloadQueueTest, GoesOnInAFileThatIsMoved) {
    const QString path = add("a.avi"), moved = "/Series/One.avi";
    // After four bytes the transfer waits with its file open, so the move happens in the middle of
    // it.
    bytes.release(4);
    ASSERT_TRUE(waitFor([&] { return contentOf(root + path).size() == 4; }));
    ASSERT_TRUE(QDir(root).mkdir("Series") && QFile::rename(root + path, root + moved));
    // Renaming on the disk tells the queue nothing; this passes the new path on to whatever keeps
    // paths.
    PathRecords::follow({{root + path, root + moved}});
    ASSERT_TRUE(reaches(moved, DownloadRunning));
    EXPECT_TRUE(ArrivingFiles::hold(moved)) << "for whoever plays it";
    DownloadCell cell;
    cell.showRecord(*queue->find(moved));
    EXPECT_EQ(cell.textLabel()->text(), "One.avi");
    queue->pause(moved);
    ASSERT_TRUE(waitFor([&] { return queue->isIdle(); }));
    // Once paused, the file still counts as incomplete, but nobody can hold it to wait for more.
    EXPECT_TRUE(ArrivingFiles::lackRest(moved) && !ArrivingFiles::hold(moved));
    queue->resume(moved);
    // Four bytes are there already, so these six complete the film only if it goes on where it
    // stopped.
    bytes.release(6);
    ASSERT_TRUE(reaches(moved, DownloadCompleted));
    EXPECT_FALSE(ArrivingFiles::lackRest(moved));
    EXPECT_EQ(contentOf(root + moved), film);
    EXPECT_EQ(queue->rows().size(), 1);
}

TEST_F(DownloadQueueTest, AFolderOfManyMovesAtOnce) {
    ASSERT_TRUE(QDir(root).mkdir("Films"));
    SettingsStore::set("DownloadPath", "/Films");
    bytes.release(30);
    for (const char* name : {"a.avi", "b.avi", "c.avi"}) add(name);
    // Once the queue is idle no download can post the notification any more, so the count belongs
    // to the move alone.
    ASSERT_TRUE(waitFor([&] { return queue->isIdle(); }));
    int changes = 0;
    NotificationCenter::defaultCenter().addObserver(&changes, "NewDownloadFile", [&](auto&&) { changes++; });
    ASSERT_TRUE(QDir(root).rename("Films", "Seen"));
    PathRecords::follow({{root + "/Films", root + "/Seen"}});
    EXPECT_TRUE(reaches("/Seen/a.avi", DownloadCompleted) && queue->find("/Seen/b.avi") && queue->find("/Seen/c.avi"));
    EXPECT_EQ(changes, 1) << "each stores the whole list";
    NotificationCenter::defaultCenter().removeObserver(&changes);
}

TEST_F(DownloadQueueTest, TheTwentyFirstWaitsForItsTurn) {
    QStringList paths;
    // Twenty-one rows ask for the same name before any file exists, so the paths must differ by
    // the rows alone.
    for (int i = 0; i < 21; i++) paths.append(add("a.avi"));
    for (int i = 0; i < 20; i++) ASSERT_TRUE(reaches(paths[i], DownloadRunning));
    EXPECT_EQ(queue->find(paths[20])->status, DownloadQueued);
    // A file appears with its first byte, so this single byte tells which of the twenty running
    // rows got it.
    bytes.release(1);
    const auto hasFile = [&](const QString& path) { return QFile::exists(root + path); };
    ASSERT_TRUE(waitFor([&] { return std::ranges::any_of(paths, hasFile); }));
    const QString begun = *std::ranges::find_if(paths, hasFile);
    // The file is incomplete and goes with its row, and the place that gets free lets the last one
    // begin.
    queue->remove(begun);
    EXPECT_TRUE(waitFor([&] { return !hasFile(begun); }));
    // The twenty that are left need at most 200 bytes.
    bytes.release(300);
    ASSERT_TRUE(reaches(paths[20], DownloadCompleted));
    queue->remove(paths[20]);
    EXPECT_EQ(contentOf(root + paths[20]), film) << "a complete file outlives its row";
}

TEST_F(DownloadQueueTest, WaitsForRoomOnAServerThatTakesFewAtATime) {
    mostVisitors = 2;
    QStringList paths;
    for (int i = 0; i < 5; i++) paths.append(add("a.avi"));
    // Rows that were told the server is busy wait without an alert, so just two of the five are
    // running.
    const auto isUnderWay = [&](const QString& path) { return queue->find(path)->status == DownloadRunning; };
    ASSERT_TRUE(waitFor([&] { return std::ranges::count_if(paths, isUnderWay) == mostVisitors; }));
    // Five films of ten bytes use up all 50 permits, so the rows added later can't finish before
    // the next release.
    bytes.release(50);
    for (const QString& path : paths) EXPECT_TRUE(reaches(path, DownloadCompleted));
    EXPECT_EQ(closeAlert(), "no alert");

    // The queue has learnt that two is the limit and must try again to find that there is room for
    // three.
    mostVisitors = 3;
    paths = {add("a.avi"), add("a.avi"), add("a.avi")};
    EXPECT_TRUE(waitFor([&] { return std::ranges::count_if(paths, isUnderWay) == mostVisitors; }))
        << "it has more room";
    bytes.release(50);
    for (const QString& path : paths) EXPECT_TRUE(reaches(path, DownloadCompleted));
}

TEST_F(DownloadQueueTest, APasswordThatMayBeWrongIsAskedForAndNotSentAgain) {
    const DownloadRecord ofAnn{.downloadType = "SMB", .fileURL = "smb://nas/films/a.avi", .remoteUsername = "ann"};
    const QString path = queue->add({ofAnn, "a.avi", "falsch"});
    ASSERT_TRUE(reaches(path, DownloadStopped) && waitFor(alert));
    closeAlert();
    // Resuming must bring up the question again without sending "falsch" a second time, which is
    // why refusals stays at 1.
    queue->resume(path);
    ASSERT_TRUE(reaches(path, DownloadStopped) && waitFor(alert));
    EXPECT_EQ(refusals, 1);
    alert()->findChild<TextField*>()->setText("geheim");
    tap(alert(), "Connect");
    bytes.release(10);
    EXPECT_TRUE(reaches(path, DownloadCompleted));
}

TEST_F(DownloadQueueTest, GoesOnWhenACrowdedServerHasRefusedSomebodyElse) {
    const DownloadRecord ofAnn{.downloadType = "SMB", .fileURL = "smb://nas/films/a.avi", .remoteUsername = "ann"};
    const QString first = queue->add({ofAnn, "a.avi", "geheim"});
    ASSERT_TRUE(reaches(first, DownloadRunning));
    Passwords::noteRefusal({"smb", "nas", "ann"});  // by the list of its folders
    // Nobody types a password in this test, so this row can complete only by waiting and then
    // using the login that works for the first.
    const QString next = queue->add({ofAnn, "b.avi"});
    ASSERT_TRUE(waitFor([&] { return !queue->find(next)->mayBeginAnew; })) << "it has been its turn";
    bytes.release(20);
    EXPECT_TRUE(reaches(first, DownloadCompleted) && reaches(next, DownloadCompleted));
}

TEST_F(DownloadQueueTest, AServerThatIsAwayIsAskedAgainUnlessSomebodyStopsIt) {
    isAway = true;
    const QString path = add("a.avi"), paused = add("b.avi");
    // A row that waits for its server has a failure but is no longer being transferred.
    const auto waits = [&](const QString& path) {
        return waitFor([&] { return queue->isIdle() && !queue->find(path)->failure.empty(); });
    };
    ASSERT_TRUE(waits(path) && waits(paused));
    EXPECT_EQ(closeAlert(), "no alert");
    DownloadCell cell;
    cell.showRecord(*queue->find(path));
    EXPECT_EQ(cell.detailLabel()->text(), "Waiting: The server can't be reached.");
    queue->resume(path);
    ASSERT_TRUE(waits(path));

    // The server comes back after this. The 20 bytes would do for both films, so the paused row
    // stays stopped because of the pause and not for want of bytes.
    queue->pause(paused);
    isAway = false;
    bytes.release(20);
    EXPECT_TRUE(reaches(path, DownloadCompleted));
    EXPECT_EQ(queue->find(paused)->status, DownloadStopped);
}

TEST_F(DownloadQueueTest, ItsListHasRoomForWhatEachRowWaitsFor) {
    QStringList paths;
    for (int i = 0; i < 10; i++) paths.append(add(QStringLiteral("%1.avi").arg(i)));
    openMenu("Downloader");
    auto* screen = screens().menuViewController()->view()->findChild<DownloadsViewController*>();
    const TableView* table = screen->table();
    touch::settle();
    // The rows were laid out at their plain height while nothing had failed. Resumed with the
    // server away, each gets a line about what it waits for and must grow, the first as well as
    // the last.
    isAway = true;
    for (const QString& path : paths) queue->pause(path);
    ASSERT_TRUE(waitFor([&] { return queue->isIdle(); }));
    for (const QString& path : paths) queue->resume(path);
    const auto isHigh = [&](int row) { return table->rowRect({0, row}).height() > measure::row; };
    EXPECT_TRUE(waitFor([&] { return isHigh(0) && isHigh(9); }));
    screen->dismiss();
}

TEST_F(DownloadQueueTest, DeletesTheOneThatWasPressedThoughAnotherWithItsNameHasGone) {
    QStringList paths;
    // Three folders give three rows that all read "a.avi", so only the path tells them apart.
    for (const char* folder : {"/1", "/2", "/3"}) {
        SettingsStore::set("DownloadPath", folder);
        paths.append(add("a.avi"));
    }
    openMenu("Downloader");
    auto* screen = screens().menuViewController()->view()->findChild<DownloadsViewController*>();
    touch::rest();
    QWidget* button = touch::button(touch::cell(screen->table(), {0, 1}), "Delete");
    const QPoint place = touch::inWindow(button, button->rect().center());
    // Press and release are sent separately, because the first row has to go while the finger is
    // down. The rows move up, and the button must still mean the row that it was pressed on.
    QTest::mousePress(button->window()->windowHandle(), Qt::LeftButton, {}, place);
    queue->remove(paths[0]);
    ASSERT_TRUE(waitFor([&] { return screen->table()->rowCount(0) == 2; }));
    QTest::mouseRelease(button->window()->windowHandle(), Qt::LeftButton, {}, place);
    touch::rest();
    touch::tap(touch::button(button->window(), "OK"));
    EXPECT_FALSE(queue->find(paths[1]));
    EXPECT_TRUE(queue->find(paths[2]));
    screen->dismiss();
}

TEST_F(DownloadQueueTest, AFileThatEndsEarlyOrHasShrunkIsNotWhole) {
    // The server promises 12 bytes and sends 10 without an error, so the queue itself has to
    // notice that two are missing.
    total = 12;
    bytes.release(10);
    const QString path = add("a.avi");
    const auto waitsFor = [&](FailureCode code) {
        return waitFor([&] { return queue->find(path)->failure.code == code; }) &&
               queue->find(path)->status == DownloadQueued;
    };
    EXPECT_TRUE(waitsFor(FailureCode::connectionLost));
    // Now the whole is said to be smaller than the ten bytes on the disk. The file can't be the
    // same any more, and what is there must be left alone.
    total = 4;
    queue->resume(path);
    EXPECT_TRUE(waitsFor(FailureCode::fileChanged));
    EXPECT_EQ(contentOf(root + path), film);
}

TEST_F(DownloadQueueTest, AFileIsWholeWithItsLastByteThoughTheServerNeverSaysSo) {
    // All ten of ten bytes are there, so the lost connection afterwards doesn't matter.
    isCurt = true;
    bytes.release(10);
    EXPECT_TRUE(reaches(add("a.avi"), DownloadCompleted));

    // Nobody has to wait until it is given up.
    isMute = true;
    bytes.release(10);
    const QString mute = add("mute.avi");
    ASSERT_TRUE(waitFor([&] { return queue->find(mute)->hasFile && contentOf(root + mute) == film; }));
    // The transfer hasn't returned yet, but with this size the row is known to be whole, and
    // removing it must leave the file.
    queue->noteSizes({{mute, 10}});
    queue->remove(mute);
    EXPECT_TRUE(waitFor([&] { return queue->isIdle(); }));
    isMute = false;
    EXPECT_EQ(contentOf(root + mute), film);

    // Whoever ended Vesmira just then finds it in the list.
    QVariantList stored;
    // Writes a file of the given size and a stored row that expects another or the same, as if the
    // app had ended in the middle.
    const auto wasStopped = [&](const char* name, qsizetype bytes, qint64 expected) {
        write(name, film.left(bytes));
        stored.append(QVariantMap{{"DownloadType", "SMB"},
                                  {"FileURL", QString("smb://nas/%1").arg(name)},
                                  {"FilePath", QString("/%1").arg(name)},
                                  {"FileDesiredLen", expected}});
    };
    // Ten of ten is complete. Five of ten isn't, a length of -1 is unknown and proves nothing, and
    // an empty file isn't taken for a finished one.
    wasStopped("whole.avi", 10, 10);
    wasStopped("half.avi", 5, 10);
    wasStopped("unknown.avi", 10, -1);
    wasStopped("empty.avi", 0, 0);
    PropertyList::at(root + "/.Downloading.plist").setList(stored);
    // With the server away no transfer can complete a row, so the sizes alone must decide.
    isAway = true;
    restart();
    openMenu("Downloader");
    EXPECT_TRUE(reaches("/whole.avi", DownloadCompleted));
    for (const char* path : {"/half.avi", "/unknown.avi", "/empty.avi"})
        EXPECT_EQ(queue->find(path)->status, DownloadStopped) << path;
    queue->remove("/whole.avi");
    EXPECT_EQ(contentOf(root + "/whole.avi"), film);
    screens().dismiss();
}

TEST_F(DownloadQueueTest, OnlyTheUserBringsADeletedFileBack) {
    const QString path = add("a.avi");
    // Compares with the first four bytes, so after the deletion the film has to begin at its start
    // again.
    const auto hasBegun = [&] { return waitFor([&] { return contentOf(root + path) == film.left(4); }); };
    const auto isOver = [&] {
        return reaches(path, DownloadStopped) && !QFile::exists(root + path) &&
               closeAlert() == "a.avi couldn't be downloaded. | The file was deleted meanwhile.";
    };
    bytes.release(4);
    ASSERT_TRUE(hasBegun());
    QFile::remove(root + path);
    // The transfer notices that its file is gone when it has another byte to write.
    bytes.release(1);
    EXPECT_TRUE(isOver());

    queue->resume(path);
    bytes.release(4);
    ASSERT_TRUE(hasBegun());
    // Losing the server leaves the row queued, so the queue will try again by itself. That try
    // must not bring back a file that was deleted in between.
    isAway = true;
    ASSERT_TRUE(reaches(path, DownloadQueued));
    QFile::remove(root + path);
    isAway = false;
    bytes.release(10);
    EXPECT_TRUE(isOver());
}

TEST_F(DownloadQueueTest, AFilmThatWasDeletedGetsItsNameAgain) {
    for (int i = 0; i < 2; i++) {
        bytes.release(10);
        add("a.avi");
        ASSERT_TRUE(waitFor([&] { return queue->isIdle(); }));
        EXPECT_EQ(contentOf(root + "/a.avi"), film);
        // The new download takes over the row of the deleted film, along with its name.
        EXPECT_EQ(queue->rows().size(), 1);
        QFile::remove(root + "/a.avi");
    }
}

TEST_F(DownloadQueueTest, GoesOnWhenItsCardIsThereAgain) {
    const SmallDisk card(64);
    if (!card.isMounted()) GTEST_SKIP() << "no disk can be mounted";
    // The card is mounted elsewhere and bound to root/Card. Unbinding it is like pulling it out:
    // the folder stays, empty, and the contents come back with the next bind.
    const QByteArray place = QFile::encodeName(root + "/Card"), disk = QFile::encodeName(card.path());
    const auto putIn = [&] { return mount(disk, place, "", MS_BIND, "") == 0; };
    const auto takeOut = qScopeGuard([&] { umount2(place, MNT_DETACH); });
    ASSERT_TRUE(QDir().mkpath(root + "/Card") && putIn());
    SettingsStore::set("DownloadPath", "/Card");
    const QString path = add("a.avi");
    bytes.release(4);
    ASSERT_TRUE(waitFor([&] { return queue->find(path)->hasFile; }));
    queue->pause(path);
    ASSERT_TRUE(waitFor([&] { return queue->isIdle(); }));
    // The row has its file from the first byte on, so the pause may come before all four are
    // written. The test keeps what there is instead of expecting a number.
    const QByteArray half = contentOf(root + path);

    umount2(place, MNT_DETACH);
    queue->resume(path);
    // Without this check the download would begin again in the empty folder beneath the card.
    ASSERT_TRUE(waitFor([&] { return queue->find(path)->failure.code == FailureCode::diskAway; }));
    EXPECT_EQ(queue->find(path)->status, DownloadQueued);
    EXPECT_EQ(filesIn("Card"), "");
    ASSERT_TRUE(putIn());
    EXPECT_EQ(contentOf(root + path), half);
    bytes.release(10);
    queue->resume(path);
    ASSERT_TRUE(reaches(path, DownloadCompleted));
    EXPECT_EQ(contentOf(root + path), film);
    EXPECT_EQ(filesIn("Card"), "a.avi");
}

TEST_F(DownloadQueueTest, WhatIsDeletedOnAFullDiskStaysDeleted) {
    const SmallDisk disk(64, root);
    if (!disk.isMounted()) GTEST_SKIP() << "no disk can be mounted";
    // The disk now covers root and the list that was there, so the queue has to start with the
    // list on the new disk.
    restart();
    // Reads the stored list and not the queue, since a row that vanished only in memory would
    // return at the next start.
    const auto rowsInFile = [&] { return PropertyList::at(root + "/.Downloading.plist").list().size(); };
    for (const bool isPaused : {false, true}) {
        const QString path = add("a.avi");
        bytes.release(1);
        ASSERT_TRUE(waitFor([&] { return queue->find(path)->hasFile; }));
        if (isPaused) queue->pause(path);
        ASSERT_TRUE(!isPaused || waitFor([&] { return queue->isIdle(); }));
        QFile film(root + path);
        // Appends to the download's own file until nothing fits. Unbuffered, so that a write fails
        // at once when the disk is full.
        ASSERT_TRUE(film.open(QIODevice::Append | QIODevice::Unbuffered));
        while (film.write(QByteArray(4096, 'x')) > 0) continue;
        film.close();
        ASSERT_EQ(rowsInFile(), 1);
        queue->remove(path);
        // The list can be saved once the deleted file has given its room back, so the queue has to
        // try again after a first failure.
        EXPECT_TRUE(waitFor([&] { return rowsInFile() == 0; })) << isPaused;
        EXPECT_EQ(filesIn(), "");
        closeAlert();  // at first the list couldn't be saved
    }
}

TEST_F(DownloadQueueTest, LeavesRoomForTheStores) {
    const SmallDisk disk(16 << 10, root);
    if (!disk.isMounted()) GTEST_SKIP() << "no disk can be mounted";
    restart();
    // 15 of the 16 MiB would leave too little for the stores, so the file is refused before it
    // begins.
    total = 15 << 20;
    bytes.release(1);
    ASSERT_TRUE(reaches(add("a.avi"), DownloadStopped));
    EXPECT_EQ(closeAlert(), "a.avi couldn't be downloaded. | There is no room left on this disk.");
    // Has root treated as a FAT disk, whose files end one byte below 4 GiB. The alert names that
    // limit and not the missing room, since waiting for room wouldn't help.
    fatPlace = root.toUtf8();
    total = 4LL << 30;
    bytes.release(1);
    ASSERT_TRUE(reaches(add("b.avi"), DownloadStopped));
    EXPECT_EQ(closeAlert(), "b.avi couldn't be downloaded. | This disk takes no files of 4 GB or more.");
    fatPlace.clear();
    EXPECT_EQ(filesIn(), "");

    // With a length of -1 nothing can be refused at the start, so write itself has to stop while
    // there is still room for the stores.
    DownloadFile ofUnknownLength({.filePath = "/b.avi"}, [](auto&&...) {});
    ASSERT_TRUE(ofUnknownLength.begin(0, -1));
    const QByteArray block(100'000, 'x');
    while (ofUnknownLength.write(block.data(), block.size())) continue;
    EXPECT_EQ(ofUnknownLength.failure().code, FailureCode::diskFull);
    EXPECT_EQ(ofUnknownLength.size(), QFileInfo(root + "/b.avi").size());
    EXPECT_GT(ofUnknownLength.size(), 8 << 20);
    EXPECT_GT(Disks::roomAt(root), 1 << 20);
}

TEST_F(DownloadQueueTest, WhoBeginsLaterLeavesTheOthersTheirRoom) {
    const SmallDisk disk(16 << 10, root);
    if (!disk.isMounted()) GTEST_SKIP() << "no disk can be mounted";
    // Announces 5 MiB but writes one byte, so the disk stays nearly empty and a refusal can come
    // only from what the others have announced.
    const auto begins = [](DownloadFile& file) { return file.begin(file.size(), 5 << 20) && file.write("x", 1); };
    const auto rowOf = [](const char* path) { return DownloadRecord{.filePath = path}; };
    const auto ignore = [](auto&&...) {};
    DownloadFile first(rowOf("/a.avi"), ignore), second(rowOf("/b.avi"), ignore), third(rowOf("/c.avi"), ignore);
    EXPECT_TRUE(begins(first) && begins(second));
    // Two files claim 10 of the 16 MiB. A third would make it 15 and leave too little.
    EXPECT_FALSE(begins(third));
    EXPECT_EQ(third.failure().code, FailureCode::diskFull);
    // Ending the first gives back its claim, so c.avi is the second claim again and fits.
    first.finish(FailureCode::stopped);
    DownloadFile again(rowOf("/c.avi"), ignore);
    EXPECT_TRUE(begins(again)) << "a paused one keeps nothing";
}

TEST_F(DownloadQueueTest, KeepsAListWhoseDiskComesLate) {
    const QString list = root + "/.Downloading.plist", away = root + "/away";
    const auto rowsInFile = [&] { return PropertyList::at(list).list().size(); };
    add("old.avi");
    // Stands for a disk that isn't there yet: the list is missing when the queue starts.
    ASSERT_TRUE(QFile::rename(list, away));
    ASSERT_TRUE(waitFor([&] { return rowsInFile() == 0; }));
    restart();
    EXPECT_EQ(queue->rows().size(), 0);
    add("new.avi");
    // The old list comes back in place of the one that the queue has written meanwhile. The next
    // save must join both, which gives old, new and newer.
    ASSERT_TRUE(QFile::remove(list) && QFile::rename(away, list));
    add("newer.avi");
    EXPECT_EQ(queue->rows().size(), 3);
    EXPECT_EQ(rowsInFile(), 3);
    queue->remove("/old.avi");
    // The removed row mustn't be joined in again from the file.
    EXPECT_EQ(rowsInFile(), 2);
}

TEST_F(DownloadQueueTest, WhatNeverBeganLeavesNothing) {
    isForbidden = true;
    // A download that was refused before its first byte gives way to the next of its name, so
    // three tries leave one row and no file.
    for (int i = 0; i < 3; i++) {
        ASSERT_TRUE(reaches(add("a.avi"), DownloadStopped));
        closeAlert();
    }
    EXPECT_EQ(queue->rows().size(), 1);
    EXPECT_EQ(filesIn(), "");

    write("a.avi", "somebody else's");
    const QVariantMap stored = PropertyList::at(root + "/.Downloading.plist").list().first().toMap();
    EXPECT_FALSE(QFile::exists(root + stored["FilePath"].toString())) << "an earlier release would go on in it";
    restart();
    isForbidden = false;
    bytes.release(10);
    // The row never had a file, so the a.avi that is there now belongs to somebody else, and the
    // download moves on to a(1).avi.
    queue->resume("/a.avi");
    ASSERT_TRUE(reaches("/a(1).avi", DownloadCompleted));
    EXPECT_EQ(contentOf(root + "/a.avi"), "somebody else's");
}

TEST_F(DownloadQueueTest, AFullDiskStopsTheRow) {
    QDir().mkpath(root + "/Small");
    const QByteArray small = QFile::encodeName(root + "/Small");
    if (mount("vesmira", small, "tmpfs", 0, "size=4k") != 0) GTEST_SKIP() << "no disk can be mounted";
    // The disk has 4096 bytes and the filler takes them all.
    write("Small/filler", QByteArray(4096, 'x'));
    SettingsStore::set("DownloadPath", "/Small");
    bytes.release(10);
    EXPECT_TRUE(reaches(add("a.avi"), DownloadStopped));
    EXPECT_EQ(closeAlert(), "a.avi couldn't be downloaded. | There is no room left on this disk.");
    umount2(small, MNT_DETACH);
}

TEST_F(DownloadQueueTest, LeavesOutTheSignsThatACardRefuses) {
    const WindowsCard card(root + "/Card");
    if (!card.isMounted()) GTEST_SKIP() << "no disk can be mounted";
    // The card can't store a colon or a question mark, so they are dropped there. In root the same
    // name stays as it is.
    for (const auto& [folder, path] : {std::pair{"/Card", "/Card/News 2000.mkv"}, {"/", "/News: 20:00?.mkv"}}) {
        SettingsStore::set("DownloadPath", folder);
        bytes.release(10);
        add("News: 20:00?.mkv");
        ASSERT_TRUE(reaches(path, DownloadCompleted));
        EXPECT_EQ(contentOf(root + path), film);
    }
}

TEST_F(DownloadQueueTest, NothingInALockedFolderIsNamed) {
    QDir(root).mkdir("Secret");
    for (const char* folder : {"/", "/Secret"}) {
        SettingsStore::set("DownloadPath", folder);
        add("film.avi");
    }
    // Locked after the rows were made, so a row that was listed by name before must lose it now.
    Passcodes::setLocked(root + "/Secret", true);
    Passcodes::set(PasscodeOf::folders, "1234");
    openMenu("Downloader");
    auto* table = OverlayLayer::frontIn(app->window())->findChild<TableView*>();
    EXPECT_TRUE(waitFor([&] { return rows(table) == "film.avi, Locked"; }));
    tap(row(table, "Locked"), "Delete");
    EXPECT_EQ(closeAlert(), "Delete selected files? | Locked");
    // The download folder is still the locked one, so the alert about this failure has the title
    // "Downloader" where the file's name would be.
    isForbidden = true;
    add("other.avi");
    ASSERT_TRUE(waitFor(alert));
    EXPECT_TRUE(closeAlert().starts_with("Downloader | "));
    touch::key(app->window(), Qt::Key_Escape);
    Passcodes::set(PasscodeOf::folders, {});
}

TEST_F(DownloadQueueTest, AnOldListIsStoppedAndLosesItsPasswords) {
    write("a.avi", film.left(4));
    write(".secret");
    // Builds a row as it is stored, with the status as a number; more takes fields that just some
    // rows have.
    const auto row = [](const char* type, const char* url, const char* path, int status, QVariantMap more = {}) {
        more.insert({{"DownloadType", type}, {"FileURL", url}, {"FilePath", path}, {"FileStatus", qlonglong(status)}});
        return more;
    };
    // One password has a field of its own, the other is part of the address and has a colon in it,
    // so "ben" ends at the first colon and "geheim:2" is the rest. The lone percent sign in the
    // first address is no escape and must survive.
    PropertyList::at(root + "/.Downloading.plist")
        .setList(
            {row("SMB", "smb://nas/100%/a.avi", "/a.avi", 2, {{"RemoteUsername", "ann"}, {"RemotePassword", "geheim"}}),
             row("FTP", "ftp://ben:geheim:2@host:21/b.avi", "/b.avi", 3), row("SMB", "smb://nas/c", "/.secret", 1)});
    restart();
    EXPECT_FALSE(stores().contains("geheim"));
    EXPECT_EQ(queue->find("/a.avi")->status, DownloadStopped);
    EXPECT_EQ(queue->find("/b.avi")->status, DownloadCompleted);
    EXPECT_EQ(Passwords::find({"ftp", "host:21", "ben"}), "geheim:2");

    bytes.release(6);
    // The server wants "geheim" from ann, so this works only if the password was moved to another
    // place and not just erased. Four bytes are there and six follow.
    queue->resume("/a.avi");
    ASSERT_TRUE(reaches("/a.avi", DownloadCompleted));
    EXPECT_EQ(contentOf(root + "/a.avi"), film);
    // A row that points at a hidden file may go from the list, but the file isn't a download and
    // stays.
    queue->remove("/.secret");
    EXPECT_TRUE(QFile::exists(root + "/.secret"));
}

}  // namespace
