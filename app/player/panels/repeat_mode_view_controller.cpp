#include "app/player/panels/repeat_mode_view_controller.h"

#include "app/data/ui_state.h"
#include "app/playback/play_order.h"
#include "platform/foundation/localization.h"

namespace {

Picker modePicker() {
    return {.title = localized("Repeat Mode"),
            .entries = {"Repeat Off", "Repeat Off - One", "Repeat All", "Repeat One", "Repeat Random"},
            .staysOpen = true,
            .kept = PlayOrder::storedModeText};
}

}  // namespace

RepeatModeViewController::RepeatModeViewController()
    : PickerViewController(modePicker(), PlayOrder::storedModeText(),
                           [](const QString& mode) { uiState().setValue(PlayOrder::modeKey, mode); }) {
    if (!uiState().contains(PlayOrder::modeKey)) uiState().setValue(PlayOrder::modeKey, PlayOrder::storedModeText());
    setPreferredSize({320, 350});
}
