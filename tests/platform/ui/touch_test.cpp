#include "tests/support/touch.h"

#include <gtest/gtest.h>

#include <QAccessible>
#include <QClipboard>
#include <QHelpEvent>
#include <QLineEdit>
#include <QMenu>

#include "platform/foundation/localization.h"
#include "platform/foundation/qt_texts.h"
#include "platform/ui/controls/label.h"
#include "platform/ui/controls/slider.h"
#include "platform/ui/controls/text_field.h"
#include "platform/ui/delayed_calls.h"
#include "platform/ui/layers/alert.h"
#include "platform/ui/layers/overlay_layer.h"
#include "platform/ui/screens/navigation_controller.h"
#include "platform/ui/touch/gestures.h"

namespace {

TEST(Touches, OfADoubleClickStayOffTheScreenThatItOpened) {
    auto* first = new ViewController;
    auto* navigation = new NavigationController(first);
    touch::Window window(navigation);
    int opened = 0;
    std::function<ViewController*()> make = [&] {
        auto* screen = new ViewController;
        auto* button = new Button("Open", ButtonStyle::Filled, screen->view());
        button->setGeometry(0, 0, 1024, 600);
        QObject::connect(button, &Button::tapped, [&] {
            ++opened;
            navigation->push(make(), false);
        });
        return screen;
    };
    navigation->push(make(), false);
    touch::doubleTap(&window, {500, 300});
    EXPECT_EQ(opened, 1);

    // Who goes on tapping means the screens that have come meanwhile.
    touch::StoppedTime time;
    opened = 0;
    time.pass(1000);
    for (int tap = 0; tap < 10; ++tap) {
        QTest::mouseClick(window.windowHandle(), Qt::LeftButton, {}, {500, 300});
        touch::settle();
        time.pass(250);
    }
    EXPECT_EQ(opened, 5);

    // Nor does a second thumb reach it before anybody can have seen it.
    const auto tapBothSides = [&](int milliseconds) {
        touch::tap(&window, {100, 300});
        time.pass(milliseconds);
        QTest::mouseClick(window.windowHandle(), Qt::LeftButton, {}, {900, 300});
        return std::exchange(opened, 0);
    };
    opened = 0;
    EXPECT_EQ(tapBothSides(60), 1);
    EXPECT_EQ(tapBothSides(200), 2);

    // Nor what was behind it.
    auto* film = new ViewController;
    auto* close = new Button("Close", ButtonStyle::Filled, film->view());
    close->setGeometry(0, 0, 1024, 600);
    QObject::connect(close, &Button::tapped, [film] { film->dismiss(); });
    bool isThere = false;
    navigation->present(film, Presentation::FullScreen, [&] { isThere = true; });
    ASSERT_TRUE(touch::waitFor([&] { return isThere; }));
    EXPECT_EQ(tapBothSides(60), 0);
}

TEST(Touches, OfADoubleClickLeaveTheKeyboardToTheFieldThatItOpened) {
    auto *list = new ViewController, *form = new ViewController;
    auto* navigation = new NavigationController(list);
    touch::Window window(navigation);
    auto* rename = new Button("Rename", ButtonStyle::Filled, list->view());
    rename->setGeometry(300, 200, 400, 200);
    rename->show();
    auto* field = new TextField(form->view());
    QObject::connect(rename, &Button::tapped, [=] {
        navigation->push(form, false);
        field->beginEditing();
    });
    touch::doubleTap(&window, {500, 300});
    EXPECT_TRUE(field->isEditing());
    touch::tap(&window, {500, 300});
    EXPECT_FALSE(field->isEditing());
}

// A film with a panel over it.
class Film : public ViewController {
  public:
    QList<int> taps;
    int most = 0;
    FilmPanel* panel = nullptr;
    Button* pause = nullptr;

  protected:
    void viewDidLoad() override {
        panel = new FilmPanel(view());
        panel->setGeometry(100, 600, 400, 100);
        pause = new Button("pause", "Pause", ButtonStyle::Plain, panel);
        pause->setGeometry(20, 20, 44, 44);
    }
    void touchesBegan(const TouchEvent& event) override { most = std::max<int>(most, event.all.size()); }
    void touchesMoved(const TouchEvent& event) override { most = std::max<int>(most, event.all.size()); }
    void touchesEnded(const TouchEvent& event) override {
        for (const Touch& finger : event.touches) taps.append(finger.tapCount);
    }
};

TEST(Touches, ReachTheScreenUnlessAPanelKeepsThem) {
    auto* film = new Film;
    touch::Window window(film);
    touch::doubleTap(&window, {500, 300});
    touch::drag(&window, {500, 300}, {600, 300});
    EXPECT_EQ(film->taps, (QList{1, 2, 0}));

    film->taps.clear();
    touch::tap(&window, {400, 650});
    film->pause->setEnabled(false);
    touch::tap(film->pause);
    EXPECT_TRUE(film->taps.isEmpty());

    film->pause->setEnabled(true);
    QObject::connect(film->pause, &Button::tapped, film->panel, &QWidget::hide);
    touch::doubleTap(film->pause, {20, 20});
    EXPECT_TRUE(film->taps.isEmpty()) << "the panel has closed, and its second tap is for nobody";

    auto* skip = new Button("Skip", ButtonStyle::Plain, film->view());
    skip->setGeometry(700, 300, 100, 44);
    skip->show();
    QObject::connect(skip, &Button::tapped, skip, &QWidget::hide);
    touch::doubleTap(skip, {50, 20});
    EXPECT_TRUE(film->taps.isEmpty()) << "nor does a button leave its second tap to what was behind it";

    touch::pinch(&window, {500, 300}, 50, 200);
    EXPECT_EQ(film->most, 2);
    EXPECT_EQ(film->taps.size(), 2);
}

TEST(Touches, AreAsQuickAsTheyWereHoweverLateTheyAreHeardOf) {
    auto* film = new Film;
    touch::Window window(film);
    for (const int milliseconds : {900, 200}) {
        for (const QEvent::Type type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
            QMouseEvent event(type, {500, 300}, window.mapToGlobal(QPointF(500, 300)), Qt::LeftButton, {}, {});
            event.setTimestamp(quint64(presentMoment()) - milliseconds);
            QCoreApplication::sendEvent(film->view(), &event);
        }
    }
    EXPECT_EQ(film->taps, (QList{1, 1})) << "no double tap";
}

TEST(Touches, AreOverOnceNobodyCanHearOfTheirEnd) {
    auto* film = new Film;
    touch::Window window(film);
    QPointingDevice* screen = QTest::createTouchDevice();
    const QPoint place = touch::inWindow(film->pause, {10, 10});
    QTest::touchEvent(window.windowHandle(), screen).press(1, place);
    delete film->pause;
    QTest::touchEvent(window.windowHandle(), screen).release(1, place);
    touch::tap(&window, {500, 300});
    EXPECT_EQ(film->most, 1);
}

TEST(Touches, AreHeardOfToTheEndHoweverManyJoinAtOnce) {
    auto* film = new Film;
    touch::Window window(film);
    QPointingDevice* screen = QTest::createTouchDevice();
    const auto fingers = [&] { return QTest::touchEvent(window.windowHandle(), screen); };
    fingers().press(1, {100, 300});
    fingers().stationary(1).press(2, {700, 300}).press(3, {500, 400});
    fingers().stationary(1).move(2, {750, 300}).stationary(3);
    fingers().stationary(1).release(2, {750, 300}).release(3, {500, 400});
    EXPECT_EQ(film->taps, (QList{0, 1}));
    fingers().release(1, {100, 300});
    EXPECT_EQ(std::exchange(film->most, 0), 3);
    touch::tap(&window, {500, 300});
    EXPECT_EQ(film->most, 1);
}

TEST(Gestures, AreToldApart) {
    auto* film = new Film;
    touch::Window window(film);
    QStringList seen;
    double scale = 0;
    auto* left = new SwipeRecognizer(film->view(), Direction::Left);
    auto* right = new SwipeRecognizer(film->view(), Direction::Right);
    auto* pinch = new PinchRecognizer(film->view());
    QObject::connect(left, &SwipeRecognizer::swiped, [&] { seen.append("left"); });
    QObject::connect(right, &SwipeRecognizer::swiped, [&] { seen.append("right"); });
    QObject::connect(pinch, &PinchRecognizer::pinched, [&](double by) { scale = by; });
    touch::drag(&window, {500, 300}, {300, 310});
    touch::drag(&window, {500, 300}, {700, 290});
    touch::drag(&window, {500, 100}, {510, 500});
    EXPECT_EQ(seen, (QStringList{"left", "right"}));
    touch::pinch(&window, {500, 300}, 60, 240);
    EXPECT_GT(scale, 2.5);
    EXPECT_TRUE(film->taps.size() == 1) << "only the vertical stroke was nobody's";
}

TEST(Gestures, TakeTheFingerFromAButtonButNotFromASlider) {
    auto* screen = new ViewController;
    touch::Window window(screen);
    auto* scroll = new ScrollView(screen->view());
    scroll->setGeometry(screen->view()->rect());
    auto* content = new View;
    content->resize(1000, 3000);
    auto* button = new Button("Play", ButtonStyle::Filled, content);
    button->setGeometry(100, 300, 300, 300);
    auto* slider = new Slider(content);
    slider->setGeometry(500, 300, 300, 44);
    scroll->setContent(content);
    scroll->show();
    touch::settle();
    int taps = 0;
    QObject::connect(button, &Button::tapped, [&] { ++taps; });
    touch::drag(button, {150, 250}, {150, 100}, 400);
    EXPECT_EQ(taps, 0);
    EXPECT_GT(scroll->offset().y(), 50);

    // A thumb may hold the device beside it, and means nothing by that.
    scroll->setOffset({});
    QPointingDevice* device = QTest::createTouchDevice();
    const auto fingers = [&] { return QTest::touchEvent(window.windowHandle(), device); };
    fingers().press(0, touch::inWindow(button, {150, 150}));
    fingers().stationary(0).press(1, {900, 600});
    for (const int way : {20, 100}) fingers().stationary(0).move(1, {900, 600 - way});
    EXPECT_NEAR(scroll->offset().y(), 90, 1);
    fingers().stationary(0).release(1, {900, 500});

    // Nor by shifting a little meanwhile.
    scroll->setOffset({});
    fingers().move(0, touch::inWindow(button, {150, 165}));
    fingers().stationary(0).press(1, {900, 600});
    fingers().move(0, touch::inWindow(button, {150, 166})).stationary(1);
    for (const int way : {20, 100}) fingers().stationary(0).move(1, {900, 600 - way});
    EXPECT_NEAR(scroll->offset().y(), 90, 1);
    fingers().stationary(0).release(1, {900, 500});
    fingers().release(0, touch::inWindow(button, {150, 166}));

    // Nor does another finger that brushes the list.
    scroll->setOffset({});
    fingers().press(0, {900, 600});
    fingers().stationary(0).press(1, {700, 300});
    fingers().stationary(0).move(1, {725, 300});
    fingers().stationary(0).release(1, {725, 300});
    for (const int way : {20, 100}) fingers().move(0, {900, 600 - way});
    EXPECT_NEAR(scroll->offset().y(), 90, 1);
    fingers().release(0, {900, 500});
    EXPECT_EQ(taps, 0);

    scroll->setOffset({0, 100});
    const QPointF before = scroll->offset();
    touch::drag(slider, {10, 22}, {150, -100}, 200);
    EXPECT_EQ(scroll->offset(), before);
    EXPECT_NEAR(slider->value(), 0.5, 0.05);
}

TEST(Slider, ComesToAClickBesideItsKnobButLetsAFingerTakeIt) {
    auto* screen = new ViewController;
    touch::Window window(screen);
    auto* slider = new Slider(screen->view());
    slider->setGeometry(100, 100, 820, 44);
    slider->setRange(0, 800);
    slider->setValue(400);
    slider->show();
    touch::tap(slider, {425, 22});
    EXPECT_DOUBLE_EQ(slider->value(), 415);
    const QPoint beside = touch::inWindow(slider, {440, 22});
    QPointingDevice* device = QTest::createTouchDevice();
    QTest::touchEvent(window.windowHandle(), device).press(1, beside);
    QTest::touchEvent(window.windowHandle(), device).release(1, beside);
    EXPECT_DOUBLE_EQ(slider->value(), 415);
}

TEST(ScrubSlider, IsFinerFurtherAway) {
    auto* screen = new ViewController;
    touch::Window window(screen);
    auto* slider = new ScrubSlider(screen->view());
    slider->setGeometry(100, 100, 820, 44);
    slider->setRange(0, 800);
    slider->show();
    int released = 0;
    QObject::connect(slider, &Slider::released, [&] { ++released; });
    struct Step {
        int below;
        double rate;
    };
    for (const Step& step : {Step{0, 1}, Step{60, 0.5}, Step{120, 0.25}, Step{170, 0.1}, Step{300, 0.05}}) {
        slider->setValue(0);
        QTest::mousePress(window.windowHandle(), Qt::LeftButton, {}, {110, 122});
        QTest::mouseMove(window.windowHandle(), {110, 122 + step.below});
        QTest::mouseMove(window.windowHandle(), {510, 122 + step.below});
        EXPECT_NEAR(slider->value(), 400 * step.rate, 2) << step.below;
        EXPECT_EQ(slider->rate(), step.rate);
        QTest::mouseRelease(window.windowHandle(), Qt::LeftButton, {}, {510, 122 + step.below});
    }
    EXPECT_EQ(released, 5) << "also far outside";

    // It follows the finger that holds it, whatever another one does there.
    slider->setValue(0);
    QPointingDevice* device = QTest::createTouchDevice();
    const auto fingers = [&] { return QTest::touchEvent(window.windowHandle(), device); };
    fingers().press(0, {110, 122});
    fingers().stationary(0).press(1, {610, 122});
    fingers().stationary(0).move(1, {620, 122});
    fingers().stationary(0).release(1, {620, 122});
    fingers().move(0, {210, 122});
    EXPECT_NEAR(slider->value(), 100, 2);
    fingers().release(0, {210, 122});
    EXPECT_EQ(released, 6);
    slider->setRange(0, 0);
    slider->setValue(std::nan(""));
    EXPECT_EQ(slider->value(), 0);
}

TEST(SearchBar, TellsWhatIsTypedAndCanBeLeft) {
    auto* screen = new ViewController;
    touch::Window window(screen);
    auto* search = new SearchBar(screen->view());
    search->setGeometry(20, 20, 600, 44);
    search->show();
    QStringList seen;
    QObject::connect(search, &SearchBar::began, [&] { seen.append("began"); });
    QObject::connect(search, &SearchBar::searched, [&](const QString& text) { seen.append(text); });
    QObject::connect(search, &SearchBar::cancelled, [&] { seen.append("cancelled"); });
    EXPECT_EQ(touch::button(&window, "Cancel"), nullptr);
    touch::tap(search->field()->input());
    QTest::keyClicks(search->field()->input(), "sea");
    QTest::keyClick(search->field()->input(), Qt::Key_Return);
    touch::tap(touch::button(&window, "Cancel"));
    touch::settle(50);
    EXPECT_EQ(seen, (QStringList{"began", "sea", "cancelled"}));
    EXPECT_EQ(search->text(), "");
    EXPECT_EQ(touch::button(&window, "Cancel"), nullptr);
    EXPECT_FALSE(search->field()->isEditing());

    // A filter sees typed and pasted text before it is there.
    search->field()->setFilter([](const QString& text) { return text.size() <= 4; });
    search->field()->beginEditing();
    search->field()->input()->insert("12345");
    search->field()->input()->insert("123");
    EXPECT_EQ(search->text(), "123");
}

TEST(Theme, ReachesEverythingAtOnceExceptWhatHasItsOwn) {
    auto* film = new Film;
    touch::Window window(film);
    auto* label = new Label("Outside", TextStyle::Row, film->view());
    const Palette before = Theme::current().palette();
    Palette other = before;
    other.text = Qt::green;
    other.accent = Qt::yellow;
    Theme::current().setPalette(other);
    EXPECT_EQ(ThemeColor(ColorRole::Text).in(label), QColor(Qt::green));
    EXPECT_EQ(ThemeColor(ColorRole::Text).in(film->pause), QColor(Qt::white));
    EXPECT_EQ(ThemeColor(ColorRole::Accent).in(film->pause), QColor(Qt::yellow));
    Theme::current().setPalette(before);
}

TEST(Label, LeavesNamesWholeThoughItsFiguresAreTabular) {
    Theme::current();  // from now on, backgrounds have its colours
    const auto drawn = [](const char* text, bool tabular, int lines = 1) {
        Label label(text);
        label.setTabular(tabular);
        label.setLines(lines);
        label.resize(300, 30);
        return label.grab().toImage();
    };
    for (const char* name : {"🎬 Film.mkv", "Film שלום 12.mkv", "فيلم جميل", "1️⃣"})
        EXPECT_EQ(drawn(name, true), drawn(name, false)) << name;
    EXPECT_EQ(drawn("فيلم HD جميل", false), drawn("\u202Bفيلم HD جميل\u202C", false)) << "from the right";
    EXPECT_EQ(drawn("فيلم is lost.", false, 0), drawn("\u200Eفيلم is lost.", false, 0)) << "a message";
    Label narrow("1:11 MB"), wide("0:00 MB");
    for (Label* label : {&narrow, &wide}) label->setTabular(true);
    EXPECT_EQ(narrow.sizeHint(), wide.sizeHint());
}

TEST(Button, TellsTheMouseWhatItDoesNow) {
    auto* screen = new ViewController;
    touch::Window window(screen);
    auto* button = new Button("pause", "Pause", ButtonStyle::Plain, screen->view());
    button->show();
    for (const char* name : {"Pause", "Play"}) {
        // While what fades is painted, Qt tells hidden icons that they have moved.
        new Button("close", "Close", ButtonStyle::Plain, screen->view());
        screen->view()->setOpacity(screen->view()->opacity() / 2);
        touch::settle();
        button->setAccessibleName(name);
        QHelpEvent rest(QEvent::ToolTip, {5, 5}, button->mapToGlobal(QPoint(5, 5)));
        QCoreApplication::sendEvent(button, &rest);
        const auto* tip = window.findChild<Label*>({}, Qt::FindDirectChildrenOnly);
        EXPECT_TRUE(tip && tip->isVisible() && tip->text() == name) << name;
    }
    touch::tap(button);
    EXPECT_FALSE(window.findChild<Label*>({}, Qt::FindDirectChildrenOnly));
}

TEST(Button, OfEditModeDoesntCloseWhatADoubleTapOpens) {
    auto* screen = new ViewController;
    touch::Window window(screen);
    Button* edit = screen->editButton();
    edit->setParent(screen->view());
    edit->show();
    touch::doubleTap(edit, {10, 10});
    EXPECT_TRUE(screen->isEditing());
    touch::tap(edit);
    EXPECT_FALSE(screen->isEditing());

    touch::StoppedTime time;
    time.pass(1000);
    int heard = 0;
    QObject::connect(edit, &Button::tapped, [&] { ++heard; });
    for (int tap = 0; tap < 10; ++tap) {
        QTest::mouseClick(window.windowHandle(), Qt::LeftButton, {}, touch::inWindow(edit, {10, 10}));
        time.pass(250);
    }
    EXPECT_EQ(heard, 4) << "who goes on tapping is heard";
}

TEST(TextField, HasItsMenuInTheUsersLanguage) {
    TextField field;
    for (const auto& [language, text] : {std::pair("ru", "Отменить действие"), {"en", "Undo"}}) {
        setPreferredLanguage(language);
        localizeQt();
        const std::unique_ptr<QMenu> menu(field.input()->createStandardContextMenu());
        EXPECT_EQ(menu->actions()[0]->text().remove('&').section('\t', 0, 0).toStdString(), text);
    }
}

TEST(TextField, TakesALineWithoutItsEnd) {
    TextField field;
    field.setText("Film");
    field.input()->selectAll();
    QGuiApplication::clipboard()->setText("The Lake\r\n");
    field.input()->paste();
    EXPECT_EQ(field.text(), "The Lake");
    field.input()->setCursorPosition(4);
    field.input()->paste();
    EXPECT_EQ(field.text(), "The The LakeLake");
    EXPECT_EQ(field.input()->cursorPosition(), 12);
}

TEST(TextField, KeepsPasswordsFromKeyboardsThatMakeWords) {
    TextField field;
    field.setSecure(true);
    field.setKeyboard(Keyboard::Name);
    EXPECT_TRUE(field.input()->inputMethodHints() & Qt::ImhHiddenText);
}

TEST(TextField, AnswersFingersAsItDoesTheMouse) {
    auto* screen = new ViewController;
    touch::Window window(screen);
    auto* field = new TextField(screen->view());
    field->setGeometry(20, 20, 600, 44);
    field->setText("http://films.example/lake.mp4");
    field->show();
    QPointingDevice* device = QTest::createTouchDevice();
    field->input()->setCursorPosition(7);
    const QPoint place =
        touch::inWindow(field->input(), field->input()->inputMethodQuery(Qt::ImCursorRectangle).toRect().center());
    field->input()->setCursorPosition(0);
    // Without a look at timers in between, which may take long.
    QTest::touchEvent(window.windowHandle(), device, false).press(1, place).commit(false);
    QTest::touchEvent(window.windowHandle(), device, false).release(1, place).commit(false);
    EXPECT_TRUE(field->isEditing());
    EXPECT_EQ(field->input()->cursorPosition(), 7);

    QTest::keyClick(window.windowHandle(), Qt::Key_X);          // which could be undone,
    QTest::mouseMove(window.windowHandle(), QPoint(500, 500));  // and the menu wouldn't come where the mouse is
    QTest::touchEvent(window.windowHandle(), device).press(1, place);
    const auto menu = [&] { return qobject_cast<QMenu*>(QApplication::activePopupWidget()); };
    ASSERT_TRUE(touch::waitFor(menu));
    QTest::touchEvent(window.windowHandle(), device).release(1, place);
    const QMenu* open = menu();
    ASSERT_TRUE(open) << "lifting the finger chooses nothing";
    EXPECT_GE(open->actionGeometry(open->actions().first()).height(), measure::touch);
    EXPECT_EQ(open->font().family(), field->input()->font().family());
    menu()->close();
    EXPECT_FALSE(TouchRouter::instance().isOn(field)) << "it has left";
}

TEST(TextField, IsReplacedAfterTheFirstTapAndChangedAfterTheSecond) {
    auto* screen = new ViewController;
    touch::Window window(screen);
    auto* field = new TextField(screen->view());
    field->setGeometry(20, 20, 600, 44);
    field->setSelectsOnBegin(true);
    field->setText("http://films.example/lake.mp4");
    field->show();
    const QPoint place = touch::inWindow(field->input(), {60, 20});
    const auto selectedAfter = [&](const std::function<void()>& tap) {
        TouchRouter::instance().forgetTaps();
        tap();
        if (QWidget* menu = QApplication::activePopupWidget()) menu->close();
        return field->input()->selectedText();
    };
    QPointingDevice* device = QTest::createTouchDevice();
    const auto touchIt = [&] {
        QTest::touchEvent(window.windowHandle(), device).press(1, place);
        QTest::touchEvent(window.windowHandle(), device).release(1, place);
    };
    const auto click = [&](Qt::MouseButton button) {
        return [&, button] { QTest::mouseClick(window.windowHandle(), button, {}, place); };
    };
    const auto lookElsewhere = [&] {
        {
            touch::Window other;  // where a new address is looked up
        }
        window.activateWindow();
        ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
    };
    for (const std::function<void()>& tap :
         {std::function<void()>(touchIt), {click(Qt::LeftButton)}, {click(Qt::RightButton)}}) {
        EXPECT_EQ(selectedAfter(tap), field->text());
        lookElsewhere();
        EXPECT_EQ(selectedAfter(tap), field->text()) << "a tap may be the way back";
        touch::key(&window, Qt::Key_Right);
        EXPECT_EQ(field->input()->cursorPosition(), field->text().size());
        field->input()->setCursorPosition(3);
        EXPECT_EQ(selectedAfter(tap), "");
        EXPECT_EQ(selectedAfter(click(Qt::RightButton)), "") << "\"Paste\" adds to what is there by now";
        field->endEditing();
    }

    selectedAfter(touchIt);
    lookElsewhere();
    QInputMethodEvent typed;  // by keys on the screen
    typed.setCommitString("films.example");
    QCoreApplication::sendEvent(field->input(), &typed);
    EXPECT_EQ(selectedAfter(touchIt), "");
}

TEST(Accessibility, NamesAndWorksTheControls) {
    auto* screen = new ViewController;
    touch::Window window(screen);
    auto* order = new SegmentedControl({"Name ▲", "Date"}, screen->view());
    order->setAccessibleTitle(0, "Name", "Sort By Name");
    int sorted = -1;
    QObject::connect(order, &SegmentedControl::tapped, [&](int index) { sorted = index; });
    QAccessibleInterface* segments = QAccessible::queryAccessibleInterface(order);
    ASSERT_EQ(segments->childCount(), 2);
    EXPECT_EQ(segments->child(0)->text(QAccessible::Name), "Name");
    EXPECT_EQ(segments->child(0)->text(QAccessible::Description), "Sort By Name");
    segments->child(1)->actionInterface()->doAction(QAccessibleActionInterface::pressAction());
    EXPECT_EQ(sorted, 1);

    auto* slider = new Slider(screen->view());
    bool released = false;
    QObject::connect(slider, &Slider::released, [&] { released = true; });
    QAccessible::queryAccessibleInterface(slider)->valueInterface()->setCurrentValue(0.5);
    EXPECT_TRUE(released && slider->value() == 0.5);
}

TEST(Accessibility, KnowsLayersByWhatTheyAskOrShow) {
    auto *screen = new ViewController, *film = new ViewController;
    touch::Window window(screen);
    const auto expect = [&](const QString& name, const QString& description) {
        touch::settle();
        QAccessibleInterface* layer = QAccessible::queryAccessibleInterface(OverlayLayer::frontIn(&window));
        EXPECT_EQ(layer->role(), QAccessible::Dialog);
        EXPECT_EQ(layer->text(QAccessible::Name), name);
        EXPECT_EQ(layer->text(QAccessible::Description), description);
        EXPECT_FALSE(layer->parent()->state().invisible) << "readers pass over what is in hidden windows";
    };
    film->setTitle("Film");
    screen->present(new NavigationController(film));
    expect("Film", "");
    (new Alert("Delete?", "It is gone then.", {"Cancel"}))->show();
    expect("Delete?", "It is gone then.");
}

TEST(Accessibility, KnowsNothingOfWhatIsCovered) {
    auto* screen = new ViewController;
    touch::Window window(screen);
    auto* button = new Button("Play", ButtonStyle::Filled, screen->view());
    button->show();
    int played = 0;
    QObject::connect(button, &Button::tapped, [&] { played++; });
    QAccessibleInterface* control = QAccessible::queryAccessibleInterface(button);
    const auto isThere = [&] {
        control->actionInterface()->doAction(QAccessibleActionInterface::pressAction());
        const bool isPlayed = std::exchange(played, 0) == 1;
        EXPECT_EQ(control->state().invisible, !isPlayed);
        EXPECT_EQ(control->text(QAccessible::Name).isEmpty(), !isPlayed);
        return isPlayed;
    };
    EXPECT_TRUE(isThere());
    showNotice("Saved");
    EXPECT_TRUE(isThere()) << "that covers nothing";
    auto* film = new ViewController;
    screen->present(film);
    EXPECT_FALSE(isThere());
    film->dismiss();
    EXPECT_TRUE(isThere());
    auto* question = new Alert("Delete?", {}, {"Cancel"});
    question->show();
    EXPECT_FALSE(isThere());
    question->dismiss();
}

TEST(DelayedCalls, CanBeTakenBackAndEndWithTheirOwner) {
    QStringList seen;
    auto calls = std::make_unique<DelayedCalls>();
    calls->after(10, "hide", [&] { seen.append("replaced"); });
    calls->after(20, "hide", [&] { seen.append("hidden"); });
    calls->after(5, "tap", [&] { seen.append("cancelled"); });
    calls->cancel("tap");
    EXPECT_TRUE(calls->isPending("hide"));
    touch::settle(60);
    EXPECT_EQ(seen, QStringList{"hidden"});

    calls->every(5, "tick", [&] {
        seen.append("tick");
        if (seen.size() == 3) calls.reset();
    });
    ASSERT_TRUE(touch::waitFor([&] { return !calls; }));
    touch::settle(20);
    EXPECT_EQ(seen, (QStringList{"hidden", "tick", "tick"}));
}

}  // namespace
