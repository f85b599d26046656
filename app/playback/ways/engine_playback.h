/*
 * Declares the way to play in which the engine brings pictures, sound and subtitles. Towards the
 * app it is a Playback; towards the bridge it is, privately, the listener. Calls go in through the
 * public half, and reports come back through the private one and mostly leave as signals. open()
 * comes first, since it makes this object the listener, and being the listener is what holding the
 * engine means.
 */
#pragma once

#include "app/playback/engine_bridge.h"
#include "app/playback/ways/play_item.h"
#include "app/playback/ways/playback.h"

// Plays through the engine. There is one engine: it belongs to whichever of these has opened an item last.
class EnginePlayback : public Playback, private EngineListener {
    Q_OBJECT
  public:
    using Playback::Playback;
    ~EnginePlayback() override;

    void open(const PlayItem& item, double position, const Adjustments& adjustments) override;
    void stop() override;
    void adjust(const Adjustments& adjustments) override;
    void seekTo(double position) override;
    void seekBy(double seconds) override;
    void selectTrack(TrackKind kind, int id) override;
    bool addSubtitleFile(const QString& path, bool selected) override;
    double position() const override;
    double length() const override;
    bool isAudioOnly() const override;
    PlayerTracks tracks() const override { return tracks_; }
    void setPictureSize(QSize pixels) override;
    void answerRepairQuestion(bool repair) override;

  private:
    // Nothing else records who owns the engine, so this has to be asked again after anything that
    // ran in between, such as a background task.
    bool hasEngine() const { return EngineBridge::listener() == this; }
    void load(const QByteArray& found);  // the address, or the path on the disk
    void applyAdjustments();

    // The same record goes to the engine with the load command, so both sides know the item by one
    // number.
    unsigned loadSerial() const override { return item_.configuration.load.serial; }
    void engineLoaded() override;
    void engineEnded() override;
    void engineFailed(const Failure& failure) override;
    void engineAddedSubtitles() override;
    void playlistFound(const QList<ListedItem>& items) override { emit listed(items); }
    void addVideoTrack(int id, const QString& name) override;
    void addAudioTrack(int id, const QString& name) override;
    void addSubTrack(int id, const QString& name) override;
    void addTextSubTrack(int id, const QString& path) override;
    void videoTrackSelected(int id) override;
    void audioTrackSelected(int id) override;
    void subtitleTrackSelected(int id) override;
    void showPicture(std::shared_ptr<const shown_picture> picture) override;
    void showSubtitles(const std::vector<ass_event_t>& events) override;
    void showCacheStatus(double percent) override;
    void engineMoved() override;
    void askForRepair() override;

    PlayItem item_;
    PlayerTracks tracks_;
    // True from engineLoaded() until the end, a failure, stop() or the next open(). It is false
    // while a file is still loading.
    bool playing_ = false;
    Adjustments wanted_, applied_;  // the engine takes steps and toggles, so we keep count of where it stands
};
