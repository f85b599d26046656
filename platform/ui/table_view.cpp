/*
 * Shows the rows of a source in sections, with cells for little more than what is on screen.
 * reload() and measureRows() ask the source for counts and heights and store them in content
 * coordinates; place() then turns them into cell positions for the current offset, and fetches and
 * recycles cells on the way. Scrolling, swiping, editing, dragging and animations change a few
 * numbers in Private and call place() again, so it can run at any moment of them. A source has to
 * change its data before it reports this with reload(), deleteRows() or insertRows().
 */
#include "platform/ui/table_view.h"

#include <QKeyEvent>
#include <QLayout>
#include <QTimer>
#include <algorithm>
#include <cmath>
#include <map>
#include <vector>

#include "platform/foundation/localization.h"
#include "platform/ui/animation.h"
#include "platform/ui/gestures.h"

namespace {

constexpr int headerHeight = 40;
constexpr int sectionGap = 24;  // between cards without a header
constexpr int editWidth = 40;   // of the controls at both ends of a row
constexpr int deleteWidth = 96;
constexpr int pressDelay = 70;  // milliseconds; a finger that scrolls lights nothing up
constexpr int edgeZone = 60;    // a dragged row scrolls the list here

// Keeps the finger that moves a row, whatever the list would like to do with it.
class ReorderHandle : public View {
  public:
    explicit ReorderHandle(QWidget* parent) : View(parent) {
        auto* icon = new ImageView(this);
        icon->setIcon("reorder");
        icon->setGeometry((editWidth - measure::icon) / 2, (measure::touch - measure::icon) / 2, measure::icon,
                          measure::icon);
        setAccessibleName(localized("Move"));
    }

    // The y is in desktop coordinates, as beginDrag() and placeCell() map it to the table. The
    // callbacks are called unchecked and have to be set before the first touch.
    std::function<void(double y)> began, moved;
    std::function<void()> ended;

  protected:
    void touchesBegan(const TouchEvent& event) override {
        held_ = true;
        began(event.touches.first().position.y());
    }
    void touchesMoved(const TouchEvent& event) override {
        if (held_) moved(event.touches.first().position.y());
    }
    void touchesEnded(const TouchEvent&) override {
        if (std::exchange(held_, false)) ended();
    }
    void touchesCancelled(const TouchEvent& event) override { touchesEnded(event); }
    bool holdsTouches() const override { return held_; }

  private:
    bool held_ = false;
};

// Asks for the height in the order of how well it fits the width: layout, then the view itself,
// then its hint. A view without a valid hint keeps the height it has, so one with a fixed geometry
// works too.
int heightOf(QWidget* view, int width) {
    if (!view) return 0;
    if (view->layout() && view->layout()->hasHeightForWidth()) return view->layout()->totalHeightForWidth(width);
    if (view->hasHeightForWidth()) return view->heightForWidth(width);
    const QSize hint = view->sizeHint();
    return hint.isValid() ? hint.height() : view->height();
}

}  // namespace

struct TableView::Private {
    struct Section {
        // Guarded pointers, as the views may come from the source and be deleted elsewhere.
        QPointer<QWidget> header, footer;
        int top = 0, headerHeight = 0, footerHeight = 0;
        // Running sums: heights of 44, 60 and 44 are stored as 44, 104, 148. Row 1 then starts at
        // 44 and is 104 - 44 = 60 high, and place() can find the first visible row by binary
        // search.
        std::vector<int> bottoms;  // of each row, from the first row's top

        int rowsTop() const { return top + headerHeight; }
        int rowsBottom() const { return rowsTop() + (bottoms.empty() ? 0 : bottoms.back()); }
        int rowTop(int row) const { return rowsTop() + (row > 0 ? bottoms[row - 1] : 0); }
        int rowHeight(int row) const { return bottoms[row] - (row > 0 ? bottoms[row - 1] : 0); }
    };
    // Rows that went or came a moment ago: what follows is still on its way.
    struct Gap {
        // In content coordinates as they are after the change.
        int top;
        // Positive for removed rows, whose followers start lower and move up; negative for added
        // ones, whose followers start higher and move down.
        int height;
    };
    struct EditControls {
        Button* remove = nullptr;
        ReorderHandle* handle = nullptr;
    };
    struct Drag {
        RowIndex from;
        int to;
        double grip;    // the finger, from the row's top
        double finger;  // on the desktop
        // How far other rows of the section have moved aside so far, by row number. dragStep()
        // brings them closer to their target at each tick.
        std::map<int, double> shifts;
    };

    Private(TableView* table, TableStyle style) : table(table), style(style) {}

    TableView* table;
    TableStyle style;
    TableSource* source = nullptr;
    std::vector<Section> sections;
    int measuredWidth = -1;
    int height = 0;

    // A cell the table has taken in is in one place at a time: here while it shows a row, in
    // ghosts while it fades, else in pool. A cell in two of them would be placed for one row and
    // handed out for another.
    std::map<RowIndex, TableCell*> cells;
    QList<TableCell*> pool;
    QHash<TableCell*, EditControls> controls;
    std::vector<std::pair<TableCell*, int>> ghosts;  // rows that fade away, and where
    std::vector<Gap> gaps;
    // The share of each gap that is still open, from 1 at the start of the animation to 0.
    double gapPart = 0;
    bool separators = true;

    QPointer<QWidget> header, footer;
    View* empty = nullptr;
    Label *emptyTitle = nullptr, *emptyDetail = nullptr;

    // pressed is set as soon as the finger is down, but the cell shows it after pressTimer. swiped
    // is the row whose delete button is open, swipe pixels wide.
    std::optional<RowIndex> pressed, focused, swiped;
    QTimer pressTimer;
    bool swallow = false;
    double swipe = 0, swipeStart = 0;
    Button* confirm = nullptr;
    // How far the edit controls have come in, from 0 to 1.
    double editPart = 0;
    std::optional<Drag> drag;
    QTimer dragTimer;

    // Stored rows may be out of date after the source has changed, so check them here before using
    // the section's unchecked methods.
    bool has(RowIndex row) const {
        return row.section >= 0 && row.section < int(sections.size()) && row.row >= 0 &&
               row.row < int(sections[row.section].bottoms.size());
    }
    int margin() const { return style == TableStyle::Grouped ? measure::margin : 0; }

    int headerWanted(int section) const;
    int footerWanted(int section) const;
    void build();
    void measureRows();
    bool isStale() const;
    double displaced(int top) const;
    double shiftOf(RowIndex row) const;
    void place();
    void placeCell(RowIndex row, TableCell* cell);
    void placeControls(RowIndex row, TableCell* cell);
    void placeView(QWidget* view, int top, int height);
    void recycle(TableCell* cell);
    void closeGaps();
    void press(std::optional<RowIndex> row);
    void setSwipe(double width);
    void closeSwipe();
    void beginDrag(RowIndex row, double finger);
    void dragStep();
    void endDrag();
    QWidget* textView(const QString& text, bool header);
    void updateEmpty();
};

// -- What there is, and where ------------------------------------------------

QWidget* TableView::Private::textView(const QString& text, bool header) {
    if (text.isEmpty()) return nullptr;
    auto* label = new Label(text, header ? TextStyle::Section : TextStyle::Detail);
    label->setContentsMargins(measure::margin, 0, measure::margin, 0);
    label->setLines(header ? 1 : 0);
    label->setAlignment(header ? Qt::AlignLeft | Qt::AlignBottom : Qt::AlignLeft | Qt::AlignTop);
    return label;
}

void TableView::Private::build() {
    for (Section& section : sections) {
        // These views are given up here, so the source has to make new ones for each reload
        // instead of handing out the same again.
        for (QWidget* view : {section.header.data(), section.footer.data()}) {
            if (!view) continue;
            view->hide();
            view->deleteLater();  // the reload may have come from a button in it
        }
    }
    sections.clear();
    if (!source) return;
    sections.resize(source->sectionCount());
    for (int i = 0; i < int(sections.size()); ++i) {
        Section& section = sections[i];
        section.header = source->headerView(i);
        // A view from the source comes before its text. With neither, the pointer stays null, and
        // headerWanted() decides what room is left.
        if (!section.header) section.header = textView(source->headerText(i), true);
        section.footer = source->footerView(i);
        if (!section.footer) section.footer = textView(source->footerText(i), false);
        for (QWidget* view : {section.header.data(), section.footer.data()}) {
            if (!view) continue;
            view->setParent(table);
            view->show();
        }
    }
}

// Text headers have a fixed height and views their own. Without a header, cards still need a gap
// between them, while plain sections follow each other directly.
int TableView::Private::headerWanted(int section) const {
    QWidget* view = sections[section].header;
    if (!view) return style == TableStyle::Grouped ? sectionGap : 0;
    auto* label = qobject_cast<Label*>(view);
    return label ? headerHeight : heightOf(view, table->width());
}

int TableView::Private::footerWanted(int section) const {
    QWidget* view = sections[section].footer;
    if (!view) return 0;
    auto* label = qobject_cast<Label*>(view);
    // The same insets that placeView() takes off on both sides and, with radiusSmall, above and
    // below. If they differ, wrapped text doesn't fit the height measured here.
    const int inset = 2 * (measure::margin + margin());
    return label ? label->heightForWidth(table->width() - inset) + 2 * measure::radiusSmall
                 : heightOf(view, table->width());
}

// Walks down the whole content once, each section starting where the one before ended. The
// sections must have been built, and the source must not be null.
void TableView::Private::measureRows() {
    measuredWidth = table->width();
    int top = heightOf(header, measuredWidth);
    for (int i = 0; i < int(sections.size()); ++i) {
        Section& section = sections[i];
        section.top = top;
        section.headerHeight = headerWanted(i);
        section.footerHeight = footerWanted(i);
        // A negative count is taken as no rows.
        section.bottoms.resize(std::max(0, source->rowCount(i)));
        int bottom = 0;
        for (int row = 0; row < int(section.bottoms.size()); ++row) {
            bottom += source->rowHeight({i, row});
            section.bottoms[row] = bottom;
        }
        top = section.rowsBottom() + section.footerHeight;
    }
    height = top + heightOf(footer, measuredWidth);
    if (style == TableStyle::Grouped) height += sectionGap;
}

// Compares the width and the heights of headers and footers, which can change without a word from
// the source. Row heights and counts aren't asked for again here: a source that changes them has
// to reload.
bool TableView::Private::isStale() const {
    if (measuredWidth != table->width()) return true;
    if (!sections.empty() && sections[0].top != heightOf(header, measuredWidth)) return true;
    for (int i = 0; i < int(sections.size()); ++i) {
        if (sections[i].headerHeight != headerWanted(i) || sections[i].footerHeight != footerWanted(i)) return true;
    }
    return false;
}

// -- Cells -------------------------------------------------------------------

double TableView::Private::displaced(int top) const {
    // After a row 60 high at 100 was removed, the row that is now at 100 is drawn at 160 at first,
    // at 130 halfway and at 100 in the end. Several gaps above a row add up.
    double way = 0;
    for (const Gap& gap : gaps) {
        if (top >= gap.top) way += gap.height * gapPart;
    }
    return way;
}

double TableView::Private::shiftOf(RowIndex row) const {
    if (!drag || row.section != drag->from.section) return 0;
    const auto found = drag->shifts.find(row.row);
    return found == drag->shifts.end() ? 0 : found->second;
}

void TableView::Private::recycle(TableCell* cell) {
    cell->setPressed(false);
    cell->setSelected(false);
    // The cell isn't hidden yet. place() hides what is left in the pool after all rows have their
    // cells, so one that is used again at once doesn't blink.
    pool.append(cell);
}

void TableView::Private::placeView(QWidget* view, int top, int height) {
    if (!view) return;
    const QRect place(0, int(std::lround(top + displaced(top) - table->offset().y())), table->width(), height);
    auto* label = qobject_cast<Label*>(view);
    if (!label) return view->setGeometry(place);
    const int inset = measure::margin + margin();
    view->setGeometry(place.adjusted(inset, measure::radiusSmall, -inset, -measure::radiusSmall));
}

void TableView::Private::placeControls(RowIndex row, TableCell* cell) {
    if (editPart == 0) {
        // Looks up without inserting, so tables that are never edited get no entries. Controls
        // that exist are hidden and kept for the next time.
        const auto found = controls.constFind(cell);
        if (found == controls.constEnd()) return;
        if (found->remove) found->remove->hide();
        if (found->handle) found->handle->hide();
        return;
    }
    EditControls& edit = controls[cell];
    const bool removable = source->editStyle(row) == EditStyle::Delete, movable = source->canMove(row);
    if (removable && !edit.remove) {
        edit.remove = new Button("remove", localized("Delete"), ButtonStyle::Plain, cell);
        edit.remove->setColor(ColorRole::Danger);
        edit.remove->setFocusPolicy(Qt::NoFocus);
        connect(edit.remove, &Button::tapped, table, [this, cell] {
            // The cell may show another row by the time of the tap, so the row is looked up then
            // and not captured.
            const auto row = table->rowOf(cell);
            if (!row) return;
            closeSwipe();
            swiped = row;
            animation::run(table, "swipe", animation::fade, [this](double part) { setSwipe(deleteWidth * part); });
        });
    }
    if (movable && !edit.handle) {
        edit.handle = new ReorderHandle(cell);
        edit.handle->began = [this, cell](double y) {
            if (const auto row = table->rowOf(cell)) beginDrag(*row, y);
        };
        edit.handle->moved = [this](double y) {
            // Just notes the finger; dragTimer does the work. That way the list goes on scrolling
            // while the finger rests at the edge.
            if (drag) drag->finger = y;
        };
        edit.handle->ended = [this] { endDrag(); };
    }
    const int top = (cell->height() - measure::touch) / 2;
    if (edit.remove) {
        // The button slides in from x = -38 to 2 and the handle from the right edge to 40 before
        // it, in step with the room that placeCell() gives them in the cell.
        edit.remove->setGeometry(int(2 - editWidth * (1 - editPart)), top, measure::touch, measure::touch);
        // Set each time, because the cell may have come from a row with other rights.
        edit.remove->setVisible(removable);
    }
    if (edit.handle) {
        edit.handle->setGeometry(int(cell->width() - editWidth * editPart), top, editWidth, measure::touch);
        edit.handle->setVisible(movable);
    }
}

void TableView::Private::placeCell(RowIndex row, TableCell* cell) {
    const Section& section = sections[row.section];
    const int top = section.rowTop(row.row);
    // From content to view coordinates, plus what animations and a drag add. The dragged row
    // itself leaves all that aside and stays under the finger.
    double y = top + displaced(top) - table->offset().y() + shiftOf(row);
    const bool moving = drag && drag->from == row;
    if (moving) y = table->mapFromGlobal(QPointF(0, drag->finger)).y() - drag->grip;
    const int x = margin() - (swiped == row ? int(std::lround(swipe)) : 0);
    cell->setGeometry(x, int(std::lround(y)), table->width() - 2 * margin(), section.rowHeight(row.row));
    const bool edits = editPart > 0;
    cell->setPlace({.grouped = style == TableStyle::Grouped,
                    .first = row.row == 0,
                    .last = row.row == int(section.bottoms.size()) - 1 && style == TableStyle::Grouped,
                    .leading = edits && source->editStyle(row) == EditStyle::Delete ? int(editWidth * editPart) : 0,
                    .trailing = edits && source->canMove(row) ? int(editWidth * editPart) : 0,
                    .focused = focused == row && table->showsFocus(),
                    .moving = moving});
    // Selection and press belong to rows, not cells, so they are set anew each time a cell is
    // placed.
    cell->setSelected(table->selected_ == row);
    cell->setPressed(pressed == row && !pressTimer.isActive());
    placeControls(row, cell);
    if (moving) cell->raise();
}

// Gives a cell to each row on screen, and takes it from the others.
void TableView::Private::place() {
    if (!source || table->width() <= 0) return;
    const double offset = table->offset().y();
    // While gaps close, rows are drawn away from their final position, so cells are needed beyond
    // the edges. Three removed rows of 60 widen the range by 180 at first; one table height is the
    // limit.
    double away = 0;
    for (const Gap& gap : gaps) away += std::abs(gap.height) * gapPart;
    away = std::min(away, double(table->height()));
    const double from = offset - away, to = offset + table->height() + away;

    std::vector<RowIndex> wanted;
    for (int i = 0; i < int(sections.size()); ++i) {
        const Section& section = sections[i];
        placeView(section.header, section.top, section.headerHeight);
        placeView(section.footer, section.rowsBottom(), section.footerHeight);
        if (section.rowsBottom() <= from || section.rowsTop() >= to) continue;
        // The first row that ends below the upper edge: with bottoms 44, 104 and 148 and an edge
        // at 50 it is row 1. A row that ends exactly on the edge isn't visible and is left out.
        const auto first = std::upper_bound(section.bottoms.begin(), section.bottoms.end(), from - section.rowsTop());
        for (int row = int(first - section.bottoms.begin()); row < int(section.bottoms.size()); ++row) {
            if (section.rowTop(row) >= to) break;
            wanted.push_back({i, row});
        }
    }
    if (drag && cells.contains(drag->from)) wanted.push_back(drag->from);  // the finger is on it
    // The search below needs order, and the dragged row may be in the list twice.
    std::sort(wanted.begin(), wanted.end());
    wanted.erase(std::unique(wanted.begin(), wanted.end()), wanted.end());

    // Cells are given back before new ones are asked for, so a row that scrolls in can take the
    // cell of one that has just left.
    for (auto it = cells.begin(); it != cells.end();) {
        if (std::binary_search(wanted.begin(), wanted.end(), it->first)) {
            ++it;
        } else {
            recycle(it->second);
            it = cells.erase(it);
        }
    }
    for (RowIndex row : wanted) {
        TableCell*& cell = cells[row];
        if (!cell) {
            cell = source->cellForRow(*table, row);
            // A cell that the source has made itself isn't a child of the table yet. Adopting it
            // once connects its switch; a second time would report each switch twice.
            if (cell->parentWidget() != table) table->adopt(cell, "");
            cell->setSeparator(separators);
        }
        placeCell(row, cell);
        if (cell->isHidden()) cell->show();
    }
    // Ghosts keep the position they had before the removal and just scroll along.
    for (const auto& [cell, top] : ghosts) cell->move(cell->x(), int(std::lround(top - offset)));
    for (TableCell* cell : pool) cell->hide();
    // The button is a child of the table, not of the cell, and fills exactly the strip that the
    // swiped row has left free.
    if (confirm && swiped && has(*swiped)) {
        const Section& section = sections[swiped->section];
        const int top = section.rowTop(swiped->row);
        confirm->setGeometry(table->width() - margin() - int(swipe), int(std::lround(top - offset)), int(swipe),
                             section.rowHeight(swiped->row));
    }
    placeView(header, 0, sections.empty() ? heightOf(header, table->width()) : sections[0].top);
    const int footerHeight = heightOf(footer, table->width());
    placeView(footer, height - footerHeight, footerHeight);
}

void TableView::Private::updateEmpty() {
    if (!empty) return;
    bool any = false;
    for (const Section& section : sections) any = any || !section.bottoms.empty();
    empty->setVisible(!any);
    if (any) return;
    const int width = std::min(table->width() - 4 * measure::margin, 360);
    const int titleHeight = emptyTitle->heightForWidth(width), detailHeight = emptyDetail->heightForWidth(width);
    // Centered in the space below the first header, but at least a margin away from it when the
    // table is low.
    const int top = sections.empty() ? 0 : sections[0].rowsTop();
    const int height = titleHeight + measure::radiusSmall + detailHeight;
    empty->setGeometry((table->width() - width) / 2,
                       top + std::max(measure::margin, (table->height() - top - height) / 2), width, height);
    emptyTitle->setGeometry(0, 0, width, titleHeight);
    emptyDetail->setGeometry(0, titleHeight + measure::radiusSmall, width, detailHeight);
}

// -- Touch -------------------------------------------------------------------

void TableView::Private::press(std::optional<RowIndex> row) {
    pressTimer.stop();
    const std::optional<RowIndex> before = std::exchange(pressed, row);
    if (before) {
        // The cell is missing when the row has scrolled away; recycle() has then cleared its look.
        if (TableCell* cell = table->visibleCell(*before)) cell->setPressed(false);
    }
    if (row) pressTimer.start();
}

void TableView::Private::setSwipe(double width) {
    // The swipe's width is set here alone. Reaching 0 ends it: the button is hidden and swiped is
    // forgotten, so set swiped before opening with a larger width.
    swipe = std::max(0.0, width);
    if (!confirm) {
        confirm = new Button(localized("Delete"), ButtonStyle::Danger, table);
        confirm->setFocusPolicy(Qt::NoFocus);
        connect(confirm, &Button::tapped, table, [this] {
            // Copied first, because closing the swipe clears swiped. The source comes last, as it
            // may well change the table in deleteRow().
            const std::optional<RowIndex> row = swiped;
            closeSwipe();
            if (row && has(*row)) source->deleteRow(*row);
        });
    }
    confirm->setVisible(swipe > 0);
    if (swipe == 0) swiped.reset();
    place();
}

void TableView::Private::closeSwipe() {
    animation::stop(table, "swipe");
    if (!swiped) return;
    // Starts from the present width, so a half open row closes from where it is.
    const double from = swipe;
    animation::run(table, "swipe", animation::fade, [this, from](double part) { setSwipe(from * (1 - part)); });
}

void TableView::Private::beginDrag(RowIndex row, double finger) {
    // Ends a running animation, so that the row's measured top is also where it is seen. Otherwise
    // the grip would be off and the row would jump under the finger.
    closeGaps();
    const double top = sections[row.section].rowTop(row.row) - table->offset().y();
    drag = Drag{.from = row,
                .to = row.row,
                .grip = table->mapFromGlobal(QPointF(0, finger)).y() - top,
                .finger = finger,
                .shifts = {}};
    dragTimer.start(16);
    place();
}

// The others make room, softly, and the list follows a finger at its edge.
void TableView::Private::dragStep() {
    const Section& section = sections[drag->from.section];
    const int height = section.rowHeight(drag->from.row);
    const double finger = table->mapFromGlobal(QPointF(0, drag->finger)).y();
    double scroll = 0;
    // The nearer to the edge, the faster: at 30 from the top it scrolls (30 - 60) / 6 = -5 pixels
    // per tick, at the very edge -10.
    if (finger < edgeZone) scroll = (finger - edgeZone) / 6;
    if (finger > table->height() - edgeZone) scroll = (finger - table->height() + edgeZone) / 6;
    if (scroll != 0) table->setOffset(table->offset() + QPointF(0, scroll));

    // The dragged row's middle decides, measured from the section's first row. With three rows of
    // 50 and the middle at 120 the slot is 2; above or below the section, the clamp keeps the row
    // in it.
    const double middle = finger - drag->grip + height / 2.0 + table->offset().y() - section.rowsTop();
    const auto slot = std::upper_bound(section.bottoms.begin(), section.bottoms.end(), middle);
    drag->to = std::clamp(int(slot - section.bottoms.begin()), 0, int(section.bottoms.size()) - 1);
    for (const auto& [row, cell] : cells) {
        if (row.section != drag->from.section || row == drag->from) continue;
        double target = 0;
        // Rows between the old and the new slot move by the dragged row's height into the space it
        // left. The rest have 0 as target, which also brings back rows that had made room before.
        if (row.row > drag->from.row && row.row <= drag->to) target = -height;
        if (row.row < drag->from.row && row.row >= drag->to) target = height;
        double& shift = drag->shifts[row.row];
        // Covers 30 percent of what remains at each tick, so rows start fast and settle softly.
        shift = animation::isEnabled() ? shift + (target - shift) * 0.3 : target;
    }
    place();
}

void TableView::Private::endDrag() {
    if (!drag) return;
    dragStep();  // the last movement counts
    dragTimer.stop();
    const RowIndex from = drag->from, to{from.section, drag->to};
    // Cleared before the source is told, so a reload from there doesn't place the row at the
    // finger any more.
    drag.reset();
    if (from != to) {
        // Keeps selection and focus on the same content. Moving row 1 to 3 turns 1 into 3, 2 into
        // 1 and 3 into 2.
        auto follow = [&](std::optional<RowIndex>& row) {
            if (!row || row->section != from.section) return;
            if (*row == from) {
                row = to;
            } else if (row->row > from.row && row->row <= to.row) {
                --row->row;
            } else if (row->row < from.row && row->row >= to.row) {
                ++row->row;
            }
        };
        follow(table->selected_);
        follow(focused);
        source->rowMoved(from, to);
    }
    // Also without a change of order, since this puts the row back in its place.
    table->reload();
}

// Ends a removal or insertion at once. Ghosts get their opacity back before they return to the
// pool, or the next row in such a cell would be invisible.
void TableView::Private::closeGaps() {
    animation::stop(table, "gaps");
    gaps.clear();
    gapPart = 0;
    for (const auto& [cell, top] : std::exchange(ghosts, {})) {
        cell->setOpacity(1);
        recycle(cell);
    }
}

// -- The table ---------------------------------------------------------------

TableView::TableView(TableStyle style, QWidget* parent) : ScrollView(parent), d(new Private(this, style)) {
    if (style == TableStyle::Grouped) setBackground(ColorRole::Pane);
    d->pressTimer.setSingleShot(true);
    d->pressTimer.setInterval(pressDelay);
    connect(&d->pressTimer, &QTimer::timeout, this, [this] {
        TableCell* cell = d->pressed ? visibleCell(*d->pressed) : nullptr;
        if (cell) cell->setPressed(true);
    });
    connect(&d->dragTimer, &QTimer::timeout, this, [this] { d->dragStep(); });
    connect(this, &ScrollView::dragBegan, this, [this] { d->closeSwipe(); });

    auto* swipe = new PanRecognizer(this, Qt::Horizontal);
    swipe->mayBegin = [this](QPointF start, QPointF way) {
        const auto row = rowAt(start.toPoint());
        if (!row || editing_ || !d->source || d->source->editStyle(*row) != EditStyle::Delete) return false;
        // An open row can be pulled either way. A closed one opens to the left only, and a row
        // that was open before is closed at once, without animation.
        if (d->swiped == row) return true;
        if (way.x() > 0) return false;
        if (d->swiped) d->setSwipe(0);
        d->swiped = row;
        return true;
    };
    connect(swipe, &PanRecognizer::panBegan, this, [this] {
        animation::stop(this, "swipe");
        d->swipeStart = d->swipe;
    });
    connect(swipe, &PanRecognizer::panMoved, this, [this](QPointF way) {
        // Goes on from the width at the start of the pan. The row can be pulled past the button's
        // 96, up to 144, and settles back afterwards.
        if (d->swiped) d->setSwipe(std::min(d->swipeStart - way.x(), deleteWidth * 1.5));
    });
    auto settle = [this](double speed) {
        if (!d->swiped) return;
        // Speed is negative to the left. Beyond 200 either way the direction decides; slower than
        // that, the row opens if more than half of the button, 48, is showing.
        const bool open = speed < -200 || (speed < 200 && d->swipe > deleteWidth / 2.0);
        if (!open) return d->closeSwipe();
        const double from = d->swipe;
        animation::run(this, "swipe", animation::fade,
                       [this, from](double part) { d->setSwipe(from + (deleteWidth - from) * part); });
    };
    connect(swipe, &PanRecognizer::panEnded, this, [settle](QPointF velocity) { settle(velocity.x()); });
    connect(swipe, &PanRecognizer::panCancelled, this, [settle] { settle(0); });
}

TableView::~TableView() = default;

TableCell* TableView::reusableCell(const char* kind) {
    for (TableCell* cell : d->pool) {
        if (cell->kind_ != kind) continue;
        // Changes the list that is being walked, so the loop must end here.
        d->pool.removeOne(cell);
        cell->prepareForReuse();
        return cell;
    }
    return nullptr;
}

void TableView::adopt(TableCell* cell, const char* kind) {
    cell->kind_ = kind;
    cell->setParent(this);
    connect(cell, &TableCell::switched, this, [this, cell](bool on) {
        // Looked up when the switch is used, because the cell changes rows after it was connected.
        const auto row = rowOf(cell);
        if (row && d->source) d->source->rowSwitched(*row, on);
    });
}

void TableView::setSource(TableSource* source) {
    d->source = source;
    // Row numbers of the old source mean nothing in the new one. A plain reload() keeps the
    // selection as long as that row exists.
    selected_.reset();
    reload();
}

// Asks the source for everything again. Ghosts and cells all return to the pool first, so each
// visible row is filled anew, and the headers are built before measuring because their heights
// count.
void TableView::reload() {
    d->closeGaps();
    d->press({});
    if (d->swiped) d->setSwipe(0);
    for (const auto& [row, cell] : std::exchange(d->cells, {})) d->recycle(cell);
    d->build();
    if (d->source) d->measureRows();
    if (selected_ && !d->has(*selected_)) selected_.reset();
    if (d->focused && !d->has(*d->focused)) d->focused.reset();
    setContentSize(QSizeF(width(), d->source ? d->height : 0));
    d->place();
    // Without a source place() returns at once and would leave the old cells on screen.
    if (!d->source) {
        for (TableCell* cell : d->pool) cell->hide();
    }
    d->updateEmpty();
}

void TableView::reloadRow(RowIndex row) {
    const auto found = d->cells.find(row);
    // A row that isn't on screen is asked for when it scrolls in. Heights aren't measured again
    // here; that takes reload().
    if (found == d->cells.end()) return;
    // First of its kind in the pool, so the same cell comes back and nothing flickers.
    TableCell* cell = found->second;
    d->pool.prepend(cell);
    d->cells.erase(found);
    d->place();
}

// The rows are numbered as before the removal, while the source must already be without them. Old
// measurements are used up to measureRows(), so the order of the steps matters.
void TableView::deleteRows(const QList<RowIndex>& rows) {
    if (!d->source) return;
    d->closeGaps();
    if (d->swiped) d->setSwipe(0);
    QList<RowIndex> gone;
    for (RowIndex row : rows) {
        // Unknown rows and duplicates are dropped, as they would spoil the counts below.
        if (d->has(row) && !gone.contains(row)) gone.append(row);
    }
    std::sort(gone.begin(), gone.end());
    // A source that has changed more than it says is asked for everything.
    for (int i = 0; i < sectionCount(); ++i) {
        const auto fewer = std::count_if(gone.begin(), gone.end(), [i](RowIndex row) { return row.section == i; });
        // Of 10 rows with 2 removed, the source must now report 8. Anything else means more has
        // changed, and animating from the old numbers would show wrong rows.
        if (d->source->sectionCount() != sectionCount() || d->source->rowCount(i) != rowCount(i) - fewer)
            return reload();
    }
    auto moved = [&](RowIndex row) {
        // With rows 2 and 5 gone, row 6 becomes 6 - 2 = 4.
        const int before = std::count_if(gone.begin(), gone.end(),
                                         [&](RowIndex other) { return other.section == row.section && other < row; });
        return RowIndex{row.section, row.row - before};
    };
    auto follow = [&](std::optional<RowIndex>& row) {
        if (row) row = gone.contains(*row) ? std::nullopt : std::optional(moved(*row));
    };
    follow(selected_);
    follow(d->focused);

    int removed = 0;
    for (RowIndex row : gone) {
        const Private::Section& section = d->sections[row.section];
        const int height = section.rowHeight(row.row);
        // Gaps lie in the new coordinates, so what was removed above is taken off. With rows of
        // 50, removing 1 and 3 gives gaps at 50 and at 150 - 50 = 100; old row 4, now at 100,
        // passes both and starts at its old 200.
        d->gaps.push_back({section.rowTop(row.row) - removed, height});
        removed += height;
    }
    std::map<RowIndex, TableCell*> cells;
    for (const auto& [row, cell] : std::exchange(d->cells, {})) {
        if (gone.contains(row)) {
            cell->setPressed(false);
            d->ghosts.push_back({cell, d->sections[row.section].rowTop(row.row)});
        } else {
            cells[moved(row)] = cell;
        }
    }
    d->cells = std::move(cells);
    d->measureRows();
    // Fully open before the next placing, so the rows are first drawn where they were.
    d->gapPart = 1;
    setContentSize(QSizeF(width(), d->height));
    animation::run(
        this, "gaps", animation::slide,
        [this](double part) {
            d->gapPart = 1 - part;
            // Faded out after two thirds of the way, before the rows below have closed up.
            for (const auto& [cell, top] : d->ghosts) cell->setOpacity(1 - std::min(1.0, part * 1.5));
            d->place();
        },
        [this] {
            d->closeGaps();
            d->place();
            // The text for an empty table is brought up to date again when the last rows have
            // faded.
            d->updateEmpty();
        });
}

void TableView::insertRows(const QList<RowIndex>& rows) {
    const QPointF offset = this->offset();
    auto follow = [&](std::optional<RowIndex>& row) {
        if (!row) return;
        // The rows are numbered as after the insertion, so they count from the top. With 1 and 4
        // added, a selected row 3 becomes 4 through the first and 5 through the second.
        QList<RowIndex> sorted = rows;
        std::sort(sorted.begin(), sorted.end());
        for (RowIndex added : sorted) {
            if (added.section == row->section && added.row <= row->row) ++row->row;
        }
    };
    follow(selected_);
    follow(d->focused);
    // After the selection has moved on, since reload() checks it against the new counts. The
    // offset is put back so that the list doesn't jump.
    reload();
    setOffset(offset);
    for (RowIndex row : rows) {
        if (!d->has(row)) continue;
        const Private::Section& section = d->sections[row.section];
        // One below the new row's top, so that displaced() leaves it alone and moves just its
        // followers. With a new row of 60 at 100, the next one starts at its old 100 and slides to
        // 160.
        d->gaps.push_back({section.rowTop(row.row) + 1, -section.rowHeight(row.row)});
    }
    animation::run(
        this, "gaps", animation::slide,
        [this](double part) {
            d->gapPart = 1 - part;
            d->place();
        },
        [this] {
            d->closeGaps();
            d->place();
        });
}

int TableView::sectionCount() const {
    return int(d->sections.size());
}

int TableView::rowCount(int section) const {
    return section >= 0 && section < sectionCount() ? int(d->sections[section].bottoms.size()) : 0;
}

TableCell* TableView::visibleCell(RowIndex row) const {
    const auto found = d->cells.find(row);
    return found == d->cells.end() ? nullptr : found->second;
}

// Climbs from a view at any depth to the table's direct child. Null, headers and fading cells
// belong to no row and give none.
std::optional<RowIndex> TableView::rowOf(const QWidget* view) const {
    while (view && view->parentWidget() != this) view = view->parentWidget();
    for (const auto& [row, cell] : d->cells) {
        if (cell == view) return row;
    }
    return {};
}

// Goes by where cells are now, animations included, and by height alone, so the margins beside a
// card count as the row.
std::optional<RowIndex> TableView::rowAt(QPoint position) const {
    for (const auto& [row, cell] : d->cells) {
        if (position.y() >= cell->y() && position.y() < cell->y() + cell->height()) return row;
    }
    return {};
}

// Where the row rests, on screen or not, without regard to a drag, a swipe or an animation.
QRect TableView::rowRect(RowIndex row) const {
    if (!d->has(row)) return {};
    const Private::Section& section = d->sections[row.section];
    return {d->margin(), int(std::lround(section.rowTop(row.row) - offset().y())), width() - 2 * d->margin(),
            section.rowHeight(row.row)};
}

QList<RowIndex> TableView::visibleRows() const {
    QList<RowIndex> rows;
    for (const auto& [row, cell] : d->cells) rows.append(row);
    return rows;
}

// Selects from code: the source isn't asked with canTap() nor told with rowTapped(), as it is in
// tap().
void TableView::select(RowIndex row, bool show) {
    if (!d->has(row)) return;
    selected_ = row;
    if (show) scrollToRow(row);
    d->place();
}

void TableView::deselect() {
    selected_.reset();
    d->place();
}

void TableView::tap(RowIndex row) {
    if (!d->has(row) || !d->source->canTap(row)) return;
    selected_ = row;
    // Shows the selection before the source hears of the tap, as its answer may reload the table.
    d->place();
    d->source->rowTapped(row);
}

void TableView::scrollToRow(RowIndex row, bool animated) {
    // rowRect() is relative to the view, so the offset is added back to get content coordinates.
    if (d->has(row)) scrollToShow(QRectF(rowRect(row)).translated(0, offset().y()), animated);
}

void TableView::setEditing(bool editing, bool animated) {
    if (editing_ == editing) return;
    editing_ = editing;
    d->closeSwipe();
    // Starts from the present state, so switching back halfway reverses the controls without a
    // jump.
    const double from = d->editPart, to = editing ? 1 : 0;
    animation::run(this, "edit", animated ? animation::slide : 0, [=, this](double part) {
        d->editPart = from + (to - from) * part;
        d->place();
    });
}

void TableView::setSeparators(bool visible) {
    d->separators = visible;
    for (const auto& [row, cell] : d->cells) cell->setSeparator(visible);
}

void TableView::setHeaderView(QWidget* view) {
    // The table owns this view and deletes the previous one here. Null leaves the table without a
    // header.
    delete d->header;
    d->header = view;
    if (view) view->setParent(this), view->show();
    setNeedsLayout();
}

void TableView::setFooterView(QWidget* view) {
    delete d->footer;
    d->footer = view;
    if (view) view->setParent(this), view->show();
    setNeedsLayout();
}

void TableView::setEmptyText(const QString& title, const QString& detail) {
    if (!d->empty) {
        d->empty = new View(this);
        d->empty->setTouchThrough(true);
        d->emptyTitle = new Label(d->empty);
        d->emptyDetail = new Label(d->empty);
        d->emptyTitle->setTextStyle(TextStyle::Title);
        d->emptyDetail->setFont(themeFont(15));
        d->emptyDetail->setColor(ColorRole::Secondary);
        for (Label* label : {d->emptyTitle, d->emptyDetail}) {
            label->setAlignment(Qt::AlignHCenter | Qt::AlignTop);
            label->setLines(0);
        }
    }
    d->emptyTitle->setText(title);
    d->emptyDetail->setText(detail);
    d->updateEmpty();
}

void TableView::offsetChanged() {
    d->place();
}

void TableView::layoutChildren() {
    // Measured before the base class lays out, so that it works with the height for the new width.
    if (d->source && d->isStale()) {
        d->measureRows();
        setContentSize(QSizeF(width(), d->height));
    }
    ScrollView::layoutChildren();
    d->place();
    d->updateEmpty();
}

void TableView::keyPressEvent(QKeyEvent* event) {
    auto step = [&](int by) {
        // Starts from the focus, else the selection, else before the first row, so that the first
        // Down reaches row 0. Steps cross sections: one down from row 2 of 3 gives 3 - 3 = row 0
        // of the next, and one up from there -1 + 3 = row 2 again.
        RowIndex row = d->focused.value_or(selected_.value_or(RowIndex{0, -1}));
        row.row += by;
        while (row.row < 0 && row.section > 0) row = {row.section - 1, row.row + rowCount(row.section - 1)};
        while (row.section < sectionCount() - 1 && row.row >= rowCount(row.section)) {
            row = {row.section + 1, row.row - rowCount(row.section)};
        }
        if (sectionCount() == 0 || rowCount(row.section) == 0) return;
        row.row = std::clamp(row.row, 0, rowCount(row.section) - 1);
        d->focused = row;
        scrollToRow(row);
        d->place();
    };
    // One row less than fits, so that a row stays in view as a hint of where one was; at least 1
    // in a low table.
    const int page = std::max(1, height() / measure::row - 1);
    switch (event->key()) {
        case Qt::Key_Down:
            step(1);
            break;
        case Qt::Key_Up:
            step(-1);
            break;
        case Qt::Key_PageDown:
            step(page);
            break;
        case Qt::Key_PageUp:
            step(-page);
            break;
        case Qt::Key_Home:
            // The step of 0 looks for a real row: if the first section is empty it goes on to the
            // next one that has rows, and End goes back in the same way.
            d->focused = RowIndex{0, 0}, step(0);
            break;
        case Qt::Key_End:
            d->focused = RowIndex{sectionCount() - 1, rowCount(sectionCount() - 1) - 1}, step(0);
            break;
        case Qt::Key_Return:
        case Qt::Key_Enter:
        case Qt::Key_Space:
            if (!d->focused) return event->ignore();
            tap(*d->focused);
            break;
        default:
            event->ignore();
    }
}

void TableView::focusInEvent(QFocusEvent* event) {
    ScrollView::focusInEvent(event);
    // With the mouse no row is focused just by clicking. Otherwise the focus begins at the
    // selection, else at the first visible row, and a row focused earlier is kept.
    if (!d->focused && event->reason() != Qt::MouseFocusReason) {
        d->focused = selected_;
        if (!d->focused && !d->cells.empty()) d->focused = d->cells.begin()->first;
    }
    d->place();
}

void TableView::focusOutEvent(QFocusEvent* event) {
    ScrollView::focusOutEvent(event);
    d->place();
}

void TableView::touchesBegan(const TouchEvent& event) {
    if (d->swiped) {
        d->closeSwipe();
        // Remembered until the next touch begins, so that lifting this finger doesn't tap a row as
        // well.
        d->swallow = true;  // this touch only closes it
        return;
    }
    d->swallow = false;
    const auto row = rowAt(event.touches.first().in(this).toPoint());
    if (row && d->source && d->source->canTap(*row)) d->press(row);
}

void TableView::touchesMoved(const TouchEvent& event) {
    // The finger no longer counts as tapping, so the row goes dark and touchesEnded() finds
    // nothing pressed.
    if (event.touches.first().tapCount == 0) d->press({});
}

void TableView::touchesEnded(const TouchEvent& event) {
    // Taken before press() clears it. The tap comes last, as the source may rebuild the table in
    // it.
    const std::optional<RowIndex> row = d->pressed;
    d->press({});
    if (row && !d->swallow && event.touches.first().tapCount > 0) tap(*row);
}

void TableView::touchesCancelled(const TouchEvent&) {
    d->press({});
}
