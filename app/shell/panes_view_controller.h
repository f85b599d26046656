#pragma once

#include "platform/ui/screens/view_controller.h"

class NavigationController;

// Panes side by side, each opened from the one before it. A wide window shows the last two, the last with most of the
// room; a narrow or low one shows the last. The first pane on screen leads back to those that have slid out at the
// left.
class PanesViewController : public ViewController {
    Q_OBJECT
  public:
    using ViewController::ViewController;

    // Shows a pane to the right of the one that opened it, where others close for it; a start view closes all of them.
    // The opener may be anywhere inside its pane. The stack owns the pane, and gives it a navigation bar if need be.
    void openPane(ViewController* controller, ViewController* invokeByController, bool isStackStartView);
    // Closes those to the right of the one that this screen is in.
    void closePanesAfter(ViewController* controller);
    // Closes the last pane. Nothing when there is none.
    void closeLastPane();
    // Shows others in place of all panes, which stay as they are until they are shown again in the same way. Only what
    // a passcode guards closes. Those that wait can't open any others.
    QList<NavigationController*> exchangePanes(const QList<NavigationController*>& others);

    const QList<NavigationController*>& panes() const { return panes_; }

  signals:
    void changed();

  protected:
    void viewDidLoad() override;
    void viewDidLayout() override;

  private:
    qsizetype indexOf(ViewController* controller) const;
    bool isWaiting(ViewController* controller) const;
    void closeGuarded();
    void close(qsizetype from, bool animated);
    void arrange(bool animated);
    void goBack();

    QList<NavigationController*> panes_;
    QPointer<View> edge_;
    QSize arrangedSize_;
};
