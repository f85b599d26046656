/*
 * Opens the transfer screen in a window, acts as an HTTP and FTP client towards its servers, and
 * reads the results from the labels. SetUp first moves the process to an empty network, and plugIn
 * later gives it the address that the screen should show. The helpers that look for labels and
 * buttons work on `window`, so it has to be filled before they are called. Labels and sockets
 * change while events are handled, so most checks wait for a state instead of expecting it at
 * once.
 */
#include <sched.h>

#include <QTcpServer>

#include "app/settings/more_view_controller.h"
#include "app/transfer/transfer_servers.h"
#include "app/transfer/transfer_view_controller.h"
#include "platform/ui/screens/navigation_controller.h"
#include "tests/app/transfer/library_fixture.h"
#include "tests/support/touch.h"

namespace {

// The ports are fixed, so each test has a network of its own. Threads that exist already would stay in the old one.
class TransferScreenTest : public LibraryFixture {
  protected:
    void SetUp() override {
        // The count includes "." and "..", so 3 means a single thread. unshare moves only the
        // thread that calls it. Without the rights for this the tests are skipped.
        if (QDir("/proc/self/task").count() > 3 || unshare(CLONE_NEWNET) != 0 ||
            system("ip link set lo up && ip link add v0 type veth peer name v1") != 0)
            GTEST_SKIP() << "no network of our own here";
    }
    static void plugIn() {
        // A veth pair has a carrier only when both of its ends are up.
        ASSERT_EQ(system("ip address add 10.7.0.2/24 dev v0 && ip link set v0 up && ip link set v1 up"), 0);
    }
    void open(QSize size) {
        auto* below = new ViewController;
        window.emplace(below, size);
        below->present(new NavigationController(new TransferViewController), Presentation::FormSheet);
    }
    // Gives the whole text of the first visible label that begins this way, or nothing. An empty
    // result therefore also tells that a label has gone.
    QString text(const QString& start) {
        for (Label* label : window->findChildren<Label*>()) {
            if (!label->visibleRegion().isEmpty() && label->text().startsWith(start)) return label->text();
        }
        return {};
    }
    bool shows(const QString& start) {
        return eventually([&] { return !text(start).isEmpty(); });
    }
    void press(const QString& title) {
        ASSERT_TRUE(eventually([&] { return touch::button(&*window, title); }));
        emit touch::button(&*window, title)->tapped();
    }

    std::optional<touch::Window> window;
};

TEST_F(TransferScreenTest, ServesWhileItIsOpenAndShowsWhatArrives) {
    plugIn();
    open({1024, 768});
    ASSERT_TRUE(shows("http://10.7.0.2:55555") && shows("Any user name"));
    // The label ends with the password, which has six characters.
    const QString login = "me:" + text("Any user name").right(6);
    EXPECT_EQ(curl({"-u", login, "-T", sample, text("ftp://") + "/sent.mkv"}).code, 0);
    // 700,000 bytes / 1024 = 683.6.
    EXPECT_TRUE(shows("683.6KB / 683.6KB"));

    // Half of the promised body is sent: 1,250,000 / 1,048,576 = 1.192 of 2.384. The connection
    // then stays open until the reset below breaks it off.
    auto slow = connectTo(
        55555, "POST / HTTP/1.1\r\nHost: localhost\r\nX-File-Name: slow.mkv\r\nContent-Length: 2500000\r\n\r\n" +
                   noise(1'250'000));
    EXPECT_TRUE(shows("1.192M / 2.384M") && shows("50 %"));
    slow.reset();
    EXPECT_TRUE(shows("Didn't arrive"));
    // The same name arrives whole this time, which takes the failure off the screen.
    curl({"-H", "X-File-Name: slow.mkv", "--data-binary", "whole", "http://10.7.0.2:55555"});
    EXPECT_TRUE(eventually([&] { return text("Didn't arrive").isEmpty(); }));

    press("New FTP Password");
    press("OK");
    EXPECT_TRUE(eventually([&] {
        const QString password = text("Any user name").right(6);
        // While the label is missing the password is empty, and that would pass for a new one.
        return !password.isEmpty() && password != login.right(6);
    }));

    press("Close");
    EXPECT_TRUE(eventually([] {
        // Listening fails as long as a port is taken. The temporary servers give both ports back
        // at once.
        return QTcpServer().listen(QHostAddress::AnyIPv4, 55555) && QTcpServer().listen(QHostAddress::AnyIPv4, 2121);
    }));
    EXPECT_FALSE(QFile::exists(UploadRecord::storePath()));
}

TEST_F(TransferScreenTest, NothingStaysOpenThatIsClosedAtOnce) {
    // The temporary is destroyed right after its start, while work in the pool may still be under
    // way.
    for (int i = 0; i < 50; i++) TransferServers().start(TransferServers::usualHttpPort);
    QThreadPool::globalInstance()->waitForDone();
    EXPECT_TRUE(QTcpServer().listen(QHostAddress::AnyIPv4, TransferServers::usualHttpPort));
}

TEST_F(TransferScreenTest, FindsAFreePortAndWaitsForANetwork) {
    QTcpServer other;
    // The usual port stays taken until the end of the test, so the screen has to move to another.
    ASSERT_TRUE(other.listen(QHostAddress::AnyIPv4, 55555));
    open({360, 720});
    EXPECT_TRUE(shows("No network"));
    plugIn();
    ASSERT_TRUE(shows("http://10.7.0.2:"));
    const QString address = text("http://10.7.0.2:");
    EXPECT_EQ(curl({address + "/film.mkv"}).output, "old");

    press("Change Port");
    press("OK");
    // The label may be gone for a moment, and an empty text also differs from the old address.
    ASSERT_TRUE(eventually([&] { return !text("http://10.7.0.2:").isEmpty() && text("http://10.7.0.2:") != address; }));
    EXPECT_EQ(curl({text("http://10.7.0.2:") + "/film.mkv"}).output, "old");
    EXPECT_EQ(text("ftp://"), "ftp://10.7.0.2:2121");
}

TEST_F(TransferScreenTest, OpensFromTheMoreListAndClosesAgain) {
    plugIn();
    auto* more = new MoreViewController;
    window.emplace(new NavigationController(more), QSize(360, 720));
    more->table()->tap({0, 0});
    EXPECT_TRUE(shows("http://10.7.0.2"));
    press("Close");
    EXPECT_TRUE(eventually([&] { return !more->presented(); }));
}

}  // namespace
