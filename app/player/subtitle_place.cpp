#include "app/player/subtitle_place.h"

#include <algorithm>
#include <array>

#include "app/data/ui_state.h"
#include "platform/foundation/background.h"

namespace {

struct Kept {
    const char* key;
    double usual;
    FileSettingsRecord::Field field;
};
constexpr Kept kept[] = {{"SubPortraitYPosKey", 800, FileSettingsRecord::subtitleTopTall},
                         {"SubLandscapeYPosKey", 600, FileSettingsRecord::subtitleTopWide}};

QString number(double value) {
    return QString::number(value, 'f', 6);
}

double inRange(double fontSize) {
    return std::clamp(fontSize, 10.0, 96.0);
}

}  // namespace

void SubtitlePlace::load(const FileSettingsRecord& file) {
    for (int i = 0; i < 2; ++i) {
        const double general = uiState().value(kept[i].key).toDouble();
        places_[i].general = general >= 0.5 ? general : kept[i].usual;
        places_[i].ofFile = file[kept[i].field].toDouble();
    }
    const double size = uiState().value("SubFontSizeKey").toDouble();
    if (size >= 0.5 && !sizeChosen_) fontSize_ = inRange(size);
}

void SubtitlePlace::save(const QString& fileKey) {
    QVariantMap general;
    for (int i = 0; i < 2; ++i)
        if (places_[i].chosen > 0) general[kept[i].key] = number(places_[i].chosen);
    const bool placed = !general.isEmpty();
    if (sizeChosen_) general["SubFontSizeKey"] = number(fontSize_);
    if (!general.isEmpty()) uiState().setValues(general);
    if (!placed || fileKey.isEmpty()) return;
    runInBackground([fileKey, places = std::to_array(places_)] {
        FileSettingsRecord::change(fileKey, [&](FileSettingsRecord& record) {
            for (int i = 0; i < 2; ++i)
                if (places[i].chosen > 0) record[kept[i].field] = number(places[i].chosen);
        });
    });
}

double SubtitlePlace::top(Orientation orientation) const {
    const Place& place = at(orientation);
    return place.chosen >= 0.5 ? place.chosen : place.ofFile >= 0.5 ? place.ofFile : place.general;
}

void SubtitlePlace::setTop(Orientation orientation, double top) {
    places_[orientation == Orientation::Landscape].chosen = top;
}

void SubtitlePlace::setFontSize(double size) {
    fontSize_ = inRange(size);
    sizeChosen_ = true;
}
