/*
 * Checks FTP support at two levels: the reader of folder listings alone, and the whole application
 * against a server on this machine. The reader gets its text one byte at a time and gives back
 * entries, which are flattened to one string for comparison. The other tests share the server, the
 * served folder and the film of ServedFolderTestScreen; they start a listing, a download or a
 * playback through the screens or the queue and then wait for the outcome. Encodings and logins
 * are set before the listing that needs them. Where a test needs a server that misbehaves, it
 * makes a small one of its own.
 */
#include <QTcpServer>

#include "app/library/photos/photo_view_controller.h"
#include "app/network/ftp/ftp_folder.h"
#include "app/network/servers/server_lists.h"
#include "engine/stream/stream.h"
#include "platform/foundation/paths.h"
#include "platform/net/ftp_listing.h"
#include "tests/app/network/served_folder_test_screen.h"

namespace {

// Expected strings have the form name|size|date, with a slash after the name of a folder. An
// unreadable date leaves its place empty, as in "a|7|", but the entry is kept.
TEST(FtpListingTest, ReadsWhatServersSend) {
    // What follows the single space after the date belongs to the name, so the first name begins
    // with a space and holds a second date. Links get the size -1; new.avi counts as a file and
    // pub as a folder. 12:05AM is 00:05, and "1,234" is 1234. The total, the ".." and the name
    // with a carriage return inside give no entry, yet such a listing still makes sense, unlike
    // the "<html>".
    const std::pair<QByteArray, const char*> cases[] = {
        {"-rw-r--r--   1 anna users 5000000000 Mar 21  2019  2 May 2001 x.avi",
         " 2 May 2001 x.avi|5000000000|2019-03-21 00:00"},
        {"drwxr-xr-x+ 2 0 0 4096 Dec  3 14:05 Films\r", "Films/|4096|2023-12-03 14:05"},
        {"drwxr-xr-x 2 root 0 4096 Mar 21 14:05 Films", "Films/|4096|2024-03-21 14:05"},
        {"-rw-r--r-- 1 nogroup 7 Feb 29 09:00 a", "a|7|2024-02-29 09:00"},
        {"-rw-r--r-- 1 a b 7 21 Mar 2019 a", "a|7|2019-03-21 00:00"},
        {"-rw-r--r-- 1 a b 7 2019-03-21 14:05 a", "a|7|2019-03-21 14:05"},
        {"-rw-r--r-- 1 a b 7 мар 21 2019 a", "a|7|"},
        {"lrwxrwxrwx 1 a b 7 Mar 21 2019 new.avi -> /x/y.avi", "new.avi|-1|2019-03-21 00:00"},
        {"lrwxrwxrwx 1 a b 7 Mar 21 2019 pub -> /srv/pub", "pub/|-1|2019-03-21 00:00"},
        {"03-21-19  12:05AM       <DIR>          My Films", "My Films/|0|2019-03-21 00:05"},
        {"03-21-1999  02:05PM            1,234 a b.avi", "a b.avi|1234|1999-03-21 14:05"},
        {"total 8\ndrwxr-xr-x 2 a b 1 Mar 21 2019 ..\n-rw-r--r-- 1 a b 1 Mar 21 2019 a\rDELE b", ""},
        {"<html>", "nonsense"},
    };
    for (const auto& [lines, expected] : cases) {
        // Listings leave out the year of recent files, so it is derived from this day. With 1 June
        // 2024, "Mar 21 14:05" is in 2024, but "Dec  3 14:05" would lie in the future and so
        // becomes 2023.
        FtpListing listing({2024, 6, 1});
        QList<FtpListingEntry> entries;
        // Single bytes are the hardest split a network can make: no line, number or multi-byte
        // letter arrives in one piece, so the reader must keep what is unfinished between the
        // calls.
        for (const char byte : lines) entries += listing.read({&byte, 1});
        // The last line of these cases has no line end, so its entry can come only from here.
        // Whether the whole made sense is asked after this.
        entries += listing.finish();
        QString read = listing.makesSense() ? "" : "nonsense";
        for (const FtpListingEntry& entry : entries) {
            read += entry.name + (entry.isFolder ? "/|" : "|") + QString::number(entry.size) + u'|' +
                    entry.date.toString("yyyy-MM-dd HH:mm");
        }
        EXPECT_EQ(read.toStdString(), expected);
    }
}

class FtpTest : public ServedFolderTestScreen {
  protected:
    FtpTest() : ServedFolderTestScreen("ftp") {}
    FtpFolder folder(const QString& user, const QString& password, const QString& host = "127.0.0.1") const {
        return FtpFolder({"FTP", {}, host, QString::number(server.port()), user, password});
    }
    // The files come in portions, which are gathered before the first is taken. A failure of the
    // listing is not reported here: with no files, value(0) gives an empty entry, and the test
    // fails later at the download.
    static DownloadRequest firstFileOf(const FtpFolder& folder) {
        QList<FileEntry> files;
        folder.list([&](const QList<FileEntry>& more, const QString&) { files += more; }, {});
        return folder.downloadOf(files.value(0));
    }
};

TEST_F(FtpTest, AServerIsAddedBrowsedPlayedAndDownloadedFrom) {
    // The bytes are "Кино #1/Я a%41;?.avi" in Windows-1251. The number sign, question mark,
    // semicolon and "%41" have a meaning in addresses, so a name that is encoded or decoded once
    // too often no longer leads to the file; "%41" would turn into "A".
    serve("\xCA\xE8\xED\xEE #1/\xDF a%41;?.avi", film);
    SettingsStore::set("FTPEncodingKey", "Cyrillic (Windows-1251)");
    openSources();
    tap(sources->navigationController()->view(), "Add");
    tapRow(sheet()->findChild<TableView*>(), "FTP Host");
    // The login holds the characters that separate the parts of an address, and again a "%41" that
    // must reach the server as it is typed.
    fill(sheet(), {{"Host", "ftp://127.0.0.1"},
                   {"Port", QString::number(server.port())},
                   {"Username", "old@home"},
                   {"Password", "a@b:c/d%41"}});
    tap(sheet(), "Save");
    tapRow(sources->table(), "ftp://127.0.0.1 [FTP]");
    ASSERT_EQ(listing(), "File Listing Successful: Кино #1, film.avi");
    // Changed between two listings, so that the inner folder is listed, downloaded from and played
    // with the setting on, while the outer one was read without it.
    SettingsStore::setOn("FtpMode", true);
    tapRow(browser()->table(), "Кино #1");
    ASSERT_EQ(listing(), "File Listing Successful: Я a%41;?.avi");

    tap(row(browser()->table(), "Я a%41;?.avi"), "Download");
    EXPECT_EQ(outcome(), "whole");
    EXPECT_EQ(filesIn(), "Я a%41;?.avi");

    tapRow(browser()->table(), "Я a%41;?.avi");
    ASSERT_TRUE(player());
    Failure failure;
    // Opens what the player was given once more, outside the player, to compare the first 100
    // bytes with those of the film.
    const stream_ptr stream(open_stream(player()->playlist()[0].toStdString(), nullptr, &failure));
    ASSERT_TRUE(stream) << failure.text();
    QByteArray start(100, 0);
    stream_read(stream.get(), start.data(), 100);
    EXPECT_EQ(start, film.left(100));
    // The password may be kept neither as it was typed nor in the form it has inside an address,
    // where "@" is "%40".
    EXPECT_FALSE(stores().contains("a@b") || stores().contains("a%40b"));
}

// The server sends bytes, not letters: CA E8 ED EE reads "Êèíî" in a Western encoding and "Кино"
// in Windows-1251. A change of the setting must rename what is already on the screen, with no new
// tap on the server.
TEST_F(FtpTest, AnotherEncodingCountsForTheListsThatAreOpen) {
    serve("\xCA\xE8\xED\xEE/\xDF.avi", film);
    serve("\xCA\xE8\xED\xEE/b.avi", film);
    ServerLists::save({"FTP", "Attic", "127.0.0.1", QString::number(server.port())});
    openSources();
    tapRow(sources->table(), "Attic");
    ASSERT_EQ(listing(), "File Listing Successful: Êèíî, film.avi");
    RemoteFolderViewController* first = browser();
    tapRow(first->table(), "Êèíî");
    ASSERT_EQ(listing(), "File Listing Successful: b.avi, ß.avi");
    browser()->setEditing(true);
    // Selects the file by its old name; the selection must still hold it after the renaming.
    tapRow(browser()->table(), "ß.avi");

    SettingsStore::set("FTPEncodingKey", "Cyrillic (Windows-1251)");
    EXPECT_EQ(listing(), "File Listing Successful: b.avi, Я.avi");
    EXPECT_EQ(browser()->title(), "Кино");
    EXPECT_TRUE(says(browser()->view(), "Cyrillic (Windows-1251)"));
    EXPECT_EQ(browser()->selectedFiles().value(0).name, "Я.avi");
    browser()->setEditing(false);
    tap(row(browser()->table(), "Я.avi"), "Download");
    EXPECT_EQ(outcome(), "whole");
    EXPECT_EQ(filesIn(), "Я.avi");

    // The outer list was covered while the encoding changed. It is still the same controller, and
    // its names must have followed too, or the search below finds nothing.
    browser()->navigationController()->pop();
    EXPECT_EQ(browser(), first);
    type(first->view(), "кин");
    // These bytes are no valid UTF-8, so no name contains "кин" and the filtered list empties.
    // Going back to Windows-1251 brings "Кино" back, with the search text still applied and its
    // case ignored.
    SettingsStore::set("FTPEncodingKey", "Unicode (UTF-8)");
    EXPECT_TRUE(waitFor([&] { return first->shownFiles().isEmpty(); })) << "nothing is called so any more";
    SettingsStore::set("FTPEncodingKey", "Cyrillic (Windows-1251)");
    EXPECT_TRUE(waitFor([&] { return first->shownFiles().size() == 1; }));
}

TEST_F(FtpTest, PhotosOpenInTheViewerWithTheirNeighbours) {
    // The content of the pictures is left undefined; the test needs just their width of 40 and the
    // bytes of the saved file. The percent sign must survive the way through an address.
    for (const char* name : {"/a 100%.jpg", "/b.png"}) QImage(40, 30, QImage::Format_RGB32).save(served.path() + name);
    ServerLists::save({"FTP", "Attic", "127.0.0.1", QString::number(server.port())});
    openSources();
    tapRow(sources->table(), "Attic");
    ASSERT_EQ(listing(), "File Listing Successful: a 100%.jpg, b.png, film.avi");
    tapRow(browser()->table(), "b.png");
    auto* shown = qobject_cast<NavigationController*>(screens().presented());
    ASSERT_TRUE(shown);
    const auto* viewer = qobject_cast<PhotoViewController*>(shown->top());
    ASSERT_TRUE(viewer);
    // The film is no neighbour, so b.png is the second of two. The first round finds that title
    // already there; the second taps "Previous photo" to reach "1 of 2", and so what is saved
    // afterwards is "a 100%.jpg".
    for (const char* title : {"2 of 2", "1 of 2"}) {
        if (viewer->title() != title) tap(sheet(), "Previous photo");
        EXPECT_EQ(viewer->title(), title);
        ASSERT_TRUE(waitFor([&] { return viewer->pager()->centerImage().has_value(); }));
        EXPECT_EQ(viewer->pager()->centerImage()->width(), 40);
    }
    tap(sheet(), "Save");
    const QString saved = Paths::pictures() + "/a 100%.jpg";
    EXPECT_TRUE(waitFor([&] { return QFile::exists(saved); }));
    EXPECT_EQ(contentOf(saved), contentOf(served.filePath("a 100%.jpg")));
    // The pictures folder lies outside the served one; a copy left there would make the wait above
    // succeed at once in the next run.
    QFile::remove(saved);
    tap(sheet(), "Close");
}

TEST_F(FtpTest, FailuresAreToldApart) {
    const local_server encrypted("encrypted", served.path().toStdString());
    // The status tells how far it came: "Invalid URL" for a host that can't be one, "Failed to
    // connect" for the rest. A line end within the password would end the FTP command that carries
    // it, so such a login is refused as an unusable address.
    const std::pair<FtpFolder, const char*> cases[] = {
        {folder({}, {}), "none"},
        {folder("anna", "falsch"), "Failed to connect: The user name or the password is wrong."},
        {folder("anna", "geheim\r\nDELE film.avi"), "Failed to connect: This address can't be used."},
        {folder({}, {}, "127.0.0.1/gone"), "Failed to connect: The server refused the request."},
        {folder({}, {}, "127.0.0.1:1"), "Failed to connect: The server can't be reached."},
        {folder({}, {}, "127.0.0.1:" + QString::number(encrypted.port())),
         "Failed to connect: This server takes only encrypted connections, which Vesmira can't make by FTP. "
         "Allow plain FTP in its settings, or use SMB."},
        {folder({}, {}, "no host"), "Invalid URL: This address can't be used."},
    };
    for (const auto& [place, expected] : cases) {
        const auto failure = place.list([](auto&&...) {}, {});
        EXPECT_EQ(failure ? (failure->status + ": " + failure->reason).toStdString() : "none", expected);
    }
}

TEST_F(FtpTest, ResumesOrSaysThatItCannot) {
    // With film.size() nothing is left to fetch, and the download must still end as whole instead
    // of failing at the end of the file.
    for (const qsizetype present : {qsizetype(1234), film.size()}) {
        resumeWith(firstFileOf(folder("anna", "geheim")), film.left(present));
        EXPECT_EQ(outcome(), "whole") << present;
    }
    // This login meets a server that can't continue. The 1234 bytes that are there must stay,
    // neither cut off nor begun anew.
    resumeWith(firstFileOf(folder("old@home", "a@b:c/d%41")), film.left(1234));
    EXPECT_TRUE(outcome().starts_with("The server can't continue"));
    EXPECT_EQ(QFileInfo(queue().rows().last().localFile()).size(), 1234);

    serve("Я 100%.avi", film);
    queue().add({{"FTP", url("Я 100%.avi")}, "as older versions stored it"});
    EXPECT_EQ(outcome(), "whole");
}

TEST_F(FtpTest, ARefusedPasswordIsAskedForOnceForAllItsDownloadsAndNotSentAgain) {
    DownloadRequest request = firstFileOf(folder("anna", "geheim"));
    request.password = "falsch";
    const QString first = queue().add(request);
    queue().add(request);
    // Both conditions matter: an alert alone could come from the first download while the second
    // is still trying the same password.
    ASSERT_TRUE(waitFor([] { return queue().isIdle() && alert(); }));
    closeAlert();

    server.freeze();  // who sent it now would wait
    queue().resume(first);
    ASSERT_TRUE(waitFor([] { return queue().isIdle() && alert(); }));
    server.thaw();
    // The first field found takes the password here, whereas the question of a folder list, in the
    // next test, has the user name first and the password second. The server had to be thawed
    // before, as "Connect" goes out to it again.
    alert()->findChild<TextField*>()->setText("geheim");
    tap(alert(), "Connect");
    EXPECT_EQ(outcome(), "whole");
    EXPECT_EQ(queue().find(first)->status, DownloadCompleted);
}

TEST_F(FtpTest, ARefusedPasswordIsAskedForAndNotSentAgain) {
    ServerLists::save({"FTP", "Attic", "127.0.0.1", QString::number(server.port()), "anna", "falsch"});
    openSources();
    tapRow(sources->table(), "Attic");
    ASSERT_TRUE(waitFor([] { return alert(); }));
    EXPECT_TRUE(closeAlert().find("The user name or the password is wrong.") != std::string::npos);

    server.freeze();  // who sent it now would wait
    // The address names the user without a password. As the stored one was refused, the player has
    // to ask at once; with the server frozen, a try with the old password would end in no alert in
    // time.
    PlaybackViewController::play({.playlist = {url("film.avi", "anna")}});
    ASSERT_TRUE(waitFor([] { return alert(); }));
    EXPECT_TRUE(closeAlert().starts_with("film.avi | The server asks for the password of anna@127.0.0.1:"));
    tapRow(sources->table(), "Attic");
    ASSERT_TRUE(waitFor([] { return alert(); }));
    server.thaw();
    EXPECT_EQ(alert()->findChildren<TextField*>()[0]->text(), "anna");
    alert()->findChildren<TextField*>()[1]->setText("geheim");
    tap(alert(), "Connect");
    ASSERT_TRUE(waitFor([] { return !alert(); }));
    EXPECT_EQ(listing(), "File Listing Successful: film.avi");
    // Leaves the server and comes back: the password that was typed is remembered, so the list
    // opens without another question.
    tapRow(sources->table(), "My Documents");
    tapRow(sources->table(), "Attic");
    EXPECT_EQ(listing(), "File Listing Successful: film.avi");
}

TEST_F(FtpTest, AServerThatIsFullSaysSo) {
    QTcpServer full;
    // Greets with 421, by which FTP servers turn a visitor away before any login.
    QObject::connect(&full, &QTcpServer::newConnection, [&] {
        full.nextPendingConnection()->write("421 There are too many connections from your address.\r\n");
    });
    ASSERT_TRUE(full.listen(QHostAddress::LocalHost));
    queue().add({{"FTP", QString("ftp://127.0.0.1:%1/a").arg(full.serverPort())}, "a"});
    EXPECT_EQ(outcome(), "The server is busy.");
}

TEST_F(FtpTest, GoesOnWhenTheServerHasHadTrouble) {
    resumeWith(firstFileOf(folder("shy", "geheim")), film.left(1234));
    tryAgainUntilWhole();
}

TEST_F(FtpTest, ASilentServerDoesNotHoldUpAPause) {
    // The connection is accepted by the system, but no greeting ever follows, so the download
    // waits for its first line when it is paused. The pause must not last as long as that wait
    // would.
    QTcpServer silent;
    ASSERT_TRUE(silent.listen(QHostAddress::LocalHost));
    const QString filePath = queue().add({{"FTP", QString("ftp://127.0.0.1:%1/a").arg(silent.serverPort())}, "a"});
    ASSERT_TRUE(waitFor([&] { return silent.hasPendingConnections(); }));
    queue().pause(filePath);
    EXPECT_TRUE(touch::waitFor([] { return queue().isIdle(); }, 15'000));
}

}  // namespace
