// The logo, the version, ways to the makers, and their credits as far as there are any.
#pragma once

#include "app/shell/settings_screen.h"

class AboutViewController : public SettingsScreen {
    Q_OBJECT
  public:
    AboutViewController();

  protected:
    void viewDidLoad() override;
};

// The plainer one, for a host that has its own way to close it.
class AboutVesmiraViewController : public SettingsScreen {
    Q_OBJECT
  public:
    AboutVesmiraViewController();

  protected:
    void viewDidLoad() override;
};
