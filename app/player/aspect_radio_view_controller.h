#pragma once

#include "app/player/choice_list.h"
#include "app/player/picture_placement.h"

// Chooses the picture's shape.
class AspectRadioViewController : public ChoiceListController {
    Q_OBJECT
  public:
    AspectRadioViewController();

    static PictureAspect stored();

  signals:
    void changeAspectRatio(PictureAspect aspect);

  protected:
    QString textOf(const QString& value) const override;
    void chosen(const QString& value, bool again) override;
};
