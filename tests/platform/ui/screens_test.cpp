// Lives of screens, and what lies above them.
#include <gtest/gtest.h>

#include "platform/ui/controls/text_field.h"
#include "platform/ui/layers/alert.h"
#include "platform/ui/layers/overlay_layer.h"
#include "platform/ui/layers/popover.h"
#include "platform/ui/screens/navigation_controller.h"
#include "platform/ui/tables/table_view.h"
#include "platform/ui/touch/scroll_view.h"
#include "tests/support/touch.h"

namespace {

QStringList story;

class Screen : public ViewController {
  public:
    explicit Screen(const QString& name, QObject* parent = nullptr) : ViewController(parent) { setTitle(name); }
    ~Screen() override { story.append(title() + " gone"); }

  protected:
    void viewDidLoad() override { story.append(title() + " loaded"); }
    void viewWillAppear() override { story.append(title() + " will appear"); }
    void viewDidAppear() override { story.append(title() + " appeared"); }
    void viewWillDisappear() override { story.append(title() + " will disappear"); }
    void viewDidDisappear() override { story.append(title() + " disappeared"); }
    void viewWillRotate(Orientation to) override { story.append(title() + " turns to " + QString::number(int(to))); }
};

class Screens : public testing::Test {
  protected:
    void SetUp() override { story.clear(); }

    QStringList told() {
        touch::rest();
        return std::exchange(story, {});
    }
};

TEST_F(Screens, ComeAndGoWithTheirNavigation) {
    auto* navigation = new NavigationController(new Screen("A"));
    touch::Window window(navigation);
    EXPECT_EQ(told(), (QStringList{"A loaded", "A will appear", "A appeared"}));

    navigation->push(new Screen("B"));
    EXPECT_EQ(navigation->top()->title(), "B") << "nothing waits for the animation";
    EXPECT_EQ(told(), (QStringList{"B loaded", "A will disappear", "B will appear", "A disappeared", "B appeared"}));

    touch::tap(touch::button(&window, "Back"));
    const QStringList back = told();
    EXPECT_EQ(back.filter("appear"), (QStringList{"B will disappear", "A will appear", "B disappeared", "A appeared"}));
    EXPECT_TRUE(back.contains("B gone")) << "before or after the other has appeared";
    touch::key(&window, Qt::Key_Escape);
    EXPECT_EQ(navigation->top()->title(), "A") << "the last screen stays";

    navigation->push(new Screen("B"));
    touch::rest();
    QKeyEvent held(QEvent::KeyPress, Qt::Key_Escape, {}, {}, true);
    QCoreApplication::sendEvent(window.windowHandle(), &held);
    EXPECT_EQ(navigation->top()->title(), "B") << "it has closed what was before it";

    // With a finger from the left edge.
    touch::drag(navigation->view(), {5, 300}, {300, 300}, 100, false);
    QTest::qWait(20);
    QTest::mouseMove(window.windowHandle(), {60, 300});
    QTest::mouseRelease(window.windowHandle(), Qt::LeftButton, {}, {60, 300});
    EXPECT_EQ(navigation->top()->title(), "B") << "the finger thought better of it";
    touch::rest();
    touch::drag(navigation->view(), {5, 300}, {800, 300}, 400);
    EXPECT_EQ(navigation->top()->title(), "A");
    touch::rest();
    EXPECT_EQ(navigation->top()->view()->geometry().topLeft(), QPoint(0, 0));
    told();

    // The first one comes along when several go at once.
    navigation->push(new Screen("B"));
    navigation->push(new Screen("C"));
    navigation->popTo(navigation->root());
    EXPECT_EQ(told().filter("gone"), (QStringList{"B gone", "C gone"}));
}

TEST_F(Screens, ThatHaveAParentCanBeShownAgain) {
    QObject owner;
    auto* kept = new Screen("Kept", &owner);
    touch::Window window(new NavigationController(new Screen("A")));
    for (int time = 0; time < 2; ++time) {
        window.root()->present(new NavigationController(kept), Presentation::FormSheet);
        touch::rest();
        EXPECT_TRUE(kept->isVisible());
        kept->dismiss();
        EXPECT_FALSE(kept->isVisible());
        touch::rest();
    }
    EXPECT_EQ(told().filter("Kept").count("Kept loaded"), 1);
}

TEST_F(Screens, AreCoveredByFullScreensOnly) {
    touch::Window window(new Screen("A"));
    told();
    bool done = false;
    window.root()->present(new Screen("Sheet"), Presentation::FormSheet);
    window.root()->presented()->present(new Screen("Film"), Presentation::FullScreen, [&] { done = true; });
    QStringList begin = told();
    EXPECT_EQ(begin.filter("A "), (QStringList{"A will disappear", "A disappeared"})) << "when the film came";
    EXPECT_EQ(begin.last(), "Film appeared");
    EXPECT_TRUE(done);
    // Both go, and the one below is back.
    window.root()->dismiss();
    const QStringList end = told();
    EXPECT_TRUE(end.contains("A appeared"));
    EXPECT_TRUE(end.contains("Film gone"));
    EXPECT_TRUE(end.contains("Sheet gone"));
    EXPECT_EQ(window.root()->presented(), nullptr);
}

// As a film that the desktop opens while files are being moved.
TEST_F(Screens, CoverTheWorkThatWentOnBeforeThem) {
    touch::Window window(new Screen("A"));
    ActivityOverlay moving("Moving");
    moving.setCancel("Cancel");
    int cancelled = 0;
    QObject::connect(&moving, &ActivityOverlay::cancelled, [&] { cancelled++; });
    window.root()->present(new Screen("Film"), Presentation::FormSheet);
    touch::rest();
    EXPECT_TRUE(OverlayLayer::isCovered(touch::button(&window, "Cancel")));
    touch::key(&window, Qt::Key_Escape);
    EXPECT_FALSE(window.root()->presented());
    EXPECT_EQ(cancelled, 0);
    touch::rest();
    touch::key(&window, Qt::Key_Escape);
    EXPECT_EQ(cancelled, 1) << "it is in front again";
}

TEST_F(Screens, TurnWithTheWindow) {
    touch::Window window(new NavigationController(new Screen("A")));
    told();
    window.resize(768, 1024);
    touch::settle();
    EXPECT_EQ(told(), QStringList{"A turns to 1"});
    EXPECT_EQ(window.root()->view()->size(), QSize(768, 1024));
}

struct Answer {
    const char* name;
    std::function<void(AppWindow&, Alert*)> act;
    int answer;
};

class Alerts : public testing::TestWithParam<Answer> {};

TEST_P(Alerts, Answer) {
    touch::Window window(new ViewController);
    int answer = -1, closed = 0;
    QPointer<Alert> alert = new Alert("Delete", "Really?", {"Keep", "Remove", "Later"});
    alert->setCancelButton(2);
    QObject::connect(alert, &Alert::answered, &window, [&](int button) { answer = button; });
    QObject::connect(alert, &Alert::closed, &window, [&] { ++closed; });
    alert->show();
    touch::rest();
    EXPECT_TRUE(alert->isVisible());
    GetParam().act(window, alert);
    touch::rest();
    EXPECT_EQ(answer, GetParam().answer);
    EXPECT_EQ(closed, 1);
    EXPECT_FALSE(alert) << "it goes by itself";
}

INSTANTIATE_TEST_SUITE_P(
    Ways, Alerts,
    testing::Values(Answer{"Tap", [](AppWindow& w, Alert*) { touch::tap(touch::button(&w, "Remove")); }, 1},
                    Answer{"Escape", [](AppWindow& w, Alert*) { touch::key(&w, Qt::Key_Escape); }, 2},
                    Answer{"Code", [](AppWindow&, Alert* alert) { alert->dismiss(); }, -1}),
    [](const auto& info) { return info.param.name; });

TEST_F(Screens, LeaveWhatCantBeUndoneToFingers) {
    touch::Window window(new ViewController);
    for (const int danger : {0, 1, -1}) {
        int answer = -1;
        auto* question = new Alert("Clear", "", {"One", "Other"});
        question->setCancelButton(danger == 0 ? 1 : 0);
        question->setDangerButton(danger);
        QObject::connect(question, &Alert::answered, &window, [&](int button) { answer = button; });
        question->show();
        touch::key(&window, Qt::Key_Return);
        EXPECT_EQ(answer, danger < 0 ? 1 : -1) << danger;
        if (danger >= 0) question->dismiss();
    }
}

TEST_F(Screens, AreOutOfReachBehindAnAlert) {
    auto* screen = new Screen("A");
    auto* button = new Button("Play", ButtonStyle::Filled, screen->view());
    button->setGeometry(100, 600, 200, 44);
    int taps = 0;
    QObject::connect(button, &Button::tapped, [&] { ++taps; });
    touch::Window window(screen);
    auto* first = new Alert("First", "", {"OK"});
    auto* second = new Alert("Second", "", {"Close"});
    first->show();
    second->show();
    touch::rest();
    touch::tap(button);
    EXPECT_EQ(taps, 0);
    EXPECT_EQ(touch::button(&window, "OK"), nullptr) << "the newest covers the others";
    touch::tap(touch::button(&window, "Close"));
    touch::tap(touch::button(&window, "OK"));
    touch::tap(button);
    EXPECT_EQ(taps, 1) << "usable at once, whatever still fades";
}

TEST_F(Screens, ActionSheetsAndAlertsScrollInALowWindowAndKeepTheirWayOut) {
    touch::Window window(new Screen("A"));
    window.resize(720, 360);
    const auto isInSight = [&](const char* title) {
        const Button* button = touch::button(&window, title);
        return button && button->visibleRegion().boundingRect() == button->rect();
    };
    QStringList titles{"Cancel"};
    for (int number = 1; number <= 12; ++number) titles.append(QString::number(number));
    int chosen = -1;
    auto* sheet = new ActionSheet("Open In", titles, 0);
    QObject::connect(sheet, &ActionSheet::chosen, &window, [&](int index) { chosen = index; });
    sheet->show();
    ASSERT_TRUE(touch::waitFor([&] { return isInSight("Cancel") && isInSight("1"); }));
    EXPECT_FALSE(isInSight("12"));
    for (int time = 0; time < 3; ++time) touch::drag(&window, {360, 270}, {360, 60});
    EXPECT_EQ(chosen, -1);
    ASSERT_TRUE(touch::waitFor([&] { return isInSight("12") && !window.findChild<ScrollView*>()->isMoving(); }));
    touch::tap(touch::button(&window, "12"));
    EXPECT_EQ(chosen, 12);

    (new Alert("Long", QString("line\n").repeated(40), {"OK"}))->show();
    EXPECT_TRUE(touch::waitFor([&] { return isInSight("OK"); }));
}

// Each kind of row, and what its user does to it.
class Rows : public ViewController, public TableSource {
  public:
    explicit Rows(QStringList& done) : done_(done) {}
    int rowCount(int) override { return 6; }
    TableCell* cellForRow(TableView& table, RowIndex row) override {
        if (row.row == 5) {
            auto* cell = table.cell("button");
            if (!cell->findChild<Button*>()) {
                connect(cell->addButton("remove", "Remove"), &Button::tapped, this, [this] { done_.append("button"); });
            }
            return cell;
        }
        auto* cell = table.cell();
        cell->setAccessory(Accessory(row.row));
        return cell;
    }
    void rowTapped(RowIndex row) override { done_.append("tap " + QString::number(row.row)); }
    void rowSwitched(RowIndex, bool) override { done_.append("switch"); }
    TableView* table = nullptr;

  protected:
    void viewDidLoad() override {
        table = new TableView(TableStyle::Plain, view());
        table->setSource(this);
    }
    void viewDidLayout() override { table->setGeometry(view()->rect()); }
    bool keyPressed(QKeyEvent*) override {
        done_.append("key");
        return false;
    }

  private:
    QStringList& done_;
};

struct WayOut {
    const char* name;
    std::function<void(AppWindow&, Rows*)> come, go;
};

class Leaving : public testing::TestWithParam<WayOut> {};

TEST_P(Leaving, TakesNothingMore) {
    QPointingDevice* screen = QTest::createTouchDevice();
    auto* navigation = new NavigationController(new ViewController);
    touch::Window window(navigation);
    for (int row = 0; row < 6; ++row) {
        const bool mouse = row % 2 == 0;
        QStringList done;
        QPointer<Rows> rows = new Rows(done);
        GetParam().come(window, rows);
        ASSERT_TRUE(touch::waitFor([&] { return rows->table && touch::isStill(); }));
        const QRect place = rows->table->rowRect({0, row});
        const QPoint right = touch::inWindow(rows->table, place.center() + QPoint(place.width() / 2 - 40, 0));
        const auto finger = [&](int id, bool down) {
            if (mouse && id == 0) {
                down ? QTest::mousePress(window.windowHandle(), Qt::LeftButton, {}, right)
                     : QTest::mouseRelease(window.windowHandle(), Qt::LeftButton, {}, right);
            } else {
                auto event = QTest::touchEvent(window.windowHandle(), screen);
                down ? event.press(id, right) : event.release(id, right);
            }
        };
        finger(1, true);  // this thumb rests on the row, and is lifted too late
        GetParam().go(window, rows);
        for (int press = 0; press < 2; ++press) {
            finger(0, true);
            QTest::qWait(press == 0 ? 30 : 80);
            finger(0, false);
        }
        finger(1, false);
        QTest::keyClick(window.windowHandle(), Qt::Key_X);
        EXPECT_EQ(done, QStringList()) << "row " << row;
        navigation->dismiss();
        navigation->popTo(navigation->root());
        ASSERT_TRUE(touch::waitFor(touch::isStill));
    }
}

void push(AppWindow& window, Rows* rows) {
    static_cast<NavigationController*>(window.root())->push(rows);
}

INSTANTIATE_TEST_SUITE_P(
    Ways, Leaving,
    testing::Values(WayOut{"Back", push, [](AppWindow&, Rows* rows) { rows->goBack(); }},
                    WayOut{"Forwards", push, [](AppWindow&, Rows* rows) { rows->goTo(new ViewController); }},
                    WayOut{"UnderAScreen", push, [](AppWindow&, Rows* rows) { rows->present(new ViewController); }},
                    WayOut{"Sheet", [](AppWindow& window, Rows* rows) { window.root()->present(rows); },
                           [](AppWindow&, Rows* rows) { rows->dismiss(); }},
                    WayOut{"Popover",
                           [](AppWindow& window, Rows* rows) {
                               (new Popover(rows, &window))->present(&window, {500, 300, 1, 1});
                           },
                           [](AppWindow&, Rows* rows) { rows->dismiss(); }}),
    [](const auto& info) { return info.param.name; });

TEST_F(Screens, LeaveTheNavigationAloneWhenTheyAnswerTooLate) {
    auto* first = new Screen("A");
    auto* navigation = new NavigationController(first);
    touch::Window window(navigation);
    QObject owner;
    auto* second = new Screen("B", &owner);
    first->goTo(second);
    first->goTo(new Screen("C"));
    first->goBack();
    EXPECT_EQ(navigation->top(), second) << "B covers A";
    second->goBack();
    second->goBack();
    second->goTo(new Screen("D"));
    EXPECT_EQ(navigation->top(), first);
    EXPECT_EQ(told().filter("gone"), (QStringList{"C gone", "D gone"}));
}

TEST_F(Screens, HearNoKeysBehindADialogThatAnotherOneOpened) {
    QStringList done;
    touch::Window window(new Rows(done));
    auto* share = new Alert("Share", "", {"Mail"});
    QObject::connect(share, &Alert::answered, &window, [&] { window.root()->present(new ViewController); });
    share->show();
    share->press(0);
    touch::key(&window, Qt::Key_Space);
    // Nor when a question leaves that was there before the dialog beneath it.
    auto* question = new Alert("Sure?", "", {"Yes"});
    question->show();
    window.root()->presented()->present(new ViewController);
    question->press(0);
    touch::key(&window, Qt::Key_Space);
    EXPECT_EQ(done, QStringList());
}

TEST_F(Screens, TakeReturnAsTheWayToTheNextField) {
    touch::Window window(new ViewController);
    auto* login = new Alert("Log In", "", {"Cancel", "Connect"});
    TextField* user = login->addField("Username");
    TextField* password = login->addField("Password", true);
    int answer = -1;
    QObject::connect(login, &Alert::answered, &window, [&](int button) { answer = button; });
    login->show();
    EXPECT_TRUE(user->isEditing());
    touch::key(&window, Qt::Key_Return);
    EXPECT_TRUE(password->isEditing());
    EXPECT_EQ(answer, -1);
    touch::key(&window, Qt::Key_Return);
    EXPECT_EQ(answer, 1);
}

TEST_F(Screens, ActionSheetsAndPopoversCloseBesideThem) {
    auto* screen = new Screen("A");
    auto* button = new Button("More", ButtonStyle::Plain, screen->view());
    button->setGeometry(500, 20, 100, 44);
    touch::Window window(screen);

    int chosen = -1;
    auto* sheet = new ActionSheet({}, {"Cancel", "Delete"}, 0, 1);
    QObject::connect(sheet, &ActionSheet::chosen, &window, [&](int index) { chosen = index; });
    sheet->show(button);
    touch::rest();
    touch::tap(&window, {20, 700});
    EXPECT_EQ(chosen, 0);

    Popover popover(new Screen("Options"));
    for (int time = 0; time < 2; ++time) {
        popover.present(button, {}, Arrow::Up);
        touch::rest();
        EXPECT_TRUE(popover.content()->isVisible());
        EXPECT_TRUE(window.rect().contains(
            QRect(popover.content()->view()->mapTo(&window, QPoint()), popover.content()->view()->size())));
        time == 0 ? touch::tap(&window, {20, 700}) : popover.content()->dismiss();
        EXPECT_FALSE(popover.isVisible());
        EXPECT_FALSE(popover.content()->isVisible());
    }
}

}  // namespace
