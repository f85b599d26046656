#pragma once

#include <QColor>
#include <QElapsedTimer>
#include <QHash>
#include <atomic>
#include <functional>
#include <memory>
#include <optional>

#include "app/playback/music_meta_info.h"
#include "app/playback/play_order.h"
#include "app/playback/play_request.h"
#include "app/playback/subtitles/subtitle_loader.h"
#include "app/playback/track_choice.h"
#include "app/playback/ways/playback.h"
#include "platform/ui/delayed_calls.h"

class NetworkActivity;
class NetworkChanges;

// A list being played: which item, by which way, at what place, and what is remembered of it. It has no widgets; the
// screen, the bar in the lists and the desktop all watch it and tell it what the user wants. It plays from the first
// play() until it is closed, and never again. Main thread only.
class PlaySession : public QObject {
    Q_OBJECT
  public:
    static constexpr double slowest = 0.1, fastest = 2;

    PlaySession();
    ~PlaySession() override;

    // The list
    void play(const PlayRequest& request);  // in place of the list before
    void playNext();
    void playPrev();
    void close();
    bool deleteItem();  // its file, and closes; false when the file stays
    // Files have got other names or places while the list plays: `now` answers the present address for each one.
    void followFiles(const std::function<QString(const QString& url)>& now);
    const QStringList& playlist() const { return request_.playlist; }
    int playlistIndex() const { return request_.index; }
    bool isClosed() const { return isClosing_; }

    // The item
    const PlayItem& item() const { return *item_; }
    const QString& url() const;
    QString title() const;
    QString fileKey() const;  // of its settings; empty for what isn't a file
    bool isLocal() const;
    QColor subtitleColor() const;
    QColor subtitleBorderColor() const;
    const MusicInfo& musicInfo() const { return musicInfo_; }
    bool awaitsMusicInfo() const { return awaitsMusicInfo_; }  // it is still being read
    ConversionKind conversionKind() const { return request_.conversionKind; }
    bool isPreviewMode() const { return conversionKind() == ConversionKind::preview; }
    bool isLoaded() const { return movieLoadedDone_; }
    bool isAudioOnly() const { return audioOnly_; }

    // The way. Another one goes on with the same item and adjustments; the next item chooses anew.
    void switchTo(Way way, double position);
    Way way() const { return way_; }
    Capabilities capabilities() const;
    // The user's choice between the system player and the engine.
    enum class DecoderSwitch { none, toEngine, toSystemPlayer, stuck };
    DecoderSwitch decoderSwitch() const;
    void switchDecoder();  // takes it
    void setPictureSize(QSize pixels);
    void answerRepairQuestion(bool repair);

    // The item's server is away, or the disk with its file, for this reason. It plays on from the same place as soon as
    // that is back; whoever doesn't pause it any longer has it looked for at once.
    bool awaitsServer() const { return !absence_.isEmpty(); }
    const QString& absence() const { return absence_; }

    // The place, in seconds. After a seek it is the place asked for, until the way has moved. While another way opens
    // the item, it can be sought as well.
    double position() const;
    double length() const { return length_; }  // 0 while it isn't known
    void relativeSeek(double seconds);
    void absoluteSeek(double seconds);
    void keepPlace();  // remembers it for the next time, before it returns

    // How it plays
    const Adjustments& adjustments() const { return adjustments_; }
    bool isPaused() const { return adjustments_.paused || awaitsServer(); }  // a film without its server stands still
    void setPaused(bool paused);
    void togglePause() { setPaused(!isPaused()); }
    void setSpeed(double speed);
    void setSubtitleDelay(double seconds);
    void setAudioDelay(double seconds);
    void setBalance(int balance);
    void setVolume(double volume);  // 0 to 1, for all that Vesmira plays from now on

    const PlayerTracks& tracks() const { return tracks_; }
    void selectTrack(TrackKind kind, int id);
    const SubtitleLoader& subtitleLoader() const { return subtitleLoader_; }
    void readSubtitlesIn(const QString& encoding);  // shows the item's subtitle file, read in this one

  signals:
    void itemWillGo();  // it is still the current one
    void itemChanged();
    void itemMoved();  // its file has another name or place
    void opening();    // a new item, or the same one by another way
    void filling(double percent);
    void repairQuestion();
    void loaded();
    void failed();                                              // one of the next two follows, at once or soon
    void skipped(const QString& title, const QString& reason);  // another item opens instead
    void gaveUp(const QString& title, const QString& reason);   // after closed()
    void stalled(bool stands);  // what should play stands still, since its server gives nothing; or it goes on
    void serverWentAway();
    void closed();

    void playbackChanged();  // another item, loaded, paused, adjusted...
    void positionChanged();  // or the length
    void seeked(double position);
    void tracksChanged();
    void musicInfoChanged();
    void pictureReady(std::shared_ptr<const shown_picture> picture);
    void subtitleChanged(const QString& text);
    void subtitleFileAdded();

  private:
    bool keepsPlace() const;
    std::function<void()> keepingOfPlace();
    void keepPlaceMeanwhile();
    void forgetPlace(const QString& url);
    void leaveItem();
    void openItem(int index);
    void useWay(Way way);
    void adjust();
    void headFor(double position);
    void takeLength();
    void takeTracks();
    bool hasMusicInfo() const;
    void chooseTracks();
    void readMusicInfo();
    void prepareNext();
    void watchForStall();
    void keepShortItemWhole();
    void checkSkipEnding();

    void wayLoaded();
    void wayMoved();
    void wayListed(const QList<ListedItem>& items);
    void wayEnded();
    void wayFailed(const QString& reason, bool serverIsAway, bool fileIsAway);
    void passOver(const QString& reason);
    void passOverMissing(const QString& reason);
    void giveWay(const QString& reason, std::optional<int> next);
    bool hasOtherServers() const;
    void awaitServer(const QString& reason);

    PlayRequest request_;
    PlayOrder order_;
    QHash<QString, ListedItem> listed_;  // those that came out of playlists, by their address
    int listsInARow_ = 0;
    bool stepsBack_ = false;        // and so does the list, over what can't be played
    bool somethingPlayed_ = false;  // of this list
    int failuresInARow_ = 0;
    QString absence_;
    QString disk_;                                    // that the last file came from; see Disks
    int attempts_ = 0;                                // to reach the server again
    std::unique_ptr<NetworkChanges> networkChanges_;  // once a server has been away
    bool isClosing_ = false;

    QString url_;  // as the list has it
    std::unique_ptr<PlayItem> item_;
    int turn_ = 0;  // what was asked for an earlier item comes too late
    Adjustments adjustments_;
    PlayerTracks tracks_;
    PlayerTracks tracksBefore_;  // as the last way had them, for the one that takes over
    TrackChoice chosen_;         // by the user, since this list began
    TrackChoice wanted_;         // for this item
    MusicInfo musicInfo_;
    bool awaitsMusicInfo_ = false;
    // What follows a song, found out before that ends.
    struct Upcoming {
        int turn = -1;  // of that song
        RepeatMode mode;
        PlayOrder order;  // behind it
        std::optional<int> index;
        MusicInfo info;
    } upcoming_;
    SubtitleLoader subtitleLoader_;
    bool wantsSubtitleFile_ = true;  // until the user has chosen something else for this item
    bool movieLoadedDone_ = false, isStalled_ = false;
    bool isPastFirstFile_ = false;              // of an item that lists several
    std::unique_ptr<NetworkActivity> opening_;  // of a remote item
    bool audioOnly_ = false;
    double length_ = 0;
    std::optional<double> headingFor_ = 0;
    std::optional<double> wantedMeanwhile_;  // likewise, while a way was opening the item
    QElapsedTimer opened_;
    const std::shared_ptr<std::atomic<int>> latestPlace_ = std::make_shared<std::atomic<int>>(0);

    Way way_ = Way::engine;
    Playback* playback_ = nullptr;  // a child; there from the first play()
    QSize pictureSize_;
    DelayedCalls delayed_;
};
