#pragma once

#include "app/playback/ways/play_item.h"
#include "app/playback/ways/playback.h"
#include "platform/net/cast/cast_media_channel.h"
#include "platform/ui/delayed_calls.h"

class FileServer;
class KeepAwake;

// The connected cast receiver plays, and fetches a local file from us. It never fails: when the receiver can't go on,
// the item comes back to this device.
class CastPlayback : public Playback {
    Q_OBJECT
  public:
    static bool canPlay(const PlayItem& item);
    static bool takes(const PlayItem& item);  // and the user wants it so

    explicit CastPlayback(QObject* parent);
    ~CastPlayback() override;

    void open(const PlayItem& item, double position, const Adjustments& adjustments) override;
    void stop() override;
    void adjust(const Adjustments& adjustments) override;
    void seekTo(double position) override;
    double position() const override { return channel_.streamPosition(); }
    double length() const override { return channel_.streamDuration(); }
    bool isAudioOnly() const override { return false; }
    Capabilities capabilities() const override { return {false, false, false, false, false}; }

  private:
    QUrl serveFilm(const QString& mimeType);  // empty when it can't
    void statusChanged();
    void mediaEnded(CastMediaChannel::End end);
    void comeBack(bool paused);

    CastMediaChannel& channel_;
    PlayItem item_;
    bool isOpen_ = false, isLoaded_ = false, paused_ = false;
    std::unique_ptr<FileServer> httpServer_;
    std::unique_ptr<KeepAwake> awake_;  // a device that sleeps serves nothing
    DelayedCalls delayed_;
};
