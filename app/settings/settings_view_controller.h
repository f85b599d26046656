#pragma once

#include "app/data/passcodes.h"
#include "app/shell/settings_screen.h"

// The first screen of the settings.
class SettingsViewController : public SettingsScreen {
    Q_OBJECT
  public:
    SettingsViewController();

  private:
    void addPasscodeSwitch(const char* title, PasscodeOf what);
};
