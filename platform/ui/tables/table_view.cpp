#include "platform/ui/tables/table_view.h"

#include <QKeyEvent>
#include <algorithm>
#include <cmath>

#include "platform/foundation/main_thread.h"
#include "platform/ui/animation.h"
#include "platform/ui/held_key.h"
#include "platform/ui/tables/table_rows.h"
#include "platform/ui/touch/moment.h"
#include "platform/ui/touch/touch_router.h"

namespace {

constexpr int pressDelay = 70;  // milliseconds; a finger that scrolls lights nothing up

}  // namespace

TableView::TableView(TableStyle style, QWidget* parent) : ScrollView(parent), d(new Private(this, style)) {
    if (style == TableStyle::Grouped) setBackground(ColorRole::Pane);
    d->pressTimer.setSingleShot(true);
    d->pressTimer.setInterval(pressDelay);
    connect(&d->pressTimer, &QTimer::timeout, this, [this] { d->place(); });
    connect(&d->dragTimer, &QTimer::timeout, this, [this] { d->dragStep(); });
    connect(this, &ScrollView::dragBegan, this, [this] {
        d->closeSwipe();
        d->marked.reset();
    });

    d->watchSwipes();
}

TableView::~TableView() = default;

TableCell* TableView::reusableCell(const char* kind) {
    for (TableCell* cell : d->pool) {
        if (cell->kind_ != kind) continue;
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
        const auto row = rowOf(cell);
        if (row && d->source) d->source->rowSwitched(*row, on);
    });
}

void TableView::setSource(TableSource* source) {
    d->source = source;
    selected_.reset();
    reload();
}

void TableView::reload() {
    MainThread::assertCurrent();
    d->closeGaps();
    d->dropDrag();
    const double offset = this->offset().y();
    std::vector<Private::Seen> seen;
    std::map<RowIndex, TableCell*> held;
    for (const auto& [row, cell] : std::exchange(d->cells, {})) {
        const Private::Section& section = d->sections[row.section];
        seen.push_back({row, cell->shown_, section.rowTop(row.row), section.rowHeight(row.row)});
        TouchRouter::instance().isOn(cell) ? void(held[row] = cell) : d->recycle(cell);
    }
    d->build();
    if (d->source) d->measureRows();
    d->keep(held);
    const int grownAbove = d->follow(seen);
    if (selected_ && !d->has(*selected_)) selected_.reset();
    if (d->focused && !d->has(*d->focused)) d->focused.reset();
    setContentSize(QSizeF(width(), d->source ? d->height : 0), grownAbove);
    const double now = TouchRouter::instance().usesKeyboard() ? 0 : presentMoment();
    d->former = {std::move(seen), offset, this->offset().y(), now};
    d->place();
    if (!d->source) {
        for (TableCell* cell : d->pool) cell->hide();
    }
    d->updateEmpty();
}

void TableView::refresh() {
    MainThread::assertCurrent();
    if (!d->source) return;
    if (d->hasOtherRows()) return reload();
    d->measureAgain();
    for (auto& [row, cell] : d->cells) {
        d->pool.prepend(cell);  // the first of its kind there, so the same one comes back
        cell = d->filledCell(row);
    }
    d->place();
}

void TableView::deleteRows(const QList<RowIndex>& rows) {
    MainThread::assertCurrent();
    if (!d->source) return;
    d->closeGaps();
    d->endSwipe();
    d->dropDrag();
    QList<RowIndex> gone;
    for (RowIndex row : rows) {
        if (d->has(row) && !gone.contains(row)) gone.append(row);
    }
    std::sort(gone.begin(), gone.end());
    // A source that has changed more than it says is asked for everything.
    for (int i = 0; i < sectionCount(); ++i) {
        const auto fewer = std::count_if(gone.begin(), gone.end(), [i](RowIndex row) { return row.section == i; });
        if (d->source->sectionCount() != sectionCount() || d->source->rowCount(i) != rowCount(i) - fewer)
            return reload();
    }
    auto moved = [&](RowIndex row) {
        const int before = std::count_if(gone.begin(), gone.end(),
                                         [&](RowIndex other) { return other.section == row.section && other < row; });
        return RowIndex{row.section, row.row - before};
    };
    auto follow = [&](std::optional<RowIndex>& row) {
        if (row) row = gone.contains(*row) ? std::nullopt : std::optional(moved(*row));
    };
    follow(selected_);
    follow(d->focused);
    std::erase_if(d->pressed, [&](const auto& press) { return gone.contains(press.second); });
    for (auto& [finger, row] : d->pressed) row = moved(row);

    int removed = 0;
    for (RowIndex row : gone) {
        const Private::Section& section = d->sections[row.section];
        const int height = section.rowHeight(row.row);
        d->gaps.push_back({section.rowTop(row.row) - removed, height});
        removed += height;
    }
    std::map<RowIndex, TableCell*> cells;
    for (const auto& [row, cell] : std::exchange(d->cells, {})) {
        if (gone.contains(row)) {
            cell->setPressed(false);
            cell->setLeaving(true);
            d->ghosts.push_back({cell, d->sections[row.section].rowTop(row.row)});
        } else {
            cells[moved(row)] = cell;
        }
    }
    d->cells = std::move(cells);
    d->measureRows();
    d->gapPart = 1;
    setContentSize(QSizeF(width(), d->height));
    animation::run(
        this, "gaps", animation::slide,
        [this](double part) {
            d->gapPart = 1 - part;
            for (const auto& [cell, top] : d->ghosts) cell->setOpacity(1 - std::min(1.0, part * 1.5));
            d->place();
        },
        [this] {
            d->closeGaps();
            d->place();
            d->updateEmpty();
        });
}

int TableView::sectionCount() const {
    return int(d->sections.size());
}

int TableView::rowCount(int section) const {
    return section >= 0 && section < sectionCount() ? int(d->sections[section].bottoms.size()) : 0;
}

void TableView::withCell(RowIndex row, const std::function<void(TableCell& cell)>& act) const {
    const auto found = d->cells.find(row);
    if (found != d->cells.end()) act(*found->second);
}

std::optional<RowIndex> TableView::rowOf(const QWidget* view) const {
    while (view && view->parentWidget() != this) view = view->parentWidget();
    for (const auto& [row, cell] : d->cells) {
        if (cell == view) return row;
    }
    return {};
}

std::optional<RowIndex> TableView::rowAt(QPoint position) const {
    for (const auto& [row, cell] : d->cells) {
        if (position.y() >= cell->y() && position.y() < cell->y() + cell->height()) return row;
    }
    return {};
}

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
    selected_ = d->focused = row;
    d->place();
    d->source->rowTapped(row);
}

void TableView::scrollToRow(RowIndex row, bool animated) {
    if (d->has(row)) scrollToShow(QRectF(rowRect(row)).translated(0, offset().y()), animated);
}

void TableView::setEditing(bool editing, bool animated) {
    if (editing_ == editing) return;
    editing_ = editing;
    d->closeSwipe();
    d->dropDrag();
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
    if (d->source && d->isStale()) d->measureAgain();
    ScrollView::layoutChildren();
    d->place();
    d->updateEmpty();
}

// To the row where the keys or a tap were last, if that is still in sight.
bool TableView::enterByKey() {
    return enterAt(d->focused ? d->focused : selected_);
}

// Without that row, or if it is out of sight, to the first one that is seen.
bool TableView::enterAt(std::optional<RowIndex> wanted) {
    const auto isSeen = [this](RowIndex row) { return rect().contains(rowRect(row)) && d->source->canTap(row); };
    std::optional<RowIndex> start;
    for (const auto& [row, cell] : d->cells) {
        if (isSeen(row) && (!start || row == wanted)) start = row;
    }
    if (!start) return false;
    d->focused = start;
    setFocus(Qt::TabFocusReason);
    return true;
}

void TableView::keyPressEvent(QKeyEvent* event) {
    auto step = [&](int by) {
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
    const bool isArrow = event->key() == Qt::Key_Down || event->key() == Qt::Key_Up;
    // Such as from its search field, after which other rows lie where somebody was last.
    const bool comesFromHeader = !hasFocus() && !rowOf(window()->focusWidget());
    if (isArrow && comesFromHeader && enterAt({})) return;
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
            d->focused = RowIndex{0, 0}, step(0);
            break;
        case Qt::Key_End:
            d->focused = RowIndex{sectionCount() - 1, rowCount(sectionCount() - 1) - 1}, step(0);
            break;
        case Qt::Key_Return:
        case Qt::Key_Enter:
        case Qt::Key_Space:
            if (!d->focused) return event->ignore();
            if (!isHeld(event)) tap(*d->focused);
            break;
        case Qt::Key_Escape:
            if (!d->swiped) return event->ignore();
            d->closeSwipe();
            break;
        default:
            event->ignore();
    }
}

void TableView::focusInEvent(QFocusEvent* event) {
    ScrollView::focusInEvent(event);
    const bool isEntered = event->reason() == Qt::TabFocusReason || event->reason() == Qt::BacktabFocusReason;
    // Enter would open what nobody sees.
    if (isEntered && d->focused && !rect().intersects(rowRect(*d->focused))) d->focused.reset();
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
    const Touch& finger = event.touches.first();
    const bool isSecondHalf = finger.tapCount == 2;
    if (d->swiped && !d->cells.contains(*d->swiped)) d->endSwipe();  // nobody sees it any longer
    if (!isSecondHalf) d->tapCloses = d->swiped.has_value();
    if (d->swiped || d->tapCloses) {
        // This touch does nothing else, nor does the rest of a double tap that has opened the question or closed it.
        if (!isSecondHalf) d->closeSwipe();
        return;
    }
    const auto row = d->meantAt(finger.in(this).toPoint());
    if (!row || !d->source || !d->source->canTap(*row)) return;
    d->pressed[finger.id] = *row;
    d->pressTimer.start();
}

void TableView::touchesMoved(const TouchEvent& event) {
    for (const Touch& finger : event.touches)
        if (finger.tapCount == 0) d->release(finger.id);
}

void TableView::touchesEnded(const TouchEvent& event) {
    const Touch finger = event.touches.first();
    const std::optional<RowIndex> row = d->release(finger.id);
    if (!row || finger.tapCount == 0) return;
    // The second half of a double tap would take the mark away that the first has set.
    const bool isTakenBack = finger.tapCount == 2 && d->marked == row;
    d->marked.reset();
    if (isTakenBack) return;
    withCell(*row, [&](const TableCell& cell) {
        if (cell.accessory() == Accessory::Mark) d->marked = row;
    });
    tap(*row);
}

void TableView::touchesCancelled(const TouchEvent& event) {
    for (const Touch& finger : event.touches) d->release(finger.id);
}
