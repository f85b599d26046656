/*
 * Plays fingers, mouse, wheel and keys on the playback screen and checks what it shows and which
 * commands it sends. A test opens a film, has the engine's part played by loaded(), playedTo(),
 * notify() and say(), makes its gesture and then reads command() or commands(). Most gestures come
 * in two halves, slide() and lift(), so that the screen can be looked at while the finger is still
 * down. Times matter throughout: a single tap only counts once no second one can follow, hence the
 * pauses between taps.
 */
#include <QElapsedTimer>

#include "app/data/ui_state.h"
#include "app/playback/picture/player_view.h"
#include "app/playback/subtitles/subtitle_label.h"
#include "app/player/film_keys.h"
#include "app/shell/picker_view_controller.h"
#include "engine/base/player_bridge.h"
#include "platform/ui/controls/label.h"
#include "platform/ui/layers/popover.h"
#include "platform/ui/screens/navigation_controller.h"
#include "tests/app/player/player_test_screen.h"

namespace {

class GesturesTest : public PlayerTestScreen {
  protected:
    void SetUp() override {
        PlayerTestScreen::SetUp();
        // Tests here switch both of them on, by a double tap or directly, so each begins with them
        // off.
        delegate->filmFillsScreen = delegate->areSubtitlesLocked = false;
    }
    // Leaves a film playing at the given second with its controls hidden, which show when it
    // opens. There are two films so that a test can go on to the next. The pause keeps what
    // follows apart from the opening.
    void start(double position = 60) {
        open({"a.mkv", "b.mkv"});
        loaded();
        playedTo(position);
        screen->toggleControls();
        touch::settle(350);
    }
    QString labelText(const QString& containing) {
        // Gives the whole text of the first visible label that contains the words, or an empty one
        // if none does.
        for (Label* label : screen->view()->findChildren<Label*>())
            if (label->isVisible() && label->text().contains(containing)) return label->text();
        return {};
    }
    // The last point stays under the finger, so that what it shows can be read.
    void slide(QPoint from, QPoint by) { touch::drag(screen->view(), from, from + by, 40, false); }
    // Reports a subtitle as the engine does. Null reports an empty list, which means that the line
    // has ended.
    void say(const char* text) {
        std::vector<ass_event_t> events(text ? 1 : 0);
        if (text) events[0].Text = text;
        EngineBridge::listener()->showSubtitles(events);
    }
    // Ends what slide() began. The point is one of the window, so a place on a control has to be
    // mapped first.
    void lift(QPoint at) {
        QTest::mouseRelease(window.windowHandle(), Qt::LeftButton, {}, at);
        touch::settle();
    }
};

// The first 10 points only start the gesture, and each one after them is a second: 25 points give
// 15 s, so 60 becomes 75. Exactly 10 give nothing. The target stops at both ends of the film, and
// the label shows the way really left, such as -00:05 from second 5.
TEST_F(GesturesTest, SlidingSeeks) {
    const struct {
        double from;
        QPoint by;
        const char *shows, *seeks;
    } cases[] = {
        {60, {25, 0}, "+00:15 (00:01:15)", "pausing_keep seek 75 2"},
        {5, {-25, 0}, "-00:05 (00:00:00)", "pausing_keep seek 0 2"},
        {3595, {200, 0}, "+00:05 (01:00:00)", "pausing_keep seek 3600 2"},
        {60, {60, 70}, "", ""},  // mostly downwards
        {60, {10, 0}, "", ""},
    };
    for (const auto& [from, by, shows, seeks] : cases) {
        start(from);
        const QPoint at(300, 300);
        slide(at, by);
        // The target's hour is 00 or 01, so at most one of the two texts is found. Both are empty
        // where no seek is expected.
        EXPECT_EQ(labelText("(00:").toStdString() + labelText("(01:").toStdString(), shows);
        lift(at + by);
        EXPECT_EQ(command(), seeks) << shows;
        // Each case gets a fresh screen. After the last one the framework calls TearDown once
        // more, so it has to bear a second call.
        TearDown();
    }
}

TEST_F(GesturesTest, TapsShowFillAndPause) {
    start();
    PlayerControls* controls = screen->controls();
    EXPECT_FALSE(controls->isVisible());
    QElapsedTimer clock;
    clock.start();
    touch::tap(screen->view(), {300, 300});
    EXPECT_TRUE(touch::waitFor([&] { return controls->isVisible(); }));
    // A single tap is held back until it can't become a double one, so controls that come at once
    // would be wrong.
    EXPECT_GT(clock.elapsed(), 250) << "perhaps a second tap follows";

    // Without this pause the next tap would be counted together with the one before.
    touch::settle(400);
    touch::doubleTap(screen->view(), {300, 300});
    EXPECT_TRUE(delegate->filmFillsScreen);
    touch::settle(400);
    EXPECT_TRUE(controls->isVisible());

    screen->toggleControls();
    touch::settle(400);
    // Low in the middle of the 1024 by 768 window a tap pauses at once, without waiting for a
    // second one, and doesn't call the controls.
    touch::tap(screen->view(), {512, 668});
    EXPECT_TRUE(screen->session().isPaused());
    EXPECT_FALSE(controls->isVisible());
    touch::settle(400);
    EXPECT_EQ(labelText("Pause"), "Pause") << "else it looks like a hang";
}

TEST_F(GesturesTest, TheMiddleOfALowScreenCallsTheControls) {
    // At a height of 360 the exact middle belongs to the controls. The spot for pausing is lower,
    // 20 points above the edge.
    window.resize(780, 360);
    start();
    touch::tap(screen->view(), {390, 180});
    EXPECT_TRUE(touch::waitFor([&] { return screen->controls()->isVisible(); }));
    EXPECT_FALSE(screen->session().isPaused());

    screen->toggleControls();
    touch::settle(400);
    // The first tap of the two pauses right away, so the second has to take that back before it
    // fills the screen.
    touch::doubleTap(screen->view(), {390, 340});
    EXPECT_TRUE(delegate->filmFillsScreen);
    EXPECT_FALSE(screen->session().isPaused()) << "only its first half was a tap to pause";
}

TEST_F(GesturesTest, SubtitlesFollowTheFinger) {
    start();
    const char* line = "{\\an8}When the ice came,\\Nthe light stayed on.";
    say(line);
    SubtitleLabel* label = screen->subtitleLabel();
    EXPECT_EQ(label->text(), "When the ice came,\nthe light stayed on.");
    // The line stands low although its tag asks for the top: the tag is dropped and doesn't decide
    // the place.
    EXPECT_EQ(label->y(), 600);

    const QPoint on = label->geometry().center();
    // The line goes up by the finger's 200 points, while its 40 sideways neither move it nor seek.
    slide(on, {40, -200});
    EXPECT_NEAR(label->geometry().center().y(), on.y() - 200, 1);
    lift(on + QPoint(40, -200));
    EXPECT_TRUE(commands().empty());

    // Leaving it at the side turns the drag into a seek, above it too.
    slide({300, label->y() - 30}, {25, 0});
    lift({325, label->y() - 30});
    EXPECT_EQ(command(), "pausing_keep seek 75 2");

    const double size = label->fontSize();
    touch::pinch(screen->view(), {500, 200}, 100, 200);
    // Fingers that part by 100 points make the text 10 larger. Closing by 800 would take away 80
    // at that rate, but the size stops at 10.
    EXPECT_DOUBLE_EQ(label->fontSize(), size + 10);
    touch::pinch(screen->view(), {500, 200}, 900, 100);
    EXPECT_DOUBLE_EQ(label->fontSize(), 10);

    delegate->areSubtitlesLocked = true;
    touch::pinch(screen->view(), {500, 200}, 100, 200);
    EXPECT_DOUBLE_EQ(label->fontSize(), 10);

    // The next film has them in the same place.
    const int y = label->y();
    delegate->areSubtitlesLocked = false;
    screen->session().playNext();
    opened();
    say(line);
    EXPECT_NEAR(label->y(), y, 1);
}

TEST_F(GesturesTest, SubtitlesFollowTheFingerToTheNextLineAndBelowThePicture) {
    start();
    // The picture only points to these bytes, so they have to outlive it. 24 by 10 is the size of
    // the largest plane.
    static constexpr uint8_t gray[240] = {};
    shown_picture wide;
    // At 2.4 to 1 the picture fills about 427 of the 768 points in height, which leaves a black
    // strip below for the subtitle.
    wide.width = 24, wide.height = 10;
    for (int plane = 0; plane < 3; ++plane) wide.planes[plane] = gray, wide.strides[plane] = wide.plane_width(plane);
    screen->playerView()->showPicture(std::make_shared<shown_picture>(wide));
    say("One");
    const SubtitleLabel* label = screen->subtitleLabel();
    const auto moveTo = [&](int height) { QTest::mouseMove(window.windowHandle(), {500, height}); };
    const int first = label->geometry().center().y();
    slide({500, first}, {0, -40});
    // The line ends under the finger. The drag goes on without it, so the next line has to appear
    // where the finger is by then, 120 points above the start.
    say(nullptr);
    moveTo(first - 80);
    moveTo(first - 120);
    say("Two");
    EXPECT_NEAR(label->geometry().center().y(), first - 120, 1);

    const int end = int(screen->playerView()->pictureRect().bottom());
    // Small steps, as a finger makes them, take the line across the lower edge of the picture,
    // where it mustn't get stuck.
    for (int height = first - 120; height <= end + 60; height += 5) moveTo(height);
    lift({500, end + 60});
    EXPECT_NEAR(label->geometry().center().y(), end + 60, 5);

    // A line may end before the finger on it has moved.
    QTest::mousePress(window.windowHandle(), Qt::LeftButton, {}, {500, end + 60});
    say(nullptr);
    // The press alone has claimed the subtitle, so these moves carry the place along with no line
    // to be seen.
    for (int height = end + 60; height >= first; height -= 5) moveTo(height);
    lift({500, first});
    say("Three");
    EXPECT_NEAR(label->geometry().center().y(), first, 1);
    EXPECT_TRUE(commands().empty());
}

TEST_F(GesturesTest, SubtitlesOnASecondScreenFollowTheFinger) {
    start();
    View television;
    // Twice the window's size each way, so one point of the finger here moves the line there by
    // two: 200 become 400. For the same reason the finger starts at half the line's height.
    television.resize(2048, 1536);
    television.show();
    screen->lendPicture(&television);
    say("Seen from the sofa");
    const SubtitleLabel* label = screen->subtitleLabel();
    const QPoint before = label->geometry().center(), on(500, before.y() / 2);
    slide(on, {10, -200});
    EXPECT_NEAR(label->geometry().center().y(), before.y() - 400, 3);
    lift(on + QPoint(10, -200));
    EXPECT_TRUE(commands().empty());

    // Nobody sees it here, so it keeps no finger from seeking, and stays where it is.
    const QPoint there = on + QPoint(0, -200), by(80, 40);
    // The finger now begins where the line would be on this screen. It has to seek instead: 80
    // points less the first 10 are 70 s, from 60 to 130.
    const int top = label->y();
    slide(there, by);
    lift(there + by);
    EXPECT_EQ(command(), "pausing_keep seek 130 2");
    EXPECT_EQ(label->y(), top);
    // The lent view is local and goes before TearDown runs, so the screen has to let go of it
    // here.
    screen->closeScreen();
}

TEST_F(GesturesTest, TheFingerThatStaysAfterAPinchDoesntSeek) {
    start();
    QPointingDevice* device = QTest::createTouchDevice();
    // Each statement sends one touch event, when its temporary sequence ends. A finger that
    // doesn't move must still be named as stationary in it.
    const auto fingers = [&] { return QTest::touchEvent(window.windowHandle(), device); };
    fingers().press(0, {400, 300});
    fingers().stationary(0).press(1, {500, 300});
    fingers().move(0, {350, 300}).move(1, {600, 300});
    fingers().release(0, {350, 300}).stationary(1);
    // The second finger stays down after the pinch and moves a little. It belongs to the finished
    // pinch and mustn't begin a slide.
    fingers().move(1, {605, 300});
    fingers().release(1, {605, 300});
    touch::settle();
    EXPECT_EQ(command(), "");
}

TEST_F(GesturesTest, AHandThatHoldsTheDeviceLeavesTheFilmToTheOther) {
    start();
    QPointingDevice* device = QTest::createTouchDevice();
    const auto fingers = [&] { return QTest::touchEvent(window.windowHandle(), device); };
    fingers().press(0, {10, 400});
    fingers().move(0, {11, 400});  // beside the subtitle, which is for the other one all the same
    // After resting this long the finger counts as a hand that holds the device, which leaves the
    // gestures to the next finger.
    touch::StoppedTime().pass(600);
    say("One");
    const QPoint line = screen->subtitleLabel()->geometry().center();
    fingers().stationary(0).press(1, line);
    for (const int way : {20, 40}) fingers().stationary(0).move(1, line + QPoint(0, way));
    fingers().stationary(0).release(1, line + QPoint(0, 40));
    EXPECT_NEAR(screen->subtitleLabel()->geometry().center().y(), line.y() + 40, 2);
    fingers().stationary(0).press(1, {300, 300});
    // The holding hand trembles by 2 and 3 points from where it was put down. That is too little
    // for a pinch, so the other finger's 25 points still seek by 15 s.
    fingers().move(0, {12, 403}).move(1, {325, 300});
    fingers().stationary(0).release(1, {325, 300});
    EXPECT_EQ(command(), "pausing_keep seek 75 2");
    // A tap of the free finger works as well and calls the controls.
    fingers().stationary(0).press(1, {300, 300});
    fingers().stationary(0).release(1, {300, 300});
    EXPECT_TRUE(touch::waitFor([&] { return screen->controls()->isVisible(); }));

    // Once it moves as well, the two make a pinch.
    fingers().stationary(0).press(1, {300, 300});
    for (const int way : {20, 40}) fingers().move(0, {10 + way, 400}).move(1, {300 + way, 300});
    fingers().stationary(0).release(1, {340, 300});
    fingers().release(0, {50, 400});
    EXPECT_EQ(command(), "");
}

TEST_F(GesturesTest, AFingerThatWasThereBeforeTheFilmOrIsTurnedDoesntSeek) {
    open({"a.mkv"});
    // The finger goes down before the film is loaded. Though it ends 80 points away, nothing may
    // be sought, as the slide began without a film.
    slide({300, 300}, {60, 0});
    loaded();
    playedTo(600);
    lift({380, 300});
    EXPECT_EQ(command(), "");

    QPointingDevice* device = QTest::createTouchDevice();
    QTest::touchEvent(window.windowHandle(), device).press(0, {1000, 60});
    window.resize(768, 1024);
    touch::settle();
    // The finger hasn't moved, the window has turned beneath it: 60 from the top becomes 60 from
    // the left, and 1000 across becomes 1024 - 1000 = 24 down. The jump in numbers mustn't be read
    // as a slide.
    QTest::touchEvent(window.windowHandle(), device).move(0, {60, 24});
    QTest::touchEvent(window.windowHandle(), device).release(0, {60, 24});
    EXPECT_EQ(command(), "");
}

TEST_F(GesturesTest, AThumbOnTheBarIsNoFingerOnTheFilm) {
    open({"a.mkv"});
    loaded();
    const Slider* slider = screen->controls()->seekView->seekSlider();
    // At the film's start the knob is at the left end, 12 points in.
    const QPoint knob = slider->mapTo(&window, QPoint(12, slider->height() / 2));
    const double size = screen->subtitleLabel()->fontSize();
    QPointingDevice* device = QTest::createTouchDevice();
    const auto fingers = [&] { return QTest::touchEvent(window.windowHandle(), device); };
    fingers().press(0, knob);
    // A second finger on the film while the thumb holds the knob makes no pinch, so the text keeps
    // its size and the thumb's seek still counts.
    fingers().stationary(0).press(1, {500, 300});
    fingers().move(0, knob + QPoint(300, 0)).move(1, {501, 300});
    fingers().stationary(0).release(1, {501, 300});
    fingers().release(0, knob + QPoint(300, 0));
    EXPECT_DOUBLE_EQ(screen->subtitleLabel()->fontSize(), size);
    EXPECT_TRUE(command().starts_with("pausing_keep seek"));

    const QPoint there = knob + QPoint(300, 0);
    fingers().press(0, there);
    fingers().move(0, knob);
    // A cancelled touch is no lifted one: the bar lets go of the knob and sends no seek.
    QTouchEvent taken(QEvent::TouchCancel, device);
    QCoreApplication::sendEvent(screen->view(), &taken);
    EXPECT_FALSE(screen->controls()->seekView->isSeeking());
    EXPECT_EQ(command(), "") << "it was a gesture of the shell";
    fingers().release(0, knob);
}

TEST_F(GesturesTest, AFingerOnTheLastFilmDoesntSeekInTheNext) {
    SettingsStore::setOn("SimpleUI", true);
    start(3590);
    // The film ends while the finger is still down, and the next one opens beneath it.
    const auto nextOpens = [&] {
        notify(player_notice::MoviePlayedDone);
        opened();
        loaded(60);
    };
    slide({300, 300}, {-40, 0});
    nextOpens();
    // The target was a place in the last film, so its label goes with that film, and lifting the
    // finger sends nothing.
    EXPECT_EQ(labelText("(00:"), "");
    lift({260, 300});
    EXPECT_TRUE(commands().empty());

    // start() has hidden the controls, and the same is now tried with a finger that holds the
    // knob.
    screen->toggleControls();
    Slider* slider = screen->controls()->seekView->seekSlider();
    touch::drag(slider, {12, 20}, {40, 20}, 40, false);
    EXPECT_NE(labelText("Scrubbing"), "");
    nextOpens();
    EXPECT_EQ(labelText("Scrubbing"), "");
    lift(slider->mapTo(&window, QPoint(40, 20)));
    EXPECT_TRUE(commands().empty());
}

TEST_F(GesturesTest, SubtitlesMakeRoomForTheControls) {
    // On a narrow, upright screen the opened panel reaches up to where the subtitle stands, so the
    // subtitle has to move above it.
    window.resize(360, 720);
    open({"a.mkv"});
    loaded();
    say("One\\Ntwo");
    const int before = screen->subtitleLabel()->geometry().bottom();
    touch::tap(screen->controls()->moreInfoButton);
    touch::settle();
    EXPECT_LT(screen->subtitleLabel()->geometry().bottom(), before);
    EXPECT_LT(screen->subtitleLabel()->geometry().bottom(), screen->controls()->freeArea().bottom());
}

TEST_F(GesturesTest, SubtitlesKeepTheirSize) {
    start();
    const double size = screen->subtitleLabel()->fontSize();
    touch::pinch(screen->view(), {500, 200}, 100, 200);
    // A pinch only changes the size once a line has been shown in this film.
    EXPECT_DOUBLE_EQ(screen->subtitleLabel()->fontSize(), size) << "nobody has seen any here";
    say("One");
    touch::pinch(screen->view(), {500, 200}, 100, 200);
    // The size has to be stored by now, since closing the screen may never come.
    emit delegate->enteredBackground();  // where the system may end us at any moment
    EXPECT_EQ(uiState().value("SubFontSizeKey").toDouble(), size + 10);
    screen->closeScreen();
    touch::settle();
    // A screen opened anew begins with the stored size.
    start();
    EXPECT_DOUBLE_EQ(screen->subtitleLabel()->fontSize(), size + 10);
}

TEST_F(GesturesTest, TheBarFollowsTheFingerAndNothingElse) {
    open({"a.mkv"});
    loaded();
    SeekBar* bar = screen->controls()->seekView;
    Slider* slider = bar->seekSlider();
    const QPoint middle = slider->rect().center();
    touch::drag(slider, {12, middle.y()}, middle, 40, false);
    // Half of the 3600 s, with a minute to spare for the width of the knob.
    EXPECT_NEAR(bar->value(), 1800, 60);
    const double held = bar->value();
    // The engine goes on reporting its place during the drag. The held value and its time mustn't
    // jump to it, and no seek is sent before the finger lifts.
    playedTo(5);
    EXPECT_EQ(bar->value(), held);
    EXPECT_EQ(bar->playedTimeLabel()->text(), timeText(held));
    EXPECT_TRUE(commands().empty());

    // Lifted far below the bar, where the finger scrubs finely.
    const QPoint below = slider->mapTo(&window, middle) + QPoint(0, 60);
    QTest::mouseMove(window.windowHandle(), below);
    lift(below);
    EXPECT_FALSE(bar->isSeeking());
    // Only the first digit is compared, since the way down may shift the value a little.
    EXPECT_TRUE(QString::fromStdString(command()).startsWith("pausing_keep seek 1"));
    playedTo(1900);
    EXPECT_EQ(bar->value(), 1900);
    // 3600 - 1900 = 1700 s, which are 28 minutes and 20 seconds.
    EXPECT_EQ(bar->leftTimeLabel()->text(), "-00:28:20");
}

TEST_F(GesturesTest, TheTimeLeftStaysWhenTheLengthIsToldAgain) {
    SeekBar bar;
    for (const double seconds : {10, 11}) {
        bar.setLength(60);
        bar.setPlace(seconds);
    }
    // The same length comes again after the place was set to 11. It mustn't reset that place: 60 -
    // 11 leaves 49.
    bar.setLength(60);
    EXPECT_EQ(bar.leftTimeLabel()->text(), "-00:00:49");
}

TEST_F(GesturesTest, TheControlsStayForTheMouse) {
    start();
    PlayerControls* controls = screen->controls();
    const auto moveTo = [&](QPoint place) {
        // The clock stands still while the pointer takes its last steps, so a slow machine can't
        // stretch the movement.
        const touch::StoppedTime time;
        for (int step = 3; step >= 0; --step) QTest::mouseMove(window.windowHandle(), place + QPoint(step, 0));
    };
    moveTo(controls->seekView->geometry().center());
    ASSERT_TRUE(controls->isVisible());
    // The time runs out long before the check, but a pointer on the controls holds them.
    screen->hideControlsAfter(10);
    touch::settle(100);
    EXPECT_TRUE(controls->isVisible()) << "under a pointer that rests on them";

    moveTo({300, 300});
    touch::tap(screen->view(), {300, 300});
    // The long time keeps the hiding out of it: if the controls go now, the click has done it. 450
    // ms are enough for a single tap to take effect.
    screen->hideControlsAfter(60'000);
    touch::settle(450);
    EXPECT_TRUE(controls->isVisible()) << "after the click that follows the move";
    screen->hideControlsAfter(10);
    EXPECT_TRUE(touch::waitFor([&] { return !controls->isVisible(); }));
}

TEST_F(GesturesTest, AClickMeansTheControlsThatItSaw) {
    start();
    const PlayerControls* controls = screen->controls();
    const auto moveTo = [&](QPoint place) {
        const touch::StoppedTime time;
        for (int step = 3; step >= 0; --step) QTest::mouseMove(window.windowHandle(), place + QPoint(step, 0));
    };
    touch::tap(screen->view(), {300, 300});
    // The tap found no controls and is still waiting when the movement shows them. Taking effect
    // later, it mustn't hide them again.
    moveTo({320, 300});
    touch::settle(450);
    EXPECT_TRUE(controls->isVisible()) << "the movement has called them as well";

    // The other way round: the tap saw the controls, which go by themselves after 250 ms, before
    // it takes effect. It mustn't bring them back.
    screen->hideControlsAfter(250);
    touch::tap(screen->view(), {300, 300});
    touch::settle(450);
    EXPECT_FALSE(controls->isVisible()) << "they have gone meanwhile";

    touch::settle(350);
    moveTo({320, 300});
    // A click on a button and one on the film, close together, make no double click. The second
    // counts as a single one and hides the controls.
    touch::tap(controls->playPauseButton);
    touch::tap(screen->view(), {300, 300});
    touch::settle(450);
    EXPECT_FALSE(controls->isVisible()) << "the first click was another one";
}

TEST_F(GesturesTest, TheControlsStayForAWhileAfterTheyWereUsed) {
    open({"a.mkv"});
    loaded();
    const PlayerControls* controls = screen->controls();
    touch::tap(controls->videoTrackButton);
    Button* faster = touch::button(screen->view(), "Speed 0.01");
    // Only 1000 ms are left when the button is used, and the check comes after 1100. The use must
    // have put the hiding off.
    screen->hideControlsAfter(1000);
    touch::tap(faster);
    touch::settle(1100);
    EXPECT_TRUE(controls->isVisible()) << "after a step in a panel";

    touch::tap(controls->ratioButton);
    screen->hideControlsAfter(1000);
    screen->findChild<Popover*>()->dismiss();
    touch::settle(1100);
    EXPECT_TRUE(controls->isVisible()) << "after a list";

    screen->showPlaylist();
    screen->comeBack();
    // Coming back from the playlist has to start the time for hiding again, or the controls would
    // stay for good.
    EXPECT_TRUE(touch::waitFor([&] { return !controls->isVisible(); })) << "after a return";
}

TEST_F(GesturesTest, ThePointerThatHasOpenedAFilmGoesWithTheControls) {
    // A click before the film opens makes the mouse the pointer in use, whose cursor then vanishes
    // and returns with the controls.
    touch::tap(window.root()->view(), {300, 300});
    start();
    EXPECT_EQ(window.windowHandle()->cursor().shape(), Qt::BlankCursor);
    screen->toggleControls();
    EXPECT_EQ(window.windowHandle()->cursor().shape(), Qt::ArrowCursor);
}

TEST_F(GesturesTest, KeysAndWheelWorkWithoutTheControls) {
    start();
    QTest::keyClick(window.windowHandle(), Qt::Key_Down);
    EXPECT_TRUE(labelText("%").startsWith("Volume"));

    say("One");
    const double size = screen->subtitleLabel()->fontSize();
    const QPointF at(300, 300);
    // An angle of 120 is one notch of a usual wheel. With Ctrl it makes the text a tenth larger.
    QWheelEvent wheel(at, window.mapToGlobal(at), {}, {0, 120}, {}, Qt::ControlModifier, Qt::NoScrollPhase, false);
    QCoreApplication::sendEvent(screen->view(), &wheel);
    EXPECT_NEAR(screen->subtitleLabel()->fontSize(), size * 1.1, 0.01);

    QTest::keyClick(window.windowHandle(), Qt::Key_Tab);
    EXPECT_TRUE(screen->controls()->isVisible());
    EXPECT_TRUE(screen->controls()->isAncestorOf(window.focusWidget())) << "on one of them";

    // Hidden and shown again, the controls are now there by a toggle and no longer by the Tab key.
    // Keys used after that mustn't make them go.
    for (int i = 0; i < 2; ++i) screen->toggleControls();  // as a finger does
    QTest::keyClick(window.windowHandle(), Qt::Key_Up);
    touch::settle(5500);
    EXPECT_TRUE(screen->controls()->isVisible()) << "until the next tap";
}

TEST_F(GesturesTest, AKeyThatIsHeldSeeksOnButPausesOnce) {
    start();
    const auto hold = [&](int key) {
        // A held key sends one press and then repeats that are marked as such. Two of them are
        // enough here.
        for (const bool again : {false, true, true}) {
            QKeyEvent event(QEvent::KeyPress, key, {}, {}, again);
            QCoreApplication::sendEvent(window.windowHandle(), &event);
        }
    };
    hold(Qt::Key_Space);
    EXPECT_TRUE(screen->session().isPaused());
    hold(Qt::Key_F);
    EXPECT_TRUE(window.isFullScreen());
    // The first press leaves the full screen. Its repeats mustn't go on to close the film, as a
    // new press would.
    hold(Qt::Key_Escape);
    EXPECT_FALSE(window.isFullScreen());
    ASSERT_TRUE(screen) << "it has only left the full screen";
    // Empties the list, so that only the seeks of the next key are counted.
    commands();
    hold(Qt::Key_Right);
    EXPECT_GT(commands().size(), 1);

    // With a button in focus, Return presses that button: the film plays on once, while the
    // forward button repeats as long as the key is held.
    screen->controls()->playPauseButton->setFocus();
    hold(Qt::Key_Return);
    EXPECT_FALSE(screen->session().isPaused());
    screen->controls()->forwardButton->setFocus();
    commands();
    hold(Qt::Key_Return);
    EXPECT_GT(commands().size(), 1);

    hold(Qt::Key_F);
    hold(Qt::Key_Back);
    // Back closes the film even from the full screen, which Escape doesn't, and the window must be
    // left in its normal size.
    EXPECT_TRUE(touch::waitFor([&] { return !screen; })) << "from the full screen, too";
    EXPECT_FALSE(window.isFullScreen());
}

// A Latin letter counts as itself wherever it lies, so U means nothing at place 41 and F works at
// 29. A letter of another script counts by its place: 0x410 at 41 is full screen. Without a place,
// given as 0, such a letter means nothing.
TEST(FilmKeys, AreLettersWhereverTheyLieAndPlacesInOtherScripts) {
    constexpr struct {
        int key;
        quint32 place;
        FilmKey meaning;
    } cases[] = {
        {0x410, 41, FilmKey::fullScreen},      // Russian
        {0x39d, 57, FilmKey::next},            // Greek
        {0x5dc, 45, FilmKey::pause},           // Hebrew
        {Qt::Key_F, 29, FilmKey::fullScreen},  // Dvorak
        {Qt::Key_U, 41, FilmKey::none},
        {Qt::Key_Escape, 41, FilmKey::escape},
        {0x410, 0, FilmKey::none},  // a screen keyboard
    };
    for (const auto& [key, place, meaning] : cases) {
        // The fourth argument is the native scan code, which tells the key's place on the
        // keyboard.
        const QKeyEvent event(QEvent::KeyPress, key, {}, place, 0, 0);
        EXPECT_EQ(filmKeyOf(&event), meaning) << std::hex << key << ' ' << place;
    }
}

TEST_F(GesturesTest, AnUnreadableSubtitleFileCanGetAnotherEncoding) {
    film("odd.srt");
    open({"odd.mkv"});
    loaded();
    const PlayerTracks& tracks = screen->session().tracks();
    // The file beside the film joins the list only after a while, and the panel has to be opened
    // with it in there.
    ASSERT_TRUE(touch::waitFor([&] { return tracks.subtitleTracks.contains("odd.srt"); }, 20'000));
    touch::tap(screen->controls()->subtitleTrackButton);
    auto* panel = screen->findChild<TracksViewController*>();
    ASSERT_TRUE(panel);
    panel->view()->findChild<TableView*>()->tap({1, 0});
    auto* picker = qobject_cast<PickerViewController*>(panel->navigationController()->top());
    ASSERT_TRUE(picker);

    // The file gets readable text while the list of encodings is open. The choice that follows has
    // to read it again from the disk and hand it to the engine.
    QFile file(film("odd.srt"));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write("1\n00:00:00,000 --> 00:00:09,000\nHello\n");
    file.close();
    picker->table()->tap({0, 1});
    // The list stays open after the choice, so that another encoding can be tried.
    EXPECT_EQ(panel->navigationController()->top(), picker);
    EXPECT_TRUE(touch::waitFor([&] { return command().starts_with("pausing_keep sub_load"); }, 20'000));
    EXPECT_FALSE(tracks.subtitleTracks.contains("-2"));
}

}  // namespace
