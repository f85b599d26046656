#pragma once

#include "app/playback/picture/picture_placement.h"
#include "app/shell/picker_view_controller.h"

// Chooses the picture's shape. The choice holds for all films to come.
class AspectViewController : public PickerViewController {
    Q_OBJECT
  public:
    explicit AspectViewController(std::function<void(PictureAspect aspect)> changeAspectRatio);

    static PictureAspect stored();
};
