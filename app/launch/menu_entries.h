#pragma once

#include "app/shell/menu_view_controller.h"

// Whoever adds a place to go adds its line there.
QList<MenuEntry> menuEntries();
MenuEntry convertEntry();  // joins them with the first conversion in the background
