// The playback screen.
#pragma once

#include <QPointer>
#include <QStringList>

#include "app/player/engine_bridge.h"
#include "app/player/item_configuration.h"
#include "app/player/play_order.h"
#include "app/player/player_tracks.h"
#include "platform/ui/delayed_calls.h"
#include "platform/ui/view_controller.h"

class ActivityIndicator;
class Alert;
class Label;
class PlayerControls;
class PlayerView;
class SubtitleLabel;

// What to play. Paths, file URLs and addresses are all fine.
struct PlayRequest {
    QStringList playlist;      // the items to step through
    int index = 0;             // the one to start with
    int remoteStreamType = 0;  // where a subtitle beside the film is fetched from: see RemoteStream
    QStringList subtitles;     // files beside the film on its server
    bool isSmbFromPlaylist = false;
    bool isFromVesmiraServer = false;  // another device's Wi-Fi transfer
};

enum RemoteStream { smbShare = 1001, ftpServer = 1002, otherAddress = 1003 };

// One at a time lives, held by the application delegate, and it is the only one who drives the engine. It may leave the
// screen and play on; closing it ends it. Main thread only.
class PlayViewController : public ViewController, private EngineListener {
    Q_OBJECT
  public:
    // Plays this, on the screen that is there or on a new one. This is all that a list needs to call.
    static PlayViewController* play(const PlayRequest& request);
    // Brings back the screen that plays in the background.
    void comeBack();

    PlayViewController();
    ~PlayViewController() override;

    // For who wants to set up an item by steps; it opens when the screen appears with newPlay.
    void setUrl(const QString& url);
    void setNewPlay(bool newPlay) { newPlay_ = newPlay; }
    void setHasPlaylist(bool hasPlaylist) { hasPlaylist_ = hasPlaylist; }  // without one it closes after the item
    void setPlaylistArray(const QStringList& playlist);
    void setPlaylistIndex(int index) { playlistIndex_ = index; }
    void setRemoteStreamType(int type) { remoteStreamType_ = type; }
    void setSubtitleListArray(const QStringList& subtitles) { subtitleListArray_ = subtitles; }
    void setIsSmbFromPlaylist(bool from) { isSmbFromPlaylist_ = from; }
    void setIsFromVesmiraServer(bool from) { isFromVesmiraServer_ = from; }

    const QString& url() const { return url_; }
    bool isLocal() const { return local_; }
    const QStringList& playlistArray() const { return playlistArray_; }
    int playlistIndex() const { return playlistIndex_; }
    int remoteStreamType() const { return remoteStreamType_; }
    bool isPaused() const { return paused_; }
    bool isLoaded() const { return movieLoadedDone_; }

    // The controls, for buttons, keys, gestures and the desktop.
    void pauseStream();
    void playNext();
    void playPrev();
    void playBack();
    void playForward();
    void relativeSeek(double seconds);
    void absoluteSeek(double seconds);
    void closeScreen();
    void showPlaylist();  // leaves the screen, plays on

    PlayerControls* controls() const { return controls_; }
    PlayerView* playerView() const { return playerView_; }

  signals:
    void playbackChanged();  // another item, paused, went on

  protected:
    View* loadView() override;
    void viewDidLoad() override;
    void viewWillAppear() override;
    void viewDidDisappear() override;
    void viewDidLayout() override;

  private:
    enum class Ending { itemEnded, closed, deleted };

    void initMembers();
    void connectControls();

    void startSpinner();
    void openStream();
    void playDone(Ending ending);
    void openItem(int index);
    void close();
    void updateMoviePosition();
    void clearForNextItem();
    void enableControlButton();
    void disableControlButton();

    // EngineListener
    unsigned loadSerial() const override { return configuration_.load.serial; }
    void movieLoadedDoneNotify() override;
    void moviePlayDoneNotify() override;
    void moviePlayErrorNotify(const QString& reason) override;
    void subLoadedSuccessfulNotify() override;
    void addVideoTrack(int id, const QString& name) override;
    void addAudioTrack(int id, const QString& name) override;
    void addSubTrack(int id, const QString& name) override;
    void addTextSubTrack(int id, const QString& path) override;
    void getSelectedVideo(int id) override;
    void getSelectedAudio(int id) override;
    void getSelectedSub(int id) override;
    void showPicture(std::shared_ptr<const shown_picture> picture) override;
    void renderSubtitle(const std::vector<ass_event_t>& events) override;
    void showCacheStatus(double percent) override;
    void positionMoved() override;
    void show_alert_repair() override;

    // The item and its list
    QString url_;
    bool local_ = false;
    bool newPlay_ = false;
    bool hasPlaylist_ = true;
    QStringList playlistArray_;
    int playlistIndex_ = 0;
    PlayOrder order_;
    int remoteStreamType_ = 0;
    QStringList subtitleListArray_;
    bool isSmbFromPlaylist_ = false;
    bool isFromVesmiraServer_ = false;

    // How it goes
    ItemConfiguration configuration_;
    PlayerTracks tracks_;
    bool openError_ = false;
    bool movieLoadedDone_ = false;
    bool isClosing_ = false;
    bool couldCheckSkipEnding_ = false;
    bool paused_ = false;

    PlayerView* playerView_ = nullptr;
    PlayerControls* controls_ = nullptr;
    ActivityIndicator* spinner_ = nullptr;
    Label* statusLabel_ = nullptr;
    QPointer<Alert> repairAlert_;
    DelayedCalls delayed_;
};
