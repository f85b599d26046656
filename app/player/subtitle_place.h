#pragma once

#include "app/data/file_settings_record.h"
#include "platform/ui/view.h"

// Where the user wants subtitles, for each orientation, and how large. Heights are points from the top of a screen of
// 1024 x 768 or 768 x 1024; the playback screen scales them to its window.
class SubtitlePlace {
  public:
    static double screenHeight(Orientation orientation) { return orientation == Orientation::Landscape ? 768 : 1024; }

    // Takes what was kept for a file; what the user has chosen on this screen stays.
    void load(const FileSettingsRecord& file);
    // Keeps what the user has chosen, for this file and as the place for all others. An empty key: no such file.
    void save(const QString& fileKey);

    double top(Orientation orientation) const;
    void setTop(Orientation orientation, double top);
    double fontSize() const { return fontSize_; }
    void setFontSize(double size);

  private:
    struct Place {
        double chosen = 0, ofFile = 0, general = 0;  // below 0.5: not set
    };
    const Place& at(Orientation orientation) const { return places_[orientation == Orientation::Landscape]; }

    Place places_[2];
    double fontSize_ = 30;
    bool sizeChosen_ = false;
};
