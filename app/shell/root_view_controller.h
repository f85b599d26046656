#pragma once

#include "platform/ui/screens/view_controller.h"

struct MenuEntry;
class MenuViewController;
class PanesViewController;

// The window's own screen: the menu and, beside or above it, the panes. It lives as long as the application.
class RootViewController : public ViewController {
    Q_OBJECT
  public:
    explicit RootViewController(const QList<MenuEntry>& entries);

    MenuViewController* menuViewController() const { return menu_; }
    PanesViewController* panesController() const { return stack_; }
    // Shows a screen with a navigation bar of its own, on a card above everything.
    void presentSheet(ViewController* screen);
    // Keeps a bar of the window below the panes, as wide as they are, and ends them above it, as long as there is room
    // for both. Null takes it away.
    void dock(QWidget* bar);

  protected:
    void viewDidLoad() override;
    void viewDidLayout() override;

  private:
    MenuViewController* menu_;
    PanesViewController* stack_;
    QPointer<QWidget> docked_;
};
