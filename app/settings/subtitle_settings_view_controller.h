#pragma once

#include "app/settings/settings_screen.h"

class SubtitleSettingsViewController : public SettingsScreen {
    Q_OBJECT
  public:
    SubtitleSettingsViewController();
};
