#include <algorithm>

#include "platform/foundation/localization.h"
#include "platform/ui/animation.h"
#include "platform/ui/tables/table_rows.h"
#include "platform/ui/touch/gestures.h"
#include "platform/ui/touch/moment.h"
#include "platform/ui/touch/touch_router.h"

namespace {

constexpr int deleteWidth = 96;
constexpr int edgeZone = 60;  // a dragged row scrolls the list here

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

}  // namespace

// Nobody aims anew as soon as rows have changed places by themselves. But whoever has brought the change, or taps a row
// that wasn't there before, means what is there.
std::optional<RowIndex> TableView::Private::meantAt(QPoint place) const {
    constexpr int unseen = 300, answered = 1000;  // milliseconds
    const auto row = table->rowAt(place);
    const bool isNews = presentMoment() - former.end < unseen &&
                        former.end - TouchRouter::instance().lastLeft() > answered &&
                        table->offset().y() == former.offsetAfter;
    if (!row || !isNews || !std::ranges::count(former.rows, source->rowKey(*row), &Seen::shown)) return row;
    const double y = place.y() + former.offset;
    const auto stood =
        std::ranges::find_if(former.rows, [y](const Seen& one) { return y >= one.top && y < one.top + one.height; });
    return stood == former.rows.end() ? row : find(stood->shown, stood->row);
}

std::optional<RowIndex> TableView::Private::release(int finger) {
    const auto press = pressed.extract(finger);
    if (!press) return {};
    table->withCell(press.mapped(), [](TableCell& cell) { cell.setPressed(false); });
    return press.mapped();
}

// Where the row is now that a cell has shown there.
std::optional<RowIndex> TableView::Private::find(const QString& shown, RowIndex before) const {
    if (has(before)) {
        const QString key = source->rowKey(before);
        if (key.isEmpty() || key == shown) return before;  // without a key, its text will tell
    }
    for (RowIndex row; row.section < int(sections.size()); row = {row.section + 1, 0}) {
        for (; has(row); ++row.row) {
            if (const QString key = source->rowKey(row); !key.isEmpty() && key == shown) return row;
        }
    }
    return {};
}

void TableView::Private::keep(const std::map<RowIndex, TableCell*>& held) {
    const auto before = std::exchange(pressed, {});
    for (const auto& [row, cell] : held) {
        const auto now = find(cell->shown_, row);
        if (!now || cells.contains(*now)) {
            changed.push_back(cell);
            recycle(cell);
            continue;
        }
        pool.prepend(cell);  // the first of its kind there, so the same one comes back
        cells[*now] = filledCell(*now);
        if (cells[*now] != cell) changed.push_back(cell);  // a row of another kind is there now
        for (const auto& [finger, one] : before) {
            if (one == row) pressed[finger] = *now;
        }
    }
}

void TableView::Private::setSwipe(double width, bool closes) {
    swipe = std::max(0.0, width);
    if (!confirm) {
        confirm = new Button(localized("Delete"), ButtonStyle::Danger, table);
        confirm->setFocusPolicy(Qt::NoFocus);
        connect(confirm, &Button::tapped, table, [this] {
            const std::optional<RowIndex> row = swiped;
            closeSwipe();
            if (row && has(*row)) source->deleteRow(*row);
        });
    }
    confirm->setLeaving(closes);
    confirm->setVisible(swipe > 0);
    place();
}

void TableView::Private::openSwipe() {
    const double from = swipe;
    animation::run(table, "swipe", animation::fade,
                   [this, from](double part) { setSwipe(from + (deleteWidth - from) * part); });
}

void TableView::Private::closeSwipe() {
    animation::stop(table, "swipe");
    if (!swiped) return;
    const double from = swipe;
    setSwipe(from, true);
    animation::run(
        table, "swipe", animation::fade, [this, from](double part) { setSwipe(from * (1 - part), true); },
        [this] { endSwipe(); });
}

// At once.
void TableView::Private::endSwipe() {
    if (!swiped) return;
    animation::stop(table, "swipe");
    setSwipe(0);
    swiped.reset();
}

void TableView::Private::beginDrag(RowIndex row, double finger) {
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
    if (finger < edgeZone) scroll = (finger - edgeZone) / 6;
    if (finger > table->height() - edgeZone) scroll = (finger - table->height() + edgeZone) / 6;
    if (scroll != 0) table->setOffset(table->offset() + QPointF(0, scroll));

    const double middle = finger - drag->grip + height / 2.0 + table->offset().y() - section.rowsTop();
    const auto slot = std::upper_bound(section.bottoms.begin(), section.bottoms.end(), middle);
    drag->to = std::clamp(int(slot - section.bottoms.begin()), 0, int(section.bottoms.size()) - 1);
    for (const auto& [row, cell] : cells) {
        if (row.section != drag->from.section || row == drag->from) continue;
        double target = 0;
        if (row.row > drag->from.row && row.row <= drag->to) target = -height;
        if (row.row < drag->from.row && row.row >= drag->to) target = height;
        double& shift = drag->shifts[row.row];
        shift = animation::isEnabled() ? shift + (target - shift) * 0.3 : target;
    }
    place();
}

// Nothing is moved: the next place() puts the rows back.
void TableView::Private::dropDrag() {
    drag.reset();
    dragTimer.stop();
}

void TableView::Private::endDrag() {
    if (!drag) return;
    dragStep();  // the last movement counts
    const RowIndex from = drag->from, to{from.section, drag->to};
    dropDrag();
    if (from != to) {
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
    table->reload();
}

void TableView::Private::watchSwipes() {
    auto* recognizer = new PanRecognizer(table, Qt::Horizontal);
    recognizer->mayBegin = [this](QPointF start, QPointF way) {
        const auto row = table->rowAt(start.toPoint());
        if (!row || table->isEditing() || !source || source->editStyle(*row) != EditStyle::Delete) return false;
        if (swiped == row) return true;
        if (way.x() > 0) return false;
        endSwipe();
        swiped = row;
        return true;
    };
    connect(recognizer, &PanRecognizer::panBegan, table, [this] {
        animation::stop(table, "swipe");
        swipeStart = swipe;
    });
    connect(recognizer, &PanRecognizer::panMoved, table, [this](QPointF way) {
        if (swiped) setSwipe(std::min(swipeStart - way.x(), deleteWidth * 1.5));
    });
    auto settle = [this](double speed) {
        if (!swiped) return;
        const bool open = speed < -200 || (speed < 200 && swipe > deleteWidth / 2.0);
        open ? openSwipe() : closeSwipe();
    };
    connect(recognizer, &PanRecognizer::panEnded, table, [settle](QPointF velocity) { settle(velocity.x()); });
    connect(recognizer, &PanRecognizer::panCancelled, table, [settle] { settle(0); });
}

Button* TableView::Private::removeButton(TableCell* cell) {
    auto* button = new Button("remove", localized("Delete"), ButtonStyle::Plain, cell);
    button->setColor(ColorRole::Warning);
    button->setFocusPolicy(Qt::NoFocus);
    connect(button, &Button::tapped, table, [this, cell] {
        const auto row = table->rowOf(cell);
        if (!row) return;
        endSwipe();
        swiped = row;
        openSwipe();
    });
    return button;
}

View* TableView::Private::reorderHandle(TableCell* cell) {
    auto* handle = new ReorderHandle(cell);
    handle->began = [this, cell](double y) {
        if (const auto row = table->rowOf(cell)) beginDrag(*row, y);
    };
    handle->moved = [this](double y) {
        if (drag) drag->finger = y;
    };
    handle->ended = [this] { endDrag(); };
    return handle;
}
