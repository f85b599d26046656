#include "app/player/film_mouse.h"

#include <QMouseEvent>
#include <QWidget>
#include <QWindow>
#include <utility>

#include "platform/ui/screens/view_controller.h"
#include "platform/ui/touch/moment.h"

bool FilmMouse::moves(const QEvent* event) {
    constexpr int soon = 300;  // milliseconds
    const double now = presentMoment();
    if (event->type() == QEvent::Leave || event->type() == QEvent::TouchBegin) place_.reset();
    if (event->type() == QEvent::TouchBegin) isFirstClick_ = hasCalled_ = false;
    if (event->type() == QEvent::MouseButtonPress) {
        isFirstClick_ = std::exchange(hasCalled_, false);
        if (!isShown_) clicked_ = now;
    }
    if (event->type() != QEvent::MouseMove) return false;
    const auto* mouse = static_cast<const QMouseEvent*>(event);
    if (mouse->buttons() != Qt::NoButton) return false;
    // Some touch screens act as a mouse that jumps to the finger and clicks: a single step isn't a movement.
    const bool goesOn = now - std::exchange(moved_, now) < soon;
    place_.reset();
    if (!goesOn) return false;
    place_ = screen_.view()->mapFromGlobal(mouse->globalPosition()).toPoint();
    if (!isShown_) hasCalled_ = now - clicked_ > soon;  // else the click has
    return true;
}

bool FilmMouse::restsOn(const QWidget* controls) const {
    return place_ && controls->childAt(*place_);
}

void FilmMouse::show(bool shown) {
    isShown_ = shown;
    if (!shown) hasCalled_ = false;
    const Qt::CursorShape shape = shown ? Qt::ArrowCursor : Qt::BlankCursor;
    screen_.view()->setCursor(shape);
    if (QWindow* window = screen_.view()->window()->windowHandle()) window->setCursor(shape);
}

bool FilmMouse::clicksFirst() {
    return std::exchange(isFirstClick_, false);
}
