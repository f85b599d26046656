#include "app/player/aspect_radio_view_controller.h"

#include "app/player/ui_state.h"
#include "app/shell/settings_store.h"
#include "platform/foundation/localization.h"

namespace {

constexpr char key[] = "VideoAspectRadio";
const QStringList values = {"default", "1:1", "4:3", "16:9"};

// The settings' choice stands until one is made here.
QString storedValue() {
    return uiState().value(key, SettingsStore::text(key)).toString();
}

PictureAspect aspectOf(const QString& value) {
    const qsizetype index = values.indexOf(value);
    return index < 0 ? PictureAspect::sixteenToNine : PictureAspect(index);
}

}  // namespace

AspectRadioViewController::AspectRadioViewController()
    : ChoiceListController(localized("Aspect Ratio"), values, int(stored())) {
    if (!uiState().contains(key)) uiState().setValue(key, storedValue());
}

PictureAspect AspectRadioViewController::stored() {
    return aspectOf(storedValue());
}

QString AspectRadioViewController::textOf(const QString& value) const {
    return value == "default" ? localized("Default") : value;
}

void AspectRadioViewController::chosen(const QString& value, bool) {
    uiState().setValue(key, value);
    emit changeAspectRatio(aspectOf(value));
}
