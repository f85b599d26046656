#pragma once

#include "platform/ui/controls/button.h"

// For what a second tap would take back, such as "Edit": of a double tap only the first half counts.
class SingleTapButton : public Button {
  public:
    using Button::Button;

  protected:
    void touchesBegan(const TouchEvent& event) override {
        constexpr int soon = 500;  // milliseconds; else the first half was on a neighbour
        const Touch& finger = event.touches.first();
        const qint64 before = std::exchange(touched_, finger.time);
        if (finger.tapCount == 1 || finger.time - before > soon) Button::touchesBegan(event);
    }

  private:
    qint64 touched_ = 0;
};
