#pragma once

#include "app/shell/settings_screen.h"

// Network, decoding and the picture's orientation.
class NetworkSettingsViewController : public SettingsScreen {
    Q_OBJECT
  public:
    NetworkSettingsViewController();
};
