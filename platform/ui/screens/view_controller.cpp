#include "platform/ui/screens/view_controller.h"

#include <QKeyEvent>
#include <QTimer>

#include "platform/foundation/localization.h"
#include "platform/foundation/main_thread.h"
#include "platform/ui/animation.h"
#include "platform/ui/controls/single_tap_button.h"
#include "platform/ui/layers/popover.h"
#include "platform/ui/layers/presentation_layer.h"
#include "platform/ui/screens/navigation_controller.h"

ViewController::ViewController(QObject* parent) : QObject(parent) {
    MainThread::assertCurrent();
}

ViewController::~ViewController() {
    if (parentController_) {
        parentController_->children_.removeOne(this);
        parentController_->shownChildren_.removeOne(this);
    }
    for (ViewController* child : std::exchange(children_, {})) {
        child->parentController_ = nullptr;
        if (child->adopted_) {
            delete child;
        } else if (child->view_) {
            child->view_->hide();
            child->view_->setParent(nullptr);
        }
    }
    for (const auto& item : leftItems_ + rightItems_) delete item;
    delete titleView_;
    delete editButton_;
    if (view_) view_->controller_ = nullptr;
    delete view_;
}

View* ViewController::view() {
    if (!view_) {
        view_ = loadView();
        view_->controller_ = this;
        viewDidLoad();
    }
    return view_;
}

View* ViewController::loadView() {
    auto* view = new View;
    view->setBackground(ColorRole::Pane);
    return view;
}

void ViewController::setTitle(const QString& title) {
    if (title_ == title) return;
    title_ = title;
    emit titleChanged(title);
    emit barChanged();
}

namespace {

// Replaced items go, unless they are among the new ones.
void replaceItems(QList<QPointer<QWidget>>& items, const QList<QWidget*>& with) {
    for (const auto& item : items) {
        if (!item || with.contains(item.data())) continue;
        item->hide();
        item->deleteLater();  // its own tap may have brought the change
    }
    items.clear();
    for (QWidget* item : with) {
        if (item) items.append(item);
    }
}

}  // namespace

void ViewController::setLeftItems(const QList<QWidget*>& items) {
    replaceItems(leftItems_, items);
    emit barChanged();
}

void ViewController::setRightItems(const QList<QWidget*>& items) {
    replaceItems(rightItems_, items);
    emit barChanged();
}

void ViewController::setTitleView(QWidget* view) {
    if (titleView_ && titleView_ != view) titleView_->deleteLater();
    titleView_ = view;
    emit barChanged();
}

void ViewController::setHidesNavigationBar(bool hides) {
    if (hidesNavigationBar_ == hides) return;
    hidesNavigationBar_ = hides;
    emit barChanged();
}

Button* ViewController::editButton() {
    if (!editButton_) {
        editButton_ = new SingleTapButton(localized("Edit"), ButtonStyle::Bar);
        connect(editButton_, &Button::tapped, this, [this] { setEditing(!editing_); });
    }
    return editButton_;
}

void ViewController::setEditing(bool editing) {
    editing_ = editing;
    if (!editButton_) return;
    editButton_->setTitle(editing ? localized("Done") : localized("Edit"));
    editButton_->setActive(editing);
}

void ViewController::setPreferredSize(const QSize& size) {
    if (preferredSize_ == size) return;
    preferredSize_ = size;
    emit preferredSizeChanged();
}

NavigationController* ViewController::navigationController() const {
    for (ViewController* above = parentController_; above; above = above->parentController_) {
        if (auto* navigation = qobject_cast<NavigationController*>(above)) return navigation;
    }
    return nullptr;
}

// Its navigation, as long as that shows it.
NavigationController* ViewController::navigationInFront() const {
    NavigationController* navigation = navigationController();
    const ViewController* screen = this;
    while (navigation && screen->parentController_ != navigation) screen = screen->parentController_;
    return navigation && navigation->top() == screen ? navigation : nullptr;
}

void ViewController::goTo(ViewController* next) {
    if (NavigationController* navigation = navigationInFront()) {
        navigation->push(next);
    } else if (!next->parent()) {
        next->deleteLater();
    }
}

void ViewController::goBack() {
    if (NavigationController* navigation = navigationInFront()) navigation->pop();
}

Orientation ViewController::orientation() {
    return orientationOf(view());
}

void ViewController::present(ViewController* controller, Presentation style, std::function<void()> done) {
    QWidget* window = OverlayLayer::windowFor(view());
    if (!window || !controller) return;
    // It may still be on its way out from the last time.
    if (PresentationLayer* last = controller->layer_) {
        if (!last->isClosing()) return;
        delete last;
    }
    presented_ = controller;
    (new PresentationLayer(window, controller, style))->present(std::move(done));
}

void ViewController::dismiss(std::function<void()> done) {
    if (presented_ && presented_->layer_ && !presented_->layer_->isClosing()) {
        presented_->layer_->dismiss(std::move(done));
        return;
    }
    for (ViewController* above = this; above; above = above->parentController_) {
        if (above->layer_) return above->layer_->dismiss(std::move(done));
        if (above->popover_ && above->popover_->isVisible()) {
            above->popover_->dismiss();
            if (done) done();
            return;
        }
    }
}

ViewController* ViewController::presented() const {
    return presented_ && presented_->layer_ && !presented_->layer_->isClosing() ? presented_ : nullptr;
}

bool ViewController::isInPresentation() const {
    for (const ViewController* above = this; above; above = above->parentController_) {
        if (above->layer_) return true;
    }
    return false;
}

QList<ViewController*> ViewController::findPresenting() {
    QList<ViewController*> found;
    if (presented()) found.append(this);
    for (ViewController* child : children_) found += child->findPresenting();
    return found;
}

void ViewController::addChild(ViewController* child, QWidget* container) {
    if (child->parentController_ && child->parentController_ != this) child->parentController_->removeChild(child);
    if (!child->parent()) {
        child->setParent(this);
        child->adopted_ = true;
    }
    child->parentController_ = this;
    if (!children_.contains(child)) children_.append(child);
    if (container) child->view()->setParent(container);
}

void ViewController::showChild(ViewController* child, int duration) {
    if (!children_.contains(child) || shownChildren_.contains(child)) return;
    shownChildren_.append(child);
    if (isVisible()) child->changeAppearance(true, duration);
}

void ViewController::hideChild(ViewController* child, int duration) {
    if (shownChildren_.removeOne(child)) child->changeAppearance(false, duration);
}

void ViewController::removeChild(ViewController* child, int duration) {
    if (!children_.contains(child)) return;
    hideChild(child, duration);
    children_.removeOne(child);
    child->parentController_ = nullptr;
    auto leave = [child] {
        if (child->parentController_) return;  // it came back meanwhile
        child->settleAppearance();
        if (child->view_) {
            child->view_->hide();
            child->view_->setParent(nullptr);
        }
        if (child->adopted_) child->deleteLater();
    };
    if (duration > 0 && animation::isEnabled()) {
        QTimer::singleShot(duration, child, leave);
    } else {
        leave();
    }
}

void ViewController::changeAppearance(bool appear, int duration) {
    if (appear == isVisible()) return;
    view();
    appearance_ = appear ? Appearance::Appearing : Appearance::Disappearing;
    const int serial = ++appearanceSerial_;
    view_->setLeaving(!appear);
    appear ? viewWillAppear() : viewWillDisappear();
    for (ViewController* child : QList(shownChildren_)) child->changeAppearance(appear, duration);
    if (duration > 0 && animation::isEnabled()) {
        QTimer::singleShot(duration, this, [this, serial] {
            if (serial == appearanceSerial_) settleAppearance();
        });
    } else {
        settleAppearance();
    }
}

void ViewController::settleAppearance() {
    for (ViewController* child : QList(shownChildren_)) child->settleAppearance();
    if (appearance_ == Appearance::Appearing) {
        appearance_ = Appearance::Visible;
        viewDidAppear();
    } else if (appearance_ == Appearance::Disappearing) {
        appearance_ = Appearance::Hidden;
        viewDidDisappear();
    }
}

void ViewController::rotate(Orientation orientation, bool done) {
    if (!view_) return;
    done ? viewDidRotate(orientation) : viewWillRotate(orientation);
    for (ViewController* child : QList(children_)) child->rotate(orientation, done);
}

bool ViewController::offerKey(QKeyEvent* event) {
    for (int i = shownChildren_.size() - 1; i >= 0; --i) {
        if (shownChildren_[i]->offerKey(event)) return true;
    }
    return keyPressed(event);
}

void ViewController::touchesBegan(const TouchEvent& event) {
    if (view_) view_->passToParent(View::Phase::Began, event);
}

void ViewController::touchesMoved(const TouchEvent& event) {
    if (view_) view_->passToParent(View::Phase::Moved, event);
}

void ViewController::touchesEnded(const TouchEvent& event) {
    if (view_) view_->passToParent(View::Phase::Ended, event);
}

void ViewController::touchesCancelled(const TouchEvent& event) {
    if (view_) view_->passToParent(View::Phase::Cancelled, event);
}
