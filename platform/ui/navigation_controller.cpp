/*
 * Keeps a list of screens, shows the last one below a bar and slides between them. Pushing,
 * popping and setting the stack all go through change(), which compares the old list with the new
 * one, moves the views, adds or removes the child controllers and then brings the bar up to date.
 * The swipe moves the two upper views by hand in peelTo(), and back() or settleBack() carries on
 * from where they are. A stack can be set before the view exists; viewDidLoad() then runs it
 * through change() once more. The bar only borrows its buttons and title view from the screen it
 * shows.
 */
#include "platform/ui/navigation_controller.h"

#include <QKeyEvent>
#include <QPainter>
#include <QTimer>

#include "platform/foundation/localization.h"
#include "platform/ui/animation.h"
#include "platform/ui/gestures.h"
#include "platform/ui/label.h"
#include "platform/ui/scroll_view.h"

namespace {

constexpr int edge = 24;  // where the swipe back begins

}  // namespace

NavigationBar::NavigationBar(QWidget* parent)
    : View(parent), m_back(new Button("back", localized("Back"), ButtonStyle::Bar, this)), m_title(new Label(this)) {
    m_title->setTextStyle(TextStyle::Title);
    m_title->setAlignment(Qt::AlignCenter);
    m_back->hide();
    setBackground(ColorRole::Pane);
}

void NavigationBar::setTranslucent(bool translucent) {
    m_translucent = translucent;
    // Without a value the bar goes back to the colours it has from the theme.
    setColors(translucent ? std::optional(Theme::current().palette().overFilm()) : std::nullopt);
}

QSize NavigationBar::sizeHint() const {
    return {320, measure::bar};
}

void NavigationBar::clear() {
    if (!m_controller) return;
    // They belong to the screen, and must outlive this bar with it.
    QList<QPointer<QWidget>> items = m_controller->leftItems() + m_controller->rightItems();
    items.append(m_controller->titleView());
    for (const auto& item : items) {
        // A button that has moved to another parent in the meantime is left there.
        if (!item || item->parentWidget() != this) continue;
        item->hide();
        item->setParent(nullptr);
    }
    m_controller = nullptr;
}

void NavigationBar::show(ViewController* controller, const QString& backTitle, bool hasBack) {
    // The same controller comes again whenever its title or buttons change. Its items then stay in
    // the bar, and only new ones are taken in.
    if (m_controller != controller) clear();
    m_controller = controller;
    // A screen's own left buttons take the place of the back button, even if there is a way back.
    m_hasBack = hasBack && controller && controller->leftItems().isEmpty();
    m_back->setTitle(backTitle);
    m_back->setVisible(m_hasBack);
    m_title->setText(controller ? controller->title() : QString());
    if (controller) {
        QList<QPointer<QWidget>> items = controller->leftItems() + controller->rightItems();
        items.append(controller->titleView());
        for (const auto& item : items) {
            if (!item) continue;
            // Qt hides a widget when its parent changes, hence the show() after it.
            if (item->parentWidget() != this) item->setParent(this);
            item->show();
        }
        m_title->setVisible(!controller->titleView());
    }
    setNeedsLayout();
}

void NavigationBar::layoutChildren() {
    if (!m_controller) return;
    constexpr int gap = measure::unit;
    const int height = measure::bar;
    int left = gap, right = width() - gap;
    // Puts an item at the free end of its side and moves that end inwards by the item's width. The
    // first left item is thus the leftmost, and the first right item the rightmost.
    auto place = [&](QWidget* item, bool atLeft, int most) {
        const QSize hint = item->sizeHint();
        const int itemWidth = std::min(hint.width(), most);
        const int itemHeight = std::min(hint.height(), height);
        item->setGeometry(atLeft ? left : right - itemWidth, (height - itemHeight) / 2, itemWidth, itemHeight);
        atLeft ? left += itemWidth : right -= itemWidth;
    };
    for (const auto& item : m_controller->leftItems()) {
        if (item && !item->isHidden()) place(item, true, width() / 2);
    }
    for (const auto& item : m_controller->rightItems()) {
        if (item && !item->isHidden()) place(item, false, width() / 2);
    }
    const int titleWidth = m_title->sizeHint().width();
    if (m_hasBack) {
        // The title counts more than where one came from.
        const int room = std::max(measure::touch, std::min((width() - titleWidth) / 2 - 2 * gap, width() / 3));
        // A button wider than the room isn't squeezed into it but cut down to measure::touch. The
        // room is at most a third of the bar, 110 in one 330 wide, and never less than
        // measure::touch.
        const bool fits = m_back->sizeHint().width() <= room;
        place(m_back, true, fits ? room : measure::touch);
    }
    left += 2 * gap;
    right -= 2 * gap;
    if (QWidget* title = m_controller->titleView()) {
        const QSize size = title->sizeHint().boundedTo({right - left, height});
        title->setGeometry(left + (right - left - size.width()) / 2, (height - size.height()) / 2, size.width(),
                           size.height());
        return;
    }
    // In the middle of the bar if it fits there, else in the middle of what is left.
    const int half = std::min(width() / 2 - left, right - width() / 2);
    // The title is centred if the narrower side has room for half of it. In a bar 400 wide with
    // 100 to 360 free, half is 100: a title of 200 lies in the middle, one of 240 gets all from
    // 100 to 360.
    if (titleWidth <= 2 * half) {
        m_title->setGeometry(width() / 2 - half, 0, 2 * half, height);
    } else {
        m_title->setGeometry(left, 0, std::max(0, right - left), height);
    }
}

void NavigationBar::paintEvent(QPaintEvent* event) {
    View::paintEvent(event);
    if (m_translucent) return;
    QPainter(this).fillRect(QRectF(0, height() - 1, width(), 1), ThemeColor(ColorRole::Line).in(this));
}

NavigationController::NavigationController(ViewController* root, QObject* parent) : ViewController(parent) {
    if (root) setStack({root});
}

NavigationController::~NavigationController() {
    // The handler of destroyed() uses m_stack, which no longer exists when the base class takes
    // the children down.
    for (ViewController* controller : m_stack) disconnect(controller, nullptr, this, nullptr);
    if (m_bar) m_bar->clear();
}

View* NavigationController::loadView() {
    auto* view = new View;
    view->setBackground(ColorRole::Pane);
    m_container = new View(view);
    // Made after the container and so painted above it, which a translucent bar needs, since the
    // screen reaches under it.
    m_bar = new NavigationBar(view);
    connect(m_bar->backButton(), &Button::tapped, this, &NavigationController::back);
    auto* swipe = new PanRecognizer(m_container, Qt::Horizontal);
    swipe->mayBegin = [this](QPointF start, QPointF offset) {
        return start.x() < edge && offset.x() > 0 && canGoBack();
    };
    connect(swipe, &PanRecognizer::panMoved, this, [this](QPointF way) { peelTo(way.x()); });
    connect(swipe, &PanRecognizer::panEnded, this, [this](QPointF velocity) {
        // Far means past the middle. With one screen nothing has been peeled off, so the swipe
        // counts as far and leads to the root's way back. In a container 400 wide, a screen let go
        // at 250 goes back unless flung to the left; at 100 it needs a fling to the right.
        const bool far = !top() || top()->view()->x() > m_container->width() / 2 || m_stack.size() == 1;
        if (velocity.x() > 300 || (far && velocity.x() > -300)) {
            back();
        } else {
            settleBack();
        }
    });
    connect(swipe, &PanRecognizer::panCancelled, this, &NavigationController::settleBack);
    return view;
}

void NavigationController::viewDidLoad() {
    // Taking the list out first makes the old stack empty, so that the top screen counts as new:
    // its view is put into the container without a slide, and topChanged() is emitted again.
    change(std::exchange(m_stack, {}), false);
}

NavigationBar* NavigationController::bar() {
    // Loads the view if need be, because loadView() makes the bar.
    view();
    return m_bar;
}

ViewController* NavigationController::top() const {
    return m_stack.isEmpty() ? nullptr : m_stack.last();
}

ViewController* NavigationController::root() const {
    return m_stack.isEmpty() ? nullptr : m_stack.first();
}

void NavigationController::push(ViewController* controller, bool animated) {
    // A screen can be on the stack only once; change() tells forward from back by whether the new
    // top was there before.
    if (!controller || m_stack.contains(controller)) return;
    change(m_stack + QList{controller}, animated);
}

void NavigationController::pop(bool animated) {
    if (m_stack.size() > 1) change(m_stack.first(m_stack.size() - 1), animated);
}

void NavigationController::popTo(ViewController* controller, bool animated) {
    const int place = m_stack.indexOf(controller);
    // With A, B and C on the stack, going to B finds place 1 and keeps the first two. A controller
    // that isn't on the stack changes nothing.
    if (place >= 0) change(m_stack.first(place + 1), animated);
}

void NavigationController::popToRoot(bool animated) {
    if (m_stack.size() > 1) change(m_stack.first(1), animated);
}

void NavigationController::setStack(const QList<ViewController*>& controllers) {
    change(controllers, false);
}

// Everything is as it will be when this returns; only pictures are still on their way.
void NavigationController::change(const QList<ViewController*>& stack, bool animated) {
    ViewController* before = top();
    // The new list is in force from here on, so that top() and whatever is called below already
    // see it. The old one is kept to find out who came and who went.
    const QList<ViewController*> old = std::exchange(m_stack, stack);
    for (ViewController* controller : stack) {
        if (old.contains(controller) && children().contains(controller)) continue;
        addChild(controller);
        connect(controller, &ViewController::barChanged, this, &NavigationController::updateBar);
        connect(controller, &ViewController::preferredSizeChanged, this, &NavigationController::updatePreferredSize);
        // A screen can also be deleted from elsewhere; its pointer then leaves the list. It is
        // only compared here, since the object is nearly gone.
        connect(controller, &QObject::destroyed, this, [this, controller] { m_stack.removeOne(controller); });
    }
    ViewController* now = top();
    const int duration = animated && isVisible() && isViewLoaded() ? animation::slide : 0;
    if (isViewLoaded()) {
        QWidget* focus = view()->window()->focusWidget();
        if (before && now != before && before->isViewLoaded() && focus && before->view()->isAncestorOf(focus)) {
            // Who walks through a list with keys goes on in the next one; a keyboard on the screen goes away.
            auto* list = now && qobject_cast<ScrollView*>(focus) ? now->view()->findChild<ScrollView*>() : nullptr;
            focus->clearFocus();
            // Later, because the next screen's view may not be in the container or visible yet.
            // The list is the timer's context, so nothing happens if it is deleted before.
            if (list) QTimer::singleShot(0, list, [list] { list->setFocus(); });
        }
        if (now != before || (now && now->view()->parentWidget() != m_container)) {
            // Back means that the new top was already on the old stack. From A, B, C to A, C
            // leaves to the right and A comes from a third of the width on the left.
            const bool forward = !old.contains(now);
            const int width = m_container->width();
            if (before && before != now && before->isViewLoaded()) {
                View* leaving = before->view();
                if (forward) leaving->lower();
                // Forward in a container 390 wide, the old view goes to -130 underneath while the
                // new one comes over it from 390. It is hidden only at the end, so that it is seen
                // during the slide.
                animation::moveTo(leaving, m_container->rect().translated(forward ? -width / 3 : width, 0), duration,
                                  [leaving] { leaving->hide(); });
            }
            if (now) {
                View* coming = now->view();
                if (coming->parentWidget() != m_container) coming->setParent(m_container);
                // One that is on its way already goes on from where it is.
                if (coming->isHidden()) {
                    coming->setGeometry(m_container->rect().translated(forward ? width : -width / 3, 0));
                }
                forward ? coming->raise() : coming->lower();
                coming->show();
                animation::moveTo(coming, m_container->rect(), duration);
            }
        }
    }
    for (ViewController* controller : old) {
        if (stack.contains(controller)) continue;
        // All connections go, or a screen that is pushed again later would be connected twice. The
        // bar gives the screen's items back before the controller is removed.
        disconnect(controller, nullptr, this, nullptr);
        if (m_bar && m_bar->shows(controller)) m_bar->clear();
        removeChild(controller, duration);
    }
    // Only for a screen that is now covered. One that has left the stack was dealt with by
    // removeChild() above.
    if (before && before != now && stack.contains(before)) hideChild(before, duration);
    if (now) showChild(now, duration);
    updateBar();
    updatePreferredSize();
    // Last, so that listeners find the stack, the bar and the size in their new state.
    if (now != before) emit topChanged(now);
}

void NavigationController::updatePreferredSize() {
    const QSize size = top() ? top()->preferredSize() : QSize();
    // An empty size stays empty instead of becoming the bar's height, so that a layer around it
    // still chooses its own. A screen of 480 by 400 asks for 400 plus the bar.
    setPreferredSize(size.isEmpty() ? QSize() : size + QSize(0, isBarShown() ? measure::bar : 0));
}

bool NavigationController::isBarShown() const {
    return !m_barHidden && top() && !top()->hidesNavigationBar();
}

bool NavigationController::canGoBack() const {
    return m_stack.size() > 1 || m_rootBack;
}

void NavigationController::updateBar() {
    if (!m_bar || !top()) return;
    QString backTitle = m_rootBackTitle;
    // The back button is named after the screen below. The root's title serves only when there is
    // a single screen, and "Back" when the title is empty.
    if (m_stack.size() > 1) backTitle = m_stack[m_stack.size() - 2]->title();
    m_bar->show(top(), backTitle.isEmpty() ? localized("Back") : backTitle, canGoBack());
    // True when the bar's state differs from the wanted one. The container must then be laid out
    // again, as it gains or loses the bar's height.
    if (m_bar->isHidden() == isBarShown()) {
        m_bar->setVisible(isBarShown());
        viewDidLayout();
    }
}

void NavigationController::setBarHidden(bool hidden) {
    m_barHidden = hidden;
    updateBar();
    updatePreferredSize();
}

void NavigationController::setRootBack(const QString& title, std::function<void()> back) {
    m_rootBackTitle = title;
    // An empty function takes the way back away again, since canGoBack() asks whether there is
    // one.
    m_rootBack = std::move(back);
    updateBar();
}

void NavigationController::back() {
    if (m_stack.size() > 1) {
        pop();
    } else if (m_rootBack) {
        const auto back = m_rootBack;  // it may take this stack away
        back();
    }
}

// The top screen follows the finger, and uncovers the one below.
void NavigationController::peelTo(double x) {
    if (m_stack.size() < 2) return;
    const int width = m_container->width(), offset = std::clamp(int(x), 0, width);
    View* above = top()->view();
    View* below = m_stack[m_stack.size() - 2]->view();
    // A slide still running would pull the views away from the finger.
    animation::stop(above, "move");
    animation::stop(below, "move");
    below->lower();
    // The lower view moves at a third of the speed. With a width of 390 and the finger at 120 it
    // lies at -90, and it reaches 0 together with the upper one's arrival at 390. This is the path
    // of change(), so back() can go on from here without a jump.
    below->setGeometry(m_container->rect().translated((offset - width) / 3, 0));
    below->show();
    above->move(offset, 0);
}

void NavigationController::settleBack() {
    if (m_stack.size() < 2) return;
    View* below = m_stack[m_stack.size() - 2]->view();
    animation::moveTo(top()->view(), m_container->rect());
    // The way back of peelTo(), also taken when the swipe is cancelled. The lower view is hidden
    // once it is covered again.
    animation::moveTo(below, m_container->rect().translated(-m_container->width() / 3, 0), animation::slide,
                      [below] { below->hide(); });
}

void NavigationController::viewDidLayout() {
    if (!m_container) return;
    const QRect all = view()->rect();
    m_bar->setGeometry(0, 0, all.width(), measure::bar);
    // The screen gets the whole height if there is no bar or if one can see through it.
    const bool under = !isBarShown() || m_bar->isTranslucent();
    const QRect room = all.adjusted(0, under ? 0 : measure::bar, 0, 0);
    // With the same room a running slide goes on undisturbed. With a new one its target is out of
    // date, so it is stopped and the top view put in place at once.
    if (m_container->geometry() == room) return;
    m_container->setGeometry(room);
    if (!top()) return;
    animation::stop(top()->view(), "move");
    top()->view()->setGeometry(m_container->rect());
}

bool NavigationController::keyPressed(QKeyEvent* event) {
    const bool backKey = event->key() == Qt::Key_Escape || event->key() == Qt::Key_Back ||
                         (event->key() == Qt::Key_Left && event->modifiers() & Qt::AltModifier);
    // Where there is no way back the key isn't used up, so that it can still serve somebody else.
    if (!backKey || !canGoBack()) return false;
    back();
    return true;
}
