#pragma once

#include "app/settings/settings_screen.h"
#include "app/shell/passcodes.h"

// The first screen of the settings.
class SettingsViewController : public SettingsScreen {
    Q_OBJECT
  public:
    SettingsViewController();

  private:
    void addPasscodeSwitch(const char* title, PasscodeOf what);
};
