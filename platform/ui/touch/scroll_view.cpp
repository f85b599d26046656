#include "platform/ui/touch/scroll_view.h"

#include <QCursor>
#include <QKeyEvent>
#include <QLayout>
#include <QPainter>
#include <QScreen>
#include <QTimer>
#include <QWheelEvent>
#include <cmath>

#include "platform/ui/animation.h"
#include "platform/ui/layers/overlay_layer.h"
#include "platform/ui/touch/gestures.h"
#include "platform/ui/touch/moment.h"
#include "platform/ui/touch/touch_router.h"

namespace {

constexpr double friction = 2.0;   // a thrown list loses this much of its speed in a second, as a power of e
constexpr double spring = 16;      // how firmly it comes back
constexpr double slowest = 12;     // points a second; below this it rests
constexpr double wheelStep = 100;  // points for one notch
constexpr double flick = 300;      // points a second; a page that is let go more slowly goes to the nearer side

// The further it is pulled, the less it gives.
double rubber(double beyond, double size) {
    return size <= 0 ? 0 : (1 - 1 / (beyond * 0.55 / size + 1)) * size;
}

double stretched(double offset, double start, double end, double size) {
    if (offset < start) return start - rubber(start - offset, size);
    if (offset > end) return end + rubber(offset - end, size);
    return offset;
}

}  // namespace

// A thin bar that tells how far one is. It appears while the list moves.
class ScrollView::Indicator : public View {
  public:
    explicit Indicator(ScrollView* parent) : View(parent), scroll_(parent) {
        setTouchThrough(true);
        hide();
        rest_.setSingleShot(true);
        connect(&rest_, &QTimer::timeout, this, [this] { animation::fadeOut(this, 300); });
    }

    void follow(bool moving) {
        const double all = scroll_->contentSize_.height(), seen = scroll_->height();
        if (all <= seen || seen <= 0) {
            hide();
            return;
        }
        const double room = seen - 8, length = std::max(36.0, room * seen / all);
        const double part = std::clamp(scroll_->offset_.y() / (all - seen), 0.0, 1.0);
        setGeometry(scroll_->width() - 6, int(4 + (room - length) * part), 3, int(length));
        if (!moving) return;
        if (isHidden() || opacity() < 1) {
            animation::stop(this, "fade");
            setOpacity(1);
            show();
        }
        raise();
        rest_.start(700);
    }

  protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(Qt::NoPen);
        QColor color = ThemeColor(ColorRole::Secondary).in(this);
        color.setAlphaF(0.6F);
        painter.setBrush(color);
        painter.drawRoundedRect(rect(), 1.5, 1.5);
    }

  private:
    ScrollView* scroll_;
    QTimer rest_;
};

namespace {

// A keyboard that comes up takes room from below, perhaps where somebody types.
class TypingInSight : public QObject {
  public:
    explicit TypingInSight(ScrollView* scroll) : QObject(scroll), scroll_(scroll) { scroll->installEventFilter(this); }

  protected:
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() != QEvent::Resize) return false;
        const auto* resize = static_cast<QResizeEvent*>(event);
        const QWidget* field = scroll_->window()->focusWidget();
        if (resize->size().height() < resize->oldSize().height() && field && scroll_->isAncestorOf(field) &&
            field->testAttribute(Qt::WA_InputMethodEnabled))
            scroll_->scrollToShow(QRectF(field->mapTo(scroll_, QPoint()) + scroll_->offset(), field->size()), false);
        return false;
    }

  private:
    ScrollView* scroll_;
};

}  // namespace

ScrollView::ScrollView(QWidget* parent)
    : View(parent), pan_(new PanRecognizer(this, Qt::Vertical)), indicator_(new Indicator(this)) {
    setFocusPolicy(Qt::TabFocus);
    new TypingInSight(this);
    pan_->beginsAtOnce = [this] {
        return isThrown_ && isMoving() && std::abs(x_.velocity) + std::abs(y_.velocity) > 60;
    };
    connect(pan_, &PanRecognizer::panBegan, this, [this] {
        page_ = paging_ && isMoving() ? QPointF(x_.target, y_.target) : offset_;
        drawn_ = {};
        stopMotion();
        dragging_ = true;
        dragStart_ = offset_;
        emit dragBegan();
    });
    connect(pan_, &PanRecognizer::panMoved, this, [this](QPointF way) {
        const QPointF wanted = dragStart_ - way;
        QPointF offset = offset_;
        if (axes_ & Qt::Horizontal) {
            offset.setX(stretched(wanted.x(), start(Qt::Horizontal), end(Qt::Horizontal), width()));
        }
        if (axes_ & Qt::Vertical) {
            offset.setY(stretched(wanted.y(), start(Qt::Vertical), end(Qt::Vertical), height()));
        }
        const QPointF drawn = kept(offset) - dragStart_;
        if (drawn.manhattanLength() > drawn_.manhattanLength()) drawn_ = drawn;
        moveTo(offset);
    });
    connect(pan_, &PanRecognizer::panEnded, this, [this](QPointF velocity) {
        dragging_ = false;
        emit dragEnded(offset_);  // may open the top inset
        release(-velocity);
    });
    connect(pan_, &PanRecognizer::panCancelled, this, [this] {
        dragging_ = false;
        release({});
    });
}

void ScrollView::setContent(QWidget* content) {
    if (content_ == content) return;
    if (content_) {
        content_->hide();
        content_->deleteLater();
    }
    content_ = content;
    if (!content) return;
    content->setParent(this);
    content->lower();
    content->show();
    setNeedsLayout();
}

void ScrollView::setAxes(Qt::Orientations axes) {
    axes_ = axes;
    pan_->setAxes(axes);
}

void ScrollView::setScrollEnabled(bool enabled) {
    pan_->setEnabled(enabled);
}

void ScrollView::setPaging(bool paging) {
    paging_ = paging;
}

double ScrollView::end(Qt::Orientation axis) const {
    const double most = axis == Qt::Vertical ? contentSize_.height() - height() : contentSize_.width() - width();
    return std::max(start(axis), most);
}

QPointF ScrollView::kept(QPointF offset) const {
    return {std::clamp(offset.x(), start(Qt::Horizontal), end(Qt::Horizontal)),
            std::clamp(offset.y(), start(Qt::Vertical), end(Qt::Vertical))};
}

void ScrollView::setContentSize(const QSizeF& size, double grownAbove) {
    contentSize_ = size;
    dragStart_.ry() += grownAbove;
    const double first = start(Qt::Vertical);
    if (y_.target > first) y_.target = std::clamp(y_.target + grownAbove, first, end(Qt::Vertical));
    const QPointF offset = offset_ + QPointF(0, grownAbove);
    moveTo(dragging_ || isMoving() ? offset : kept(offset));
    indicator_->follow(false);
}

void ScrollView::setTopInset(int inset) {
    topInset_ = inset;
    if (!dragging_) home(kept(offset_));
}

void ScrollView::layoutChildren() {
    if (!content_) {
        indicator_->follow(false);
        return;
    }
    QSize size = content_->sizeHint();
    if (!size.isValid()) size = content_->size();
    if (!(axes_ & Qt::Horizontal)) {
        size.setWidth(width());
        if (content_->layout() ? content_->layout()->hasHeightForWidth() : content_->hasHeightForWidth()) {
            size.setHeight(content_->layout() ? content_->layout()->totalHeightForWidth(width())
                                              : content_->heightForWidth(width()));
        }
    }
    if (!(axes_ & Qt::Vertical)) size.setHeight(height());
    content_->resize(size);
    setContentSize(size);
    offsetChanged();
}

void ScrollView::offsetChanged() {
    if (content_) content_->move(-offset_.toPoint());
}

void ScrollView::moveTo(QPointF offset) {
    if (offset_ == offset) return;
    offset_ = offset;
    offsetChanged();
    indicator_->follow(true);
    emit scrolled(offset);
}

void ScrollView::setOffset(QPointF offset, bool animated) {
    if (animated && animation::isEnabled() && isVisible()) {
        home(kept(offset));
    } else {
        stopMotion();
        moveTo(kept(offset));
    }
}

void ScrollView::scrollToShow(const QRectF& rect, bool animated) {
    QPointF offset = offset_;
    if (rect.bottom() > offset.y() + height()) offset.setY(rect.bottom() - height());
    if (rect.top() < offset.y()) offset.setY(rect.top());
    if (rect.right() > offset.x() + width()) offset.setX(rect.right() - width());
    if (rect.left() < offset.x()) offset.setX(rect.left());
    if (offset != offset_) setOffset(offset, animated);
}

// A thrown list slides until it rests or meets its end, from where it is pulled back.
void ScrollView::release(QPointF velocity) {
    isThrown_ = true;
    const QPointF home = kept(offset_);
    if (drawn_.isNull()) drawn_ = offset_ - dragStart_;  // only past an end
    auto begin = [&](Axis& axis, double offset, double home, double speed, double size, double from, double drawn) {
        axis = {.velocity = speed, .target = home, .homing = offset != home};
        if (!paging_ || size <= 0) return;
        // Each flick turns one page, however short or hard it is, also while the last one is on its way. Whoever has
        // drawn a page into sight and throws it back turns none.
        const double turn = speed * drawn < 0 ? 0 : speed > 0 ? 1 : -1;
        axis.target = (std::abs(speed) < flick ? std::round(offset / size) : std::round(from / size) + turn) * size;
        axis.homing = true;
    };
    if (axes_ & Qt::Horizontal) begin(x_, offset_.x(), home.x(), velocity.x(), width(), page_.x(), drawn_.x());
    if (axes_ & Qt::Vertical) begin(y_, offset_.y(), home.y(), velocity.y(), height(), page_.y(), drawn_.y());
    if (paging_) {
        const QPointF target = kept({x_.target, y_.target});
        x_.target = target.x();
        y_.target = target.y();
    }
    startMotion();
}

void ScrollView::home(QPointF target) {
    if (target == offset_ && !isMoving()) return;
    isThrown_ = false;
    x_.homing = y_.homing = true;
    x_.target = target.x();
    y_.target = target.y();
    startMotion();
}

void ScrollView::startMotion() {
    if (!animation::isEnabled()) {
        // Where it would come to rest.
        const QPointF rest(x_.homing ? x_.target : offset_.x() + x_.velocity / friction,
                           y_.homing ? y_.target : offset_.y() + y_.velocity / friction);
        stopMotion();
        moveTo(kept(rest));
        emit rested();
        return;
    }
    if (motion_.isActive()) return;
    lastStep_ = presentMoment();
    const double rate = screen() ? std::clamp(screen()->refreshRate(), 60.0, 240.0) : 60;
    motion_.start(int(1000 / rate), Qt::PreciseTimer, this);
}

void ScrollView::stopMotion() {
    motion_.stop();
    x_ = y_ = {};
}

// One step of the movement along one axis; false when it has come to rest.
bool ScrollView::advance(Axis& axis, double& offset, double seconds, double start, double end) {
    if (!axis.homing) {
        const double kept = std::exp(-friction * seconds);
        offset += axis.velocity * (1 - kept) / friction;
        axis.velocity *= kept;
        if (offset >= start && offset <= end) return std::abs(axis.velocity) > slowest;
        axis.homing = true;
        axis.target = std::clamp(offset, start, end);
        axis.velocity = std::clamp(axis.velocity, -2500.0, 2500.0);
        return true;
    }
    const double distance = offset - axis.target, fading = std::exp(-spring * seconds);
    const double pull = axis.velocity + spring * distance;
    offset = axis.target + (distance + pull * seconds) * fading;
    axis.velocity = (axis.velocity - spring * pull * seconds) * fading;
    if (std::abs(offset - axis.target) > 0.5 || std::abs(axis.velocity) > slowest) return true;
    offset = axis.target;
    return false;
}

void ScrollView::timerEvent(QTimerEvent* event) {
    if (event->timerId() != motion_.timerId()) return View::timerEvent(event);
    const double now = presentMoment(), seconds = std::min((now - std::exchange(lastStep_, now)) / 1000, 0.05);
    double x = offset_.x(), y = offset_.y();
    const bool moreX = advance(x_, x, seconds, start(Qt::Horizontal), end(Qt::Horizontal));
    const bool moreY = advance(y_, y, seconds, start(Qt::Vertical), end(Qt::Vertical));
    moveTo({x, y});
    if (moreX || moreY) return;
    stopMotion();
    emit rested();
}

void ScrollView::wheelEvent(QWheelEvent* event) {
    if (!pan_->isEnabled()) return event->ignore();
    const QPoint pixels = event->pixelDelta(), angle = event->angleDelta();
    const bool fine = !pixels.isNull();
    QPointF way = fine ? QPointF(pixels) : QPointF(angle) / 120 * wheelStep;
    // A plain wheel also turns what only moves sideways.
    if (axes_ == Qt::Horizontal && way.x() == 0) way = {way.y(), 0};
    if (!(axes_ & Qt::Horizontal)) way.setX(0);
    if (!(axes_ & Qt::Vertical)) way.setY(0);
    if (way.isNull()) return event->ignore();
    const QPointF from = isMoving() && y_.homing && !fine ? QPointF(x_.target, y_.target) : offset_;
    const QPointF target = kept(from - way);
    // At its end, the list around this one takes over.
    if (target == offset_ && !isMoving()) return event->ignore();
    const bool notch = !fine && angle.y() % 120 == 0 && angle.x() % 120 == 0;
    setOffset(target, notch);
    event->accept();
}

void ScrollView::offerKey(QWidget* window, QKeyEvent* event) {
    if (event->key() == Qt::Key_Down || event->key() == Qt::Key_Up) {
        ScrollView* largest = nullptr;
        int most = 1;  // panes also wait beside the window
        for (auto* list : window->findChildren<ScrollView*>()) {
            if (!list->isVisible() || OverlayLayer::isCovered(list)) continue;
            const QSize seen = list->visibleRegion().boundingRect().size();
            if (seen.width() * seen.height() < most) continue;
            largest = list;
            most = seen.width() * seen.height();
        }
        if (largest && largest->enterByKey()) return;
    }
    QWidget* widget = TouchRouter::viewAt(window, QCursor::pos());
    for (; widget && !widget->isWindow(); widget = widget->parentWidget()) {
        auto* list = qobject_cast<ScrollView*>(widget);
        if (list && list->pan_->isEnabled() && list->end(Qt::Vertical) > 0)
            return list->ScrollView::keyPressEvent(event);
    }
    event->ignore();
}

void ScrollView::keyPressEvent(QKeyEvent* event) {
    const double page = height() * 0.9;
    const QPointF now = isMoving() && y_.homing ? QPointF(x_.target, y_.target) : offset_;
    switch (event->key()) {
        case Qt::Key_Down:
            setOffset(now + QPointF(0, measure::row), true);
            break;
        case Qt::Key_Up:
            setOffset(now - QPointF(0, measure::row), true);
            break;
        case Qt::Key_PageDown:
            setOffset(now + QPointF(0, page), true);
            break;
        case Qt::Key_PageUp:
            setOffset(now - QPointF(0, page), true);
            break;
        case Qt::Key_Home:
            setOffset({now.x(), start(Qt::Vertical)}, true);
            break;
        case Qt::Key_End:
            setOffset({now.x(), end(Qt::Vertical)}, true);
            break;
        default:
            event->ignore();
    }
}
