#pragma once

#include "app/shell/settings_screen.h"

// Network, decoding and the picture's orientation.
class ExpertSettingsViewController : public SettingsScreen {
    Q_OBJECT
  public:
    ExpertSettingsViewController();
};
