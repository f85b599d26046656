#include "app/player/panels/aspect_view_controller.h"

#include "app/data/settings_store.h"
#include "app/data/ui_state.h"
#include "platform/foundation/localization.h"

namespace {

constexpr char aspectKey[] = "VideoAspectRadio";
const QStringList values = {"default", "1:1", "4:3", "16:9"};

// The settings' choice stands until one is made here.
QString storedValue() {
    return uiState().value(aspectKey, SettingsStore::text(aspectKey)).toString();
}

PictureAspect aspectOf(const QString& value) {
    const qsizetype index = values.indexOf(value);
    return index < 0 ? PictureAspect::sixteenToNine : PictureAspect(index);
}

Picker aspectPicker() {
    return {.title = localized("Aspect Ratio"),
            .entries = values,
            .shown = [](const QString& value) { return value == "default" ? localized("Default") : value; },
            .staysOpen = true};
}

}  // namespace

AspectViewController::AspectViewController(std::function<void(PictureAspect)> changeAspectRatio)
    : PickerViewController(aspectPicker(), values[int(stored())], [changeAspectRatio](const QString& value) {
          uiState().setValue(aspectKey, value);
          changeAspectRatio(aspectOf(value));
      }) {
    if (!uiState().contains(aspectKey)) uiState().setValue(aspectKey, storedValue());
    setPreferredSize({320, 300});
}

PictureAspect AspectViewController::stored() {
    return aspectOf(storedValue());
}
