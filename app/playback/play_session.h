#pragma once

#include <QColor>
#include <QElapsedTimer>
#include <QHash>
#include <QSet>
#include <functional>
#include <memory>
#include <optional>

#include "app/playback/music_meta_info.h"
#include "app/playback/play_order.h"
#include "app/playback/play_request.h"
#include "app/playback/subtitles/subtitle_loader.h"
#include "app/playback/track_choice.h"
#include "app/playback/ways/play_item.h"
#include "app/playback/ways/playback.h"
#include "app/shell/lock_watch.h"
#include "platform/net/patience.h"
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
    // In place of the list before. FolderDoor has opened its first item. The others are asked for at their turn, and
    // one that lies in a locked folder is passed over.
    void play(const PlayRequest& request, const FolderPass& pass = {});
    FolderPass pass() const { return list_.pass; }  // for another list that goes on with this one
    void playNext();
    void playPrev();
    void close();
    void deleteItem(const std::function<void()>& stays);  // its file, and closes; it is told when that can't be done
    // Files have got other names or places while the list plays: `now` answers the present address for each one.
    void followFiles(const std::function<QString(const QString& url)>& now);
    // Without what is known to be locked.
    QStringList playlist() const { return list_.open(); }
    int playlistIndex() const;
    int userPlaylist() const { return list_.request.userPlaylist; }  // by its id; 0 for none
    bool isClosed() const { return isClosing_; }

    // The item
    const PlayItem& item() const { return item_.played; }
    const QString& url() const { return item_.url; }
    bool isNamed() const { return !item_.mayBeLocked; }  // not before its disk has told that it isn't locked
    QString title() const;
    // Of its settings; empty for what isn't a file.
    QString fileKey() const { return QString::fromStdString(item().configuration.load.settings_key); }
    bool isLocal() const { return item_.played.local; }
    QColor subtitleColor() const { return item().configuration.subtitleColor; }
    QColor subtitleBorderColor() const { return item().configuration.subtitleBorderColor; }
    const MusicInfo& musicInfo() const { return item_.musicInfo; }
    bool awaitsMusicInfo() const { return item_.awaitsMusicInfo; }  // it is still being read
    ConversionKind conversionKind() const { return item_.played.conversionKind; }
    const std::shared_ptr<const Preview>& preview() const { return list_.request.preview; }
    bool isPreviewMode() const { return conversionKind() == ConversionKind::preview; }
    bool isLoaded() const { return opening_.isLoaded; }
    bool isAudioOnly() const { return item_.isAudioOnly; }

    // The way. Another one goes on with the same item and adjustments; the next item chooses anew.
    void switchTo(Way way, double position);
    Way way() const { return way_; }
    Capabilities capabilities() const { return playback_ ? playback_->capabilities() : Capabilities(); }
    // The user's choice between the system player and the engine.
    enum class DecoderSwitch { none, toEngine, toSystemPlayer, stuck };
    DecoderSwitch decoderSwitch() const;
    void switchDecoder();  // takes it
    void setPictureSize(QSize pixels);
    void answerRepairQuestion(bool repair);

    // The item's server is away, or the disk with its file, for this reason. It plays on from the same place as soon as
    // that is back; whoever doesn't pause it any longer has it looked for at once.
    bool awaitsServer() const { return !item_.absence.isEmpty(); }
    const QString& absence() const { return item_.absence; }

    // The place, in seconds. After a seek it is the place asked for, until the way has moved. While another way opens
    // the item, it can be sought as well.
    double position() const;
    double length() const { return item_.length; }  // 0 while it isn't known
    bool stillArrives() const;                      // the item is a file that is being downloaded
    void relativeSeek(double seconds);
    void absoluteSeek(double seconds);
    void keepPlace();  // remembers it for the next time

    // How it plays
    const Adjustments& adjustments() const { return item_.adjustments; }
    // Without its server, a film stands still.
    bool isPaused() const { return item_.adjustments.paused || awaitsServer(); }
    void setPaused(bool paused);
    void togglePause() { setPaused(!isPaused()); }
    void pauseInBackground();  // if the user wants that of films; one that still opens pauses when it has
    void setSpeed(double speed);
    void setSubtitleDelay(double seconds);
    void setAudioDelay(double seconds);
    void setBalance(int balance);
    void setVolume(double volume);  // 0 to 1, for all that Vesmira plays from now on

    const PlayerTracks& tracks() const { return opening_.tracks; }
    void selectTrack(TrackKind kind, int id);
    const SubtitleLoader& subtitleLoader() const { return pending_->subtitles; }
    void readSubtitlesIn(const QString& encoding);  // shows the item's subtitle file, read in this one

  signals:
    void itemWillGo();  // it is still the current one
    void itemChanged();
    void itemMoved();    // its file has another name or place, or can be named now
    void listChanged();  // more of it is known to be locked, or no longer
    void opening();      // a new item, or the same one by another way
    void filling(double percent);
    void repairQuestion();
    void loaded();
    void failed();                                              // one of the next two follows, at once or soon
    void skipped(const QString& title, const QString& reason);  // another item opens instead
    void gaveUp(const QString& title, const QString& reason);   // after closed()
    void stalled(bool stands);  // what should play stands still, since its server gives nothing, or its download hasn't
                                // got so far; or it goes on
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
    // What is remembered ends with what it is about: these records are replaced whole, and nobody resets them.
    struct List {  // since play()
        PlayRequest request;
        PlayOrder order;
        FolderPass pass;                    // of who has opened it
        QHash<QString, ListedItem> listed;  // those that came out of playlists, by their address
        int listsInARow = 0, failuresInARow = 0;
        // Of the login of each server: many refusals in a row shut out the whole device.
        QHash<QString, int> chances;
        bool stepsOn = false;    // its user, to the item that opens
        bool stepsBack = false;  // and so does the list, over what can't be played
        QSet<QString> locked;    // as far as disks have told; it is as if these weren't in the list
        bool isAtDoor = true;    // the item that it was opened with comes next
        bool hasPlayed = false;  // something of it
        QString disk;            // that its last file came from; see Disks
        QString chosenFor;       // the item for which the user has chosen tracks last

        QStringList open() const;
        std::optional<int> pastLocked(int index, const std::function<std::optional<int>(int index)>& step) const;
        std::optional<int> next(RepeatMode mode);
        std::optional<int> previous(RepeatMode mode);
        std::optional<int> afterEnd(RepeatMode mode);
        std::optional<int> afterFailure(const std::function<bool(const QString& url)>& isMissing = {});
    };
    struct Item {
        QString url;  // as the list has it
        PlayItem played;
        Adjustments adjustments;
        bool mayBeLocked = false;     // its disk hasn't told yet
        std::optional<double> start;  // whatever is remembered
        bool isConfigured = false;    // until then, the disk is asked what is remembered of it
        double length = 0;
        bool isAudioOnly = false;  // as its name says, until a way has opened it
        MusicInfo musicInfo;
        bool awaitsMusicInfo = false;
        SubtitleLoader::Beginning subtitles;
        bool takesSubtitles = true;  // among files that come, unless the user has chosen what isn't kept
        QString absence;
        bool hasOpened = false;                          // once
        std::optional<double> brokeOffAt;                // and was opened again
        Patience patience;                               // with its server
        std::unique_ptr<NetworkChanges> networkChanges;  // once that has been away
    };
    struct Known {              // of an item, from the disk
        bool isLocked = false;  // and nothing else is known, then
        ItemConfiguration configuration;
        SubtitleLoader::Beginning subtitles;
        MusicInfo musicInfo;
    };
    struct Upcoming {  // what follows a song, found out before that ends
        RepeatMode mode;
        PlayOrder order;  // behind it
        std::optional<int> index;
        std::optional<Known> known;
    };
    struct Opening {                            // by one way
        std::optional<double> headingFor = 0;   // until the way has moved
        std::optional<double> wantedMeanwhile;  // likewise, while the way was opening the item
        double from = 0;                        // where it was sent last
        PlayerTracks tracks;
        PlayerTracks tracksBefore;  // as the last way had them
        bool isLoaded = false, isStalled = false;
        bool looksForSubtitles = false;
        QStringList subtitleFiles;     // that the way has got, though it may not list them yet
        bool isPastFirstFile = false;  // of an item that lists several
        std::optional<Upcoming> upcoming;
        std::unique_ptr<NetworkActivity> activity;  // of a remote item, until it is loaded
        QElapsedTimer age;
    };
    // What is still to come for this opening, calls and answers from the background. It never comes once that is over.
    struct Pending : QObject, DelayedCalls {
        SubtitleLoader subtitles;
    };

    void followItem(const QString& url);
    bool keepsPlace() const;
    bool lacksBytes() const;
    bool isPart() const;
    void forgetPlace();
    void stepTo(int index, const std::optional<Known>& known = {});
    void goOnTo(int index, const std::optional<Known>& known = {});  // by itself
    void leaveItem();
    void lookForLocks();
    void passOverLocked();
    PlayItem itemAt(int index) const;
    std::function<Known()> lookUp(int index, bool mayBeLocked) const;
    void openItem(int index, bool paused = false, const std::optional<Known>& known = {});
    void begin(const Known& known);
    void openBy(Way way, double position);
    void renewOpening(double position = 0, const PlayerTracks& tracksBefore = {});
    PlayerTracks tracksToKeep() const;
    void useWay(Way way);
    void adjust();
    void headFor(double position);
    void takeLength();
    void takeTracks();
    void lookForSubtitles();
    void takeSubtitleFile(const QString& path, bool isWanted);
    void takeNoSubtitleFile();
    void readMusicInfo();
    Upcoming whatFollows() const;
    void prepareNext();
    void watchForStall();
    void keepShortItemWhole();
    void checkSkipEnding();

    void wayLoaded();
    void wayMoved();
    void wayListed(const QList<ListedItem>& items);
    void wayEnded();
    void wayFailed(const Failure& failure);
    void passOver(const QString& reason);
    void passOverMissing(const QString& reason, bool brokeOff);
    void giveWay(const QString& reason, const List& after, std::optional<int> next);
    bool hasOtherServers() const;
    void awaitServer(const QString& reason);

    List list_;
    std::unique_ptr<UnlockedFiles> unlocked_;  // of the list
    Item item_;
    Opening opening_;
    std::unique_ptr<Pending> pending_;  // never null
    bool isClosing_ = false;

    Way way_ = Way::engine;
    Playback* playback_ = nullptr;  // a child; there from the first play()
    QSize pictureSize_;
};
