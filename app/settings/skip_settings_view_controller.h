#pragma once

#include "app/shell/settings_screen.h"

// How much of the beginning and the end of every film to leave out.
class SkipSettingsViewController : public SettingsScreen {
    Q_OBJECT
  public:
    SkipSettingsViewController();
};
