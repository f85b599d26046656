/*
 * Stacks layers as direct children of a window and decides which one has the keyboard. open() and
 * close() both drive one number, the part that is showing, through setPart() to appear() and to
 * the dimming in paintEvent(). No list of layers is kept: frontIn() reads the window's children at
 * each call, so raising, showing and closing_ change its answer, and their order in open() and
 * close() matters.
 */
#include "platform/ui/layers/overlay_layer.h"

#include <QAccessible>
#include <QKeyEvent>
#include <QPainter>

#include "platform/ui/screens/app_window.h"
#include "platform/ui/touch/scroll_view.h"

namespace {

// Screen readers remember what is there and how it is called, until they hear that this has changed.
void tellWhatIsCovered(QAccessibleInterface* part) {
    const auto* widget = qobject_cast<QWidget*>(part->object());
    if (widget && !widget->isVisible()) return;
    for (const auto change :
         {part->state().invisible ? QAccessible::ObjectHide : QAccessible::ObjectShow, QAccessible::NameChanged}) {
        QAccessibleEvent event(part, change);
        QAccessible::updateAccessibility(&event);
    }
    for (int i = 0; i < part->childCount(); i++) tellWhatIsCovered(part->child(i));
}

}  // namespace

QWidget* OverlayLayer::windowFor(const QWidget* in) {
    QWidget* main = AppWindow::main();
    return in && (in->window()->isVisible() || !main) ? in->window() : main;
}

QList<OverlayLayer*> OverlayLayer::layersIn(const QWidget* window) {
    // Qt keeps children in the order they are painted.
    return window->findChildren<OverlayLayer*>(Qt::FindDirectChildrenOnly);
}

OverlayLayer* OverlayLayer::frontIn(const QWidget* window) {
    const QList<OverlayLayer*> layers = layersIn(window);
    for (auto it = layers.rbegin(); it != layers.rend(); ++it) {
        // isHidden() also holds for a layer that was never opened, but not for one whose window is
        // merely hidden.
        if (!(*it)->isClosing() && !(*it)->isHidden() && (*it)->level() != Level::Notice) return *it;
    }
    return nullptr;
}

bool OverlayLayer::isCovered(const QWidget* widget) {
    const OverlayLayer* front = frontIn(widget->window());
    // Climbs from the widget towards its window. Leaving is checked before the level, so what lies
    // in a leaving notice counts as covered too. A widget outside all layers is covered as soon as
    // there is a front.
    for (; !widget->isWindow(); widget = widget->parentWidget()) {
        const auto* view = qobject_cast<const View*>(widget);
        if (view && view->isLeaving()) return true;
        if (const auto* layer = qobject_cast<const OverlayLayer*>(view))
            return layer != front && layer->level() != Level::Notice;
    }
    return front;
}

OverlayLayer::OverlayLayer(QWidget* window, Level level) : View(window), level_(level) {
    setFocusPolicy(Qt::TabFocus);
    setAbsorbsTouches(true);
    if (auto* view = qobject_cast<View*>(window)) {
        connect(view, &View::resized, this, [this, view] { setGeometry(view->rect()); });
    }
}

void OverlayLayer::open(int duration) {
    setGeometry(parentWidget()->rect());
    raise();
    // raise() went above everything, so higher levels are raised again, lowest first to keep their
    // order. For a Screen layer the limit is Activity: alerts and notices return to the top, an
    // activity stays beneath.
    for (OverlayLayer* layer : layersIn(parentWidget())) {
        if (layer->level_ > std::max(level_, Level::Activity)) layer->raise();
    }
    show();
    // This has to follow show(), as frontIn() skips hidden layers. A notice, or a layer opened
    // beneath an alert, leaves the focus alone.
    if (frontIn(parentWidget()) == this) {
        focusBefore_ = window()->focusWidget();
        setFocus();
        frontChanged();
    }
    animation::run(this, "appear", duration, [this](double part) { setPart(part); });
}

void OverlayLayer::close(int duration) {
    // Set before anything else, so that a second call does nothing and frontIn() already looks
    // past this layer.
    if (std::exchange(closing_, true)) return;
    setLeaving(true);
    giveBackFocus();
    frontChanged();
    // Fades from the stage reached: closed at 0.4, it is at 0.2 half way through.
    const double from = part_;
    animation::run(
        this, "appear", duration, [this, from](double part) { setPart(from * (1 - part)); },
        [this] {
            gone();
            hide();
            deleteLater();
        });
}

void OverlayLayer::frontChanged() {
    if (QAccessible::isActive()) tellWhatIsCovered(QAccessible::queryAccessibleInterface(parentWidget()));
}

// To who had it before, unless another layer has come between.
void OverlayLayer::giveBackFocus() {
    if (window()->focusWidget()) return;
    OverlayLayer* front = frontIn(parentWidget());
    if (focusBefore_ && focusBefore_->isVisible() &&
        (!front || front == focusBefore_ || front->isAncestorOf(focusBefore_))) {
        focusBefore_->setFocus();
    } else if (front) {
        front->setFocus();
    }
}

void OverlayLayer::setPart(double part) {
    part_ = part;
    appear(part);
    if (dimming_ > 0) update();
}

// Keeps Tab inside the layer. It follows the window's focus ring, which also holds widgets behind
// the layer, until a fitting one turns up or the ring is back at its start. Returning true even
// without a find stops Qt from moving the focus elsewhere.
bool OverlayLayer::focusNextPrevChild(bool next) {
    QWidget* now = window()->focusWidget();
    if (!now || !isAncestorOf(now)) now = this;
    QWidget* candidate = now;
    do {
        candidate = next ? candidate->nextInFocusChain() : candidate->previousInFocusChain();
        if (isAncestorOf(candidate) && candidate->isVisible() && candidate->isEnabled() &&
            (candidate->focusPolicy() & Qt::TabFocus)) {
            candidate->setFocus(next ? Qt::TabFocusReason : Qt::BacktabFocusReason);
            return true;
        }
    } while (candidate != now);
    return true;
}

void OverlayLayer::keyPressEvent(QKeyEvent* event) {
    const bool escapes = event->key() == Qt::Key_Escape || event->key() == Qt::Key_Back;
    escapes ? escape() : ScrollView::offerKey(window(), event);
    event->accept();  // nothing behind it hears keys
}

void OverlayLayer::touchesEnded(const TouchEvent& event) {
    if (event.touches.first().tapCount > 0) touchedOutside();
}

void OverlayLayer::paintEvent(QPaintEvent*) {
    if (dimming_ <= 0) return;
    // With a dimming of 0.5 the alpha is 127 when fully open and 63 half way.
    QPainter(this).fillRect(rect(), QColor(0, 0, 0, int(255 * dimming_ * part_)));
}
