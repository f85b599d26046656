/*
 * Tests the player from outside, as the desktop sees it over D-Bus. A second connection plays the
 * widget: it calls the MPRIS object, and the tests compare the answers with the commands that
 * reach the engine. For sleep it is the reverse: a Sleeper stands in for a desktop service and
 * counts the requests the app sends it. Messages arrive some time after their cause, so results
 * are awaited with waitFor or read after settle.
 */
#include "app/playback/media_player_service.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCall>
#include <QDBusPendingReply>
#include <QDBusVariant>
#include <QDBusVirtualObject>

#include "app/library/photos/photo_view_controller.h"
#include "app/player/system_player_view_controller.h"
#include "platform/foundation/keep_awake.h"
#include "platform/foundation/paths.h"
#include "tests/app/player/player_test_screen.h"
#include "tests/support/session_bus.h"

namespace {

// Built before main runs, and so before a test first uses QDBusConnection::sessionBus(), which Qt
// opens once and then keeps. Its pid is 0 when there is no daemon, and the tests are skipped.
const SessionBus bus;

class MediaPlayerServiceTest : public PlayerTestScreen {
  protected:
    // The call is asynchronous because the player lives in this same process: a blocking wait
    // would stop the event loop that has to answer. The separate connection makes the message
    // really cross the bus. Properties.Get wraps its value in a QDBusVariant, which is unwrapped
    // here; a reply without arguments gives an invalid QVariant.
    QVariant ask(const char* interface, const char* method, const QVariantList& arguments = {}) {
        static QDBusConnection widget = QDBusConnection::connectToBus(QDBusConnection::SessionBus, "widget");
        QDBusMessage message = QDBusMessage::createMethodCall("org.mpris.MediaPlayer2.vesmira",
                                                              "/org/mpris/MediaPlayer2", interface, method);
        message.setArguments(arguments);
        const QDBusPendingCall call = widget.asyncCall(message);
        EXPECT_TRUE(touch::waitFor([&] { return call.isFinished(); }));
        EXPECT_FALSE(call.isError()) << method << ": " << call.error().message().toStdString();
        const QVariant answer = call.reply().arguments().value(0);
        return answer.canConvert<QDBusVariant>() ? answer.value<QDBusVariant>().variant() : answer;
    }
    void press(const char* method, const QVariantList& arguments = {}) {
        ask("org.mpris.MediaPlayer2.Player", method, arguments);
        touch::settle();
    }
    QVariant property(const char* name) {
        return ask("org.freedesktop.DBus.Properties", "Get", {"org.mpris.MediaPlayer2.Player", name});
    }
};

TEST_F(MediaPlayerServiceTest, MediaKeysAndWidgetsWork) {
    if (!bus.pid) GTEST_SKIP() << "no dbus-daemon";
    // A cover left behind in the caches must be gone once a film opens.
    QFile left(Paths::caches() + "/now-playing-1.jpg");
    EXPECT_TRUE(left.open(QIODevice::WriteOnly));
    open({"A Winter on the Coast.mkv", "b.mkv"});
    EXPECT_FALSE(left.exists());
    std::vector<qlonglong> told;
    // The connection ends with this object. It is declared after told and so destroyed first,
    // which keeps the lambda from writing to a dead vector.
    const QObject listens;
    const auto* controls =
        QDBusConnection::sessionBus().objectRegisteredAt("/org/mpris/MediaPlayer2")->findChild<MediaPlayerControls*>();
    QObject::connect(controls, &MediaPlayerControls::Seeked, &listens, [&](qlonglong place) { told.push_back(place); });
    loaded(5400);
    EXPECT_EQ(told, std::vector{0ll}) << "widgets may still count on from the film before";
    playedTo(60);
    EXPECT_EQ(property("PlaybackStatus"), "Playing");
    // MPRIS counts in microseconds, the player in seconds, so 60 becomes 60'000'000.
    EXPECT_EQ(property("Position").toLongLong(), 60'000'000);
    const QVariantMap metadata = qdbus_cast<QVariantMap>(property("Metadata"));
    EXPECT_EQ(metadata["xesam:title"], "A Winter on the Coast.mkv");
    EXPECT_EQ(metadata["mpris:length"].toLongLong(), 5'400'000'000);

    press("Play");  // it does already
    EXPECT_TRUE(commands().empty());
    press("PlayPause");
    EXPECT_EQ(command(), "pause");
    EXPECT_EQ(property("PlaybackStatus"), "Paused");
    // Seek is relative, so -5'000'000 becomes -5 with mode 0; SetPosition is absolute and uses
    // mode 2. The prefix pausing_keep leaves a paused film paused.
    press("Seek", {qlonglong(-5'000'000)});
    EXPECT_EQ(command(), "pausing_keep seek -5 0");
    press("SetPosition", {metadata["mpris:trackid"], qlonglong(120'000'000)});
    EXPECT_EQ(command(), "pausing_keep seek 120 2");
    // This report still carries the old place, and it must not undo the 120 seconds just asked
    // for.
    position_moved();  // the engine says so before it has read that
    touch::settle();
    EXPECT_EQ(property("Position").toLongLong(), 120'000'000);
    // The track id is not that of the current film, so the request has to be ignored.
    press("SetPosition", {QVariant::fromValue(QDBusObjectPath("/another/film")), qlonglong(0)});
    EXPECT_TRUE(commands().empty());
    press("Next");
    EXPECT_EQ(screen->playlistIndex(), 1);
    EXPECT_EQ(property("PlaybackStatus"), "Paused") << "not stopped, while the next one opens";
    press("Play");
    EXPECT_EQ(property("PlaybackStatus"), "Playing");
    press("Stop");
    EXPECT_EQ(property("PlaybackStatus"), "Stopped");
    press("Play");
    EXPECT_EQ(property("PlaybackStatus"), "Playing");
}

// Turns something off when nobody asks it not to.
class Sleeper : public QDBusVirtualObject {
  public:
    // The path follows from the name: org.gnome.SessionManager answers at
    // /org/gnome/SessionManager, and SubPath adds the paths below it. The object is registered
    // before the name, so nobody can find the service without it.
    explicit Sleeper(const QString& service) : service_(service) {
        QDBusConnection bus = QDBusConnection::sessionBus();
        bus.registerVirtualObject('/' + QString(service).replace('.', '/'), this, QDBusConnection::SubPath);
        bus.registerService(service);
    }
    ~Sleeper() override { QDBusConnection::sessionBus().unregisterService(service_); }

    QString introspect(const QString&) const override { return {}; }
    // Anything other than Inhibit counts as a release, so asking is the number of requests still
    // held. Every call is answered with 1, which serves as the cookie.
    bool handleMessage(const QDBusMessage& call, const QDBusConnection& bus) override {
        asking += call.member() == "Inhibit" ? 1 : -1;
        return bus.send(call.createReply(1u));
    }

    // Atomic, so that a call handled on another thread can change it while a test reads it.
    std::atomic<int> asking = 0;

  private:
    const QString service_;
};

TEST_F(MediaPlayerServiceTest, TheDisplayStaysOnOnlyForWhatIsSeen) {
    if (!bus.pid) GTEST_SKIP() << "no dbus-daemon";
    Sleeper saver("org.freedesktop.ScreenSaver"), device("org.gnome.SessionManager");
    // Expects one request while the window is seen and none while it is hidden. The round ends in
    // the foreground, so the caller goes on from a visible window.
    const auto expectItFollowsTheWindow = [&] {
        for (const bool hidden : {false, true, false}) {
            delegate->inBackground = hidden;
            hidden ? emit delegate->enteredBackground() : emit delegate->enteredForeground();
            EXPECT_TRUE(touch::waitFor([&] { return saver.asking == !hidden; })) << hidden;
        }
    };
    // Keeps playback going in the background, which the check for sound without a picture below
    // depends on.
    SettingsStore::set("PauseBackground", "0");
    ASSERT_TRUE(SystemPlayerViewController::playBySystemPlayer(VESMIRA_MEDIA "/convert/tracks.mp4"));
    ASSERT_TRUE(touch::waitFor([&] { return saver.asking == 1; }));
    expectItFollowsTheWindow();
    delegate->inBackground = true;
    emit delegate->enteredBackground();
    EXPECT_TRUE(touch::waitFor([&] { return device.asking == 1; })) << "it is still heard";
    SystemPlayerViewController::closeIfShown();
    EXPECT_TRUE(touch::waitFor([&] { return saver.asking == 0 && device.asking == 0; }));
    // Set without a signal, as nothing is playing that would have to react.
    delegate->inBackground = false;

    PhotoViewController::present({"1.jpg", "2.jpg"}, 0);
    touch::button(&window, "Slide show")->click();
    expectItFollowsTheWindow();
    window.root()->dismiss();
    EXPECT_TRUE(touch::waitFor([&] { return saver.asking == 0; }));

    open({"a.mkv"});
    loaded();
    expectItFollowsTheWindow();
    for (const bool paused : {true, false}) {
        screen->session().setPaused(paused);
        EXPECT_TRUE(touch::waitFor([&] { return saver.asking == !paused; })) << paused;
    }
    // The film was playing again, but the list now takes its place, so the display may turn off.
    screen->showPlaylist();
    EXPECT_TRUE(touch::waitFor([&] { return saver.asking == 0; }));
    delegate->beginTransfer();
    EXPECT_TRUE(touch::waitFor([&] { return saver.asking == 1; })) << "a device that sleeps downloads nothing";
    delegate->endTransfer();
    EXPECT_TRUE(touch::waitFor([&] { return saver.asking == 0; }));

    screen = PlaybackViewController::play({.playlist = {"http://127.0.0.1/a.mkv"}});
    opened();
    loaded();
    playedTo(60);
    notify(player_notice::MoviePlayError, FailureCode::serverLost);
    ASSERT_TRUE(screen->session().awaitsServer());
    // The request must still be there after a while. waitFor would be no proof, as the count is 1
    // already.
    touch::settle(300);
    EXPECT_EQ(saver.asking, 1) << "it may be back at once";
    screen->closeScreen();
    EXPECT_TRUE(touch::waitFor([&] { return saver.asking == 0; }));
}

TEST_F(MediaPlayerServiceTest, EachDesktopHearsThatTheDeviceIsBusy) {
    if (!bus.pid) GTEST_SKIP() << "no dbus-daemon";
    for (const char* service : {"org.gnome.SessionManager", "org.freedesktop.PowerManagement"}) {
        // Only one service exists per round, so each has to be found by itself. The destructor
        // gives up the name before the next round.
        const Sleeper desktop(service);
        // Held by pointer so that it can be released while the desktop is still there to count it.
        auto awake = std::make_unique<KeepAwake>("Copying", KeepAwake::What::device);
        EXPECT_TRUE(touch::waitFor([&] { return desktop.asking == 1; })) << service;
        awake.reset();
        EXPECT_TRUE(touch::waitFor([&] { return desktop.asking == 0; })) << service;
    }
}

}  // namespace
