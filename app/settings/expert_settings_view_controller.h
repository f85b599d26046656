#pragma once

#include "app/settings/settings_screen.h"

// Network, decoding and the picture's orientation.
class ExpertSettingsViewController : public SettingsScreen {
    Q_OBJECT
  public:
    ExpertSettingsViewController();
};
