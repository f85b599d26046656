#include "platform/ui/tables/table_view.h"

#include <gtest/gtest.h>

#include "platform/ui/controls/text_field.h"
#include "tests/support/touch.h"

namespace {

class Rows : public ViewController, public TableSource {
  public:
    explicit Rows(int count) {
        for (int i = 0; i < count; ++i) names.append(QStringLiteral("Row %1").arg(i));
    }

    int rowCount(int) override { return names.size(); }
    int rowHeight(RowIndex row) override { return heights.value(row.row, measure::row); }
    TableCell* cellForRow(TableView& table, RowIndex row) override {
        auto* cell = table.cell(names[row.row] == oneOfAKind ? "other" : "row");
        cell->setText(names[row.row]);
        return cell;
    }
    QString rowKey(RowIndex row) override { return hasKeys ? names[row.row] : QString(); }
    bool canTap(RowIndex row) override { return row.row != refused; }
    void rowTapped(RowIndex row) override { tapped.append(row.row); }
    EditStyle editStyle(RowIndex) override { return EditStyle::Delete; }
    void deleteRow(RowIndex row) override {
        names.removeAt(row.row);
        table->deleteRows({row});
    }
    bool canMove(RowIndex) override { return true; }
    void rowMoved(RowIndex from, RowIndex to) override { names.move(from.row, to.row); }

    // What is on screen, from the top.
    QStringList shown() const {
        QMap<int, QString> texts;
        for (RowIndex row : table->visibleRows()) {
            TableCell* cell = touch::cell(table, row);
            texts[cell->y()] = cell->textLabel()->text();
        }
        return texts.values();
    }

    QStringList names;
    QMap<int, int> heights;  // of those that are higher
    QList<int> tapped;
    int refused = -1;
    bool hasKeys = false;
    QString oneOfAKind;  // the row with a cell of its own
    TableView* table = nullptr;

  protected:
    void viewDidLoad() override {
        table = new TableView(TableStyle::Plain, view());
        table->setSource(this);
    }
    void viewDidLayout() override { table->setGeometry(view()->rect()); }
};

TEST(TableView, KeepsCellsOnlyForWhatIsSeen) {
    auto* rows = new Rows(10000);
    touch::Window window(rows);
    rows->table->scrollToRow({0, 9999}, false);
    touch::settle();
    EXPECT_EQ(rows->shown().last(), "Row 9999");
    EXPECT_LT(rows->table->findChildren<TableCell*>().size(), 30);
    touch::tapRow(rows->table, {0, 5000});
    EXPECT_EQ(rows->tapped, QList<int>{5000});
    EXPECT_EQ(rows->table->selectedRow(), (RowIndex{0, 5000}));
}

TEST(TableView, FollowsTheFingerAndRestsByItself) {
    auto* rows = new Rows(1000);
    touch::Window window(rows);
    touch::drag(rows->table, {300, 600}, {300, 300}, 60);
    const double left = rows->table->offset().y();
    EXPECT_GT(left, 200);
    EXPECT_TRUE(touch::waitFor([&] { return !rows->table->isMoving(); }));
    EXPECT_GT(rows->table->offset().y(), left + 200);
    EXPECT_TRUE(rows->tapped.isEmpty());

    // Pulled past its start it comes back.
    rows->table->setOffset({0, 0});
    touch::drag(rows->table, {300, 200}, {300, 600}, 200, false);
    EXPECT_LT(rows->table->offset().y(), -50);
    QTest::mouseRelease(window.windowHandle(), Qt::LeftButton, {}, {300, 600});
    EXPECT_TRUE(touch::waitFor([&] { return rows->table->offset().y() == 0 && !rows->table->isMoving(); }));
}

TEST(TableView, StopsUnderAFingerWithoutTappingARow) {
    auto* rows = new Rows(1000);
    touch::Window window(rows);
    touch::drag(rows->table, {300, 700}, {300, 200}, 60);
    ASSERT_TRUE(rows->table->isMoving());
    touch::tap(rows->table, QPoint(300, 400));
    EXPECT_TRUE(rows->tapped.isEmpty());
    touch::tap(rows->table, QPoint(300, 400));
    EXPECT_EQ(rows->tapped.size(), 1);
}

TEST(TableView, SwipeOffersToDelete) {
    auto* rows = new Rows(5);
    touch::Window window(rows);
    touch::drag(rows->table, {500, 90}, {300, 92});
    ASSERT_TRUE(touch::waitFor([&] { return touch::button(rows->table, "Delete"); }));
    touch::rest();
    // A tap elsewhere only closes it.
    touch::tap(rows->table, QPoint(300, 210));
    EXPECT_TRUE(touch::waitFor([&] { return !touch::button(rows->table, "Delete"); }));
    EXPECT_TRUE(rows->tapped.isEmpty());

    rows->table->select({0, 3});
    touch::drag(rows->table, {500, 90}, {300, 92});
    touch::rest();
    touch::tap(touch::button(rows->table, "Delete"));
    touch::rest();
    EXPECT_EQ(rows->shown(), (QStringList{"Row 0", "Row 2", "Row 3", "Row 4"}));
    EXPECT_EQ(rows->table->selectedRow(), (RowIndex{0, 2})) << "the selection stays with its row";
}

TEST(TableView, AsksInItsRowBeforeARedCircleDeletes) {
    auto* rows = new Rows(5);
    touch::Window window(rows);
    rows->table->setEditing(true);
    touch::rest();
    // Whoever taps twice meets the row the second time, which has made room for the question.
    touch::StoppedTime time;
    const QPoint circle(20, rows->table->rowRect({0, 2}).center().y());
    touch::tap(rows->table, circle);
    touch::rest();
    QTest::mouseClick(window.windowHandle(), Qt::LeftButton, {}, circle);
    touch::rest();
    auto* question = rows->table->findChild<Button*>({}, Qt::FindDirectChildrenOnly);
    ASSERT_TRUE(question);
    EXPECT_EQ(question->y(), touch::cell(rows->table, {0, 2})->y());
    touch::tap(question);
    touch::rest();
    EXPECT_EQ(rows->shown(), (QStringList{"Row 0", "Row 1", "Row 3", "Row 4"}));
}

TEST(TableView, KeepsAFingerToTheRowThatItMeant) {
    auto* rows = new Rows(50);
    touch::Window window(rows);
    int presses = 0;
    Button* button = touch::cell(rows->table, {0, 3})->addButton("remove", "Remove");
    QObject::connect(button, &Button::tapped, [&] { ++presses; });
    touch::settle();
    const auto tapWhile = [&](QPoint place, const std::function<void()>& change) {
        QTest::mousePress(window.windowHandle(), Qt::LeftButton, {}, place);
        change();
        QTest::mouseRelease(window.windowHandle(), Qt::LeftButton, {}, place);
    };
    tapWhile({100, 150}, [&] { rows->deleteRow({0, 0}); });
    EXPECT_EQ(rows->tapped, QList<int>{1}) << "which is where Row 2 is now";
    touch::rest();
    tapWhile(touch::inWindow(button, {10, 20}), [&] {
        rows->names.removeAt(0);
        rows->table->reload();
    });
    tapWhile(touch::inWindow(button, {10, 20}), [&] { rows->table->scrollToRow({0, 40}, false); });
    EXPECT_EQ(presses, 0);
}

TEST(TableView, KeepsAFingerToItsRowWhileOthersComeAndGo) {
    const struct {
        bool hasKeys;
        int come, goes;  // above the one that is tapped, and anywhere
        const char *tapped, *oneOfAKind = "";
    } cases[] = {{false, 0, 9, "Row 2"}, {false, 1, 9, ""},      {false, 1, 9, "", "Row 2"},
                 {true, 1, 9, "Row 2"},  {true, 40, 9, "Row 2"}, {true, 3, 2, ""}};
    for (const auto& [hasKeys, come, goes, tapped, oneOfAKind] : cases) {
        auto* rows = new Rows(10);
        rows->hasKeys = hasKeys;
        rows->oneOfAKind = oneOfAKind;
        touch::Window window(rows);
        int presses = 0;
        Button* button = touch::cell(rows->table, {0, 3})->addButton("play", "Play");
        QObject::connect(button, &Button::tapped, [&] { ++presses; });
        touch::settle();
        const auto tapWhileTheyChange = [&](QPoint place) {
            QTest::mousePress(window.windowHandle(), Qt::LeftButton, {}, place);
            rows->names.removeAt(goes);
            for (int i = 0; i < come; ++i) rows->names.prepend(QStringLiteral("New %1").arg(rows->names.size()));
            rows->table->reload();
            QTest::mouseRelease(window.windowHandle(), Qt::LeftButton, {}, place);
        };
        tapWhileTheyChange({100, 150});
        EXPECT_EQ(rows->tapped.isEmpty() ? "" : rows->names[rows->tapped.first()], tapped) << hasKeys << come << goes;
        if (come != 1) continue;
        tapWhileTheyChange(touch::inWindow(button, {10, 20}));
        EXPECT_EQ(presses, hasKeys);
    }
}

TEST(TableView, HoldsWhatIsSeenWhileOthersComeAndGo) {
    auto* rows = new Rows(60);
    rows->hasKeys = true;
    touch::Window window(rows);
    rows->table->setOffset({0, 20.5 * measure::row});
    touch::settle();
    const auto place = [&] { return rows->table->rowRect({0, int(rows->names.indexOf("Row 27"))}).top(); };
    const int before = place();
    const auto staysWhile = [&](const std::function<void(QStringList & names)>& change) {
        change(rows->names);
        rows->table->reload();
        return place() == before;
    };
    EXPECT_TRUE(staysWhile([](QStringList& names) { names.insert(5, "Above"); }));
    EXPECT_TRUE(staysWhile([](QStringList& names) { names.remove(2, 3); }));
    EXPECT_TRUE(staysWhile([](QStringList& names) { names.insert(names.indexOf("Row 22"), "In sight"); }));
    EXPECT_TRUE(staysWhile([](QStringList& names) { names.move(names.indexOf("Row 21"), 0); }));

    const RowIndex first = rows->table->visibleRows().first();
    const QPoint corner = rows->table->rowRect(first).topLeft();
    for (int row = 0; row < rows->names.size(); ++row) rows->heights[row] = measure::row - 10;
    rows->table->reload();
    EXPECT_EQ(rows->table->rowRect(first).topLeft(), corner) << "the others move up to it";
    rows->heights.clear();
    rows->table->reload();

    touch::drag(rows->table, {500, before + 30}, {300, before + 32});
    touch::rest();
    EXPECT_TRUE(staysWhile([](QStringList& names) { names.insert(names.indexOf("Row 27"), "Just above"); }));
    touch::tap(touch::button(rows->table, "Delete"));
    touch::rest();
    EXPECT_FALSE(rows->names.contains("Row 27"));
    EXPECT_EQ(rows->names.size(), 59);

    // Whoever is at the top, or on the way there, sees what comes.
    rows->table->setOffset({}, true);
    rows->names.prepend("First");
    rows->table->reload();
    EXPECT_TRUE(touch::waitFor([&] { return !rows->table->isMoving(); }));
    rows->names.prepend("Before it");
    rows->table->reload();
    EXPECT_EQ(rows->shown().mid(0, 2), (QStringList{"Before it", "First"}));
}

TEST(TableView, OpensWhatStoodThereUntilAMomentAgo) {
    const struct {
        int answered, later;  // milliseconds: from the last tap to the change, and to the next one
        const char* tapped;
    } cases[] = {{2000, 200, "Row 2"}, {2000, 400, "Row 1"}, {200, 200, "Row 1"}};
    for (const auto& [answered, later, tapped] : cases) {
        auto* rows = new Rows(10);
        rows->hasKeys = true;
        touch::Window window(rows);
        touch::StoppedTime time;
        const auto tap = [&] { QTest::mouseClick(window.windowHandle(), Qt::LeftButton, {}, {100, 150}); };
        tap();
        time.pass(answered);
        rows->names.prepend("New");
        rows->table->reload();
        time.pass(later);
        tap();
        EXPECT_EQ(rows->names[rows->tapped.last()], tapped) << answered << later;
    }
}

TEST(TableView, RefreshesWhatIsOnScreenWhereItStands) {
    auto* rows = new Rows(50);
    touch::Window window(rows);
    rows->table->setOffset({0, 20 * measure::row});
    touch::settle();
    const int last = rows->table->visibleRows().last().row;
    const TableCell* cell = touch::cell(rows->table, {0, 25});
    const QRect place = cell->geometry();
    const QPoint finger = touch::inWindow(rows->table, place.center());

    QTest::mousePress(window.windowHandle(), Qt::LeftButton, {}, finger);
    rows->heights = {{3, 2 * measure::row}, {last - 1, 3 * measure::row}};  // which leaves no room for the last one
    rows->names[26] = "Another";
    rows->table->refresh();
    EXPECT_EQ(rows->table->visibleRows().last().row, last - 1);
    EXPECT_EQ(touch::cell(rows->table, {0, 25}), cell);
    EXPECT_EQ(cell->geometry(), place);
    EXPECT_EQ(rows->shown()[6], "Another");
    QTest::mouseRelease(window.windowHandle(), Qt::LeftButton, {}, finger);
    EXPECT_EQ(rows->tapped, QList<int>{25});
}

TEST(TableView, HearsOfEachThumb) {
    auto* rows = new Rows(5);
    touch::Window window(rows);
    QPointingDevice* device = QTest::createTouchDevice();
    const auto fingers = [&] { return QTest::touchEvent(window.windowHandle(), device); };
    const QPoint first(200, 90), second(700, 210);
    fingers().press(0, first);
    fingers().stationary(0).press(1, second);
    fingers().release(0, first).stationary(1);
    fingers().release(1, second);
    EXPECT_EQ(rows->tapped, (QList<int>{1, 3}));
}

TEST(TableView, MovesRowsByTheirHandles) {
    auto* rows = new Rows(5);
    touch::Window window(rows);
    rows->table->setEditing(true, false);
    touch::settle();
    const int handle = window.width() - 20;
    touch::drag(rows->table, {handle, 30}, {handle, 160}, 300);
    EXPECT_EQ(rows->names, (QStringList{"Row 1", "Row 2", "Row 0", "Row 3", "Row 4"}));
    EXPECT_EQ(rows->shown(), rows->names);

    // The row under the finger is another one by now.
    touch::drag(rows->table, {handle, 30}, {handle, 160}, 300, false);
    rows->deleteRow({0, 4});
    QTest::mouseRelease(window.windowHandle(), Qt::LeftButton, {}, {handle, 160});
    touch::rest();
    EXPECT_EQ(rows->names, (QStringList{"Row 1", "Row 2", "Row 0", "Row 3"}));
}

TEST(TableView, AnswersKeysAndWheel) {
    auto* rows = new Rows(100);
    rows->refused = 2;
    touch::Window window(rows);
    rows->table->setFocus(Qt::TabFocusReason);
    touch::key(rows->table, Qt::Key_Down);
    touch::key(rows->table, Qt::Key_Return);
    QKeyEvent held(QEvent::KeyPress, Qt::Key_Return, {}, {}, true);
    QCoreApplication::sendEvent(rows->table, &held);
    touch::key(rows->table, Qt::Key_Down);
    touch::key(rows->table, Qt::Key_Return);
    EXPECT_EQ(rows->tapped, QList<int>{1}) << "row 2 refuses";

    touch::wheel(rows->table, 1);
    {
        touch::StoppedTime time;
        time.pass(50);
        ASSERT_TRUE(touch::waitFor([&] { return rows->table->offset().y() > 0; }));
        touch::tap(rows->table, QPoint(300, 400));
        EXPECT_EQ(rows->tapped.size(), 2) << "unlike a finger, a click doesn't only stop the list";
    }
    EXPECT_TRUE(touch::waitFor([&] { return rows->table->offset().y() >= 99; }));
}

TEST(TableView, LeavesNoKeyUnheard) {
    auto *rows = new Rows(100), *sheet = new Rows(100);
    touch::Window window(rows);
    window.setFocus();  // as after a click on a row
    for (Rows* list : {rows, sheet}) {
        if (list == sheet) rows->present(sheet, Presentation::FormSheet);
        touch::rest();
        QCursor::setPos(window.mapToGlobal(window.rect().center()));
        for (const Qt::Key key : {Qt::Key_Return, Qt::Key_Space, Qt::Key_End}) touch::key(&window, key);
        EXPECT_TRUE(touch::waitFor([&] { return list->shown().last() == u"Row 99"; }));
        EXPECT_TRUE(list->tapped.isEmpty()) << "nobody has chosen a row";

        QCursor::setPos(window.mapToGlobal(QPoint()));
        for (const Qt::Key key : {Qt::Key_Up, Qt::Key_End, Qt::Key_Return}) touch::key(&window, key);
        EXPECT_EQ(list->tapped, QList<int>{99});
    }
}

TEST(TableView, IsEnteredFromTheSearchFieldAboveItsRows) {
    auto* rows = new Rows(3);
    rows->refused = 0;
    touch::Window window(rows);
    auto* bar = new SearchBar;
    rows->table->setHeaderView(bar);
    touch::settle();
    rows->table->tap({0, 2});  // before the search
    bar->field()->beginEditing();
    for (const Qt::Key key : {Qt::Key_Down, Qt::Key_Return}) touch::key(&window, key);
    EXPECT_EQ(rows->tapped, (QList<int>{2, 1}));
}

TEST(TableView, OpensNoRowByKeyThatNobodySees) {
    auto* rows = new Rows(100);
    touch::Window window(rows);
    rows->table->tap({0, 3});
    rows->table->deselect();
    rows->table->scrollToRow({0, 99}, false);
    window.setFocus();
    for (const Qt::Key key : {Qt::Key_Tab, Qt::Key_Return}) touch::key(&window, key);
    ASSERT_EQ(rows->tapped.size(), 2);
    EXPECT_GT(rows->tapped.last(), 50);

    rows->view()->move(-window.width(), 0);  // as panes wait on a phone
    window.setFocus();
    for (const Qt::Key key : {Qt::Key_Down, Qt::Key_Return}) touch::key(&window, key);
    EXPECT_EQ(rows->tapped.size(), 2);
}

TEST(TableView, SurvivesASourceThatChangedMoreThanItSays) {
    auto* rows = new Rows(8);
    touch::Window window(rows);
    rows->names = {"Only"};
    rows->table->deleteRows({{0, 7}, {0, 7}, {0, 99}});
    touch::rest();
    EXPECT_EQ(rows->shown(), QStringList{"Only"});
    rows->names.clear();
    rows->table->reload();
    rows->table->tap({0, 0});
    EXPECT_TRUE(rows->tapped.isEmpty());
}

}  // namespace
