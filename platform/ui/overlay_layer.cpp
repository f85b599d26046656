/*
 * Lays a view over a whole window, with others above or below it according to their level, and
 * takes the keyboard for as long as it is open. open() and close() run the same animation,
 * "appear", whose steps go through setPart() to the subclass's appear() and to the dimming. When
 * closing ends, gone() is called and the layer deletes itself.
 */
#include "platform/ui/overlay_layer.h"

#include <QKeyEvent>
#include <QPainter>

#include "platform/ui/app_window.h"

QWidget* OverlayLayer::windowFor(const QWidget* in) {
    QWidget* main = AppWindow::main();
    // A widget in a hidden window gets the main one instead, if that exists.
    return in && (in->window()->isVisible() || !main) ? in->window() : main;
}

QList<OverlayLayer*> OverlayLayer::layersIn(const QWidget* window) {
    // Qt keeps children in the order they are painted.
    return window->findChildren<OverlayLayer*>(Qt::FindDirectChildrenOnly);
}

OverlayLayer::OverlayLayer(QWidget* window, Level level) : View(window), level_(level) {
    setFocusPolicy(Qt::StrongFocus);
    setAbsorbsTouches(true);
    if (auto* view = qobject_cast<View*>(window)) {
        connect(view, &View::resized, this, [this, view] { setGeometry(view->rect()); });
    }
}

void OverlayLayer::open(int duration) {
    setGeometry(parentWidget()->rect());
    raise();
    bool covered = false;
    for (OverlayLayer* layer : layersIn(parentWidget())) {
        // Higher levels are raised again in their old order, so that this layer ends up above its
        // equals but below them. If one other than a notice is among them, it keeps the focus.
        if (layer->level_ <= level_) continue;
        layer->raise();
        covered = covered || layer->level_ != Level::Notice;
    }
    show();
    if (level_ != Level::Notice && !covered) {
        focusBefore_ = window()->focusWidget();
        setFocus();
    }
    animation::run(this, "appear", duration, [this](double part) { setPart(part); });
}

void OverlayLayer::close(int duration) {
    if (std::exchange(closing_, true)) return;
    // Touches already reach what lies behind while the layer is on its way out.
    setAttribute(Qt::WA_TransparentForMouseEvents);
    if (level_ != Level::Notice && window()->focusWidget() && isAncestorOf(window()->focusWidget())) {
        window()->focusWidget()->clearFocus();
    }
    if (focusBefore_ && focusBefore_->isVisible()) focusBefore_->setFocus();
    // A layer closed while still opening starts from where it is: from 0.6, half of the closing
    // gives 0.3.
    const double from = part_;
    animation::run(
        this, "appear", duration, [this, from](double part) { setPart(from * (1 - part)); },
        [this] {
            gone();
            hide();
            deleteLater();
        });
}

void OverlayLayer::setPart(double part) {
    part_ = part;
    appear(part);
    if (dimming_ > 0) update();
}

bool OverlayLayer::focusNextPrevChild(bool next) {
    QWidget* now = window()->focusWidget();
    if (!now || !isAncestorOf(now)) now = this;
    QWidget* candidate = now;
    // Goes round Qt's focus chain, which holds the whole window, and stops only at widgets inside
    // this layer. Returning true even if none is found keeps Tab from leaving it.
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
    if (event->key() == Qt::Key_Escape || event->key() == Qt::Key_Back) escape();
    event->accept();  // nothing behind it hears keys
}

void OverlayLayer::touchesEnded(const TouchEvent& event) {
    // A drag that ends here has no taps and doesn't count as a touch outside.
    if (event.touches.first().tapCount > 0) touchedOutside();
}

void OverlayLayer::paintEvent(QPaintEvent*) {
    if (dimming_ <= 0) return;
    // The darkness grows with the part: a dimming of 0.5 half way gives an alpha of 63.
    QPainter(this).fillRect(rect(), QColor(0, 0, 0, int(255 * dimming_ * part_)));
}
