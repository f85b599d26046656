/*
 * Keeps the tree of screens and leads appearance, rotation, keys and unhandled touches through it.
 * changeAppearance() sets the state, calls the will methods, takes the shown children along and
 * leaves the did methods to settleAppearance(), at once or after the animation. addChild() only
 * ties a child to its parent; showChild() makes it appear along with it. present() and dismiss()
 * hand the work to a PresentationLayer or popover.
 */
#include "platform/ui/view_controller.h"

#include <QKeyEvent>
#include <QTimer>

#include "platform/foundation/localization.h"
#include "platform/ui/animation.h"
#include "platform/ui/navigation_controller.h"
#include "platform/ui/popover.h"
#include "platform/ui/presentation_layer.h"

ViewController::ViewController(QObject* parent) : QObject(parent) {}

ViewController::~ViewController() {
    if (m_parentController) {
        m_parentController->m_children.removeOne(this);
        m_parentController->m_shownChildren.removeOne(this);
    }
    // The list is emptied and the parent pointer cleared first, so a child's destructor does not
    // reach back into this one. The view of a child that lives on is taken out, or it could be
    // deleted inside m_view.
    for (ViewController* child : std::exchange(m_children, {})) {
        child->m_parentController = nullptr;
        if (child->m_adopted) {
            delete child;
        } else if (child->m_view) {
            child->m_view->hide();
            child->m_view->setParent(nullptr);
        }
    }
    // The edit button may be among the items. These are all QPointers, so what is deleted here
    // reads as null below and is not deleted twice.
    for (const auto& item : m_leftItems + m_rightItems) delete item;
    delete m_titleView;
    delete m_editButton;
    if (m_view) m_view->m_controller = nullptr;
    delete m_view;
}

View* ViewController::view() {
    if (!m_view) {
        // loadView() must not call view(): m_view is still null, and it would recurse without end.
        // viewDidLoad() may, as m_view is set by then.
        m_view = loadView();
        m_view->m_controller = this;
        viewDidLoad();
    }
    return m_view;
}

View* ViewController::loadView() {
    auto* view = new View;
    view->setBackground(ColorRole::Pane);
    return view;
}

void ViewController::setTitle(const QString& title) {
    if (m_title == title) return;
    m_title = title;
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
    replaceItems(m_leftItems, items);
    emit barChanged();
}

void ViewController::setRightItems(const QList<QWidget*>& items) {
    replaceItems(m_rightItems, items);
    emit barChanged();
}

void ViewController::setTitleView(QWidget* view) {
    if (m_titleView && m_titleView != view) m_titleView->deleteLater();
    m_titleView = view;
    emit barChanged();
}

void ViewController::setHidesNavigationBar(bool hides) {
    if (m_hidesNavigationBar == hides) return;
    m_hidesNavigationBar = hides;
    emit barChanged();
}

Button* ViewController::editButton() {
    if (!m_editButton) {
        m_editButton = new Button(localized("Edit"), ButtonStyle::Bar);
        connect(m_editButton, &Button::tapped, this, [this] { setEditing(!m_editing); });
    }
    return m_editButton;
}

// An override has to call this one: the edit button toggles from m_editing, which is set only
// here.
void ViewController::setEditing(bool editing) {
    m_editing = editing;
    if (!m_editButton) return;
    m_editButton->setTitle(editing ? localized("Done") : localized("Edit"));
    m_editButton->setActive(editing);
}

void ViewController::setPreferredSize(const QSize& size) {
    if (m_preferredSize == size) return;
    m_preferredSize = size;
    emit preferredSizeChanged();
}

NavigationController* ViewController::navigationController() const {
    for (ViewController* above = m_parentController; above; above = above->m_parentController) {
        if (auto* navigation = qobject_cast<NavigationController*>(above)) return navigation;
    }
    return nullptr;
}

Orientation ViewController::orientation() {
    return orientationOf(view());
}

// Without a window or a controller, or if that controller is already up and not closing, nothing
// happens and done is not called. m_presented remembers only the latest one.
void ViewController::present(ViewController* controller, Presentation style, std::function<void()> done) {
    QWidget* window = OverlayLayer::windowFor(view());
    if (!window || !controller) return;
    // It may still be on its way out from the last time.
    if (PresentationLayer* last = controller->m_layer) {
        if (!last->isClosing()) return;
        delete last;
    }
    m_presented = controller;
    (new PresentationLayer(window, controller, style))->present(std::move(done));
}

void ViewController::dismiss(std::function<void()> done) {
    if (m_presented && m_presented->m_layer && !m_presented->m_layer->isClosing()) {
        m_presented->m_layer->dismiss(std::move(done));
        return;
    }
    // Nothing of its own is open, or it is already closing, so the nearest layer or visible
    // popover is looked for, from this controller upwards. For a screen on a navigation controller
    // in a form sheet, that closes the whole sheet. If none is found, done is not called.
    for (ViewController* above = this; above; above = above->m_parentController) {
        if (above->m_layer) return above->m_layer->dismiss(std::move(done));
        if (above->m_popover && above->m_popover->isVisible()) {
            above->m_popover->dismiss();
            if (done) done();
            return;
        }
    }
}

ViewController* ViewController::presented() const {
    return m_presented && m_presented->m_layer && !m_presented->m_layer->isClosing() ? m_presented : nullptr;
}

bool ViewController::isInPresentation() const {
    for (const ViewController* above = this; above; above = above->m_parentController) {
        if (above->m_layer) return true;
    }
    return false;
}

QList<ViewController*> ViewController::findPresenting() {
    QList<ViewController*> found;
    if (presented()) found.append(this);
    for (ViewController* child : m_children) found += child->findPresenting();
    return found;
}

void ViewController::addChild(ViewController* child, QWidget* container) {
    if (child->m_parentController && child->m_parentController != this) child->m_parentController->removeChild(child);
    if (!child->parent()) {
        child->setParent(this);
        child->m_adopted = true;
    }
    // Set before view() is called below, so that loadView() and viewDidLoad() can already find the
    // navigation controller.
    child->m_parentController = this;
    if (!m_children.contains(child)) m_children.append(child);
    if (container) child->view()->setParent(container);
}

void ViewController::showChild(ViewController* child, int duration) {
    if (!m_children.contains(child) || m_shownChildren.contains(child)) return;
    // Remembered even while this controller is hidden; changeAppearance() then brings the child
    // along when this one appears.
    m_shownChildren.append(child);
    if (isVisible()) child->changeAppearance(true, duration);
}

void ViewController::hideChild(ViewController* child, int duration) {
    if (m_shownChildren.removeOne(child)) child->changeAppearance(false, duration);
}

void ViewController::removeChild(ViewController* child, int duration) {
    if (!m_children.contains(child)) return;
    hideChild(child, duration);
    m_children.removeOne(child);
    child->m_parentController = nullptr;
    // Settling comes before the view is hidden and taken out, so a viewDidDisappear() that is
    // still due runs with the view in place. With the child as the timer's context, this does not
    // run if the child is deleted earlier.
    auto leave = [child] {
        if (child->m_parentController) return;  // it came back meanwhile
        child->settleAppearance();
        if (child->m_view) {
            child->m_view->hide();
            child->m_view->setParent(nullptr);
        }
        if (child->m_adopted) child->deleteLater();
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
    m_appearance = appear ? Appearance::Appearing : Appearance::Disappearing;
    // Tells a timer that it is out of date. If a first showing takes 300 ms and is reversed after
    // 100, the serial goes from 1 to 2: the first timer finds 2 and does nothing, the second calls
    // viewDidDisappear(), and viewDidAppear() is left out.
    const int serial = ++m_appearanceSerial;
    appear ? viewWillAppear() : viewWillDisappear();
    // A copy, because the will methods may show or hide children.
    for (ViewController* child : QList(m_shownChildren)) child->changeAppearance(appear, duration);
    if (duration > 0 && animation::isEnabled()) {
        QTimer::singleShot(duration, this, [this, serial] {
            if (serial == m_appearanceSerial) settleAppearance();
        });
    } else {
        settleAppearance();
    }
}

// Children settle before their parent. Once Visible or Hidden, another call changes nothing, so a
// child's own timer may still fire afterwards.
void ViewController::settleAppearance() {
    for (ViewController* child : QList(m_shownChildren)) child->settleAppearance();
    if (m_appearance == Appearance::Appearing) {
        m_appearance = Appearance::Visible;
        viewDidAppear();
    } else if (m_appearance == Appearance::Disappearing) {
        m_appearance = Appearance::Hidden;
        viewDidDisappear();
    }
}

// Reaches children that are not shown too, but a controller without a view stops it for itself and
// everything below.
void ViewController::rotate(Orientation orientation, bool done) {
    if (!m_view) return;
    done ? viewDidRotate(orientation) : viewWillRotate(orientation);
    for (ViewController* child : QList(m_children)) child->rotate(orientation, done);
}

bool ViewController::offerKey(QKeyEvent* event) {
    // The child shown last is asked first, and its own children before it; the first true ends the
    // search.
    for (int i = m_shownChildren.size() - 1; i >= 0; --i) {
        if (m_shownChildren[i]->offerKey(event)) return true;
    }
    return keyPressed(event);
}

// Starts at the parent of the view. Delivering to m_view itself would bring the touch back here
// through passOn(), without end.
void ViewController::touchesBegan(const TouchEvent& event) {
    if (m_view) m_view->passToParent(View::Phase::Began, event);
}

void ViewController::touchesMoved(const TouchEvent& event) {
    if (m_view) m_view->passToParent(View::Phase::Moved, event);
}

void ViewController::touchesEnded(const TouchEvent& event) {
    if (m_view) m_view->passToParent(View::Phase::Ended, event);
}

void ViewController::touchesCancelled(const TouchEvent& event) {
    if (m_view) m_view->passToParent(View::Phase::Cancelled, event);
}
