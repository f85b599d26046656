// The application's end of engine/base/player_bridge.h: whatever the engine tells on its own threads reaches the
// way that plays here, on the main thread and in order.
#pragma once

#include <QList>
#include <QSize>
#include <QString>
#include <memory>
#include <vector>

#include "app/playback/listed_item.h"
#include "engine/base/player_bridge.h"
#include "engine/subtitles/subtitles.h"

// Who hears the engine: the way to play that uses it. Everything is called on the main thread and belongs to the load
// with loadSerial(); what an older load still had to say never arrives.
class EngineListener {
  public:
    virtual unsigned loadSerial() const = 0;

    virtual void engineLoaded() = 0;
    virtual void engineEnded() = 0;
    virtual void engineFailed(const Failure& failure) = 0;
    virtual void engineAddedSubtitles() = 0;
    virtual void playlistFound(const QList<ListedItem>& items) = 0;  // nothing else comes of that load

    virtual void addVideoTrack(int id, const QString& name) = 0;  // names may be empty
    virtual void addAudioTrack(int id, const QString& name) = 0;
    virtual void addSubTrack(int id, const QString& name) = 0;
    virtual void addTextSubTrack(int id, const QString& path) = 0;
    virtual void videoTrackSelected(int id) = 0;
    virtual void audioTrackSelected(int id) = 0;
    virtual void subtitleTrackSelected(int id) = 0;

    virtual void showPicture(std::shared_ptr<const shown_picture> picture) = 0;
    virtual void showSubtitles(const std::vector<ass_event_t>& events) = 0;  // all that are visible; none clears
    virtual void showCacheStatus(double percent) = 0;                        // of what playback waits for
    virtual void engineMoved() = 0;                                          // the position moved

    // Asks, and answers once through answerRepairQuestion(), at once or later.
    virtual void askForRepair() = 0;

  protected:
    ~EngineListener() = default;
};

namespace EngineBridge {

// Main thread. Null when playback stops: whoever waits for it goes on, and what was on its way is dropped.
void setListener(EngineListener* listener);
EngineListener* listener();

void answerRepairQuestion(bool repair);  // any thread; too late does no harm

// What the engine may know about the place the film is drawn on, in pixels.
void setScreenSize(QSize pixels);

// The user and password that the item playing now came with. They are told to its own server only.
struct Login {
    QString scheme, host;  // with ":port" when the address has one
    QString user, password;
};
void setLogin(const Login& login);

}  // namespace EngineBridge
