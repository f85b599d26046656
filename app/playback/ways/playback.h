#pragma once

#include <QList>
#include <QObject>
#include <QSize>
#include <memory>

#include "app/playback/listed_item.h"
#include "app/playback/player_tracks.h"
#include "app/playback/ways/ways.h"
#include "platform/failures/failure.h"

struct shown_picture;

// How the user wants an item played. It stays the same when another way takes the item over.
struct Adjustments {
    bool paused = false;
    float speed = 1;
    float subtitleDelay = 0, audioDelay = 0;  // seconds, as the user sees them
    int balance = 0;                          // -1 left, 0 both, 1 right
};

// What a way to play can do. The screen offers nothing else.
struct Capabilities {
    bool picture = true;  // it is shown by us, and can be shaped
    bool tracks = true;   // they can be chosen and delayed
    bool speed = true;
    bool balance = true;
    bool volume = true;  // the device's counts; a receiver has its own
};

// Whatever plays one item at a time. A PlaySession owns it and is the only one to call it; a way that is made of others
// owns those. Main thread only. No signal comes from within open() or stop(), and none about an item after either.
class Playback : public QObject {
    Q_OBJECT
  public:
    using QObject::QObject;

    // Takes the place of what it played before. One of loaded(), failed() and handsOver() follows.
    virtual void open(const PlayItem& item, double position, const Adjustments& adjustments) = 0;
    virtual void stop() = 0;  // at once; so does the destructor
    // What open() will probably be called with when this song has ended. A way that can begins it then without a pause.
    virtual void prepare(const PlayItem& next, double position) {}

    virtual void follow(const QString& url) {}  // its file has this name or place now

    // At any time, also while the item opens. It tells the whole state, so nobody can get out of step with a pause.
    virtual void adjust(const Adjustments& adjustments) = 0;

    // Only after loaded(). Seconds throughout.
    virtual void seekTo(double position) = 0;
    virtual void seekBy(double seconds) { seekTo(position() + seconds); }
    virtual void selectTrack(TrackKind kind, int id) {}  // tracks() has it at once; -1 for no subtitles
    // In UTF-8; false when it isn't taken. Either it is selected, or what is selected stays.
    virtual bool addSubtitleFile(const QString& path, bool selected) { return false; }
    virtual double position() const = 0;
    virtual double length() const = 0;  // 0 while it isn't known
    virtual bool isAudioOnly() const = 0;

    virtual Capabilities capabilities() const { return {}; }
    virtual PlayerTracks tracks() const { return {}; }
    virtual void setPictureSize(QSize pixels) {}  // of the view that shows its pictures
    virtual void answerRepairQuestion(bool repair) {}

  signals:
    void filling(double percent);  // of what the start waits for
    void repairQuestion();         // the file is incomplete; it waits for the answer
    void loaded();
    void ended();
    void failed(const Failure& failure);
    void listed(const QList<ListedItem>& items);  // it was a playlist, and is over
    void handsOver(Way way);  // that one is to go on with the item, at the same place and without a word

    void positionMoved();              // at least with every second played, and after a seek
    void pausedByItself(bool paused);  // not by adjust()
    void tracksChanged();
    void pictureReady(std::shared_ptr<const shown_picture> picture);
    void subtitleChanged(const QString& text);  // empty when there is none
};
