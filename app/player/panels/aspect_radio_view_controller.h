#pragma once

#include "app/playback/picture/picture_placement.h"
#include "app/shell/picker_view_controller.h"

// Chooses the picture's shape. The choice holds for all films to come.
class AspectRadioViewController : public PickerViewController {
    Q_OBJECT
  public:
    explicit AspectRadioViewController(std::function<void(PictureAspect aspect)> changeAspectRatio);

    static PictureAspect stored();
};
