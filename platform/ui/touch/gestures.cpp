#include "platform/ui/touch/gestures.h"

#include <cmath>

#include "platform/ui/touch/touch_router.h"
#include "platform/ui/view.h"

namespace {

constexpr double swipeLength = 60;
constexpr int swipeTime = 500;
constexpr int velocityWindow = 80;  // milliseconds of movement that count for the speed at the end

double spread(const TouchEvent& event) {
    const QPointF between = event.all[0].position - event.all[1].position;
    return std::hypot(between.x(), between.y());
}

}  // namespace

GestureRecognizer::GestureRecognizer(View* view) : QObject(view), view_(view) {
    view->recognizers_.append(this);
}

GestureRecognizer::~GestureRecognizer() {
    TouchRouter::instance().forget(this);
    view_->recognizers_.removeAll(this);
}

void GestureRecognizer::setEnabled(bool enabled) {
    if (enabled_ == enabled) return;
    enabled_ = enabled;
    if (!enabled) {
        TouchRouter::instance().forget(this);
        cancelled();
    }
}

bool GestureRecognizer::claim() {
    return TouchRouter::instance().claim(this);
}

SwipeRecognizer::SwipeRecognizer(View* view, Direction direction) : GestureRecognizer(view), direction_(direction) {}

void SwipeRecognizer::began(const TouchEvent& event) {
    tracking_ = event.all.size() == 1;
    began_ = event.all.first().time;
}

void SwipeRecognizer::moved(const TouchEvent& event) {
    if (!tracking_) return;
    const Touch& finger = event.touches.first();
    const QPointF way = finger.position - finger.start;
    double along = 0, across = 0;
    switch (direction_) {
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
    if (finger.time - began_ > swipeTime || std::abs(across) > std::max(touchSlop, along)) {
        tracking_ = false;
    } else if (along >= swipeLength) {
        tracking_ = false;
        if (claim()) emit swiped();
    }
}

void SwipeRecognizer::ended(const TouchEvent&) {
    tracking_ = false;
}

void SwipeRecognizer::cancelled() {
    tracking_ = false;
}

PanRecognizer::PanRecognizer(View* view, Qt::Orientations axes) : GestureRecognizer(view), axes_(axes) {}

void PanRecognizer::began(const TouchEvent& event) {
    if (finger_ >= 0) return;  // the first finger leads
    const Touch& finger = event.touches.first();
    finger_ = finger.id;
    panning_ = false;
    start_ = finger.position;
    slop_ = {};
    samples_ = {{finger.time, finger.position}};
    if (beginsAtOnce && beginsAtOnce() && claim()) {
        panning_ = true;
        emit panBegan(view()->mapFromGlobal(start_));
    }
}

void PanRecognizer::moved(const TouchEvent& event) {
    for (const Touch& finger : event.touches) {
        // Those before it may only hold the device: the last one leads as soon as it begins the pan.
        const bool leads = finger.id == finger_;
        if (!leads && (finger_ < 0 || panning_ || finger.tapCount > 0 || finger.id != event.all.last().id)) continue;
        const QPointF start = leads ? start_ : finger.start, way = finger.position - start;
        if (leads) samples_.append({finger.time, finger.position});
        if (samples_.size() > 20) samples_.removeFirst();
        if (!panning_) {
            const double along = axes_ == (Qt::Horizontal | Qt::Vertical) ? std::hypot(way.x(), way.y())
                                 : axes_ == Qt::Horizontal                ? std::abs(way.x())
                                                                          : std::abs(way.y());
            const double across = axes_ == (Qt::Horizontal | Qt::Vertical) ? 0
                                  : axes_ == Qt::Horizontal                ? std::abs(way.y())
                                                                           : std::abs(way.x());
            if (along <= touchSlop || across > along) continue;
            if ((mayBegin && !mayBegin(view()->mapFromGlobal(start), way)) || !claim()) {
                if (leads) finger_ = -1;
                continue;
            }
            if (!leads) samples_ = {{finger.time, finger.position}};
            finger_ = finger.id;
            start_ = start;
            panning_ = true;
            slop_ = way * (touchSlop / along);  // the picture doesn't jump when the pan begins
            emit panBegan(view()->mapFromGlobal(start_));
        }
        emit panMoved(way - slop_);
        return;
    }
}

QPointF PanRecognizer::velocity(qint64 now) const {
    for (const Sample& sample : samples_) {
        if (now - sample.time > velocityWindow) continue;
        const qint64 time = samples_.last().time - sample.time;
        // A finger that rested before it left throws nothing.
        if (time < 5 || now - samples_.last().time > velocityWindow / 2) return {};
        return (samples_.last().position - sample.position) * 1000.0 / time;
    }
    return {};
}

void PanRecognizer::ended(const TouchEvent& event) {
    for (const Touch& finger : event.touches) {
        if (finger.id != finger_) continue;
        finger_ = -1;
        if (std::exchange(panning_, false)) emit panEnded(velocity(finger.time));
        return;
    }
}

void PanRecognizer::cancelled() {
    finger_ = -1;
    if (std::exchange(panning_, false)) emit panCancelled();
}

PinchRecognizer::PinchRecognizer(View* view) : GestureRecognizer(view) {}

void PinchRecognizer::began(const TouchEvent& event) {
    startDistance_ = event.all.size() == 2 ? spread(event) : 0;
}

void PinchRecognizer::moved(const TouchEvent& event) {
    if (event.all.size() != 2 || startDistance_ < 1) return;
    const double now = spread(event);
    if (!pinching_ && std::abs(now - startDistance_) >= touchSlop) begin(event);
    if (pinching_) emit pinched(now / startDistance_, centreOf(event));
}

void PinchRecognizer::begin(const TouchEvent& event) {
    if (!claim()) return;
    pinching_ = true;
    startDistance_ = std::max(spread(event), 1.0);
    emit pinchBegan(centreOf(event));
}

QPointF PinchRecognizer::centreOf(const TouchEvent& event) const {
    return view()->mapFromGlobal((event.all[0].position + event.all[1].position) / 2);
}

void PinchRecognizer::ended(const TouchEvent&) {
    cancelled();
}

void PinchRecognizer::cancelled() {
    startDistance_ = 0;
    if (std::exchange(pinching_, false)) emit pinchEnded();
}

void PinchRecognizer::pinchBy(double factor, QPointF centre) {
    emit pinchBegan(centre);
    emit pinched(factor, centre);
    emit pinchEnded();
}
