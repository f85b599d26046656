#include "app/player/panels/aspect_view_controller.h"

#include "app/data/settings_store.h"
#include "app/data/ui_state.h"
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

Picker picker() {
    return {.title = localized("Aspect Ratio"),
            .entries = values,
            .shown = [](const QString& value) { return value == "default" ? localized("Default") : value; },
            .staysOpen = true};
}

}  // namespace

AspectViewController::AspectViewController(std::function<void(PictureAspect)> changeAspectRatio)
    : PickerViewController(picker(), values[int(stored())], [changeAspectRatio](const QString& value) {
          uiState().setValue(key, value);
          changeAspectRatio(aspectOf(value));
      }) {
    if (!uiState().contains(key)) uiState().setValue(key, storedValue());
    setPreferredSize({320, 300});
}

PictureAspect AspectViewController::stored() {
    return aspectOf(storedValue());
}
