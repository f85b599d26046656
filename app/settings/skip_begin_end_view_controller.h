#pragma once

#include "app/settings/settings_screen.h"

// How much of the beginning and the end of every film to leave out.
class SkipBeginEndViewController : public SettingsScreen {
    Q_OBJECT
  public:
    SkipBeginEndViewController();
};
