#pragma once

#include <QTimer>
#include <map>
#include <vector>

#include "platform/ui/tables/row_measures.h"
#include "platform/ui/tables/table_view.h"

using row_measures::editWidth;

// The inside of a table. table_rows.cpp knows where rows lie and gives each one on screen its cell; table_touch.cpp
// follows the fingers on them.
struct TableView::Private {
    struct Section {
        QPointer<QWidget> header, footer;
        int top = 0, headerHeight = 0, footerHeight = 0;
        std::vector<int> bottoms;  // of each row, from the first row's top

        int rowsTop() const { return top + headerHeight; }
        int rowsBottom() const { return rowsTop() + (bottoms.empty() ? 0 : bottoms.back()); }
        int rowTop(int row) const { return rowsTop() + (row > 0 ? bottoms[row - 1] : 0); }
        int rowHeight(int row) const { return bottoms[row] - (row > 0 ? bottoms[row - 1] : 0); }
    };
    // Rows that went or came a moment ago: what follows is still on its way.
    struct Gap {
        int top;
        int height;
    };
    struct Seen {  // a row that was on screen
        RowIndex row;
        QString shown;
        int top, height;
    };
    struct Former {  // what was on screen until the last reload
        std::vector<Seen> rows;
        double offset = 0, offsetAfter = 0;
        double end = 0;  // the moment; 0 where a key may have brought the change
    };
    struct EditControls {
        Button* remove = nullptr;
        View* handle = nullptr;
    };
    struct Drag {
        RowIndex from;
        int to;
        double grip;    // the finger, from the row's top
        double finger;  // on the desktop
        std::map<int, double> shifts;
    };

    Private(TableView* table, TableStyle style) : table(table), style(style) {}

    TableView* table;
    TableStyle style;
    TableSource* source = nullptr;
    std::vector<Section> sections;
    int measuredWidth = -1;
    int height = 0;

    std::map<RowIndex, TableCell*> cells;
    const TableCell* told = nullptr;  // to screen readers, as the one that has the keyboard
    QList<TableCell*> pool;
    std::vector<TableCell*> changed;  // show another row than before
    QHash<TableCell*, EditControls> controls;
    std::vector<std::pair<TableCell*, int>> ghosts;  // rows that fade away, and where
    std::vector<Gap> gaps;
    double gapPart = 0;
    bool separators = true;

    QPointer<QWidget> header, footer;
    View* empty = nullptr;
    Label *emptyTitle = nullptr, *emptyDetail = nullptr;

    std::map<int, RowIndex> pressed;  // by each finger
    Former former;
    std::optional<RowIndex> focused, swiped;
    std::optional<RowIndex> marked;  // by the last tap
    QTimer pressTimer;
    double swipe = 0, swipeStart = 0;
    bool tapCloses = false;  // the last one closed a swipe
    Button* confirm = nullptr;
    double editPart = 0;
    std::optional<Drag> drag;
    QTimer dragTimer;

    bool has(RowIndex row) const {
        return row.section >= 0 && row.section < int(sections.size()) && row.row >= 0 &&
               row.row < int(sections[row.section].bottoms.size());
    }
    int margin() const { return style == TableStyle::Grouped ? measure::margin : 0; }

    // What there is, and where.
    QWidget* textView(const QString& text, bool header);
    int headerWanted(int section) const;
    int footerWanted(int section) const;
    void build();
    void measureRows();
    void measureAgain();
    bool isStale() const;
    bool hasOtherRows() const;
    int follow(const std::vector<Seen>& seen);  // after a change; answers how much more lies above them

    // The cells that show it.
    double displaced(int top) const;
    double shiftOf(RowIndex row) const;
    TableCell* filledCell(RowIndex row);
    void place();
    void placeCell(RowIndex row, TableCell* cell);
    void tellFrame();
    void placeControls(RowIndex row, TableCell* cell);
    void placeView(QWidget* view, int top, int height);
    void recycle(TableCell* cell);
    void closeGaps();
    void updateEmpty();

    // Fingers on rows: a tap, a swipe that offers to delete, a handle that moves.
    std::optional<RowIndex> meantAt(QPoint place) const;  // in the table
    std::optional<RowIndex> release(int finger);          // the row that it has pressed
    std::optional<RowIndex> find(const QString& shown, RowIndex before) const;
    void keep(const std::map<RowIndex, TableCell*>& held);  // cells under fingers, after the rows have changed
    Button* removeButton(TableCell* cell);
    void watchSwipes();
    void setSwipe(double width, bool closes = false);
    void openSwipe();
    void closeSwipe();
    void endSwipe();
    View* reorderHandle(TableCell* cell);
    void beginDrag(RowIndex row, double finger);
    void dragStep();
    void dropDrag();
    void endDrag();
};
