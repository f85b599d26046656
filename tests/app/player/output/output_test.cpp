// The film away from the device, in the whole application: on a second screen, by a cast receiver, as a shared picture.
#include <qpa/qplatformnativeinterface.h>

#include <QClipboard>
#include <QDesktopServices>
#include <QDir>
#include <QJsonDocument>
#include <QJsonObject>
#include <QScreen>
#include <QSignalSpy>
#include <QUrlQuery>
#include <stdexcept>

#include "app/data/library_files.h"
#include "app/data/settings_store.h"
#include "app/playback/cast/cast_receivers.h"
#include "app/playback/picture/player_view.h"
#include "app/playback/subtitles/subtitle_label.h"
#include "app/player/output/film_output.h"
#include "app/player/playback_view_controller.h"
#include "app/player/player_controls.h"
#include "platform/audio/sound_volume.h"
#include "platform/foundation/paths.h"
#include "platform/net/file_server.h"
#include "platform/ui/animation.h"
#include "platform/ui/screens/screen_modes.h"
#include "platform/ui/screens/second_screen.h"
#include "tests/support/program.h"
#include "tests/support/running_app.h"
#include "tests/support/touch.h"

namespace {

// Qt reads QT_QPA_PLATFORM when the application object is constructed, so the variable is set by a
// static initialiser; setting it inside a test would come too late. The named file describes the
// screens, and placeTelevision() reads the same file again.
const bool hasTwoScreens =
    qputenv("QT_QPA_PLATFORM", "offscreen:configfile=" VESMIRA_TEST_SUPPORT "/../app/player/output/screens.json");

bool eventually(const std::function<bool()>& condition) {
    return touch::waitFor(condition);
}

// Moves the second screen while the application runs. The position is replaced as text, so the
// JSON must contain exactly "x": 1024, spacing included, or the layout stays as it was without an
// error. An x of 0 lays the television over the first screen. A failed ASSERT here returns from
// this helper only; the test goes on.
void placeTelevision(int x) {
    QFile file(VESMIRA_TEST_SUPPORT "/../app/player/output/screens.json");
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    const QByteArray places = file.readAll().replace("\"x\": 1024", "\"x\": " + QByteArray::number(x));
    QPlatformNativeInterface* desktop = QGuiApplication::platformNativeInterface();
    using Configure = void (*)(const QJsonObject&, QPlatformNativeInterface*);
    // The offscreen plugin hands out its function as an untyped pointer, so the Configure type has
    // to match the plugin's own signature; the compiler can't check it.
    const auto configure = reinterpret_cast<Configure>(desktop->nativeResourceForIntegration("setConfiguration"));
    configure(QJsonDocument::fromJson(places).object(), desktop);
}

// A cast receiver run as a Python process. Its first line of output is the port it listens on,
// later lines tell what it was sent, and JSON lines written to it become the status it reports.
// The mood picks how it behaves.
class Receiver : public QProcess {
  public:
    explicit Receiver(const char* mood = "willing") {
        start("/usr/bin/python3", {VESMIRA_TEST_SUPPORT "/cast_receiver.py", mood});
        // Waiting for the exit as well lets a script that fails at once end the test at once, and
        // not after the full timeout.
        eventually([this] { return canReadLine() || state() == NotRunning; });
        if (!canReadLine()) throw std::runtime_error(readAllStandardError().toStdString());  // which ends the test
        port = readLine().trimmed().toUShort();
    }
    ~Receiver() override {
        // A QProcess must not be destroyed while its program runs, so the destructor waits for the
        // kill to take effect.
        kill();
        waitForFinished();
    }

    // What it has told since the last call, as soon as `last` is among it.
    std::string heard(const char* last) {
        // Each call consumes what it returns, so the next one begins after it and tests can
        // compare whole strings. The newline check keeps a half-received line from being returned.
        // After a timeout the text so far comes back, and the caller's comparison fails on it.
        QByteArray lines;
        eventually([&] { return (lines += readAll()).contains(last) && lines.endsWith('\n'); });
        return lines.toStdString();
    }

    quint16 port = 0;
};

// Receives the pages the application opens. QDesktopServices calls the slot by its name, which is
// why this class needs Q_OBJECT and the moc file included at the end.
class Browser : public QObject {
    Q_OBJECT
  public:
    QUrl page;
  public slots:
    void open(const QUrl& url) { page = url; }
};

// The helpers reach into the one running application. session(), openPaused() and castTo() use
// screen() without a null check, so a film has to be opening or open before session() or castTo()
// is called.
class OutputTest : public testing::Test {
  protected:
    void SetUp() override {
        animation::setEnabled(false);
        // A test that wants the film on the television turns this on for itself.
        SettingsStore::setOn("kSettingsTVOutKey", false);
    }
    // A failed ASSERT leaves a test early, so closing is done here as well. Tests that have closed
    // the screen themselves arrive with screen() null.
    void TearDown() override {
        if (screen()) screen()->closeScreen();
        cast().leaveReceiver();
        touch::settle();
    }

    static PlaybackViewController* screen() { return RunningApp::delegate->playbackScreen(); }
    static PlaySession& session() { return screen()->session(); }
    static CastReceivers& cast() { return CastReceivers::shared(); }
    static QWidget* window() { return AppWindow::main(); }
    static void tap(const char* button) { touch::tap(touch::button(window(), button)); }
    // Finds the first visible label that contains the text, or null, so it serves both as a
    // condition and as something to tap.
    static Label* label(const QString& text) {
        for (Label* label : window()->findChildren<Label*>())
            if (label->isVisible() && label->text().contains(text)) return label;
        return nullptr;
    }

    // Puts a test film into the library under the given name. The ending decides which: "tv.mkv"
    // copies film.mkv, any other ending copies tracks.mp4. QFile::copy doesn't overwrite, so a
    // name used before keeps its file.
    static QString film(const QString& name) {
        const QString path = LibraryFiles::libraryFolder() + "/Sub folder/" + name;
        QDir().mkpath(QFileInfo(path).path());
        QFile::copy(name.endsWith("mkv") ? VESMIRA_MEDIA "/convert/film.mkv" : VESMIRA_MEDIA "/convert/tracks.mp4",
                    path);
        return path;
    }
    // The screen is looked up again at each try, and a session that is still loading doesn't
    // count, so this can be called right after a switch.
    static bool playsBy(Way way) {
        return eventually([way] { return screen() && session().isLoaded() && session().way() == way; });
    }
    // Starts at 12 seconds and pauses, so that the place stays put for later comparisons.
    static void openPaused(const QStringList& playlist) {
        PlaybackViewController::play({.playlist = playlist, .start = 12});
        session().setPaused(true);
        ASSERT_TRUE(eventually([] { return session().isLoaded() && screen()->playerView()->hasPicture(); }));
    }
    // Hands the receiver's address straight to the application without searching the network. The
    // "fn" entry is the name shown in "Casting to Living room".
    static void connectTo(const Receiver& receiver) {
        cast().connectToReceiver({"id", QHostAddress::LocalHost, receiver.port, {{"fn", "Living room"}}});
    }
    // Casting is switched on only after the receiver is ready; without a receiver,
    // setCasting(true) has no effect on sendsFilms.
    static void castTo(const Receiver& receiver) {
        connectTo(receiver);
        ASSERT_TRUE(eventually([] { return cast().isReceiverReady(); }));
        screen()->output()->setCasting(true);
    }
};

// The film moves only from a built-in panel (eDP, DSI, LVDS) to an external connector. Two
// external screens, or two built-in ones, leave it where it is.
TEST(SecondScreenTest, OnlyABuiltInPanelGivesItsFilmAway) {
    const std::tuple<const char*, const char*, bool> cases[] = {{"eDP-1", "HDMI-A-1", true}, {"DSI-1", "DP-1", true},
                                                                {"LVDS1", "VGA1", true},     {"DP-1", "DP-2", false},
                                                                {"HDMI-1", "eDP-1", false},  {"eDP-1", "eDP-2", false}};
    for (const auto& [own, other, moves] : cases)
        EXPECT_EQ(SecondScreen::leadsToTelevision(own, other), moves) << own << " to " << other;
}

TEST(SecondScreenTest, AScreenChangesItsModeAndGetsTheDesktopsBack) {
    QProcess server;
    server.start("Xvfb", {"-displayfd", "1", "-noreset", "-screen", "0", "1280x720x24"});
    ASSERT_TRUE(eventually([&] { return server.canReadLine(); }));
    // With -displayfd 1 the server prints its display number once it accepts clients, so the line
    // read is both the signal to go on and the number: "99" becomes ":99".
    qputenv("DISPLAY", ':' + server.readLine().trimmed());
    const auto xrandr = [](const QString& arguments) {
        QProcess program;
        program.start("xrandr", arguments.split(' ', Qt::SkipEmptyParts));
        program.waitForFinished(60'000);
        return QString(program.readAll());
    };
    // Each mode is a name, a pixel clock in MHz, then four horizontal and four vertical timings.
    // "small" is 640x480 and "high" is 800x900. The latter is taller than the 1280x720 screen, and
    // sizes() is expected to leave it out.
    for (const QString mode : {"small 25 640 656 720 800 480 483 487 500", "high 40 800 816 880 960 900 903 907 920"}) {
        xrandr("--newmode " + mode);
        xrandr("--addmode screen " + mode.section(' ', 0, 0));
    }
    EXPECT_TRUE(ScreenModes("HDMI-1").sizes().isEmpty());
    {
        // The inner block matters: the desktop's mode comes back when this object is destroyed,
        // and the check after the block relies on that.
        ScreenModes modes("screen");
        EXPECT_EQ(modes.sizes(), (QList<QSize>{{640, 480}, {1280, 720}}));
        EXPECT_TRUE(modes.switchTo({640, 480}));
        EXPECT_TRUE(xrandr({}).contains("connected 640x480"));
    }
    EXPECT_TRUE(xrandr({}).contains("connected 1280x720"));
    server.terminate();
    server.waitForFinished();
    // The server is gone, so later tests mustn't find its display in the environment.
    qunsetenv("DISPLAY");
}

TEST_F(OutputTest, FilmAndSubtitlesMoveToTheTelevisionAndBack) {
    SettingsStore::setOn("kSettingsTVOutKey", true);
    // The subtitle file shares its base name with both tv.mkv and tv.mp4, so one file serves both
    // rounds. Its only line lasts from 0 to 39 seconds and so covers the start at 12.
    QFile subtitles(film("tv.mkv").replace(".mkv", ".srt"));
    ASSERT_TRUE(subtitles.open(QIODevice::WriteOnly));
    subtitles.write("1\n00:00:00,000 --> 00:00:39,000\nSeen from the sofa\n");
    subtitles.close();
    for (const auto& [name, way] : {std::pair("tv.mkv", Way::engine), {"tv.mp4", Way::system}}) {
        openPaused({film(name)});
        ASSERT_TRUE(playsBy(way));
        PlayerView* picture = screen()->playerView();
        SubtitleLabel* subtitle = screen()->subtitleLabel();
        ASSERT_TRUE(eventually([&] { return !subtitle->text().isEmpty(); }));
        EXPECT_EQ(picture->window()->screen()->name(), "HDMI-1");
        EXPECT_EQ(picture->pictureRect().toRect(), QRect(0, 0, 1920, 1080));
        EXPECT_EQ(subtitle->window(), picture->window());
        EXPECT_GT(subtitle->fontSize(), 50);
        EXPECT_TRUE(label("second screen"));

        tap("TV Out");
        touch::tap(label("iPad"));
        EXPECT_EQ(picture->window(), window());
        EXPECT_FALSE(label("second screen"));
        touch::tap(label("TV : 1920x1080"));
        ASSERT_NE(picture->window(), window());
        // Closing the television's window brings the film home and doesn't end it. The view has to
        // be moved out before its window goes, as the same pointer is used afterwards.
        picture->window()->close();
        touch::settle();
        EXPECT_EQ(picture->window(), window());
        EXPECT_TRUE(picture->isVisible() && picture->hasPicture());

        // Sends the film out once more, so that the screen is closed while its picture is away.
        // The second window must be gone at once, before events are processed.
        screen()->output()->setOnSecondScreen(true);
        screen()->closeScreen();
        EXPECT_FALSE(SecondScreen::shared().secondWindow());
        touch::settle();
    }
}

TEST_F(OutputTest, ATelevisionThatRepeatsOurScreenLeavesTheFilmThere) {
    SettingsStore::setOn("kSettingsTVOutKey", true);
    openPaused({film("tv.mp4")});
    const auto isOnTelevision = [] { return screen()->playerView()->window() != window(); };
    ASSERT_TRUE(isOnTelevision());
    // Keys typed in the television's window have to reach the player: Space resumes the film that
    // openPaused() left paused, and Tab shows the controls.
    QTest::keyClick(screen()->playerView()->window(), Qt::Key_Space);  // as Wayland may have it
    EXPECT_FALSE(session().isPaused());
    screen()->toggleControls();
    touch::settle();
    QTest::keyClick(screen()->playerView()->window(), Qt::Key_Tab);
    EXPECT_TRUE(screen()->controls()->isVisible());
    // At x = 0 both screens show the same place and the film returns to the main window; at 1024
    // they lie side by side and it goes out again.
    for (const bool repeats : {true, false}) {
        placeTelevision(repeats ? 0 : 1024);
        EXPECT_TRUE(eventually([&] { return isOnTelevision() != repeats; })) << repeats;
    }
}

TEST_F(OutputTest, AReceiverPlaysUnderOurControl) {
    // The space, the percent sign and the capital ending try the encoding of the address: the name
    // must arrive as My%20100%25%20film.MP4.
    openPaused({film("My 100% film.MP4"), film("next.mp4")});
    screen()->output()->setCasting(true);
    EXPECT_FALSE(cast().sendsFilms) << "without a receiver";

    Receiver receiver;
    connectTo(receiver);
    EXPECT_EQ(receiver.heard("CONNECT player-1"),
              "CONNECT receiver-0\nLAUNCH receiver-0\nPONG receiver-0\nCONNECT player-1\n");
    tap("TV Out");
    touch::tap(label("Cast Video"));
    const QString load = QString::fromStdString(receiver.heard("fetched"));
    EXPECT_TRUE(load.endsWith("/My%20100%25%20film.MP4 video/mp4 at 12\nfetched 206 video/mp4 ftyp\n"))
        << qPrintable(load);
    ASSERT_TRUE(playsBy(Way::cast));
    EXPECT_TRUE(label("Casting to Living room"));
    const float loud = soundVolume();
    touch::key(window(), Qt::Key_Down);
    EXPECT_EQ(soundVolume(), loud) << "which nobody hears before the film comes back";

    // The third word of the receiver's report is the film's address; its first three parts between
    // slashes are scheme, nothing, and host with port. The server must answer for the cast film
    // only, not for its neighbours or the settings.
    const QString address = load.section(' ', 2, 2), server = address.section('/', 0, 2);
    for (const char* path : {"/", "/next.mp4", "/../.Settings.plist", "/Sub%20folder/next.mp4"})
        EXPECT_TRUE(curl({"-w", "%{http_code}", server + path}).output.endsWith("404")) << path;

    // Binding curl to a loopback address makes it a different client to the server: the same film
    // address gives 404 to one and 200 to the other.
    const std::pair<const char*, QByteArray> others[] = {{"127.0.0.2", "404"}, {"127.0.0.3", "200"}};
    for (const auto& [from, answer] : others)
        EXPECT_EQ(curl({"-o", "/dev/null", "-w", "%{http_code}", "--interface", from, address}).output, answer) << from;

    session().setPaused(false);
    session().setPaused(true);
    session().absoluteSeek(30);
    EXPECT_EQ(receiver.heard("SEEK"), "PLAY player-1\nPAUSE player-1\nSEEK player-1\n");
    screen()->output()->setCasting(false);
    EXPECT_EQ(receiver.heard("STOP"), "STOP player-1\n");
    ASSERT_TRUE(playsBy(Way::system));
    EXPECT_TRUE(session().isPaused());
    EXPECT_NEAR(session().position(), 30, 1);
    // With --fail, curl exits with an error for a 404 as well as for a refused connection, so
    // either outcome passes.
    EXPECT_NE(curl({"--fail", address}).code, 0) << "another test may have the port by now, but not this film";

    screen()->output()->setCasting(true);
    ASSERT_TRUE(playsBy(Way::cast));
    // The receiver reports a change nobody asked for here, and the session has to follow it.
    receiver.write("{\"playerState\": \"PLAYING\"}\n");
    EXPECT_TRUE(eventually([] { return !session().isPaused(); }));
    session().playNext();
    // Waits for the next film to be loaded, so that playsBy() can't be satisfied by the first one.
    receiver.heard("next.mp4");
    ASSERT_TRUE(playsBy(Way::cast));
    screen()->closeScreen();
    EXPECT_TRUE(receiver.heard("CLOSE receiver-0").ends_with("STOP player-1\nCLOSE player-1\nCLOSE receiver-0\n"));
}

TEST_F(OutputTest, TheFilmComesBackFromAReceiverThatFails) {
    openPaused({film("film.mp4")});
    // The last number is where the film must continue. Three receivers fail before playing, so it
    // stays at 12; the willing one has reported 25 before it is lost.
    const std::tuple<QByteArray, const char*, int> cases[] = {{"refuses", "refused to start", 12},
                                                              {"garbled", "doesn't answer", 12},
                                                              {"picky", "can't play this film", 12},
                                                              {"willing", "was lost", 25}};
    for (const auto& [mood, message, place] : cases) {
        SCOPED_TRACE(mood.constData());
        Receiver receiver(mood);
        // castTo() insists on a ready receiver, so it is used only for the moods that get that
        // far.
        mood == "picky" || mood == "willing" ? castTo(receiver) : connectTo(receiver);
        if (mood == "willing") {
            ASSERT_TRUE(playsBy(Way::cast));
            receiver.write("{\"currentTime\": 25}\n");
            ASSERT_TRUE(eventually([] { return session().position() == 25; }));
            receiver.kill();
        }
        ASSERT_TRUE(eventually([message = message] { return label(message); }));
        ASSERT_TRUE(playsBy(Way::system));
        EXPECT_TRUE(eventually([] { return screen()->playerView()->hasPicture(); }));
        tap("OK");
        EXPECT_NEAR(session().position(), place, 1);
        EXPECT_FALSE(cast().sendsFilms);
        cast().leaveReceiver();
    }

    Receiver receiver;
    castTo(receiver);
    ASSERT_TRUE(playsBy(Way::cast));
    session().setPaused(false);
    // The command has to have arrived before the kill, so that the connection is lost while the
    // film plays.
    receiver.heard("PLAY");
    receiver.kill();
    ASSERT_TRUE(playsBy(Way::system));
    EXPECT_TRUE(session().isPaused()) << "in the pocket of somebody who has left the room";
    tap("OK");
}

TEST_F(OutputTest, AReceiverThatCantPlayOneFilmGetsTheNext) {
    openPaused({film("1.mp4"), film("2.mp4"), film("3.mp4")});
    Receiver receiver;
    castTo(receiver);
    ASSERT_TRUE(playsBy(Way::cast));
    // One failure is put down to the film, two in a row to the receiver. 2.mp4 fails and casting
    // stays on, so 3.mp4 is sent too; when that fails, casting ends.
    for (const bool getsNext : {true, false}) {
        session().playNext();
        ASSERT_TRUE(playsBy(Way::cast));
        receiver.write("{\"playerState\": \"IDLE\", \"idleReason\": \"ERROR\"}\n");
        ASSERT_TRUE(playsBy(Way::system));
        tap("OK");
        EXPECT_EQ(cast().sendsFilms, getsNext);
    }
}

TEST_F(OutputTest, ASilentReceiverIsGivenUp) {
    const Receiver receiver("silent");
    // A manager of its own, with a short limit, leaves the shared one alone. The receiver still
    // prints its port; it is silent only on the connection.
    CastDeviceManager manager(300);
    bool failed = false;
    QObject::connect(&manager, &CastDeviceManager::disconnected,
                     [&](auto failure) { failed = failure != CastDeviceManager::Failure::none; });
    manager.connectTo(QHostAddress::LocalHost, receiver.port, "CC1AD845");
    EXPECT_TRUE(eventually([&] { return failed; }));
}

TEST_F(OutputTest, AStreamIsCastWithoutItsPasswordAndEndsThere) {
    const FileServer web(film("web.mp4"), "video/mp4");
    const QString address = web.url(QHostAddress::LocalHost).toString();
    // Puts a name and password in front of the host. The receiver must be given the stream's plain
    // address, without them.
    openPaused({QString(address).replace("//", "//me:secret@")});
    Receiver receiver;
    castTo(receiver);
    EXPECT_NE(receiver.heard("fetched").find("loads " + address.toStdString()), std::string::npos);
    ASSERT_TRUE(playsBy(Way::cast));
    const QSignalSpy ended(&session(), &PlaySession::itemWillGo);
    receiver.write("{\"playerState\": \"IDLE\", \"idleReason\": \"FINISHED\"}\n");
    EXPECT_TRUE(eventually([&] { return !ended.isEmpty(); }));
}

TEST_F(OutputTest, ASharedPictureIsSavedCopiedAndItsPageOpened) {
    Browser browser;
    QDesktopServices::setUrlHandler("https", &browser, "open");
    openPaused({film("film.mkv")});
    // The film has to be playing, or the pause made by Share and the resuming by Cancel couldn't
    // be told apart from doing nothing. Cancel is tried from both steps of the dialog.
    session().setPaused(false);
    tap("Share");
    EXPECT_TRUE(session().isPaused());
    tap("Cancel");
    EXPECT_FALSE(session().isPaused());
    tap("Share");
    tap("Twitter");
    tap("Cancel");
    EXPECT_FALSE(session().isPaused());
    tap("Share");
    tap("Twitter");

    // A plain file where the pictures folder belongs makes saving fail. No page may open then, and
    // Send must work again once the file is gone.
    QFile inTheWay(Paths::pictures());
    ASSERT_TRUE(inTheWay.open(QIODevice::WriteOnly));
    tap("Send");
    ASSERT_TRUE(eventually([] { return label("couldn't be saved"); }));
    EXPECT_TRUE(browser.page.isEmpty());
    tap("OK");
    inTheWay.remove();

    tap("Send");
    ASSERT_TRUE(eventually([&] { return !browser.page.isEmpty(); }));
    EXPECT_TRUE(QUrlQuery(browser.page).queryItemValue("text", QUrl::FullyDecoded).endsWith("media player!"));
    const QFileInfoList saved = QDir(Paths::pictures()).entryInfoList(QDir::Files);
    // Exactly one file: the failed attempt has left nothing behind.
    ASSERT_EQ(saved.size(), 1);
    EXPECT_EQ(QImage(saved[0].filePath()).size(), QSize(160, 90));
    EXPECT_EQ(QGuiApplication::clipboard()->image().size(), QSize(160, 90));
    QDesktopServices::unsetUrlHandler("https");
}

}  // namespace

#include "output_test.moc"
