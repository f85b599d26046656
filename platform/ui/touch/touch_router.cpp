#include "platform/ui/touch/touch_router.h"

#include <QCoreApplication>
#include <QMouseEvent>
#include <QTouchEvent>

#include "platform/ui/touch/gestures.h"
#include "platform/ui/touch/moment.h"

namespace {

constexpr int mouse = 0;      // fingers count from 1
constexpr int nextTap = 350;  // milliseconds
constexpr double tapDistance = 40;
constexpr int unseen = 150;  // milliseconds: nobody answers to anything as soon as that

double distance(QPointF a, QPointF b) {
    return std::hypot(a.x() - b.x(), a.y() - b.y());
}

bool isAtOrIn(const View* one, const View* view) {
    return one && (one == view || view->isAncestorOf(one));
}

// Where children can be seen through a view, what lies behind it is found too. What fades out is no longer there, but a
// screen that slides away covers what is behind it to the last: nobody means what can't be seen yet.
QWidget* deepestAt(QWidget* widget, QPoint position) {
    const QObjectList children = widget->children();
    for (auto it = children.rbegin(); it != children.rend(); ++it) {
        auto* child = qobject_cast<QWidget*>(*it);
        if (!child || child->isHidden() || child->isWindow() || !child->geometry().contains(position)) continue;
        if (child->testAttribute(Qt::WA_TransparentForMouseEvents)) {
            auto* view = qobject_cast<View*>(child);
            if (view && view->isLeaving() && view->controller()) return view;
            continue;
        }
        if (QWidget* found = deepestAt(child, position - child->pos())) return found;
    }
    auto* view = qobject_cast<View*>(widget);
    return view && view->isTouchThrough() ? nullptr : widget;
}

// While the application was busy, events have waited. Desktops count by the same clock as we do.
qint64 momentOf(const QInputEvent& event) {
    constexpr int longest = 10'000;
    const auto now = qint64(presentMoment()), then = qint64(event.timestamp());
    return then <= now && now - then < longest ? then : now;
}

// Qt remembers whose the fingers are that begin a touch. Of two that join another one at once it may forget that, and
// nobody would hear how they go on, or that they leave. So each begins a touch of its own.
void beginTouch(QWidget* receiver, const QTouchEvent& joined, const QEventPoint& finger) {
    QTouchEvent begin(QEvent::TouchBegin, joined.pointingDevice(), joined.modifiers(), {finger});
    begin.setTimestamp(joined.timestamp());
    QCoreApplication::sendEvent(receiver, &begin);
}

}  // namespace

QPointF Touch::in(const QWidget* widget) const {
    return widget->mapFromGlobal(position);
}

TouchRouter& TouchRouter::instance() {
    static TouchRouter router;
    return router;
}

View* TouchRouter::viewAt(QWidget* window, QPointF position) {
    QWidget* widget = deepestAt(window, window->mapFromGlobal(position).toPoint());
    while (widget && !qobject_cast<View*>(widget)) widget = widget->parentWidget();
    auto* view = static_cast<View*>(widget);
    return view && view->isLeaving() ? nullptr : view;
}

// The view of the innermost controller around it, or the panel or layer that it lies on.
QWidget* TouchRouter::screenOf(View* view) {
    QWidget* widget = view;
    while (widget && !widget->isWindow() && widget->parentWidget() && !widget->parentWidget()->isWindow()) {
        auto* candidate = qobject_cast<View*>(widget);
        if (candidate && (candidate->controller() || candidate->absorbsTouches_)) break;
        widget = widget->parentWidget();
    }
    return widget;
}

QList<GestureRecognizer*> TouchRouter::recognizersAround(View* view) {
    QList<GestureRecognizer*> around;
    for (QWidget* widget = view; widget; widget = widget->isWindow() ? nullptr : widget->parentWidget()) {
        if (auto* outer = qobject_cast<View*>(widget))
            std::ranges::copy_if(outer->recognizers_, std::back_inserter(around), &GestureRecognizer::isEnabled);
    }
    return around;
}

// Whoever taps beside a field has done typing. Qt would see to that as well, but also when a tap is for nobody.
void TouchRouter::takeKeyboard(QWidget* receiver, QPointF position) {
    const QWidget* typing = receiver->window()->focusWidget();
    if (!typing || typing->rect().contains(typing->mapFromGlobal(position).toPoint())) return;
    for (QWidget* widget = receiver; widget && !widget->hasFocus(); widget = widget->parentWidget()) {
        const auto* view = qobject_cast<View*>(widget);
        const bool isLayer = view && view->absorbsTouches_ && view->focusPolicy() != Qt::NoFocus;
        if (isLayer || widget->isWindow()) return widget->setFocus(Qt::MouseFocusReason);
    }
}

void TouchRouter::appeared(const View* view) {
    if ((view->controller() || view->absorbsTouches_) && !unseen_.contains(view)) unseen_.append(view);
}

TouchRouter::Finger* TouchRouter::finger(int id) {
    for (Finger& finger : fingers_) {
        if (finger.touch.id == id) return &finger;
    }
    return nullptr;
}

QList<Touch> TouchRouter::allIn(const QWidget* window) const {
    QList<Touch> all;
    for (const Finger& finger : fingers_) {
        if (finger.window == window) all.append(finger.touch);
    }
    return all;
}

bool TouchRouter::handle(View* receiver, QEvent* event) {
    if (event->isInputEvent()) moment_ = momentOf(*static_cast<QInputEvent*>(event));
    switch (event->type()) {
        case QEvent::MouseButtonPress:
        case QEvent::MouseButtonDblClick: {
            auto* press = static_cast<QMouseEvent*>(event);
            if (press->button() != Qt::LeftButton) return false;
            if (press->source() == Qt::MouseEventNotSynthesized || fingers_.isEmpty()) {
                began(receiver, mouse, press->globalPosition());
            }
            break;
        }
        case QEvent::MouseMove: {
            auto* move = static_cast<QMouseEvent*>(event);
            if (!(move->buttons() & Qt::LeftButton)) return false;
            moved({{mouse, move->globalPosition()}});
            break;
        }
        case QEvent::MouseButtonRelease: {
            auto* release = static_cast<QMouseEvent*>(event);
            if (release->button() != Qt::LeftButton) return false;
            ended(mouse, release->globalPosition(), Phase::Ended);
            break;
        }
        case QEvent::TouchBegin:
        case QEvent::TouchUpdate:
        case QEvent::TouchEnd: {
            QList<std::pair<int, QPointF>> moves;
            const QPointer<QWidget> alive = receiver;
            const auto& touch = *static_cast<QTouchEvent*>(event);
            for (const QEventPoint& point : touch.points()) {
                if (point.state() == QEventPoint::Updated) moves.append({point.id() + 1, point.globalPosition()});
            }
            if (!moves.isEmpty()) moved(moves);
            for (const QEventPoint& point : touch.points()) {
                if (point.state() == QEventPoint::Pressed && alive) {
                    if (touch.type() == QEvent::TouchBegin)
                        began(alive, point.id() + 1, point.globalPosition());
                    else
                        beginTouch(alive, touch, point);
                }
                if (point.state() == QEventPoint::Released) {
                    ended(point.id() + 1, point.globalPosition(), Phase::Ended);
                }
            }
            break;
        }
        case QEvent::TouchCancel: {
            cancel([](const Finger& finger) { return finger.touch.id != mouse; });
            break;
        }
        default:
            return false;
    }
    event->accept();
    return true;
}

void TouchRouter::began(QWidget* receiver, int id, QPointF position) {
    usesKeyboard_ = false;
    cancel([id](const Finger& finger) { return finger.touch.id == id || !finger.receiver; });

    Finger finger;
    finger.touch = {.id = id, .position = position, .start = position, .tapCount = 1, .time = moment_};
    if (lastTap_.tapCount > 0 && finger.touch.time - lastTap_.time < nextTap &&
        distance(lastTap_.position, position) < tapDistance) {
        finger.touch.tapCount = lastTap_.tapCount + 1;
    }
    finger.receiver = receiver;
    finger.window = receiver->window();
    finger.place = finger.view = viewAt(finger.window, position);
    QWidget* screen = screenOf(finger.view);
    // Another thumb was on its way to what was there before the last tap has brought this.
    const auto isUnseen = [&](const QPointer<const View>& one) {
        return one && (one == finger.view || one->isAncestorOf(finger.view));
    };
    if (lastTap_.tapCount > 0 && finger.touch.time - lastTap_.time < unseen && std::ranges::any_of(unseen_, isUnseen)) {
        finger.view = nullptr;
    }
    if (finger.touch.tapCount > 1 && screen != tappedScreen_) {
        if (tappedScreen_ && screenOf(viewAt(finger.window, lastTap_.position)) == tappedScreen_) {
            finger.touch.tapCount = 1;  // a neighbour of what was tapped before
        } else {
            // The rest of a double click on what has made room for this: it was never meant for the newcomer, unless
            // it moves.
            finger.view = nullptr;
            screen = tappedScreen_;
        }
    } else if (finger.touch.tapCount > 1 && !(tapped_ && tapped_->isVisible() && !tapped_->isLeaving())) {
        finger.view = nullptr;  // likewise, on a button that has gone, though its screen stays
    }
    if (!finger.view && finger.touch.tapCount == 1) finger.touch.tapCount = 0;  // for nobody: the next is the first
    if (finger.view) takeKeyboard(receiver, position);
    finger.screen = screen;
    finger.tapped = finger.view;
    finger.recognizers = recognizersAround(finger.place);
    fingers_.append(finger);
    tellRecognizers(Phase::Began, {id});
    tellViews(Phase::Began, {id});
}

void TouchRouter::moved(const QList<std::pair<int, QPointF>>& points) {
    QList<int> ids;
    for (const auto& [id, position] : points) {
        Finger* moving = finger(id);
        if (!moving || moving->touch.position == position) continue;
        moving->touch.position = position;
        moving->touch.time = moment_;
        if (distance(moving->touch.start, position) > touchSlop) moving->touch.tapCount = 0;
        ids.append(id);
    }
    if (ids.isEmpty()) return;
    tellRecognizers(Phase::Moved, ids);
    tellViews(Phase::Moved, ids);
}

void TouchRouter::ended(int id, QPointF position, Phase phase) {
    Finger* leaving = finger(id);
    if (!leaving || std::exchange(leaving->isEnding, true)) return;
    leaving->touch.position = position;
    leaving->touch.time = moment_;
    if (distance(leaving->touch.start, position) > touchSlop) leaving->touch.tapCount = 0;
    // The rest of a double click that was for nobody doesn't begin the time anew: who goes on tapping means what is
    // there.
    const bool isForNobody = leaving->touch.tapCount > 1 && !leaving->tapped;
    if (!isForNobody) {
        lastTap_ = leaving->touch;
        tappedScreen_ = leaving->screen;
        tapped_ = leaving->tapped;
    }
    if (phase == Phase::Cancelled) lastTap_.tapCount = 0;
    unseen_.clear();
    const QList<GestureRecognizer*> concerned = leaving->recognizers;
    tellRecognizers(phase, {id});
    tellViews(phase, {id});
    fingers_.removeIf([&](const Finger& finger) { return finger.touch.id == id; });
    if (phase == Phase::Ended) beginAnew(concerned);
}

// What is left of a pinch is a finger like any other, which may drag what lies under it by now.
void TouchRouter::beginAnew(const QList<GestureRecognizer*>& over) {
    QList<int> ids;
    for (Finger& left : fingers_) {
        if (left.isEnding || !left.owner || !over.contains(left.owner) || !left.owner->endsWithOne()) continue;
        left.owner = nullptr;
        left.place = viewAt(left.window, left.touch.position);
        left.recognizers = recognizersAround(left.place);
        ids.append(left.touch.id);
    }
    for (const int id : ids) {
        if (finger(id)) tellRecognizers(Phase::Began, {id});
    }
}

void TouchRouter::cancel(const std::function<bool(const Finger&)>& which) {
    QList<int> ids;
    for (const Finger& finger : fingers_) {
        if (which(finger)) ids.append(finger.touch.id);
    }
    for (int id : ids) {
        if (const Finger* left = finger(id)) ended(id, left->touch.position, Phase::Cancelled);
    }
}

void TouchRouter::letGo(const View* view, bool taken) {
    // It may be another finger's tap that takes the view away, and the second half of a double click is still to come.
    const auto before = std::tuple(lastTap_, tappedScreen_, tapped_);
    cancel([view, taken](const Finger& finger) { return isAtOrIn(taken ? finger.place : finger.view, view); });
    std::tie(lastTap_, tappedScreen_, tapped_) = before;
}

bool TouchRouter::isOn(const View* view) const {
    return std::ranges::any_of(
        fingers_, [view](const Finger& finger) { return !finger.isEnding && isAtOrIn(finger.view, view); });
}

// Whoever is told may delete views and recognizers, or take fingers over: look everything up anew each time.
void TouchRouter::tellRecognizers(Phase phase, const QList<int>& ids) {
    QList<GestureRecognizer*> concerned;
    for (int id : ids) {
        for (GestureRecognizer* recognizer : finger(id)->recognizers) {
            if (!concerned.contains(recognizer)) concerned.append(recognizer);
        }
    }
    for (GestureRecognizer* recognizer : concerned) {
        TouchEvent event;
        for (const Finger& finger : fingers_) {
            if (!finger.recognizers.contains(recognizer)) continue;
            event.all.append(finger.touch);
            if (ids.contains(finger.touch.id)) event.touches.append(finger.touch);
        }
        if (event.touches.isEmpty()) continue;  // it is gone, or another one was quicker
        switch (phase) {
            case Phase::Began:
                recognizer->began(event);
                break;
            case Phase::Moved:
                recognizer->moved(event);
                break;
            case Phase::Ended:
                recognizer->ended(event);
                break;
            case Phase::Cancelled:
                recognizer->cancelled();
                break;
        }
    }
}

void TouchRouter::tellViews(Phase phase, const QList<int>& ids) {
    QList<QPointer<View>> views;
    for (int id : ids) {
        Finger* changed = finger(id);
        if (changed && changed->view && !views.contains(changed->view)) views.append(changed->view);
    }
    for (const QPointer<View>& view : views) {
        TouchEvent event;
        for (const Finger& finger : fingers_) {
            if (finger.view == view && ids.contains(finger.touch.id)) event.touches.append(finger.touch);
        }
        if (event.touches.isEmpty() || !view) continue;
        event.all = allIn(view->window());
        view->deliver(phase, event);
    }
}

bool TouchRouter::claim(GestureRecognizer* recognizer) {
    QList<int> ids;
    for (const Finger& finger : fingers_) {
        if (!finger.recognizers.contains(recognizer)) continue;
        if (finger.owner == recognizer) continue;
        if (finger.owner && !recognizer->outranks(*finger.owner)) return false;
        if (finger.view && finger.view->holdsTouches()) return false;
        ids.append(finger.touch.id);
    }
    for (int id : ids) {
        finger(id)->owner = recognizer;
        for (GestureRecognizer* other : QList(finger(id)->recognizers)) {
            if (other == recognizer || !finger(id) || !finger(id)->recognizers.contains(other)) continue;
            if (other->outranks(*recognizer)) continue;
            finger(id)->recognizers.removeOne(other);
            other->cancelled();
        }
    }
    tellViews(Phase::Cancelled, ids);
    for (int id : ids) {
        if (Finger* taken = finger(id)) taken->view = nullptr;
    }
    return true;
}

void TouchRouter::forget(GestureRecognizer* recognizer) {
    for (Finger& finger : fingers_) {
        finger.recognizers.removeAll(recognizer);
        if (finger.owner == recognizer) finger.owner = nullptr;
    }
}
