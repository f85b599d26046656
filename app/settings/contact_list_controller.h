#pragma once

#include "app/settings/settings_screen.h"

// The makers' pages elsewhere.
class ContactListController : public SettingsScreen {
    Q_OBJECT
  public:
    ContactListController();
};
