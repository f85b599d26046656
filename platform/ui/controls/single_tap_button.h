#pragma once

#include "platform/ui/controls/button.h"

// For what a second tap would take back, such as "Edit": of a double tap only the first half counts.
class SingleTapButton : public Button {
  public:
    using Button::Button;

  protected:
    void touchesBegan(const TouchEvent& event) override {
        constexpr int soon = 500;  // milliseconds; else the first half was on a neighbour, or somebody goes on tapping
        const Touch& finger = event.touches.first();
        if (finger.tapCount > 1 && finger.time - counted_ <= soon) return;
        counted_ = finger.time;
        Button::touchesBegan(event);
    }

  private:
    qint64 counted_ = 0;  // the last one that did
};
