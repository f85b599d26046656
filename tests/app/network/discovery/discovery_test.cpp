/*
 * Tests the search for servers and services in a network namespace of its own, where a Python
 * script plays the other machines. The namespace is made during static initialization, the script
 * is started once for the suite, and the tests share it through its standard input. One test reads
 * the hosts from the Sources table and logs in to one of them, the other watches a ServiceBrowser
 * while services move and the daemon restarts. Without the right to make a namespace the tests are
 * skipped.
 */
#include <sched.h>

#include <QProcess>

#include "app/network/servers/server_lists.h"
#include "app/transfer/transfer_servers.h"
#include "platform/net/netbios.h"
#include "platform/net/service_browser.h"
#include "tests/app/network/network_test_screen.h"
#include "tests/support/local_server.h"

namespace {

// Before there are threads, so that all of them are in it.
const bool hasOwnNetwork = geteuid() == 0 && unshare(CLONE_NEWNET | CLONE_NEWNS) == 0;

class DiscoveryTest : public NetworkTestScreen {
  protected:
    static void SetUpTestSuite() {
        if (!hasOwnNetwork) return;
        lan = new QProcess(qApp);
        lan->setProcessChannelMode(QProcess::ForwardedErrorChannel);
        lan->start("/usr/bin/python3", {VESMIRA_TEST_SUPPORT "/lan.py"});
        // The script's first output is the sign that its network is up, so the app's own set-up
        // comes after it.
        ASSERT_TRUE(lan->waitForReadyRead(120'000));
        NetBios::limitTo(std::nullopt);
        NetworkTestScreen::SetUpTestSuite();
    }
    // Closing the channel gives the script the end of its input, then its exit is awaited.
    static void TearDownTestSuite() {
        if (!hasOwnNetwork) return;
        lan->closeWriteChannel();
        lan->waitForFinished();
    }
    void SetUp() override {
        if (!hasOwnNetwork) GTEST_SKIP() << "no network namespace can be made here";
        NetworkTestScreen::SetUp();
    }
    // Takes the place of the base class's TearDown, which thus doesn't run here. GoogleTest calls
    // this after a skipped SetUp, too.
    void TearDown() override {}

    // Joins the titles of section 2 in table order. Each row is scrolled into view before its cell
    // is read.
    std::string found() const {
        QStringList titles;
        for (int i = 0; i < sources->table()->rowCount(2); i++) {
            sources->table()->scrollToRow({2, i}, false);
            titles.append(touch::cell(sources->table(), {2, i})->textLabel()->text());
        }
        return titles.join(", ").toStdString();
    }
    // Expects CELLAR to ask for a login; the first field takes the user, the second the password.
    // A failed ASSERT leaves just this helper, not the test.
    void logIn(const QString& password) {
        tapRow(sources->table(), "CELLAR");
        ASSERT_TRUE(alert());
        const QList<TextField*> fields = alert()->findChildren<TextField*>();
        fields[0]->setText("root");
        fields[1]->setText(password);
        tap(alert(), "Connect");
    }

    static inline QProcess* lan = nullptr;
};

TEST_F(DiscoveryTest, HostsAppearAndLoginsThatWorkAreRemembered) {
    // Set before the server is started, so that its process can inherit both.
    qputenv("SMB_PORT", "445");
    qputenv("SMB_INTERFACE", "v0 lo");
    const QTemporaryDir shared;
    const local_server smb("smb", shared.path().toStdString());
    openSources();
    // On a busy machine an answer may come after its run has ended.
    ASSERT_TRUE(waitFor([&] {
        if (!SmbState::isLoading && !found().starts_with("CELLAR")) tap(sources->view(), "Refresh");
        return found() == "CELLAR, Attic";
    })) << found();

    logIn("falsch");
    EXPECT_EQ(listing(), "Network error: ");
    EXPECT_FALSE(ServerLists::remembered("CELLAR"));
    logIn("geheim");
    EXPECT_EQ(listing(), "File Listing Successful: closed, open");
    EXPECT_FALSE(stores().contains("geheim"));

    // Going elsewhere and back lists the folders without a new login, so the remembered one was
    // used.
    tapRow(sources->table(), "My Documents");
    tapRow(sources->table(), "CELLAR");
    EXPECT_EQ(listing(), "File Listing Successful: closed, open");

    // A remembered login that the server no longer accepts has to be forgotten again.
    ServerRecord outdated = ServerLists::remembered("CELLAR").value();
    outdated.password = "veraltet";
    ServerLists::remember(outdated);
    tapRow(sources->table(), "My Documents");
    tapRow(sources->table(), "CELLAR");
    EXPECT_EQ(listing(), "Network error: ");
    EXPECT_FALSE(ServerLists::remembered("CELLAR"));

    SettingsStore::setOn("AutoDiscover", false);
    touch::settle();
    EXPECT_FALSE(SmbState::isLoading);
    SettingsStore::setOn("AutoDiscover", true);
    EXPECT_TRUE(waitFor([] { return bool(SmbState::isLoading); })) << "the pane that is open searches, too";
    EXPECT_TRUE(waitFor([&] { return found() == "CELLAR, Attic"; })) << found();

    openMenu("Playlists");
    // Counts as a transfer until the end of the test, which keeps the search from running. The
    // hosts found before must still be listed.
    const SmbState::Activity::Scope busy(SmbState::isTransferring);
    openSources();
    EXPECT_EQ(found(), "CELLAR, Attic") << "no search can run now";
}

TEST_F(DiscoveryTest, AServiceThatMovesStaysReachable) {
    QProcess receiver;
    receiver.start("/usr/bin/python3", {"-c", R"(
import socket
from zeroconf import ServiceInfo, Zeroconf
bonjour = Zeroconf(interfaces=["10.7.0.2"])
def at(address, port):
    return ServiceInfo("_lamp._tcp.local.", "Lamp._lamp._tcp.local.", port=port, addresses=[socket.inet_aton(address)],
                       server="lamp.local.")
bonjour.register_service(at("10.7.0.7", 7), cooperating_responders=True)
input()
bonjour.update_service(at("10.7.0.8", 8))
input()
)"});
    const ServiceBrowser browser("_lamp._tcp");
    // Asks for exactly one service, so an old address left beside the new one fails.
    const auto isAt = [&](const char* address, int port) {
        const auto seen = browser.services();
        return seen.size() == 1 && seen[0].address == QHostAddress(address) && seen[0].port == port;
    };
    EXPECT_TRUE(waitFor([&] { return isAt("10.7.0.7", 7); }));

    TransferServers servers;
    servers.start(0);
    const ServiceBrowser ours("_http._tcp");
    EXPECT_TRUE(waitFor([&] { return !ours.services().isEmpty(); }));
    // Makes the script restart the daemon. The browser has to lose its services first; otherwise
    // the next check could pass on what it knew before.
    lan->write("\n");
    EXPECT_TRUE(waitFor([&] { return browser.services().isEmpty(); })) << "the daemon has been started again";
    // Both directions must recover by themselves, the search for the lamp and the announcement of
    // the app's own servers.
    EXPECT_TRUE(waitFor([&] { return isAt("10.7.0.7", 7) && !ours.services().isEmpty(); }));
    receiver.write("\n");
    EXPECT_TRUE(waitFor([&] { return isAt("10.7.0.8", 8); }));
    receiver.write("\n");
    receiver.waitForFinished();
}

}  // namespace
