#pragma once
#include "app/shell/right_view_controller.h"
class LocalViewController : public RightViewController {
    Q_OBJECT
  public:
};
