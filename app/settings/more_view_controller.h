#pragma once

#include "app/shell/settings_screen.h"

// A short list for a navigation stack: Wi-Fi transfer, feedback and the forum.
class MoreViewController : public SettingsScreen {
    Q_OBJECT
  public:
    MoreViewController();

  protected:
    void viewDidLoad() override;
};
