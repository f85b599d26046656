/*
 * Turns the touches on a view into swipes, pans and pinches. A recognizer watches the fingers
 * through began() and moved() until the movement is clear enough, then asks the TouchRouter for
 * the touch through claim(), and stays silent if that is refused. A pan can also be told to claim
 * at the first touch. What a recognizer remembers of a gesture is reset in ended() or cancelled(),
 * so that the next one starts afresh.
 */
#include "platform/ui/gestures.h"

#include <cmath>

#include "platform/ui/touch_router.h"
#include "platform/ui/view.h"

namespace {

constexpr double slop = 10;  // before this, a pan could still be a tap
constexpr double swipeLength = 60;
constexpr int swipeTime = 500;
constexpr int velocityWindow = 80;  // milliseconds of movement that count for the speed at the end

double spread(const TouchEvent& event) {
    const QPointF between = event.all[0].position - event.all[1].position;
    return std::hypot(between.x(), between.y());
}

}  // namespace

GestureRecognizer::GestureRecognizer(View* view) : QObject(view), m_view(view) {
    view->m_recognizers.append(this);
}

GestureRecognizer::~GestureRecognizer() {
    TouchRouter::instance().forget(this);
    m_view->m_recognizers.removeAll(this);
}

void GestureRecognizer::setEnabled(bool enabled) {
    if (m_enabled == enabled) return;
    m_enabled = enabled;
    // Leaves the router first, then resets through cancelled(), so a pan or pinch in progress
    // still gets its closing signal.
    if (!enabled) {
        TouchRouter::instance().forget(this);
        cancelled();
    }
}

bool GestureRecognizer::claim() {
    return TouchRouter::instance().claim(this);
}

SwipeRecognizer::SwipeRecognizer(View* view, Direction direction) : GestureRecognizer(view), m_direction(direction) {}

void SwipeRecognizer::began(const TouchEvent& event) {
    m_tracking = event.all.size() == 1;
    m_began = event.all.first().time;
}

void SwipeRecognizer::moved(const TouchEvent& event) {
    if (!m_tracking) return;
    const Touch& finger = event.touches.first();
    const QPointF way = finger.position - finger.start;
    double along = 0, across = 0;
    switch (m_direction) {
        case Direction::Left:
            along = -way.x(), across = way.y();
            break;
        case Direction::Right:
            along = way.x(), across = way.y();
            break;
        case Direction::Up:
            along = -way.y(), across = way.x();
            break;
        case Direction::Down:
            along = way.y(), across = way.x();
            break;
    }
    // Gives up for good when too slow or too far off course. For Left, a finger 40 to the left and
    // 15 down goes on, as 15 is below 40; one 5 to the left and 12 down is dropped, as 12 exceeds
    // the slop of 10.
    if (finger.time - m_began > swipeTime || std::abs(across) > std::max(slop, along)) {
        m_tracking = false;
    } else if (along >= swipeLength) {
        // Cleared before claiming, so one touch gives at most one swipe.
        m_tracking = false;
        if (claim()) emit swiped();
    }
}

void SwipeRecognizer::ended(const TouchEvent&) {
    m_tracking = false;
}

void SwipeRecognizer::cancelled() {
    m_tracking = false;
}

PanRecognizer::PanRecognizer(View* view, Qt::Orientations axes) : GestureRecognizer(view), m_axes(axes) {}

void PanRecognizer::began(const TouchEvent& event) {
    if (m_finger >= 0) return;  // the first finger leads
    const Touch& finger = event.touches.first();
    m_finger = finger.id;
    m_panning = false;
    m_start = finger.position;
    m_slop = {};
    m_samples = {{finger.time, finger.position}};
    // No slop is taken off here: m_slop stays zero, and panMoved() counts from the first touch.
    if (beginsAtOnce && beginsAtOnce() && claim()) {
        m_panning = true;
        emit panBegan(view()->mapFromGlobal(m_start));
    }
}

void PanRecognizer::moved(const TouchEvent& event) {
    for (const Touch& finger : event.touches) {
        if (finger.id != m_finger) continue;
        const QPointF way = finger.position - m_start;
        m_samples.append({finger.time, finger.position});
        // Only the latest samples matter for the speed, so a long pan doesn't pile them up.
        if (m_samples.size() > 20) m_samples.removeFirst();
        if (!m_panning) {
            const double along = m_axes == (Qt::Horizontal | Qt::Vertical) ? std::hypot(way.x(), way.y())
                                 : m_axes == Qt::Horizontal                ? std::abs(way.x())
                                                                           : std::abs(way.y());
            const double across = m_axes == (Qt::Horizontal | Qt::Vertical) ? 0
                                  : m_axes == Qt::Horizontal                ? std::abs(way.y())
                                                                            : std::abs(way.x());
            // Not a refusal yet: the finger is still followed, and may turn into the wanted
            // direction later.
            if (along <= slop || across > along) continue;
            if ((mayBegin && !mayBegin(view()->mapFromGlobal(m_start), way)) || !claim()) {
                // Refused once, this finger is ignored until it is put down again.
                m_finger = -1;
                return;
            }
            m_panning = true;
            // For a horizontal pan that has come (16, 4), along is 16 and m_slop becomes (10,
            // 2.5), so the first panMoved() says (6, 1.5).
            m_slop = way * (slop / along);  // the picture doesn't jump when the pan begins
            emit panBegan(view()->mapFromGlobal(m_start));
        }
        emit panMoved(way - m_slop);
        return;
    }
}

// Measures from the oldest sample within the window to the newest, in pixels per second. With now
// at 1000 and samples at 900, 930 and 990, the first is too old; 30 pixels between the other two
// in 60 ms make 500.
QPointF PanRecognizer::velocity(qint64 now) const {
    for (const Sample& sample : m_samples) {
        if (now - sample.time > velocityWindow) continue;
        const qint64 time = m_samples.last().time - sample.time;
        // A finger that rested before it left throws nothing.
        if (time < 5 || now - m_samples.last().time > velocityWindow / 2) return {};
        return (m_samples.last().position - sample.position) * 1000.0 / time;
    }
    return {};
}

void PanRecognizer::ended(const TouchEvent& event) {
    for (const Touch& finger : event.touches) {
        if (finger.id != m_finger) continue;
        m_finger = -1;
        // The flag is cleared before the signal goes out, so a slot that disables this recognizer
        // doesn't cause panCancelled() as well.
        if (std::exchange(m_panning, false)) emit panEnded(velocity(finger.time));
        return;
    }
}

void PanRecognizer::cancelled() {
    m_finger = -1;
    if (std::exchange(m_panning, false)) emit panCancelled();
}

PinchRecognizer::PinchRecognizer(View* view) : GestureRecognizer(view) {}

void PinchRecognizer::began(const TouchEvent& event) {
    m_startDistance = event.all.size() == 2 ? spread(event) : 0;
}

void PinchRecognizer::moved(const TouchEvent& event) {
    // The lower limit also keeps the division below away from zero.
    if (event.all.size() != 2 || m_startDistance < 1) return;
    const double now = spread(event);
    const QPointF centre = view()->mapFromGlobal((event.all[0].position + event.all[1].position) / 2);
    if (!m_pinching) {
        if (std::abs(now - m_startDistance) < slop || !claim()) return;
        m_pinching = true;
        // Measured anew from here, so the first factor is 1. Fingers that start 100 apart and
        // claim at 112 give 1.5 at 168.
        m_startDistance = now;
        emit pinchBegan(centre);
    }
    emit pinched(now / m_startDistance, centre);
}

void PinchRecognizer::ended(const TouchEvent&) {
    // One lifted finger ends the pinch, even if the other stays down.
    cancelled();
}

void PinchRecognizer::cancelled() {
    m_startDistance = 0;
    if (std::exchange(m_pinching, false)) emit pinchEnded();
}

// A whole pinch in one step, without fingers and without claim(), for listeners that know only the
// three signals.
void PinchRecognizer::pinchBy(double factor, QPointF centre) {
    emit pinchBegan(centre);
    emit pinched(factor, centre);
    emit pinchEnded();
}
