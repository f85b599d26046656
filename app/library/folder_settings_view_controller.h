#pragma once

#include "app/shell/settings_screen.h"

// The details of one folder of the library: its name and its lock. Presented in a navigation controller.
class FolderSettingsViewController : public SettingsScreen {
    Q_OBJECT
  public:
    explicit FolderSettingsViewController(const QString& path);
    ~FolderSettingsViewController() override;

  protected:
    void viewDidLoad() override;

  private:
    QString parentFolderPath_, foldName_;
};
