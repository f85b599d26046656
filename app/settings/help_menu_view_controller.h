#pragma once

#include "app/shell/settings_screen.h"

// What lies behind "More": help, news, free space, and ways to reach the makers.
class HelpMenuViewController : public SettingsScreen {
    Q_OBJECT
  public:
    HelpMenuViewController();

  protected:
    void viewDidLoad() override;
    void viewWillAppear() override;

  private:
    QString freeSpace_;
};
