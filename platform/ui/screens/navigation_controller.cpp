#include "platform/ui/screens/navigation_controller.h"

#include <QKeyEvent>
#include <QPainter>
#include <QTimer>

#include "platform/foundation/localization.h"
#include "platform/ui/animation.h"
#include "platform/ui/controls/label.h"
#include "platform/ui/controls/text_field.h"
#include "platform/ui/held_key.h"
#include "platform/ui/touch/gestures.h"
#include "platform/ui/touch/scroll_view.h"

namespace {

constexpr int edge = 24;  // where the swipe back begins

// Ends what is under way on a screen, edit mode before a search. False if there is nothing.
bool cancelInside(ViewController& screen) {
    if (screen.isEditing()) {
        screen.setEditing(false);
        return true;
    }
    const auto* search = screen.view()->findChild<SearchBar*>();
    if (!search || !search->cancelButton()->isVisible()) return false;
    search->cancelButton()->click();
    return true;
}

}  // namespace

NavigationBar::NavigationBar(QWidget* parent)
    : View(parent), back_(new Button("back", localized("Back"), ButtonStyle::Bar, this)), title_(new Label(this)) {
    title_->setTextStyle(TextStyle::Title);
    title_->setAlignment(Qt::AlignCenter);
    back_->hide();
    setBackground(ColorRole::Pane);
}

void NavigationBar::setTranslucent(bool translucent) {
    translucent_ = translucent;
    if (!translucent) return setColors(std::nullopt);
    Palette colors = Theme::current().palette().overFilm();
    colors.accent = colors.text;  // a bright photo behind the bar would swallow its buttons
    setColors(colors);
}

QSize NavigationBar::sizeHint() const {
    return {320, measure::bar};
}

void NavigationBar::clear() {
    if (!controller_) return;
    // They belong to the screen, and must outlive this bar with it.
    QList<QPointer<QWidget>> items = controller_->leftItems() + controller_->rightItems();
    items.append(controller_->titleView());
    for (const auto& item : items) {
        if (!item || item->parentWidget() != this) continue;
        item->hide();
        item->setParent(nullptr);
    }
    controller_ = nullptr;
}

void NavigationBar::show(ViewController* controller, const QString& backTitle, bool hasBack) {
    if (controller_ != controller) clear();
    controller_ = controller;
    hasBack_ = hasBack && controller && controller->leftItems().isEmpty();
    back_->setTitle(backTitle);
    back_->setVisible(hasBack_);
    title_->setText(controller ? controller->title() : QString());
    if (controller) {
        QList<QPointer<QWidget>> items = controller->leftItems() + controller->rightItems();
        items.append(controller->titleView());
        for (const auto& item : items) {
            if (!item) continue;
            if (item->parentWidget() != this) item->setParent(this);
            item->show();
        }
        title_->setVisible(!controller->titleView());
    }
    setNeedsLayout();
}

void NavigationBar::layoutChildren() {
    if (!controller_) return;
    constexpr int gap = measure::unit;
    const int height = measure::bar;
    int left = gap, right = width() - gap;
    auto place = [&](QWidget* item, bool atLeft, int most) {
        const QSize hint = item->sizeHint();
        const int itemWidth = std::min(hint.width(), most);
        const int itemHeight = std::min(hint.height(), height);
        item->setGeometry(atLeft ? left : right - itemWidth, (height - itemHeight) / 2, itemWidth, itemHeight);
        atLeft ? left += itemWidth : right -= itemWidth;
    };
    for (const auto& item : controller_->leftItems()) {
        if (item && !item->isHidden()) place(item, true, width() / 2);
    }
    for (const auto& item : controller_->rightItems()) {
        if (item && !item->isHidden()) place(item, false, width() / 2);
    }
    const int titleWidth = title_->sizeHint().width();
    if (hasBack_) {
        // The title counts more than where one came from.
        const int room = std::max(measure::touch, std::min((width() - titleWidth) / 2 - 2 * gap, width() / 3));
        const bool fits = back_->sizeHint().width() <= room;
        place(back_, true, fits ? room : measure::touch);
    }
    // Buttons have some room around their texts already, which a long title may come close to.
    const int spare = controller_->titleView() ? 2 * gap : std::clamp((right - left - titleWidth) / 2, 0, 2 * gap);
    left += spare;
    right -= spare;
    if (QWidget* title = controller_->titleView()) {
        const QSize size = title->sizeHint().boundedTo({right - left, height});
        title->setGeometry(left + (right - left - size.width()) / 2, (height - size.height()) / 2, size.width(),
                           size.height());
        return;
    }
    // In the middle of the bar if it fits there, else in the middle of what is left.
    const int half = std::min(width() / 2 - left, right - width() / 2);
    if (titleWidth <= 2 * half) {
        title_->setGeometry(width() / 2 - half, 0, 2 * half, height);
    } else {
        title_->setGeometry(left, 0, std::max(0, right - left), height);
    }
}

void NavigationBar::paintEvent(QPaintEvent* event) {
    View::paintEvent(event);
    if (translucent_) return;
    QPainter(this).fillRect(QRectF(0, height() - 1, width(), 1), ThemeColor(ColorRole::Line).in(this));
}

NavigationController::NavigationController(ViewController* root, QObject* parent) : ViewController(parent) {
    if (root) setStack({root});
}

NavigationController::~NavigationController() {
    for (ViewController* controller : stack_) disconnect(controller, nullptr, this, nullptr);
    if (bar_) bar_->clear();
}

View* NavigationController::loadView() {
    auto* view = new View;
    view->setBackground(ColorRole::Pane);
    container_ = new View(view);
    bar_ = new NavigationBar(view);
    connect(bar_->backButton(), &Button::tapped, this, &NavigationController::back);
    auto* swipe = new PanRecognizer(container_, Qt::Horizontal);
    swipe->mayBegin = [this](QPointF start, QPointF offset) {
        return start.x() < edge && offset.x() > 0 && canGoBack();
    };
    connect(swipe, &PanRecognizer::panMoved, this, [this](QPointF way) { peelTo(way.x()); });
    connect(swipe, &PanRecognizer::panEnded, this, [this](QPointF velocity) {
        const auto [above, below] = layers();
        const bool far = !below || above->x() > container_->width() / 2;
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
    change(std::exchange(stack_, {}), false);
}

NavigationBar* NavigationController::bar() {
    view();
    return bar_;
}

ViewController* NavigationController::top() const {
    return stack_.isEmpty() ? nullptr : stack_.last();
}

ViewController* NavigationController::root() const {
    return stack_.isEmpty() ? nullptr : stack_.first();
}

void NavigationController::push(ViewController* controller, bool animated) {
    if (!controller || stack_.contains(controller)) return;
    change(stack_ + QList{controller}, animated);
}

void NavigationController::pop(bool animated) {
    if (stack_.size() > 1) change(stack_.first(stack_.size() - 1), animated);
}

void NavigationController::popTo(ViewController* controller, bool animated) {
    const int place = stack_.indexOf(controller);
    if (place >= 0) change(stack_.first(place + 1), animated);
}

void NavigationController::setStack(const QList<ViewController*>& controllers) {
    change(controllers, false);
}

// Everything is as it will be when this returns; only pictures are still on their way.
void NavigationController::change(const QList<ViewController*>& stack, bool animated) {
    ViewController* before = top();
    const QList<ViewController*> old = std::exchange(stack_, stack);
    for (ViewController* controller : stack) {
        if (old.contains(controller) && children().contains(controller)) continue;
        addChild(controller);
        connect(controller, &ViewController::barChanged, this, &NavigationController::updateBar);
        connect(controller, &ViewController::preferredSizeChanged, this, &NavigationController::updatePreferredSize);
        connect(controller, &QObject::destroyed, this, [this, controller] { stack_.removeOne(controller); });
    }
    ViewController* now = top();
    const int duration = animated && isVisible() && isViewLoaded() ? animation::slide : 0;
    if (isViewLoaded()) {
        QWidget* focus = view()->window()->focusWidget();
        if (before && now != before && before->isViewLoaded() && focus && before->view()->isAncestorOf(focus)) {
            // Who walks through a list with keys goes on in the next one; a keyboard on the screen goes away.
            auto* list = now && qobject_cast<ScrollView*>(focus) ? now->view()->findChild<ScrollView*>() : nullptr;
            focus->clearFocus();
            if (list) QTimer::singleShot(0, list, [list] { list->setFocus(); });
        }
        if (now != before || (now && now->view()->parentWidget() != container_)) {
            const bool forward = !old.contains(now);
            const int width = container_->width();
            if (before && before != now && before->isViewLoaded()) {
                View* leaving = before->view();
                if (forward) leaving->lower();
                animation::moveTo(leaving, container_->rect().translated(forward ? -width / 3 : width, 0), duration,
                                  [leaving] { leaving->hide(); });
            }
            if (now) {
                View* coming = now->view();
                if (coming->parentWidget() != container_) coming->setParent(container_);
                // One that is on its way already goes on from where it is.
                if (coming->isHidden()) {
                    coming->setGeometry(container_->rect().translated(forward ? width : -width / 3, 0));
                }
                forward ? coming->raise() : coming->lower();
                coming->show();
                animation::moveTo(coming, container_->rect(), duration);
            }
        }
    }
    for (ViewController* controller : old) {
        if (stack.contains(controller)) continue;
        disconnect(controller, nullptr, this, nullptr);
        if (bar_ && bar_->shows(controller)) bar_->clear();
        removeChild(controller, duration);
    }
    if (before && before != now && stack.contains(before)) hideChild(before, duration);
    if (now) showChild(now, duration);
    updateBar();
    updatePreferredSize();
    if (now != before) emit topChanged(now);
}

void NavigationController::updatePreferredSize() {
    const QSize size = top() ? top()->preferredSize() : QSize();
    setPreferredSize(size.isEmpty() ? QSize() : size + QSize(0, isBarShown() ? measure::bar : 0));
}

bool NavigationController::isBarShown() const {
    return top() && !top()->hidesNavigationBar();
}

bool NavigationController::canGoBack() const {
    return stack_.size() > 1 || rootBack_;
}

void NavigationController::updateBar() {
    if (!bar_ || !top()) return;
    QString backTitle = rootBackTitle_;
    if (stack_.size() > 1) backTitle = stack_[stack_.size() - 2]->title();
    bar_->show(top(), backTitle.isEmpty() ? localized("Back") : backTitle, canGoBack());
    if (bar_->isHidden() == isBarShown()) {
        bar_->setVisible(isBarShown());
        viewDidLayout();
    }
}

void NavigationController::setRootBack(const QString& title, std::function<void()> back, View* previous) {
    rootBackTitle_ = title;
    rootBack_ = std::move(back);
    rootPrevious_ = previous;
    updateBar();
}

void NavigationController::back() {
    if (stack_.size() > 1) {
        pop();
    } else if (rootBack_) {
        const auto back = rootBack_;  // it may take this stack away
        back();
    }
}

// What a swipe moves, and what it uncovers, if anything: a screen of this stack, or what the whole stack lies on.
std::pair<View*, View*> NavigationController::layers() {
    if (stack_.size() > 1) return {top()->view(), stack_[stack_.size() - 2]->view()};
    return {view(), rootPrevious_};
}

void NavigationController::peelTo(double x) {
    const auto [above, below] = layers();
    if (!below) return;
    const int width = above->width(), offset = std::clamp(int(x), 0, width);
    animation::stop(above, "move");
    animation::stop(below, "move");
    above->move(offset, 0);
    const bool waitsAside = below == rootPrevious_;
    below->setGeometry(above->rect().translated((offset - width) / (waitsAside ? 1 : 3), 0));
    if (waitsAside) return;
    below->lower();
    below->show();
}

void NavigationController::settleBack() {
    const auto [above, below] = layers();
    if (!below) return;
    animation::moveTo(above, above->rect());
    if (below == rootPrevious_) return animation::moveTo(below, above->rect().translated(-above->width(), 0));
    animation::moveTo(below, above->rect().translated(-above->width() / 3, 0), animation::slide,
                      [below = below] { below->hide(); });
}

void NavigationController::viewDidLayout() {
    if (!container_) return;
    const QRect all = view()->rect();
    bar_->setGeometry(0, 0, all.width(), measure::bar);
    const bool under = !isBarShown() || bar_->isTranslucent();
    const QRect room = all.adjusted(0, under ? 0 : measure::bar, 0, 0);
    if (container_->geometry() == room) return;
    container_->setGeometry(room);
    if (!top()) return;
    animation::stop(top()->view(), "move");
    top()->view()->setGeometry(container_->rect());
}

bool NavigationController::keyPressed(QKeyEvent* event) {
    const bool cancelKey = event->key() == Qt::Key_Escape || event->key() == Qt::Key_Back;
    const bool backKey = cancelKey || (event->key() == Qt::Key_Left && event->modifiers() & Qt::AltModifier);
    if (backKey && isHeld(event)) return true;  // it has led back already, or closed a film
    if (cancelKey && top() && cancelInside(*top())) return true;
    if (!backKey || !canGoBack()) return false;
    back();
    return true;
}
