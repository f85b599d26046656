#include <QRandomGenerator>
#include <QTcpServer>
#include <QTcpSocket>
#include <QThreadPool>

#include "app/data/passwords.h"
#include "app/data/resume_records.h"
#include "app/data/smb_state.h"
#include "app/library/playlists/playlists.h"
#include "app/network/servers/server_lists.h"
#include "app/network/smb/discovered_hosts.h"
#include "app/network/smb/smb_folder.h"
#include "app/player/smb_turns.h"
#include "engine/stream/stream.h"
#include "platform/foundation/notification_center.h"
#include "platform/foundation/property_list.h"
#include "tests/app/network/network_test_screen.h"
#include "tests/support/local_server.h"

namespace {

class SmbTest : public NetworkTestScreen {
  protected:
    void SetUp() override {
        NetworkTestScreen::SetUp();
        if (geteuid() != 0) GTEST_SKIP() << "smbd starts for root only";
        startServer();
        host = "127.0.0.1:" + QString::number(server->port());
    }
    void startServer() { server.emplace("smb", shared.path().toStdString()); }

    void share(const QString& name, const QByteArray& content) const {
        QDir().mkpath(QFileInfo(shared.filePath(name)).path());
        writeAt(shared.filePath(name), 0, content);
    }
    static void writeAt(const QString& path, qint64 position, const QByteArray& content) {
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::ReadWrite) && file.seek(position));
        file.write(content);
    }
    static std::string readByEngine(const QString& address) {
        Failure failure;
        const stream_ptr stream(open_stream(address.toStdString(), nullptr, &failure));
        if (!stream) return failure.text();
        std::string bytes(100, 0);
        bytes.resize(size_t(stream_read(stream.get(), bytes.data(), 100)));
        return bytes;
    }

    QTemporaryDir shared;
    std::optional<local_server> server;
    QString host;
};

TEST_F(SmbTest, AServerIsAddedBrowsedPlayedAndDownloadedFrom) {
    QByteArray film(3'000'000, 0);
    QRandomGenerator(1).fillRange(reinterpret_cast<quint32*>(film.data()), film.size() / 4);
    share("100% #1/Фильм 10.avi", film);
    for (const char* name : {"Фильм 2.avi", "Фильм 2.srt", "Фильм 3.nfo", ".hidden.avi"})
        share(QString("100% #1/") + name, "text");

    openSources();
    tap(sources->navigationController()->view(), "Add");
    tapRow(sheet()->findChild<TableView*>(), "Windows Host (Samba)");
    EXPECT_FALSE(touch::button(sheet(), "Save")->isEnabled());
    fill(sheet(), {{"Host", host}, {"Username", "root"}, {"Password", "geheim"}});
    tap(sheet(), "Save");
    DiscoveredHosts::shared()->startSearch();  // a tap during a search waits for its end
    tapRow(sources->table(), host + " [SAMBA]");
    EXPECT_EQ(listing(), "File Listing Successful: closed, open");
    tapRow(browser()->table(), "closed");
    EXPECT_EQ(listing(), "File Listing Successful: 100% #1");
    tapRow(browser()->table(), "100% #1");
    ASSERT_EQ(listing(), "File Listing Successful: Фильм 2.avi, Фильм 2.srt, Фильм 3.nfo, Фильм 10.avi");
    TableView* table = browser()->table();
    EXPECT_TRUE(row(table, "Фильм 10.avi")->detailLabel()->text().startsWith("3.0 MB"));

    tap(row(table, "Фильм 10.avi"), "Download");
    ASSERT_TRUE(waitFor([] { return DownloadQueue::shared().isIdle(); }));
    EXPECT_TRUE(contentOf(root + "/Фильм 10.avi") == film);

    {
        const SmbState::Activity::Scope downloading(SmbState::isTransferring);
        tapRow(table, "Фильм 10.avi");
        EXPECT_TRUE(closeAlert().starts_with("Samba is under download status"));
    }
    tapRow(table, "Фильм 2.srt");
    EXPECT_FALSE(player());
    tapRow(table, "Фильм 10.avi");
    ASSERT_TRUE(player());
    EXPECT_EQ(player()->playlistIndex(), 1);
    ASSERT_EQ(player()->playlist().size(), 2);
    EXPECT_EQ(readByEngine(player()->playlist()[0]), "text");
    EXPECT_FALSE(stores().contains("geheim"));
}

TEST_F(SmbTest, NamesThatLookEscapedOpenTheirOwnFile) {
    const QStringList names = {"a b", "a%20b", "a%2520b", "100%", "#1"};
    for (const QString& name : names) share(name, name.toUtf8());
    const SmbFolder folder("smb://" + host + "/closed", {"root", "geheim"});
    QList<FileEntry> files;
    EXPECT_FALSE(folder.list([&](const QList<FileEntry>& more, const QString&) { files += more; }, {}));
    EXPECT_EQ(files.size(), names.size());
    for (const FileEntry& file : files) {
        EXPECT_EQ(readByEngine(file.path), file.name.toStdString());
        EXPECT_EQ(readByEngine(folder.playlistAddressOf(file)), file.name.toStdString());
        addToRecentPlayedList(file.name, file.path);
        addToRecentPlayedList(file.name, folder.playlistAddressOf(file));
    }
    EXPECT_EQ(PropertyList::at(LibraryFiles::recentlyPlayedFile()).list().size(), names.size());
}

TEST_F(SmbTest, FailuresAreToldApart) {
    const local_server old("smb1", shared.path().toStdString()), sealed("smb-sealed", shared.path().toStdString());
    const QString sealedHost = "127.0.0.1:" + QString::number(sealed.port());
    const struct {
        QString place;
        Login login;
        const char* reason;
    } cases[] = {
        {host + "/closed", {"root", "geheim"}, "none"},
        {host + "/closed", {}, "The server asks for a user name and a password."},  // not the login before
        {host, {"root", "falsch"}, "The user name or the password is wrong."},
        {host, {"root", ""}, "The user name or the password is wrong."},
        {host + "/open", {"guest", ""}, "none"},
        {"\\\\" + host + "\\open\\", {}, "none"},
        {host + "/nothing", {"root", "geheim"}, "There is no such shared folder on the server."},
        {host + "/open/nothing", {}, "There is no such file on the server."},
        {"127.0.0.1:1", {}, "The server can't be reached."},
        {"nobody.invalid", {}, "The server can't be reached."},
        {sealedHost, {}, "The server asks for a user name and a password."},
        {sealedHost + "/open", {}, "The server asks for a user name and a password."},
        {sealedHost + "/open", {"root", "geheim"}, "none"},
        {"127.0.0.1:" + QString::number(old.port()),
         {"root", "geheim"},
         "This server knows only SMB 1, which is no longer safe. Switch on SMB 2 in its settings."},
    };
    for (const auto& [place, login, reason] : cases) {
        const auto failure = SmbFolder(SmbFolder::urlOfHost(place), login).list([](auto&&...) {}, {});
        EXPECT_EQ(failure ? failure->reason.toStdString() : "none", reason) << place.toStdString();
    }
}

TEST_F(SmbTest, GuestsCanLogInWhereTheyAreRefused) {
    share("a.avi", "text");
    ServerLists::save({"SAMBA", "Attic", host});
    openSources();
    tapRow(sources->table(), "Attic");
    EXPECT_EQ(listing(), "File Listing Successful: closed, open");
    tapRow(browser()->table(), "closed");
    const QWidget* answered = nullptr;
    for (const char* password : {"falsch", "geheim"}) {
        ASSERT_TRUE(waitFor([&] { return alert() && alert() != answered; }));
        answered = alert();
        const QList<TextField*> fields = alert()->findChildren<TextField*>();
        fields[0]->setText("root");
        fields[1]->setText(password);
        tap(alert(), "Connect");
    }
    ASSERT_TRUE(waitFor([] { return !alert(); }));
    EXPECT_EQ(listing(), "File Listing Successful: a.avi");
    tapRow(sources->table(), "My Documents");
    DiscoveredHosts::shared()->startSearch();  // a tap during a search waits for its end
    tapRow(sources->table(), "Attic");
    EXPECT_EQ(listing(), "File Listing Successful: closed, open");
    tapRow(browser()->table(), "closed");
    EXPECT_EQ(listing(), "File Listing Successful: a.avi") << "nobody is asked again";
    EXPECT_FALSE(stores().contains("geheim"));
}

TEST_F(SmbTest, WaitsForDisksThatSleep) {
    const SmbFolder folder("smb://" + host + "/asleep", {});
    EXPECT_FALSE(folder.list([](auto&&...) {}, {}));
}

TEST_F(SmbTest, ASilentServerHoldsUpNobody) {
    share("a", "text");
    QTcpServer silent;
    ASSERT_TRUE(silent.listen(QHostAddress::LocalHost));
    const QString silentHost = "127.0.0.1:" + QString::number(silent.serverPort());
    const auto caller = [&] {
        return waitFor([&] { return silent.hasPendingConnections(); }), silent.nextPendingConnection();
    };
    const QString download = DownloadQueue::shared().add({{"SMB", "smb://" + silentHost + "/films/b"}, "b"});
    ASSERT_TRUE(caller());
    ServerLists::save({"SAMBA", "Silent", silentHost});
    openSources();
    tapRow(sources->table(), "Silent");
    const QTcpSocket* listing = caller();
    ASSERT_TRUE(listing);
    EXPECT_TRUE(SmbTurns::mayPlayFromList());
    EXPECT_EQ(readByEngine("smb://" + host + "/open/a"), "text");
    EXPECT_EQ(browser()->status(), "Receiving");
    tapRow(sources->table(), "My Documents");
    EXPECT_TRUE(waitFor([&] { return listing->state() == QTcpSocket::UnconnectedState; }));
    DownloadQueue::shared().remove(download);
}

TEST_F(SmbTest, ADownloadAbove4GiBGoesOnAfterItsServerWasKilled) {
    constexpr qint64 there = 5ll << 30;  // a hole, on both sides
    writeAt(shared.filePath("big"), there, "head and tail");
    writeAt(root + "/big", there, "head");
    const DownloadRecord row{.downloadType = "SMB",
                             .fileURL = "smb://" + host + "/closed/big",
                             .expectedSize = 0,
                             .remoteUsername = "root",
                             .filePath = "/big",
                             .hasFile = true};

    qputenv("SMB_PORT", QByteArray::number(server->port()));
    DownloadFile cutOff(row, [&](auto&&...) { server.reset(); });
    EXPECT_EQ(fetchFromSmb(row, "geheim", cutOff, {}).code, FailureCode::serverLost);
    startServer();
    qunsetenv("SMB_PORT");

    DownloadFile resumed(row, [](auto&&...) {});
    EXPECT_TRUE(fetchFromSmb(row, "geheim", resumed, {}).empty());
    EXPECT_TRUE(resumed.finish().empty());
    QFile file(root + "/big");
    ASSERT_TRUE(file.open(QIODevice::ReadOnly) && file.seek(there));
    EXPECT_EQ(file.readAll(), "head and tail");

    DownloadFile ofOtherFilm(row, [](auto&&...) {});
    fetchFromSmb({"SMB", row.fileURL, there, "root"}, "geheim", ofOtherFilm, {});
    EXPECT_EQ(ofOtherFilm.failure().code, FailureCode::fileChanged);
}

using ServerListsTest = NetworkTestScreen;

TEST_F(ServerListsTest, PasswordsLeaveOldFilesAndFollowTheirRecords) {
    const QVariantMap unknown{{"ServerType", "NFS"}, {"Export", "/films"}};
    const QVariantMap old{{"ServerType", "SAMBA"},  {"ServerHost", "nas"},     {"ServerPort", "139"},
                          {"ServerTitle", "Attic"}, {"ServerUsername", "ann"}, {"ServerPassword", "geheim"}};
    PropertyList& file = PropertyList::at(root + "/.ServerList.plist");
    file.setList({old, unknown});
    const auto passwordOf = [](const ServerRecord& record) {
        std::optional<ServerRecord> found;
        ServerLists::withPassword(record, qApp, [&](const ServerRecord& whole) { found = whole; });
        waitFor([&] { return found.has_value(); });
        return found->password.value_or("none").toStdString();
    };
    openSources();
    const ServerRecord before = ServerLists::saved()[0];
    EXPECT_EQ(passwordOf(before), "geheim");

    tap(sources->navigationController()->view(), "Edit");
    tap(row(sources->table(), "Attic"), "Edit Server");
    ASSERT_TRUE(waitFor([] { return touch::button(sheet(), "Save")->isEnabled(); }));
    fill(sheet(), {{"Host", "nas2"}});
    tap(sheet(), "Save");
    const ServerRecord after = ServerLists::saved()[0];
    EXPECT_EQ(after.host, "nas2");
    EXPECT_EQ(passwordOf(after), "geheim");
    EXPECT_EQ(passwordOf(before), "none");

    ServerLists::save(after);
    ServerLists::remove(0);
    EXPECT_EQ(passwordOf(after), "geheim") << "its twin still needs it";
    ServerLists::remove(1);
    EXPECT_EQ(passwordOf(after), "none");
    EXPECT_EQ(file.list(), QVariantList{unknown});

    ServerLists::save(after);  // whose password is lost, as after a restart without a keyring
    tap(row(sources->table(), "Attic"), "Edit Server");
    ASSERT_TRUE(waitFor([] { return touch::button(sheet(), "Save")->isEnabled(); }));
    tap(sheet(), "Save");
    EXPECT_EQ(passwordOf(after), "none") << "it must be asked for, not taken for an empty one";
}

TEST_F(ServerListsTest, AServerAndItsFilmsShareOnePassword) {
    std::atomic<int> writes = 0;
    NotificationCenter::defaultCenter().addObserver(this, Credentials::notKept, [&](const Notification&) { writes++; });
    Playlists::add("Films");
    const int id = Playlists::all()[0].id;
    const auto passwordIsNow = [](const QString& password) {
        return waitFor([&] { return withStoredPassword("smb://ann@nas/a") == "smb://ann:" + password + "@nas/a"; });
    };
    Playlists::append(id, QList<PlaylistItem>(100, {"a", "smb://ann:old@nas/a"}));
    EXPECT_TRUE(passwordIsNow("old"));
    QThreadPool::globalInstance()->waitForDone();
    EXPECT_EQ(writes, 1);
    NotificationCenter::defaultCenter().removeObserver(this);

    ServerRecord server{"SAMBA", "Attic", "NAS", "139", "ann"};
    Passwords::keep({"saved-samba", "NAS:139", "ann"}, "new");  // by an earlier release
    ServerLists::save(server);
    ServerLists::withPassword(server, qApp, [](const ServerRecord& whole) { EXPECT_EQ(whole.password, "new"); });
    EXPECT_TRUE(passwordIsNow("new"));
    server.password = "newer";
    ServerLists::save(server, 0);
    EXPECT_TRUE(passwordIsNow("newer"));
    ServerLists::remove(0);
    EXPECT_TRUE(passwordIsNow("newer")) << "the playlist still needs it";
}

}  // namespace
