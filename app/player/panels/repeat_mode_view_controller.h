#pragma once

#include "app/shell/picker_view_controller.h"

// Chooses what follows when an item ends.
class RepeatModeViewController : public PickerViewController {
    Q_OBJECT
  public:
    RepeatModeViewController();
};
