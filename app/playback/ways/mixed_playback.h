#pragma once

#include <QElapsedTimer>
#include <QTimer>

#include "app/playback/ways/engine_playback.h"
#include "app/playback/ways/system_player_parts.h"

// The system player shows the pictures; the engine plays the sound and the subtitles, and sets the pace. While the
// pictures aren't there, the sound waits. Where it ends before them, they go on alone.
class MixedPlayback : public Playback {
    Q_OBJECT
  public:
    explicit MixedPlayback(QObject* parent);

    void open(const PlayItem& item, double position, const Adjustments& adjustments) override;
    void stop() override;
    void follow(const QString& url) override { item_.url = url; }
    void adjust(const Adjustments& adjustments) override;
    void seekTo(double position) override;
    void selectTrack(TrackKind kind, int id) override;
    bool addSubtitleFile(const QString& path, bool selected) override { return sound_.addSubtitleFile(path, selected); }
    double position() const override;
    double length() const override { return sound_.length(); }
    bool isAudioOnly() const override { return false; }
    PlayerTracks tracks() const override;

  protected:
    // Brings the pictures to a place, at the start and for each seek; pictureArrived() follows.
    virtual void movePicture(double position);
    virtual void picturesEnded();  // those of the current player

    void show(OwnedMoviePlayer player);  // in place of the one before; it may be ready already
    MoviePlayer* currentPlayer() const { return currentPlayer_.get(); }
    const PlayItem& item() const { return item_; }
    void awaitPicture();
    void pictureArrived();
    void headFor(double position);  // moves the sound

  private:
    void applyAdjustments();
    void followSound();
    void soundEnded();

    PlayItem item_;
    Adjustments adjustments_;
    EnginePlayback sound_;
    OwnedMoviePlayer currentPlayer_;
    QTimer follower_;
    bool soundIsOpen_ = false, awaitsPicture_ = false;
    bool soundHasEnded_ = false, picturesHaveEnded_ = false;
    PictureCaptions captions_;
    double target_ = 0;
    QElapsedTimer seeking_;  // valid until the sound has got to the target
};
