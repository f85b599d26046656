#pragma once

#include "app/shell/settings_screen.h"

class AboutViewController : public SettingsScreen {
    Q_OBJECT
  public:
    AboutViewController();

  protected:
    void viewDidLoad() override;
};
