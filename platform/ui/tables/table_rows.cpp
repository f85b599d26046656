#include "platform/ui/tables/table_rows.h"

#include <QAccessible>
#include <QLayout>
#include <algorithm>
#include <cmath>

#include "platform/ui/animation.h"
#include "platform/ui/touch/touch_router.h"

namespace {

constexpr int headerHeight = 40;
constexpr int sectionGap = 24;  // between cards without a header

int heightOf(QWidget* view, int width) {
    if (!view) return 0;
    if (view->layout() && view->layout()->hasHeightForWidth()) return view->layout()->totalHeightForWidth(width);
    if (view->hasHeightForWidth()) return view->heightForWidth(width);
    const QSize hint = view->sizeHint();
    return hint.isValid() ? hint.height() : view->height();
}

}  // namespace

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
        if (!section.header) section.header = textView(source->headerText(i), true);
        section.footer = textView(source->footerText(i), false);
        for (QWidget* view : {section.header.data(), section.footer.data()}) {
            if (!view) continue;
            view->setParent(table);
            view->show();
        }
    }
}

int TableView::Private::headerWanted(int section) const {
    QWidget* view = sections[section].header;
    if (!view) return style == TableStyle::Grouped ? sectionGap : 0;
    auto* label = qobject_cast<Label*>(view);
    return label ? headerHeight : heightOf(view, table->width());
}

int TableView::Private::footerWanted(int section) const {
    const QWidget* text = sections[section].footer;
    const int inset = 2 * (measure::margin + margin());
    return text ? text->heightForWidth(table->width() - inset) + 2 * measure::radiusSmall : 0;
}

void TableView::Private::measureRows() {
    measuredWidth = table->width();
    int top = heightOf(header, measuredWidth);
    for (int i = 0; i < int(sections.size()); ++i) {
        Section& section = sections[i];
        section.top = top;
        section.headerHeight = headerWanted(i);
        section.footerHeight = footerWanted(i);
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

// Whatever has grown above them, the rows on screen stay where they are.
void TableView::Private::measureAgain() {
    const bool isAtTop = sections.empty() || table->offset().y() <= sections[0].rowsTop();
    const auto seen = isAtTop || cells.empty() ? std::nullopt : std::optional(cells.begin()->first);
    const auto topOf = [this](RowIndex row) { return sections[row.section].rowTop(row.row); };
    const int before = seen ? topOf(*seen) : 0;
    measureRows();
    table->setContentSize(QSizeF(table->width(), height), seen && has(*seen) ? topOf(*seen) - before : 0);
}

bool TableView::Private::isStale() const {
    if (measuredWidth != table->width()) return true;
    if (!sections.empty() && sections[0].top != heightOf(header, measuredWidth)) return true;
    for (int i = 0; i < int(sections.size()); ++i) {
        if (sections[i].headerHeight != headerWanted(i) || sections[i].footerHeight != footerWanted(i)) return true;
    }
    return false;
}

bool TableView::Private::hasOtherRows() const {
    if (source->sectionCount() != int(sections.size())) return true;
    for (int i = 0; i < int(sections.size()); ++i) {
        if (source->rowCount(i) != int(sections[i].bottoms.size())) return true;
    }
    return false;
}

// Where rows have come between them, the way of most counts, so that few move; of the first, if each is lower now. A
// question to delete stays where it is. Without keys, the rows that come are those that a switch above them has
// brought, and that one stays.
int TableView::Private::follow(const std::vector<Seen>& seen) {
    const bool isAtTop = sections.empty() || table->offset().y() <= sections[0].rowsTop();
    const auto selected = table->selected_, withFocus = focused, asked = swiped;
    std::vector<int> ways;
    std::optional<int> wayOfAsked;
    bool hasKeys = false;
    for (const Seen& one : seen) {
        const auto now = find(one.shown, one.row);
        if (!now) continue;
        const int way = sections[now->section].rowTop(now->row) - one.top;
        ways.push_back(way);
        if (selected == one.row) table->selected_ = now;
        if (withFocus == one.row) focused = now;
        const bool hasKey = !source->rowKey(*now).isEmpty();
        hasKeys |= hasKey;
        if (asked == one.row && hasKey && source->editStyle(*now) == EditStyle::Delete) swiped = now, wayOfAsked = way;
    }
    if (wayOfAsked) return *wayOfAsked;
    endSwipe();
    if (isAtTop || !hasKeys) return 0;
    return *std::ranges::max_element(ways, {}, [&](int way) { return std::ranges::count(ways, way); });
}

// -- Cells -------------------------------------------------------------------

double TableView::Private::displaced(int top) const {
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
    cell->setLeaving(false);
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
        const auto found = controls.constFind(cell);
        if (found == controls.constEnd()) return;
        if (found->remove) found->remove->hide();
        if (found->handle) found->handle->hide();
        return;
    }
    EditControls& edit = controls[cell];
    const bool removable = source->editStyle(row) == EditStyle::Delete, movable = source->canMove(row);
    if (removable && !edit.remove) edit.remove = removeButton(cell);
    if (movable && !edit.handle) edit.handle = reorderHandle(cell);
    const int top = (cell->height() - measure::touch) / 2;
    if (edit.remove) {
        edit.remove->setGeometry(int(2 - editWidth * (1 - editPart)), top, measure::touch, measure::touch);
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
    cell->setSelected(table->selected_ == row);
    const bool isPressed = std::ranges::any_of(pressed, [row](const auto& press) { return press.second == row; });
    cell->setPressed(isPressed && !pressTimer.isActive());
    placeControls(row, cell);
    if (moving) cell->raise();
}

TableCell* TableView::Private::filledCell(RowIndex row) {
    TableCell* cell = source->cellForRow(*table, row);
    if (cell->parentWidget() != table) table->adopt(cell, "");
    cell->setSeparator(separators);
    const QString key = source->rowKey(row), shown = key.isEmpty() ? cell->textLabel()->text() : key;
    if (std::exchange(cell->shown_, shown) != shown) changed.push_back(cell);
    return cell;
}

// Gives a cell to each row on screen, and takes it from the others.
void TableView::Private::place() {
    if (!source || table->width() <= 0) return;
    const double offset = table->offset().y();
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
        const auto first = std::upper_bound(section.bottoms.begin(), section.bottoms.end(), from - section.rowsTop());
        for (int row = int(first - section.bottoms.begin()); row < int(section.bottoms.size()); ++row) {
            if (section.rowTop(row) >= to) break;
            wanted.push_back({i, row});
        }
    }
    // What a finger is on stays, however far the list moves meanwhile.
    if (drag && cells.contains(drag->from)) wanted.push_back(drag->from);
    for (const auto& [finger, row] : pressed) {
        if (has(row)) wanted.push_back(row);
    }
    std::sort(wanted.begin(), wanted.end());
    wanted.erase(std::unique(wanted.begin(), wanted.end()), wanted.end());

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
        if (!cell) cell = filledCell(row);
        placeCell(row, cell);
        if (cell->isHidden()) cell->show();
    }
    for (const auto& [cell, top] : ghosts) cell->move(cell->x(), int(std::lround(top - offset)));
    for (TableCell* cell : pool) cell->hide();
    if (confirm && swiped && has(*swiped)) {
        const Section& section = sections[swiped->section];
        const int top = section.rowTop(swiped->row);
        confirm->setGeometry(table->width() - margin() - int(swipe), int(std::lround(top - offset)), int(swipe),
                             section.rowHeight(swiped->row));
    }
    placeView(header, 0, sections.empty() ? heightOf(header, table->width()) : sections[0].top);
    const int footerHeight = heightOf(footer, table->width());
    placeView(footer, height - footerHeight, footerHeight);
    tellFrame();
    // A finger on a row or on one of its buttons meant the row that was there.
    for (TableCell* cell : std::exchange(changed, {})) TouchRouter::instance().letGo(cell);
}

// A moment later, since Qt first names the table that gets the keyboard.
void TableView::Private::tellFrame() {
    if (!QAccessible::isActive()) return;
    const auto framed = std::ranges::find_if(cells, [](const auto& row) { return row.second->hasFrame(); });
    TableCell* cell = framed == cells.end() ? nullptr : framed->second;
    if (std::exchange(told, cell) == cell || !cell) return;
    const auto tell = [cell] {
        QAccessibleEvent event(cell, QAccessible::Focus);
        QAccessible::updateAccessibility(&event);
    };
    QMetaObject::invokeMethod(cell, tell, Qt::QueuedConnection);
}

void TableView::Private::updateEmpty() {
    if (!empty) return;
    bool any = false;
    for (const Section& section : sections) any = any || !section.bottoms.empty();
    empty->setVisible(!any);
    if (any) return;
    const int width = std::min(table->width() - 4 * measure::margin, 360);
    const int titleHeight = emptyTitle->heightForWidth(width), detailHeight = emptyDetail->heightForWidth(width);
    const int top = sections.empty() ? 0 : sections[0].rowsTop();
    const int height = titleHeight + measure::radiusSmall + detailHeight;
    empty->setGeometry((table->width() - width) / 2,
                       top + std::max(measure::margin, (table->height() - top - height) / 2), width, height);
    emptyTitle->setGeometry(0, 0, width, titleHeight);
    emptyDetail->setGeometry(0, titleHeight + measure::radiusSmall, width, detailHeight);
}

void TableView::Private::closeGaps() {
    animation::stop(table, "gaps");
    gaps.clear();
    gapPart = 0;
    for (const auto& [cell, top] : std::exchange(ghosts, {})) {
        cell->setOpacity(1);
        recycle(cell);
    }
}
