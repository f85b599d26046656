/*
 * Offers the repeat modes as a list, signals a new choice, and reads the stored one without an
 * instance.
 */
#pragma once

#include "app/player/choice_list.h"
#include "app/player/play_order.h"

// Chooses what happens when an item ends.
class LoopModeViewController : public ChoiceListController {
    Q_OBJECT
  public:
    LoopModeViewController();

    static RepeatMode getRepeatMode();

  signals:
    void repeatModeChanged();

  protected:
    void chosen(const QString& value, bool again) override;
};
