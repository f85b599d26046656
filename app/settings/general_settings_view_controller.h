#pragma once

#include "app/shell/settings_screen.h"

// Playing, gestures, downloads, the web browser and slide shows.
class GeneralSettingsViewController : public SettingsScreen {
    Q_OBJECT
  public:
    GeneralSettingsViewController();

  private:
    void askToClearResumeRecords();
};
