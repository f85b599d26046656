#pragma once

#include "platform/ui/screens/view_controller.h"

// What lies to the right of the menu: lists, and what they lead to. See PanesViewController for how panes share
// the window, and viewWillRotate() for when it turns.
class PaneViewController : public ViewController {
    Q_OBJECT
  public:
    using ViewController::ViewController;

    // A pane that only leads to others stays narrow even while it is alone.
    bool isNarrow() const { return narrow_; }
    // It shows what a passcode guards, and closes when the user goes elsewhere.
    virtual bool showsGuarded() const { return false; }

  protected:
    void setNarrow(bool narrow) { narrow_ = narrow; }

  private:
    bool narrow_ = false;
};
