#pragma once

#include <QTimer>

#include "app/playback/ways/play_item.h"
#include "app/playback/ways/playback.h"
#include "app/playback/ways/system_player_parts.h"

// Plays through the system player alone. It never fails: what it can't do, it hands over.
class SystemPlayback : public Playback {
    Q_OBJECT
  public:
    explicit SystemPlayback(QObject* parent);
    ~SystemPlayback() override;

    void open(const PlayItem& item, double position, const Adjustments& adjustments) override;
    void stop() override;
    void prepare(const PlayItem& next, double position) override;
    void adjust(const Adjustments& adjustments) override;
    void seekTo(double position) override;
    void selectTrack(TrackKind kind, int id) override;
    bool addSubtitleFile(const QString& path, bool selected) override;
    double position() const override;
    double length() const override;
    bool isAudioOnly() const override;
    PlayerTracks tracks() const override;

  private:
    OwnedMoviePlayer playerFor(const MovieRequest& request);
    void playerIsReady();
    void listTracks();
    void begin();
    void readSubtitles(const QString& path, std::function<void(std::optional<int> id)> take);
    void moved();
    void showDueSubtitle(double position);
    void handOver(Way way);

    PlayItem item_;
    OwnedMoviePlayer currentPlayer_;
    OwnedMoviePlayer next_;  // prepared for this:
    MovieRequest nextRequest_;
    Adjustments adjustments_;
    PlayerTracks tracks_;  // but the captions'
    PictureCaptions captions_;
    std::optional<QString> subtitle_;  // that is shown, as far as that is known
    QTimer timeObserver_;
    double observed_ = -1;
    unsigned serial_ = 0;  // of the item
    bool isLoaded_ = false, hasShown_ = false;
    bool awaitsSubtitles_ = false;  // those that it begins with
};
