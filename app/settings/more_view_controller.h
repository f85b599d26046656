#pragma once

#include "app/shell/settings_screen.h"

// A short list for a navigation stack: Wi-Fi transfer, feedback and the forum.
class MoreViewController : public SettingsScreen {
    Q_OBJECT
  public:
    // `transferScreen` makes the screen of the Wi-Fi transfer, ready to be presented as a sheet.
    explicit MoreViewController(std::function<ViewController*()> transferScreen);

  protected:
    void viewDidLoad() override;
};
