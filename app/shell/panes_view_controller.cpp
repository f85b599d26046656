/*
 * Keeps the panes in a list, from left to right, and shows the last one or two of them. Methods
 * change panes_ first and then call arrange(), which places every pane anew from the length of the
 * list and the size of the window. Closing takes panes from the end, so none outlives the one
 * before it in the list. exchangePanes() instead hands out the whole list unclosed; those panes
 * still have this controller as their parent, by which isWaiting() knows them.
 */
#include "app/shell/panes_view_controller.h"

#include <QLinearGradient>
#include <QPainter>
#include <algorithm>

#include "app/shell/pane_view_controller.h"
#include "app/shell/window_shape.h"
#include "platform/ui/animation.h"
#include "platform/ui/screens/navigation_controller.h"

namespace {

constexpr int edgeWidth = 12;

// Shows that the pane to the right of it lies on top. The line is for black panes, on which no shadow shows.
class PaneEdge : public View {
  public:
    using View::View;

  protected:
    void paintEvent(QPaintEvent*) override {
        QLinearGradient shade(rect().topLeft(), rect().topRight());
        shade.setColorAt(0, QColor(0, 0, 0, 0));
        shade.setColorAt(1, QColor(0, 0, 0, 70));
        QPainter painter(this);
        painter.fillRect(rect(), shade);
        painter.fillRect(width() - 1, 0, 1, height(), ThemeColor(ColorRole::Line).in(this));
    }
};

// Of a pane beside which another one is open: 345 on a tablet held wide, 248 held high.
int narrowWidth(int available) {
    // A width of 1000 gives 364. Below 660 the result stays at 240, and from 1058 on at 385.
    return std::clamp(available * 364 / 1000, 240, 385);
}

bool isNarrow(const NavigationController* pane) {
    const auto* root = qobject_cast<const PaneViewController*>(pane->root());
    return root && root->isNarrow();
}

}  // namespace

void PanesViewController::viewDidLoad() {
    view()->setBackground(ColorRole::Background);
    edge_ = new PaneEdge(view());
    // The edge covers the rightmost strip of the left pane, which still has to get its taps.
    edge_->setTouchThrough(true);
    edge_->hide();
}

void PanesViewController::viewDidLayout() {
    // Qt also asks after a pane has come, and its slide would be over before it began.
    if (std::exchange(arrangedSize_, view()->size()) != view()->size()) arrange(false);
}

qsizetype PanesViewController::indexOf(ViewController* controller) const {
    // Climbs from a screen to the pane around it. For a parent that is no navigation controller
    // the cast gives null, which isn't in the list.
    for (; controller; controller = controller->parentController()) {
        const auto index = panes_.indexOf(qobject_cast<NavigationController*>(controller));
        if (index >= 0) return index;
    }
    // Whoever is in no pane, such as the menu, counts as the last: opening then adds at the end,
    // and closePanesAfter() does nothing.
    return panes_.size() - 1;
}

bool PanesViewController::isWaiting(ViewController* controller) const {
    while (controller && controller->parentController() != this) controller = controller->parentController();
    // Null here means that the screen isn't inside this controller at all, and that isn't waiting.
    return controller && !panes_.contains(controller);
}

void PanesViewController::openPane(ViewController* controller, ViewController* invokeByController,
                                   bool isStackStartView) {
    if (isWaiting(invokeByController)) return controller->deleteLater();  // a server has answered too late
    // With three panes and an opener in the first, the second and third close. An empty list, as
    // after a start view, makes the new pane appear without a slide.
    close(isStackStartView ? 0 : indexOf(invokeByController) + 1, false);
    auto* pane = qobject_cast<NavigationController*>(controller);
    if (!pane) pane = new NavigationController(controller);
    connect(pane, &NavigationController::topChanged, this, &PanesViewController::changed);
    const bool slides = !panes_.isEmpty();
    panes_.append(pane);
    addChild(pane, view());
    // Begins just beyond the right edge, from where arrange() slides it in.
    pane->view()->setGeometry(view()->width(), 0, view()->width(), view()->height());
    pane->view()->show();
    arrange(slides);
    emit changed();
}

void PanesViewController::closePanesAfter(ViewController* controller) {
    const qsizetype first = indexOf(controller) + 1;
    if (first >= panes_.size()) return;
    close(first, true);
    arrange(true);
    emit changed();
}

void PanesViewController::closeLastPane() {
    if (panes_.isEmpty()) return;
    close(panes_.size() - 1, true);
    arrange(true);
    emit changed();
}

QList<NavigationController*> PanesViewController::exchangePanes(const QList<NavigationController*>& others) {
    // Has to come while panes_ is still the old list, so that nothing guarded is in what the
    // caller keeps.
    closeGuarded();
    const QList<NavigationController*> before = std::exchange(panes_, others);
    for (NavigationController* pane : before) {
        pane->view()->hide();
        hideChild(pane);
    }
    for (NavigationController* pane : others) pane->view()->show();
    arrange(false);
    emit changed();
    return before;
}

void PanesViewController::closeGuarded() {
    for (qsizetype index = 0; index < panes_.size(); ++index) {
        // The iterators point into this list of its own, and stay good while close() and popTo()
        // change the pane.
        const QList<ViewController*> stack = panes_[index]->stack();
        const auto guarded = std::ranges::find_if(stack, [](ViewController* screen) {
            const auto* pane = qobject_cast<PaneViewController*>(screen);
            return pane && pane->showsGuarded();
        });
        if (guarded == stack.end()) continue;
        // If the guarded screen is the root, its pane closes as well. Otherwise only the panes
        // after it do, and this one goes back to the screen before the guarded one.
        close(index + (guarded != stack.begin()), false);
        if (guarded != stack.begin()) panes_[index]->popTo(guarded[-1], false);
    }
}

void PanesViewController::goBack() {
    closeLastPane();
}

void PanesViewController::close(qsizetype from, bool animated) {
    while (panes_.size() > from) {
        NavigationController* pane = panes_.takeLast();
        if (animated && pane->view()->isVisible()) {
            const QRect place = pane->view()->geometry();
            pane->view()->raise();
            // Moves it by what is left up to the right edge: from 364 in a width of 1000 by 636,
            // to 1000.
            animation::moveTo(pane->view(), place.translated(view()->width() - place.x(), 0));
        }
        removeChild(pane, animated ? animation::slide : 0);
    }
}

void PanesViewController::arrange(bool animated) {
    if (!isViewLoaded() || panes_.isEmpty()) {
        if (edge_) edge_->hide();
        return;
    }
    const int width = view()->width(), height = view()->height();
    const bool roomForTwo = width >= measure::narrow && !isInLowWindow(view());
    const bool single = !roomForTwo || panes_.size() == 1;
    // Of three panes, the indexes 1 and 2 show where there is room for two, else only 2.
    const qsizetype last = panes_.size() - 1, first = single ? last : last - 1;
    const int left = narrowWidth(width);

    for (qsizetype index = 0; index <= last; ++index) {
        NavigationController* pane = panes_[index];
        QRect place(0, 0, width, height);
        if (index < first) {
            // Keeps its width, so that it slides out at the left without its content being laid
            // out anew.
            place.setWidth(std::max(pane->view()->width(), 1));
            place.moveRight(-1);
        } else if (roomForTwo) {
            if (index < last) {
                place.setWidth(left);
            } else if (!single) {
                // Moves only the left edge, so the last pane gets the rest: 636 of 1000.
                place.setLeft(left);
            } else if (isNarrow(pane)) {
                place.setWidth(left);
            }
        }
        const bool visible = index >= first;
        // Only the first visible pane leads back, and only if others are hidden before it. The
        // rest lose the button that they may have had in another arrangement.
        if (index == first && first > 0) {
            NavigationController* previous = panes_[first - 1];
            pane->setRootBack(
                previous->root()->title(), [this] { goBack(); }, single ? previous->view() : nullptr);
        } else {
            pane->setRootBack({}, {});
        }
        if (visible) showChild(pane, animated ? animation::slide : 0);
        if (animated) {
            animation::moveTo(pane->view(), place);
        } else {
            // A slide still under way would carry the pane off from the place set here.
            animation::stop(pane->view(), "move");
            pane->view()->setGeometry(place);
        }
        if (!visible) hideChild(pane, animated ? animation::slide : 0);
        // Raised in turn, so that later panes lie above earlier ones, and the edge above them all.
        pane->view()->raise();
    }
    edge_->setVisible(!single);
    if (!single) {
        edge_->setGeometry(left - edgeWidth, 0, edgeWidth, height);
        edge_->raise();
    }
}
