/*
 * Slides a controller's view up from the lower edge of a window, on a card that fills the window
 * or stands in its middle, and slides it away again. present() and dismiss() start the animations
 * of OverlayLayer, which come back here through appear() at each step and gone() when closing
 * ends. After either has begun, updateAppearances() goes through the window's layers and tells
 * their controllers and the window's root who is seen.
 */
#include "platform/ui/layers/presentation_layer.h"

#include <QAccessible>
#include <QKeyEvent>

#include "platform/ui/screens/app_window.h"

PresentationLayer::PresentationLayer(QWidget* window, ViewController* controller, Presentation style)
    : OverlayLayer(window, Level::Screen), controller_(controller), style_(style), card_(new View(this)) {
    // A controller without a parent becomes this layer's own and is deleted with it. One that has
    // a parent is only borrowed, and the destructor takes its view off the card again.
    if (!controller->parent()) {
        controller->setParent(this);
        adopted_ = true;
    }
    controller->layer_ = this;
    card_->setBackground(style == Presentation::FullScreen ? ColorRole::Background : ColorRole::Pane);
    setDimming(style == Presentation::FullScreen ? 0 : 0.5);
    controller->view()->setParent(card_);
    controller->view()->show();
    connect(controller, &ViewController::preferredSizeChanged, this, &View::setNeedsLayout);
    connect(controller, &ViewController::titleChanged, this, [this] {
        QAccessibleEvent event(this, QAccessible::NameChanged);  // the next film
        QAccessible::updateAccessibility(&event);
    });
}

PresentationLayer::~PresentationLayer() {
    // Before its view, so that it can save the views of screens that live on.
    if (adopted_) delete controller_;
    // The pointer is null here if the controller was deleted above. A borrowed view must leave the
    // card, or Qt would delete it as the card's child.
    if (controller_ && controller_->isViewLoaded() && card_->isAncestorOf(controller_->view())) {
        controller_->view()->hide();
        controller_->view()->clipToRadius(0);
        controller_->view()->setParent(nullptr);  // it may be shown again
    }
}

void PresentationLayer::present(std::function<void()> done) {
    open(animation::slide);
    // After open(), which raises this layer: the order of the layers decides who covers whom.
    updateAppearances(window(), animation::slide);
    if (done)
        animation::run(
            this, "done", animation::slide, [](double) {}, std::move(done));
}

void PresentationLayer::dismiss(std::function<void()> done) {
    if (isClosing()) return;
    // What was presented from here goes with it.
    for (ViewController* inside : controller_->findPresenting()) {
        if (inside->presented_ && inside->presented_->layer_) inside->presented_->layer_->dismiss({});
    }
    // Kept before close(), whose animation ends in gone(), where it is called. The appearances
    // follow close(), because a closing layer no longer covers anything.
    done_ = std::move(done);
    close(animation::slide);
    if (QWidget* window = parentWidget()) updateAppearances(window, animation::slide);
    giveBackFocus();  // who had it may have been hidden until now
}

void PresentationLayer::gone() {
    if (controller_) {
        controller_->settleAppearance();
        controller_->layer_ = nullptr;
    }
    if (done_) std::exchange(done_, {})();
}

void PresentationLayer::updateAppearances(QWidget* window, int duration) {
    QList<std::pair<ViewController*, bool>> changes;
    bool covered = false;
    const QList<OverlayLayer*> layers = layersIn(window);
    // From the top down, so that covered tells whether a full screen lies above. With a form sheet
    // over a full screen, both appear and the root doesn't.
    for (auto it = layers.rbegin(); it != layers.rend(); ++it) {
        auto* layer = qobject_cast<PresentationLayer*>(*it);
        if (!layer || !layer->controller_) continue;
        changes.append({layer->controller_, !covered && !layer->isClosing()});
        covered = covered || (layer->isFullScreen() && !layer->isClosing());
    }
    auto* appWindow = qobject_cast<AppWindow*>(window);
    if (appWindow && appWindow->root()) changes.append({appWindow->root(), !covered});
    // First those that go, then those that come.
    for (bool visible : {false, true}) {
        for (const auto& [controller, appears] : changes) {
            if (appears == visible) controller->changeAppearance(visible, duration);
        }
    }
}

QRect PresentationLayer::place() const {
    constexpr int low = 320;  // a phone held sideways, perhaps with its keyboard
    if (style_ == Presentation::FullScreen || width() < measure::narrow || height() < low) return rect();
    QSize size = controller_ ? controller_->preferredSize() : QSize();
    // A window 1000 high gives 750, one 800 high gives 620 instead of 600.
    if (size.isEmpty()) size = {540, std::clamp(height() * 3 / 4, 620, 860)};
    size = size.boundedTo(this->size() - QSize(2, 2) * measure::margin);
    return {QPoint((width() - size.width()) / 2, (height() - size.height()) / 2), size};
}

void PresentationLayer::appear(double part) {
    part_ = part;
    const QRect place = this->place();
    // At part 0 the card begins at the window's lower edge, at 1 it is in place. In a window 1000
    // high with the place at 125, half way is 563.
    card_->move(place.x(), int(std::lround(height() + (place.y() - height()) * part)));
    // Else Qt paints the screens behind it again with everything that changes on it, each picture of a film included.
    setAttribute(Qt::WA_OpaquePaintEvent, style_ == Presentation::FullScreen && part == 1);
}

void PresentationLayer::layoutChildren() {
    const QRect place = this->place();
    card_->resize(place.size());
    const int edge = place == rect() ? 0 : 1;  // dimming alone doesn't set a black card off from a black screen
    card_->setCornerRadius(edge ? measure::radius : 0);
    card_->setBorder(ColorRole::Line, edge);
    // With the last part again, so that a resize during the slide doesn't make the card jump to
    // its end.
    appear(part_);
    if (!controller_ || !controller_->isViewLoaded()) return;
    controller_->view()->setGeometry(card_->rect().adjusted(edge, edge, -edge, -edge));
    // The view lies within the border, so its corners are rounder by the border's width less.
    controller_->view()->clipToRadius(edge ? measure::radius - edge : 0);
}

void PresentationLayer::escape() {
    if (style_ == Presentation::FormSheet) dismiss({});
}

void PresentationLayer::keyPressEvent(QKeyEvent* event) {
    // The controller comes first, so that a screen inside can use Escape before the base class
    // turns it into escape().
    if (controller_ && controller_->offerKey(event)) {
        event->accept();
        return;
    }
    OverlayLayer::keyPressEvent(event);
}
