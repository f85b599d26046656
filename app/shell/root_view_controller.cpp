/*
 * Divides the window between the menu, the panes and an optional docked bar. All geometry is
 * worked out in viewDidLayout(), which also runs when a bar is docked or the panes report a
 * change.
 */
#include "app/shell/root_view_controller.h"

#include "app/shell/menu_view_controller.h"
#include "app/shell/panes_view_controller.h"
#include "platform/ui/screens/navigation_controller.h"

namespace {

constexpr int menuWidth = 76;
constexpr int menuHeight = 62;
constexpr int lowestMenu = 250;   // beside the panes; a keyboard may cover the rest
constexpr int lowestPanes = 160;  // above a bar: a title, a search field and a row

}  // namespace

RootViewController::RootViewController(const QList<MenuEntry>& entries)
    : menu_(new MenuViewController(entries, this)), stack_(new PanesViewController(this)) {}

void RootViewController::presentSheet(ViewController* screen) {
    present(new NavigationController(screen), Presentation::FormSheet);
}

void RootViewController::dock(QWidget* bar) {
    docked_ = bar;
    viewDidLayout();
}

void RootViewController::viewDidLoad() {
    view()->setBackground(ColorRole::Background);
    addChild(menu_, view());
    addChild(stack_, view());
    connect(stack_, &PanesViewController::changed, this, [this] { viewDidLayout(); });
    showChild(menu_);
    showChild(stack_);
    menu_->openFirst();
}

void RootViewController::viewDidLayout() {
    QRect panes = view()->rect(), menu = panes;
    if (panes.width() < measure::narrow) {
        // QRect's bottom is its last row, not the one after it. At a height of 800, the menu takes
        // rows 738 to 799 and the panes end at 737.
        menu.setTop(panes.height() - menuHeight);
        panes.setBottom(menu.top() - 1);
    } else {
        menu.setSize({menuWidth, std::max(menu.height(), lowestMenu)});
        panes.setLeft(menuWidth);
    }
    if (docked_) {
        // With panes ending at row 737 and a bar 60 high, the bar starts at 678 and the panes then
        // end at 677.
        int top = panes.bottom() + 1 - docked_->height();
        if (top < lowestPanes) top = view()->height();  // out of sight, until a keyboard has gone
        docked_->setGeometry(panes.left(), top, panes.width(), docked_->height());
        // A bar moved out of sight starts below the view, and the minimum then leaves the panes
        // their full height.
        panes.setBottom(std::min(panes.bottom(), top - 1));
    }
    menu_->view()->setGeometry(menu);
    stack_->view()->setGeometry(panes);
}
