/*
 * Carries touches up the widget tree and handles layout, painting and desktop input for a view.
 * deliver() calls the handler for the phase; a handler that is not overridden calls passOn(),
 * which asks the controller if there is one and otherwise goes to passToParent(), where deliver()
 * starts over on the next view out. What Qt sends enters through event(), which offers it to
 * TouchRouter before it deals with resizes, layout requests, keys and pinches.
 */
#include "platform/ui/view.h"

#include <QCoreApplication>
#include <QGraphicsOpacityEffect>
#include <QNativeGestureEvent>
#include <QPainter>
#include <QPainterPath>
#include <QWheelEvent>

#include "platform/foundation/main_thread.h"
#include "platform/ui/held_key.h"
#include "platform/ui/screens/view_controller.h"
#include "platform/ui/touch/gestures.h"
#include "platform/ui/touch/touch_router.h"

View::View(QWidget* parent) : QWidget(parent) {
    MainThread::assertCurrent();
    setAttribute(Qt::WA_AcceptTouchEvents);
}

// The loop runs over a copy, because each recognizer takes itself out of recognizers_ as it is
// deleted.
View::~View() {
    // They unregister themselves here, while there still is a view to unregister from.
    qDeleteAll(QList(recognizers_));
}

void View::setBackground(const ThemeColor& color) {
    if (background_ == color) return;
    background_ = color;
    update();
}

void View::setCornerRadius(int radius) {
    cornerRadius_ = radius;
    update();
}

// The mask is made from the present size and does not follow later ones. A radius of 0 or less
// takes it off.
void View::clipToRadius(int radius) {
    if (radius <= 0) return clearMask();
    QPainterPath shape;
    shape.addRoundedRect(rect(), radius, radius);
    setMask(QRegion(shape.toFillPolygon().toPolygon()));
}

void View::setBorder(const ThemeColor& color, double width) {
    border_ = color;
    borderWidth_ = width;
    update();
}

// Descendants at every depth, plain widgets too, get the PaletteChange at once and not through the
// queue; the view itself is only repainted.
void View::setColors(const std::optional<Palette>& colors) {
    if (colors_ == colors) return;
    colors_ = colors;
    for (QWidget* child : findChildren<QWidget*>()) {
        QEvent change(QEvent::PaletteChange);
        QCoreApplication::sendEvent(child, &change);
        child->update();
    }
    update();
}

void View::setOpacity(double opacity) {
    opacity = std::clamp(opacity, 0.0, 1.0);
    if (opacity_ == opacity) return;
    opacity_ = opacity;
    if (opacity == 1) {
        setGraphicsEffect(nullptr);  // it costs a picture for each repaint
        return;
    }
    auto* effect = qobject_cast<QGraphicsOpacityEffect*>(graphicsEffect());
    if (!effect) {
        effect = new QGraphicsOpacityEffect(this);
        setGraphicsEffect(effect);
    }
    effect->setOpacity(opacity);
}

ViewController* View::controller() const {
    return controller_;
}

void View::setLeaving(bool leaving) {
    if (leaving_ == leaving) return;
    leaving_ = leaving;
    setAttribute(Qt::WA_TransparentForMouseEvents, leaving);  // which is how Qt leads the wheel past it
    if (!leaving) return TouchRouter::instance().appeared(this);
    TouchRouter::instance().letGo(this, true);
    QWidget* focus = window()->focusWidget();
    if (focus && (focus == this || isAncestorOf(focus))) focus->clearFocus();
}

// Posted, so the caller can finish its changes first. Qt merges requests that still wait for the
// same widget: ten calls in a row lay out once, through event().
void View::setNeedsLayout() {
    MainThread::assertCurrent();
    QCoreApplication::postEvent(this, new QEvent(QEvent::LayoutRequest));
}

void View::deliver(Phase phase, const TouchEvent& event) {
    if (!isEnabled()) return;  // what is greyed out still covers what is behind it
    switch (phase) {
        case Phase::Began:
            touchesBegan(event);
            break;
        case Phase::Moved:
            touchesMoved(event);
            break;
        case Phase::Ended:
            touchesEnded(event);
            break;
        case Phase::Cancelled:
            touchesCancelled(event);
            break;
    }
}

// Absorbing is checked before the controller, so the controller of an absorbing view gets none of
// these touches either.
void View::passOn(Phase phase, const TouchEvent& event) {
    if (absorbsTouches_) return;
    if (controller_) {
        switch (phase) {
            case Phase::Began:
                controller_->touchesBegan(event);
                break;
            case Phase::Moved:
                controller_->touchesMoved(event);
                break;
            case Phase::Ended:
                controller_->touchesEnded(event);
                break;
            case Phase::Cancelled:
                controller_->touchesCancelled(event);
                break;
        }
        return;
    }
    passToParent(phase, event);
}

// Skips plain widgets on the way out. A window that is a View still gets the touch, but the search
// does not go on to the window's own parent. If no View is found, the touch is dropped.
void View::passToParent(Phase phase, const TouchEvent& event) {
    for (QWidget* widget = this; !widget->isWindow() && (widget = widget->parentWidget());) {
        if (auto* view = qobject_cast<View*>(widget)) return view->deliver(phase, event);
    }
}

void View::touchesBegan(const TouchEvent& event) {
    passOn(Phase::Began, event);
}

void View::touchesMoved(const TouchEvent& event) {
    passOn(Phase::Moved, event);
}

void View::touchesEnded(const TouchEvent& event) {
    passOn(Phase::Ended, event);
}

void View::touchesCancelled(const TouchEvent& event) {
    passOn(Phase::Cancelled, event);
}

// A touchpad's pinch, and the wheel with Ctrl, go to the nearest view that can be pinched.
bool View::pinchFromDesktop(QEvent* event) {
    double factor = 1;
    QPointF position;
    if (event->type() == QEvent::NativeGesture) {
        auto* gesture = static_cast<QNativeGestureEvent*>(event);
        if (gesture->gestureType() != Qt::ZoomNativeGesture) return false;
        factor = 1 + gesture->value();
        position = gesture->globalPosition();
    } else {
        auto* wheel = static_cast<QWheelEvent*>(event);
        if (!(wheel->modifiers() & Qt::ControlModifier)) return false;
        // A usual wheel notch is 120: one up gives 1.1, two in one event 1.21, one down about
        // 0.91. Being powers, a notch up and one down cancel out.
        factor = std::pow(1.1, wheel->angleDelta().y() / 120.0);
        position = wheel->globalPosition();
    }
    for (GestureRecognizer* recognizer : recognizers_) {
        auto* pinch = qobject_cast<PinchRecognizer*>(recognizer);
        if (!pinch || !pinch->isEnabled()) continue;
        pinch->pinchBy(factor, mapFromGlobal(position));
        return true;
    }
    // The event is then left to QWidget, which by default ignores a wheel, so Qt offers it to the
    // parent widget and an outer view gets its turn.
    return false;
}

bool View::showsFocus() const {
    return hasFocus() && window()->isActiveWindow() && TouchRouter::instance().usesKeyboard();
}

bool View::event(QEvent* event) {
    if (TouchRouter::instance().handle(this, event)) return true;
    switch (event->type()) {
        case QEvent::Resize:
            // QWidget goes first, then the children are placed, and only then is resized() sent,
            // so listeners find them in their new places.
            QWidget::event(event);
            layOut();
            emit resized();
            return true;
        case QEvent::Show:
            TouchRouter::instance().appeared(this);
            break;
        case QEvent::Hide:
            TouchRouter::instance().letGo(this);  // a button that is held and gone means nothing any more
            break;
        case QEvent::LayoutRequest:
            QWidget::event(event);
            layOut();
            return true;
        case QEvent::KeyPress:
            TouchRouter::instance().setUsesKeyboard(true);
            // The controller is asked only if the widget itself left the key ignored. True is
            // returned either way, as QWidget has had the event; the accepted flag decides whether
            // Qt offers the key to the parent.
            QWidget::event(event);
            if (!event->isAccepted() && controller_ && controller_->keyPressed(static_cast<QKeyEvent*>(event))) {
                event->accept();
            }
            return true;
        case QEvent::KeyRelease:
            keyLifted(static_cast<QKeyEvent*>(event));
            break;
        case QEvent::NativeGesture:
        case QEvent::Wheel:
            if (pinchFromDesktop(event)) {
                event->accept();
                return true;
            }
            break;
        default:
            break;
    }
    return QWidget::event(event);
}

// The controller comes last, so viewDidLayout() finds what layoutChildren() has placed and can
// still move it.
void View::layOut() {
    layoutChildren();
    if (controller_) controller_->viewDidLayout();
}

void View::paintEvent(QPaintEvent*) {
    const QColor background = background_.in(this);
    const QColor border = borderWidth_ > 0 ? border_.in(this) : QColor();
    if ((!background.isValid() || !background.alpha()) && !border.isValid()) return;
    QPainter painter(this);
    if (cornerRadius_ == 0 && !border.isValid()) {
        painter.fillRect(rect(), background);
        return;
    }
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(border.isValid() ? QPen(border, borderWidth_) : Qt::NoPen);
    painter.setBrush(background.isValid() ? QBrush(background) : Qt::NoBrush);
    // The pen is centred on the outline, so without the inset its outer half would be cut off. For
    // a view of 100 x 40 with a border of 2 and a corner radius of 50, the shape is 98 x 38 and
    // the radius min(50, 49, 19) = 19, which gives a pill.
    const double inset = border.isValid() ? borderWidth_ / 2 : 0;
    const QRectF shape = QRectF(rect()).adjusted(inset, inset, -inset, -inset);
    const double radius = std::min({double(cornerRadius_), shape.width() / 2, shape.height() / 2});
    painter.drawRoundedRect(shape, radius, radius);
}

FilmPanel::FilmPanel(QWidget* parent) : View(parent) {
    setAbsorbsTouches(true);
    setColors(Theme::current().palette().overFilm());
    setBackground(ColorRole::Pane);
    setCornerRadius(measure::radiusLarge);
    // The view keeps its own copy of the palette, so it must be given a new one when the theme
    // changes.
    connect(&Theme::current(), &Theme::changed, this, [this] { setColors(Theme::current().palette().overFilm()); });
}

// Measures the window and not the widget. A square one counts as portrait.
Orientation orientationOf(const QWidget* widget) {
    const QSize size = widget->window()->size();
    return size.width() > size.height() ? Orientation::Landscape : Orientation::Portrait;
}
