#pragma once

#include "platform/ui/controls/button.h"
#include "platform/ui/controls/label.h"

class AppWindow;
class PlaySession;

// What plays while its screen has been left: a tap brings the screen back. It lies below the panes, and everything
// that is presented covers it.
class NowPlayingBar : public View {
    Q_OBJECT
  public:
    NowPlayingBar(PlaySession& session, AppWindow* window);

  signals:
    void tapped();

  protected:
    void layoutChildren() override;
    void touchesEnded(const TouchEvent& event) override;
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;

  private:
    void follow(const PlaySession& session);

    View* line_;
    View* icon_;
    Label* title_;
    Button* pause_;
    Button* close_;
};
