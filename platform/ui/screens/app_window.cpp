#include "platform/ui/screens/app_window.h"

#include <QCoreApplication>
#include <QKeyEvent>

#include "platform/ui/accessibility.h"
#include "platform/ui/layers/presentation_layer.h"
#include "platform/ui/touch/scroll_view.h"
#include "platform/ui/touch/touch_router.h"

namespace {

QPointer<AppWindow> first;

}  // namespace

AppWindow::AppWindow(QWidget* parent) : View(parent) {
    if (!first) first = this;
    installAccessibility();
    // Not WA_OpaquePaintEvent: Qt 6.4 may draw an opaque window that OpenGL has been in without the opaque screens in
    // front.
    setAttribute(Qt::WA_NoSystemBackground);
    setBackground(ColorRole::Background);
    setMinimumSize(240, 100);  // a phone held sideways, less its keyboard
}

AppWindow::~AppWindow() {
    setRoot(nullptr);
}

AppWindow* AppWindow::main() {
    return first;
}

void AppWindow::setRoot(ViewController* controller) {
    if (root_ == controller) return;
    if (root_) {
        root_->changeAppearance(false, 0);
        if (root_->isViewLoaded()) {
            root_->view()->hide();
            root_->view()->setParent(nullptr);
        }
        if (root_->parent() == this) root_->deleteLater();
    }
    root_ = controller;
    if (!controller) return;
    if (!controller->parent()) controller->setParent(this);
    controller->view()->setParent(this);
    controller->view()->setGeometry(rect());
    controller->view()->lower();
    controller->view()->show();
    if (isVisible()) PresentationLayer::updateAppearances(this, 0);
}

void AppWindow::layoutChildren() {
    const Orientation orientation = width() > height() ? Orientation::Landscape : Orientation::Portrait;
    const bool turned = orientation != orientation_;
    orientation_ = orientation;
    auto tellAll = [&](bool done) {
        if (root_) root_->rotate(orientation, done);
        for (OverlayLayer* layer : OverlayLayer::layersIn(this)) {
            auto* presentation = qobject_cast<PresentationLayer*>(layer);
            if (presentation && presentation->content()) presentation->content()->rotate(orientation, done);
        }
    };
    // A finger that rests while the device is turned comes to lie elsewhere, and means nothing by that. A keyboard on
    // the screen only takes some of the height.
    if (turned && root_ && root_->view()->width() != width()) TouchRouter::instance().letGo(this, true);
    if (turned) tellAll(false);
    if (root_) root_->view()->setGeometry(rect());
    for (OverlayLayer* layer : OverlayLayer::layersIn(this)) layer->setGeometry(rect());
    if (!turned) return;
    tellAll(true);
    emit rotated(orientation);
}

void AppWindow::showEvent(QShowEvent* event) {
    if (!event->spontaneous()) PresentationLayer::updateAppearances(this, 0);
}

void AppWindow::hideEvent(QHideEvent* event) {
    // Minimized isn't gone.
    if (!event->spontaneous() && root_) root_->changeAppearance(false, 0);
}

// A field that ended its editing has left the keyboard to nobody; it still belongs to what lies on top.
void AppWindow::keyPressEvent(QKeyEvent* event) {
    if (OverlayLayer* layer = OverlayLayer::frontIn(this)) {
        QCoreApplication::sendEvent(layer, event);
        return;
    }
    if (root_ && root_->offerKey(event)) return;
    ScrollView::offerKey(this, event);
}

bool AppWindow::focusNextPrevChild(bool next) {
    if (OverlayLayer* layer = OverlayLayer::frontIn(this)) {
        layer->setFocus(next ? Qt::TabFocusReason : Qt::BacktabFocusReason);
        return true;
    }
    // Screens that wait beside the window for a finger to bring them back are passed over.
    const QWidget* first = nullptr;
    while (View::focusNextPrevChild(next)) {
        const QWidget* found = focusWidget();
        if (!found || found == first) return true;
        const int left = found->mapTo(this, QPoint()).x();
        if (left < width() && left + found->width() > 0) return true;
        if (!first) first = found;
    }
    return false;
}
