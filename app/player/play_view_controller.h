// The playback screen.
#pragma once

#include <QElapsedTimer>
#include <QPointer>
#include <QStringList>
#include <memory>

#include "app/playback/engine_bridge.h"
#include "app/playback/item_configuration.h"
#include "app/playback/play_order.h"
#include "app/playback/player_tracks.h"
#include "app/player/panels/info_view_controller.h"
#include "app/player/slide_seek.h"
#include "app/player/subtitle_place.h"
#include "platform/foundation/keep_awake.h"
#include "platform/ui/delayed_calls.h"
#include "platform/ui/view_controller.h"

class ActivityIndicator;
class Alert;
class ImageView;
class Label;
class MediaPlayerService;
class NowPlayingBar;
class PlayerControls;
class PlayerView;
class Popover;
class QWindow;
struct KVMusicMetaInfo;
class StepPanel;
class SubtitleLabel;
class SubtitleLoader;

// Where a subtitle beside the film is fetched from.
enum RemoteStream { localItem = 0, smbShare = 1001, ftpServer = 1002, otherAddress = 1003 };

// What to play. Paths, file URLs and addresses are all fine.
struct PlayRequest {
    QStringList playlist;  // the items to step through
    int index = 0;         // the one to start with
    RemoteStream remoteStreamType = localItem;
    QStringList subtitles;           // files beside the film on its server
    bool isSmbFromPlaylist = false;  // the address brings its own user and password
};

// One at a time lives, held by the application delegate, and it alone drives the engine. It may leave the screen and
// play on in the background; closing it ends it. Main thread only.
class PlayViewController : public ViewController, private EngineListener {
    Q_OBJECT
  public:
    // Plays this, on the screen that is there or on a new one. This is all that a list needs to call.
    static PlayViewController* play(const PlayRequest& request);
    // Brings back the screen that plays in the background, and opens its new item if it has one.
    void comeBack();

    PlayViewController();
    ~PlayViewController() override;

    const QString& url() const { return url_; }
    const QStringList& playlistArray() const { return playlistArray_; }
    int playlistIndex() const { return playlistIndex_; }
    RemoteStream remoteStreamType() const { return remoteStreamType_; }
    bool isPaused() const { return paused_; }
    bool isLoaded() const { return movieLoadedDone_; }
    float speed() const { return playbackSpeed_; }

    // For buttons, keys, gestures and the desktop alike.
    void pauseStream();
    void playNext();
    void playPrev();
    void playBack();
    void playForward();
    void relativeSeek(double seconds);
    void absoluteSeek(double seconds);
    void setSpeed(double speed);
    void setVolume(double volume);              // 0 to 1, for all that Vesmira plays from now on
    void hideControls(bool automatic = false);  // shows them when they are hidden, unless automatic
    void hideControlsAfter(int milliseconds);   // and not before nobody uses them
    void showPlaylist();                        // leaves the screen, plays on
    void closeScreen();

    PlayerControls* controls() const { return controls_; }
    PlayerView* playerView() const { return playerView_; }
    SubtitleLabel* subtitleLabel() const { return subtitleImageView_; }

  signals:
    void playbackChanged();  // another item, paused, going on...

  protected:
    View* loadView() override;
    void viewDidLoad() override;
    void viewWillAppear() override;
    void viewDidAppear() override;
    void viewDidDisappear() override;
    void viewDidLayout() override;
    void touchesBegan(const TouchEvent& event) override;
    void touchesMoved(const TouchEvent& event) override;
    void touchesEnded(const TouchEvent& event) override;
    void touchesCancelled(const TouchEvent& event) override;
    bool keyPressed(QKeyEvent* event) override;
    bool eventFilter(QObject* object, QEvent* event) override;

  private:
    static constexpr int controlsStay = 5000;

    // The user closes the screen, or deletes its file, or the item has come to its end.
    enum class Ending { itemEnded, closed, deleted };

    void initMembers();
    void connectControls();

    // Items
    void take(const PlayRequest& request);
    void setUrl(const QString& url);
    void startSpinner();
    void openStream();
    void load(const QString& address);
    void openItem(int index);
    void stepTo(std::optional<int> index);
    void openingEnds();
    void updateMoviePosition();
    void checkSkipEnding();
    void playDone(Ending ending);
    void close();
    void placeMusicImage();
    void setMusicInfo(const KVMusicMetaInfo& info);
    void showMusicInfo();
    void playbackHasChanged();
    void endNowPlaying();
    QString fileKey() const;  // of its settings; empty for what isn't a file

    // The application comes and goes
    void applicationWillResignActive();
    void applicationDidBecomeActive();

    // Controls
    void disableControlButton();
    void enableControlButton();
    void enableSteps();
    void refreshTrackButtonsImage();
    void function_switch(InfoCategory category, QWidget* sender);
    void showPopover(ViewController* content, QWidget* sender);
    void presentPopover();
    void showPanel(NudgePanel panel, bool shown);
    void refreshPanels();
    void placePanels();
    void nudge(NudgePanel panel, double step);
    QString panelText(NudgePanel panel) const;
    InfoState infoState() const;
    void setCurrentBalance(int balance);
    void askToDelete();
    void lockScreen();

    // Gestures and subtitles
    void handleTap(const Touch& touch);
    void dragged(const Touch& touch);
    QRect pauseArea() const;
    void showPauseArea();
    void resizeSubtitleView();
    void showSubtitleLabel(bool visible = true);
    void chooseSubtitleEncoding();
    double subtitleScale() const;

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
    bool newPlay_ = false;  // open the item when the screen appears
    QStringList playlistArray_;
    int playlistIndex_ = 0;
    PlayOrder order_;
    RemoteStream remoteStreamType_ = localItem;
    QStringList subtitleListArray_;
    bool isSmbFromPlaylist_ = false;

    // How it goes
    ItemConfiguration configuration_;
    PlayerTracks tracks_;
    bool openError_ = false;
    int failuresInARow_ = 0;
    bool movieLoadedDone_ = false;
    bool isClosing_ = false;
    bool couldCheckSkipEnding_ = false;
    bool paused_ = false;
    int currentBalance_ = 0;
    float myAudioDelay_ = 0;
    float playbackSpeed_ = 1;

    // What the user has set
    bool allowPauseTouchGesture_ = true;
    bool allowSeekGesture_ = true, useAdvancedSeekGesture_ = true;
    int seekSeconds_ = 10;

    // Gestures
    QElapsedTimer mouse_;  // since it last moved
    QPointF initalPos_;
    double preDistance_ = 0;  // between two fingers
    bool isInSubtitleArea_ = true;
    SlideSeek slideSeek_;

    bool hiddenControl_ = false;
    bool isSubtitleHidden_ = false;
    SubtitlePlace subtitlePlace_;
    SubtitleLoader* subtitleLoader_ = nullptr;

    PlayerView* playerView_ = nullptr;
    ImageView* musicImage_ = nullptr;
    SubtitleLabel* subtitleImageView_ = nullptr;
    ActivityIndicator* spinner_ = nullptr;
    Label* statusLabel_ = nullptr;
    Label* seekTimeLabel_ = nullptr;
    View* gesturePauseView_ = nullptr;
    PlayerControls* controls_ = nullptr;
    StepPanel* panels_[3] = {};
    MediaPlayerService* service_ = nullptr;
    QPointer<NowPlayingBar> nowPlaying_;  // while it plays in the background
    QPointer<Popover> popController_;
    QPointer<QWidget> popButton_;
    QPointer<InfoViewController> infoPanel_;
    QPointer<Alert> question_;
    DelayedCalls delayed_;
    std::unique_ptr<KeepAwake> awake_;  // while a film is watched
    QPointer<QWindow> window_;          // that we hear the mouse of
};
