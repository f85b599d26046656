#pragma once

#include "app/shell/pane_view_controller.h"

class SegmentedControl;

// The first pane of the store: one of its menus, chosen by the segments in its bar.
class StoreViewController : public PaneViewController {
    Q_OBJECT
  public:
    explicit StoreViewController(const QList<ViewController*>& viewControllers);  // adopts them; at least one

    ViewController* selectedViewController() const { return children()[selectedIndex_]; }

  protected:
    void viewDidLoad() override;
    void viewDidLayout() override;

  private:
    void segmentTapped(int index);
    void showSelected();

    SegmentedControl* segmentedControl_;
    int selectedIndex_ = 0;
};
