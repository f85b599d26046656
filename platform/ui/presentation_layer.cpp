#include "platform/ui/presentation_layer.h"

#include <QKeyEvent>

#include "platform/ui/app_window.h"

PresentationLayer::PresentationLayer(QWidget* window, ViewController* controller, Presentation style)
    : OverlayLayer(window, Level::Screen), m_controller(controller), m_style(style), m_card(new View(this)) {
    if (!controller->parent()) {
        controller->setParent(this);
        m_adopted = true;
    }
    controller->m_layer = this;
    m_card->setBackground(style == Presentation::FullScreen ? ColorRole::Background : ColorRole::Pane);
    setDimming(style == Presentation::FullScreen ? 0 : 0.5);
    controller->view()->setParent(m_card);
    controller->view()->show();
    connect(controller, &ViewController::preferredSizeChanged, this, &View::setNeedsLayout);
}

PresentationLayer::~PresentationLayer() {
    // Before its view, so that it can save the views of screens that live on.
    if (m_adopted) delete m_controller;
    if (m_controller && m_controller->isViewLoaded() && m_card->isAncestorOf(m_controller->view())) {
        m_controller->view()->hide();
        m_controller->view()->clipToRadius(0);
        m_controller->view()->setParent(nullptr);  // it may be shown again
    }
}

void PresentationLayer::present(std::function<void()> done) {
    open(animation::slide);
    updateAppearances(window(), animation::slide);
    if (done)
        animation::run(
            this, "done", animation::slide, [](double) {}, std::move(done));
}

void PresentationLayer::dismiss(std::function<void()> done) {
    if (isClosing()) return;
    // What was presented from here goes with it.
    for (ViewController* inside : m_controller->findPresenting()) {
        if (inside->m_presented && inside->m_presented->m_layer) inside->m_presented->m_layer->dismiss({});
    }
    m_done = std::move(done);
    close(animation::slide);
    if (QWidget* window = parentWidget()) updateAppearances(window, animation::slide);
}

void PresentationLayer::gone() {
    if (m_controller) {
        m_controller->settleAppearance();
        m_controller->m_layer = nullptr;
    }
    if (m_done) std::exchange(m_done, {})();
}

void PresentationLayer::updateAppearances(QWidget* window, int duration) {
    QList<std::pair<ViewController*, bool>> changes;
    bool covered = false;
    const QList<OverlayLayer*> layers = layersIn(window);
    for (auto it = layers.rbegin(); it != layers.rend(); ++it) {
        auto* layer = qobject_cast<PresentationLayer*>(*it);
        if (!layer || !layer->m_controller) continue;
        changes.append({layer->m_controller, !covered && !layer->isClosing()});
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
    if (m_style == Presentation::FullScreen || width() < measure::narrow) return rect();
    QSize size = m_controller ? m_controller->preferredSize() : QSize();
    if (size.isEmpty()) size = {540, std::clamp(height() * 3 / 4, 620, 860)};
    size = size.boundedTo(this->size() - QSize(2, 2) * measure::margin);
    return {QPoint((width() - size.width()) / 2, (height() - size.height()) / 2), size};
}

void PresentationLayer::appear(double part) {
    m_part = part;
    const QRect place = this->place();
    m_card->move(place.x(), int(std::lround(height() + (place.y() - height()) * part)));
}

void PresentationLayer::layoutChildren() {
    const QRect place = this->place();
    m_card->resize(place.size());
    m_card->setCornerRadius(place == rect() ? 0 : measure::radius);
    appear(m_part);
    if (!m_controller || !m_controller->isViewLoaded()) return;
    m_controller->view()->setGeometry(m_card->rect());
    m_controller->view()->clipToRadius(place == rect() ? 0 : measure::radius);
}

void PresentationLayer::escape() {
    if (m_style == Presentation::FormSheet) dismiss({});
}

void PresentationLayer::keyPressEvent(QKeyEvent* event) {
    if (m_controller && m_controller->offerKey(event)) {
        event->accept();
        return;
    }
    OverlayLayer::keyPressEvent(event);
}
