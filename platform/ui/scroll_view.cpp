#include "platform/ui/scroll_view.h"

#include <QKeyEvent>
#include <QLayout>
#include <QPainter>
#include <QScreen>
#include <QTimer>
#include <QWheelEvent>
#include <cmath>

#include "platform/ui/animation.h"
#include "platform/ui/gestures.h"

namespace {

constexpr double friction = 2.0;   // a thrown list loses this much of its speed in a second, as a power of e
constexpr double spring = 16;      // how firmly it comes back
constexpr double slowest = 12;     // points a second; below this it rests
constexpr double wheelStep = 100;  // points for one notch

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
    explicit Indicator(ScrollView* parent) : View(parent), m_scroll(parent) {
        setAttribute(Qt::WA_TransparentForMouseEvents);
        hide();
        m_rest.setSingleShot(true);
        connect(&m_rest, &QTimer::timeout, this, [this] { animation::fadeOut(this, 300); });
    }

    void follow(bool moving) {
        const double all = m_scroll->m_contentSize.height(), seen = m_scroll->height();
        if (all <= seen || seen <= 0) {
            hide();
            return;
        }
        const double room = seen - 8, length = std::max(36.0, room * seen / all);
        const double part = std::clamp(m_scroll->m_offset.y() / (all - seen), 0.0, 1.0);
        setGeometry(m_scroll->width() - 6, int(4 + (room - length) * part), 3, int(length));
        if (!moving) return;
        if (isHidden() || opacity() < 1) {
            animation::stop(this, "fade");
            setOpacity(1);
            show();
        }
        raise();
        m_rest.start(700);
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
    ScrollView* m_scroll;
    QTimer m_rest;
};

ScrollView::ScrollView(QWidget* parent)
    : View(parent), m_pan(new PanRecognizer(this, Qt::Vertical)), m_indicator(new Indicator(this)) {
    setFocusPolicy(Qt::TabFocus);
    m_pan->beginsAtOnce = [this] { return std::abs(m_x.velocity) + std::abs(m_y.velocity) > 60 && isMoving(); };
    connect(m_pan, &PanRecognizer::panBegan, this, [this] {
        stopMotion();
        m_dragging = true;
        m_dragStart = m_offset;
        emit dragBegan();
    });
    connect(m_pan, &PanRecognizer::panMoved, this, [this](QPointF way) {
        const QPointF wanted = m_dragStart - way;
        QPointF offset = m_offset;
        if (m_axes & Qt::Horizontal) {
            offset.setX(stretched(wanted.x(), start(Qt::Horizontal), end(Qt::Horizontal), width()));
        }
        if (m_axes & Qt::Vertical) {
            offset.setY(stretched(wanted.y(), start(Qt::Vertical), end(Qt::Vertical), height()));
        }
        moveTo(offset);
    });
    connect(m_pan, &PanRecognizer::panEnded, this, [this](QPointF velocity) {
        m_dragging = false;
        emit dragEnded(m_offset);  // may open the top inset
        release(-velocity);
    });
    connect(m_pan, &PanRecognizer::panCancelled, this, [this] {
        m_dragging = false;
        release({});
    });
}

void ScrollView::setContent(QWidget* content) {
    if (m_content == content) return;
    if (m_content) {
        m_content->hide();
        m_content->deleteLater();
    }
    m_content = content;
    if (!content) return;
    content->setParent(this);
    content->lower();
    content->show();
    setNeedsLayout();
}

void ScrollView::setAxes(Qt::Orientations axes) {
    m_axes = axes;
    m_pan->setAxes(axes);
}

void ScrollView::setScrollEnabled(bool enabled) {
    m_pan->setEnabled(enabled);
}

void ScrollView::setPaging(bool paging) {
    m_paging = paging;
}

double ScrollView::end(Qt::Orientation axis) const {
    const double most = axis == Qt::Vertical ? m_contentSize.height() - height() : m_contentSize.width() - width();
    return std::max(start(axis), most);
}

QPointF ScrollView::kept(QPointF offset) const {
    return {std::clamp(offset.x(), start(Qt::Horizontal), end(Qt::Horizontal)),
            std::clamp(offset.y(), start(Qt::Vertical), end(Qt::Vertical))};
}

void ScrollView::setContentSize(const QSizeF& size) {
    m_contentSize = size;
    if (!m_dragging && !isMoving()) moveTo(kept(m_offset));
    m_indicator->follow(false);
}

void ScrollView::setTopInset(int inset) {
    m_topInset = inset;
    if (!m_dragging) home(kept(m_offset));
}

void ScrollView::layoutChildren() {
    if (!m_content) {
        m_indicator->follow(false);
        return;
    }
    QSize size = m_content->sizeHint();
    if (!size.isValid()) size = m_content->size();
    if (!(m_axes & Qt::Horizontal)) {
        size.setWidth(width());
        if (m_content->layout() ? m_content->layout()->hasHeightForWidth() : m_content->hasHeightForWidth()) {
            size.setHeight(m_content->layout() ? m_content->layout()->totalHeightForWidth(width())
                                               : m_content->heightForWidth(width()));
        }
    }
    if (!(m_axes & Qt::Vertical)) size.setHeight(height());
    m_content->resize(size);
    setContentSize(size);
    offsetChanged();
}

void ScrollView::offsetChanged() {
    if (m_content) m_content->move(-m_offset.toPoint());
}

void ScrollView::moveTo(QPointF offset) {
    if (m_offset == offset) return;
    m_offset = offset;
    offsetChanged();
    m_indicator->follow(true);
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
    QPointF offset = m_offset;
    if (rect.bottom() > offset.y() + height()) offset.setY(rect.bottom() - height());
    if (rect.top() < offset.y()) offset.setY(rect.top());
    if (rect.right() > offset.x() + width()) offset.setX(rect.right() - width());
    if (rect.left() < offset.x()) offset.setX(rect.left());
    if (offset != m_offset) setOffset(offset, animated);
}

// A thrown list slides until it rests or meets its end, from where it is pulled back.
void ScrollView::release(QPointF velocity) {
    const QPointF home = kept(m_offset);
    auto begin = [&](Axis& axis, double offset, double home, double speed, double size) {
        axis = {.velocity = speed, .target = home, .homing = offset != home};
        if (!m_paging || size <= 0) return;
        const double page = std::clamp(std::round((offset + speed * 0.15) / size), std::round(offset / size) - 1,
                                       std::round(offset / size) + 1);
        axis.target = page * size;
        axis.homing = true;
    };
    if (m_axes & Qt::Horizontal) begin(m_x, m_offset.x(), home.x(), velocity.x(), width());
    if (m_axes & Qt::Vertical) begin(m_y, m_offset.y(), home.y(), velocity.y(), height());
    if (m_paging) {
        const QPointF target = kept({m_x.target, m_y.target});
        m_x.target = target.x();
        m_y.target = target.y();
    }
    startMotion();
}

void ScrollView::home(QPointF target) {
    if (target == m_offset && !isMoving()) return;
    m_x.homing = m_y.homing = true;
    m_x.target = target.x();
    m_y.target = target.y();
    startMotion();
}

void ScrollView::startMotion() {
    if (!animation::isEnabled()) {
        // Where it would come to rest.
        const QPointF rest(m_x.homing ? m_x.target : m_offset.x() + m_x.velocity / friction,
                           m_y.homing ? m_y.target : m_offset.y() + m_y.velocity / friction);
        stopMotion();
        moveTo(kept(rest));
        emit rested();
        return;
    }
    if (m_motion.isActive()) return;
    m_clock.start();
    const double rate = screen() ? std::clamp(screen()->refreshRate(), 60.0, 240.0) : 60;
    m_motion.start(int(1000 / rate), Qt::PreciseTimer, this);
}

void ScrollView::stopMotion() {
    m_motion.stop();
    m_x = m_y = {};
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
    if (event->timerId() != m_motion.timerId()) return View::timerEvent(event);
    const double seconds = std::min(m_clock.nsecsElapsed() / 1e9, 0.05);
    m_clock.start();
    double x = m_offset.x(), y = m_offset.y();
    const bool moreX = advance(m_x, x, seconds, start(Qt::Horizontal), end(Qt::Horizontal));
    const bool moreY = advance(m_y, y, seconds, start(Qt::Vertical), end(Qt::Vertical));
    moveTo({x, y});
    if (moreX || moreY) return;
    stopMotion();
    emit rested();
}

void ScrollView::wheelEvent(QWheelEvent* event) {
    if (!m_pan->isEnabled()) return event->ignore();
    const QPoint pixels = event->pixelDelta(), angle = event->angleDelta();
    const bool fine = !pixels.isNull();
    QPointF way = fine ? QPointF(pixels) : QPointF(angle) / 120 * wheelStep;
    // A plain wheel also turns what only moves sideways.
    if (m_axes == Qt::Horizontal && way.x() == 0) way = {way.y(), 0};
    if (!(m_axes & Qt::Horizontal)) way.setX(0);
    if (!(m_axes & Qt::Vertical)) way.setY(0);
    if (way.isNull()) return event->ignore();
    const QPointF from = isMoving() && m_y.homing && !fine ? QPointF(m_x.target, m_y.target) : m_offset;
    const QPointF target = kept(from - way);
    // At its end, the list around this one takes over.
    if (target == m_offset && !isMoving()) return event->ignore();
    const bool notch = !fine && angle.y() % 120 == 0 && angle.x() % 120 == 0;
    setOffset(target, notch);
    event->accept();
}

void ScrollView::keyPressEvent(QKeyEvent* event) {
    const double page = height() * 0.9;
    const QPointF now = isMoving() && m_y.homing ? QPointF(m_x.target, m_y.target) : m_offset;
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
