/*
 * Declares the settings screen for subtitles; its constructor adds the rows.
 */
#pragma once

#include "app/shell/settings_screen.h"

class SubtitleSettingsViewController : public SettingsScreen {
    Q_OBJECT
  public:
    SubtitleSettingsViewController();
};
