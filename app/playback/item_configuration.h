#pragma once

#include <QColor>
#include <QString>
#include <memory>
#include <mutex>

#include "app/data/file_settings_record.h"
#include "app/playback/track_choice.h"
#include "engine/base/load_record.h"

// The LibraryFiles::recordKey() of a file, which may move while it plays. Any thread.
class PresentKey {
  public:
    explicit PresentKey(const QString& key) : key_(key) {}
    QString get() const {
        const std::lock_guard lock(mutex_);
        return key_;
    }
    void set(const QString& key) {
        const std::lock_guard lock(mutex_);
        key_ = key;
    }

  private:
    mutable std::mutex mutex_;
    QString key_;
};

// All that one item needs to be played, worked out from the user's settings and from what is remembered about the item.
struct ItemConfiguration {
    load_record_t load;                     // without its serial number
    std::shared_ptr<PresentKey> recordKey;  // by which that asks about a local file

    FileSettingsRecord fileSettings;  // as they were kept; empty texts where they weren't
    QString subtitleEncoding;         // chosen for this file; empty when it never was
    float shownSubtitleDelay = 0;     // seconds, as the user sees it
    int balance = 0;
    TrackChoice tracks;                  // when it was last played
    QList<FilmSubtitle> subtitles;       // the files beside it
    QList<FilmSubtitle> drawnSubtitles;  // the sets of pictures among them
    bool hasOnlyDrawnSubtitles = false;
    qint64 file = 0;              // its DiskNames::identityOf()
    double left = 0;              // exactly there; its start position is a little earlier
    bool skipsBeginning = false;  // that is what its start position is for
    bool boostsSound = false;
    bool skipsDecoding = false;  // of frames or of the loop filter, chosen for this file
    QColor subtitleColor = Qt::white, subtitleBorderColor = Qt::black;

    // How addresses go to the engine.
    bool useFFmpeg = false;
    bool mmsOverHttp = false;
    bool rtspOverUdp = false;

    // What it is to begin with. Of several sets of pictures there is room for one. It asks the disk, too.
    void choose(const TrackChoice& wanted);
};

// Never fails: what can't be read counts as not set. It asks the disk, so it isn't for the main thread.
ItemConfiguration configurationOf(const QString& url, bool local);

// The seconds at the end of each film that the user doesn't want to see.
double skippedEnding();
// Those in which whoever leaves one has seen it.
double longestTrailer(bool isSong);

// Turns it into one for the sound alone, beside pictures that the system player shows.
void keepOnlySound(ItemConfiguration& configuration, bool hybrid);

// The address as the engine wants it.
QString engineAddress(const QString& url, const ItemConfiguration& configuration);
