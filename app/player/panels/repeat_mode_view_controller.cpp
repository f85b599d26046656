#include "app/player/panels/repeat_mode_view_controller.h"

#include "app/data/ui_state.h"
#include "app/playback/play_order.h"
#include "platform/foundation/localization.h"

namespace {

constexpr auto key = PlayOrder::modeKey;

Picker picker() {
    return {.title = localized("Repeat Mode"),
            .entries = {"Repeat Off", "Repeat Off - One", "Repeat All", "Repeat One", "Repeat Random"},
            .staysOpen = true,
            .kept = PlayOrder::storedModeText};
}

}  // namespace

RepeatModeViewController::RepeatModeViewController()
    : PickerViewController(picker(), PlayOrder::storedModeText(),
                           [](const QString& mode) { uiState().setValue(key, mode); }) {
    if (!uiState().contains(key)) uiState().setValue(key, PlayOrder::storedModeText());
    setPreferredSize({320, 350});
}
