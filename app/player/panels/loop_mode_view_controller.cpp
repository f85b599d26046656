#include "app/player/panels/loop_mode_view_controller.h"

#include "app/data/ui_state.h"
#include "platform/foundation/localization.h"

namespace {

constexpr char key[] = "RepeatModeKey";

QString storedValue() {
    return uiState().value(key, "Repeat All").toString();
}

Picker picker() {
    return {.title = localized("Repeat Mode"),
            .entries = {"Repeat Off", "Repeat Off - One", "Repeat All", "Repeat One", "Repeat Random"},
            .staysOpen = true};
}

}  // namespace

LoopModeViewController::LoopModeViewController()
    : PickerViewController(picker(), storedValue(), [](const QString& mode) { uiState().setValue(key, mode); }) {
    if (!uiState().contains(key)) uiState().setValue(key, storedValue());
    setPreferredSize({320, 350});
}

RepeatMode LoopModeViewController::getRepeatMode() {
    return PlayOrder::modeOf(storedValue());
}
