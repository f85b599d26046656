/*
 * Shows the repeat modes as a list and keeps the choice in the UI state as text, with "Repeat All"
 * standing in until something is stored.
 */
#include "app/player/loop_mode_view_controller.h"

#include "app/player/ui_state.h"
#include "platform/foundation/localization.h"

namespace {

constexpr char key[] = "RepeatModeKey";
const QStringList values = {"Repeat Off", "Repeat Off - One", "Repeat All", "Repeat One", "Repeat Random"};

QString storedValue() {
    return uiState().value(key, "Repeat All").toString();
}

}  // namespace

LoopModeViewController::LoopModeViewController()
    : ChoiceListController(localized("Repeat Mode"), values, values.indexOf(storedValue())) {
    if (!uiState().contains(key)) uiState().setValue(key, storedValue());
}

RepeatMode LoopModeViewController::getRepeatMode() {
    return PlayOrder::modeOf(storedValue());
}

void LoopModeViewController::chosen(const QString& value, bool again) {
    if (again) return;
    // Saved before the signal, so that a listener that calls getRepeatMode() already gets the new
    // mode.
    uiState().setValue(key, value);
    emit repeatModeChanged();
}
