#pragma once

#include "platform/ui/button.h"
#include "platform/ui/label.h"

class AppWindow;

// What plays while its screen has been left: a tap brings the screen back. It floats below the lists, and everything
// that is presented covers it.
class NowPlayingBar : public View {
    Q_OBJECT
  public:
    explicit NowPlayingBar(AppWindow* window);

    void setItem(const QString& title, bool audioOnly);
    void setPaused(bool paused);

  signals:
    void tapped();
    void pauseTapped();
    void closeTapped();

  protected:
    void layoutChildren() override;
    void touchesEnded(const TouchEvent& event) override;
    bool eventFilter(QObject* object, QEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;

  private:
    void place();

    View* icon_;
    Label* title_;
    Button* pause_;
    Button* close_;
};
