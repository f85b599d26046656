#pragma once

#include <QObject>
#include <QTimer>
#include <thread>

#include "platform/media/movie.h"

struct MoviePipeline;

// The system's movie player: MP4, QuickTime and the usual music files, on the hardware decoder where there is one.
// It plays one movie, from its making to its end; neither waits for a disk or a server. Main thread only. No signal
// comes from within a call, and whoever gets one may only deleteLater() the player, after stop().
class MoviePlayer : public QObject {
    Q_OBJECT
  public:
    explicit MoviePlayer(const MovieRequest& request, QObject* parent = nullptr);  // it begins paused
    ~MoviePlayer() override;
    void stop();  // for good; no signal follows

    // At any time.
    void setPaused(bool paused);
    void setSpeed(double speed);         // with the pitch kept
    void setSoundDelay(double seconds);  // the sound comes that much later
    void setHidden(bool hidden);         // it keeps its pictures back
    void seek(double position);          // exactly
    void follow(double position);        // of a sound that plays elsewhere
    // A song that begins by itself in the moment in which this one ends, so that nothing is silent between them. Until
    // then it is hidden and paused. Null for none.
    void setNext(MoviePlayer* next);
    int soundRate() const;     // of the sound device, which the next one is asked to be for; 0 before the first sound
    bool hasPassedOn() const;  // what is heard, though still of this song, is in the hands of the next one
    double position() const;

    // After ready().
    bool isReady() const { return isReady_; }
    const MovieInfo& info() const { return info_; }
    double length() const;                      // 0 when it isn't known; may become more exact
    void enableTrack(const MovieTrack& track);  // a playable one for picture or sound, instead of the present one
    std::string textAt(int track, double position) const;

  signals:
    void ready();   // the first picture and sound are decoded
    void failed();  // at any time; nothing follows
    void pictureDue(const MoviePicture& picture);
    void arrived();    // after a seek
    void textsCame();  // textAt() knows more now
    void ended();

  private:
    void look();
    bool showDuePicture();
    void checkEnd();
    void lookAt(double position);

    const std::shared_ptr<MoviePipeline> pipeline_;
    std::thread reader_;
    QTimer timer_;
    MovieInfo info_;
    bool isReady_ = false, hidden_ = false, isStopped_ = false, hasAllTexts_ = false;
    // The seek for which each of these was last done.
    unsigned arrivedAfter_ = 0, shownAfter_ = 0, endedAfter_ = 0;
    double lastShown_ = 0;
};
