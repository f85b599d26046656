// The playback screen.
#pragma once

#include <QHash>
#include <QPointer>
#include <QStringList>
#include <memory>

#include "app/playback/play_session.h"
#include "app/player/film_mouse.h"
#include "app/player/panels/tracks_view_controller.h"
#include "app/player/slide_seek.h"
#include "app/player/subtitle_place.h"
#include "app/shell/lock_watch.h"
#include "platform/ui/delayed_calls.h"
#include "platform/ui/screens/view_controller.h"

class ActivityIndicator;
class Alert;
class FilmCaption;
class FilmWindow;
class ImageView;
class Label;
class MediaPlayerService;
class NowPlayingBar;
class PlayerControls;
class PlayerView;
class FilmOutput;
class Popover;
class QWindow;
class StepPanel;
class SubtitleLabel;

// It shows a PlaySession and tells it what the user wants; which way plays is none of its business. One at a time
// lives, held by the application delegate. It may leave the screen and play on in the background; it ends when its
// session closes. Main thread only.
class PlaybackViewController : public ViewController {
    Q_OBJECT
  public:
    // Plays this, on the screen that is there or on a new one. This is all that a list needs to call: where folders are
    // locked, it asks for the passcode if need be (see FolderDoor), and for the password of a server that nobody has
    // kept. Gives the screen that is there now.
    static PlaybackViewController* play(const PlayRequest& request, const FolderPass& pass = {});
    // Brings back the screen that plays in the background.
    void comeBack();

    ~PlaybackViewController() override;

    PlaySession& session() { return session_; }
    // What lists look at.
    const QString& url() const { return session_.url(); }
    QStringList playlist() const { return session_.playlist(); }
    int playlistIndex() const { return session_.playlistIndex(); }
    int userPlaylist() const { return session_.userPlaylist(); }

    // For buttons, keys and gestures alike.
    void playBack();                              // some seconds back in the film
    void playForward();                           // and ahead
    void toggleControls(bool automatic = false);  // shows them when they are hidden, unless automatic
    void hideControlsAfter(int milliseconds);     // and not before nobody uses them
    void showPlaylist();                          // leaves the screen, plays on
    void closeScreen() { session_.close(); }

    // Picture and subtitles fill another view, such as a second screen's, while the controls stay here. Call it again
    // when that view changes its size, and with null before it goes; closing takes them back too.
    void lendPicture(QWidget* borrower);

    FilmOutput* output() const { return output_.get(); }  // null once it has closed
    PlayerControls* controls() const { return controls_; }
    PlayerView* playerView() const { return playerView_; }
    SubtitleLabel* subtitleLabel() const { return subtitleLabel_; }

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

    PlaybackViewController();
    static void begin(const PlayRequest& request, const FolderPass& pass);
    void readSettings();
    void connectControls();
    void connectSession();

    // What the session tells
    void itemChanged();
    void showTitle();
    void showNumber();
    void startSpinner();
    void announceWait();
    void waitEnds();
    void itemLoaded();
    void positionChanged();
    void playbackChanged();
    void showMusicInfo();
    void askForRepair();
    void close();
    void leaveScreen(const std::function<void()>& gone = {});

    void placePicture();
    void placeMusicImage();
    bool isPictureLent() const { return borrower_; }
    bool isPictureSeen() const;
    void endNowPlaying();

    // The application comes and goes
    void leaveFront();
    void returnToFront();
    void applicationWillTerminate();

    // Controls
    void keepControls();  // a while longer
    void disableControls();
    void enableControls();
    void enableSteps();
    void refreshTrackButtonsImage();
    void showTracksPanel(TracksPanelPart category, QWidget* sender);
    void showPopover(ViewController* content, QWidget* sender);
    void presentPopover();
    void showPanel(NudgePanel panel, bool shown);
    void refreshPanels();
    void placePanels();
    void nudge(NudgePanel panel, double step);
    QString panelText(NudgePanel panel) const;
    InfoState infoState();
    void skip(double seconds);
    void notify(const QString& text, const Icon& icon);  // clear of the controls
    void flash(const QString& text);
    void changeVolume(double step);
    void escape(int key);
    void togglePause();
    void askToDelete();
    void lockScreen();
    void setLocked(bool locked);  // against turning
    void sharePhoto();
    void showSharingChoices(const QImage& sharedImage, bool played);
    void updateDecoderButton();
    void switchDecoder();  // by the other decoder, from the same place
    void showConversionNote();
    void showConversionPercent();

    // Gestures and subtitles
    void watchDesktopPinches();
    bool canSizeSubtitles() const;
    void passOverHoldingHand(const TouchEvent& event);
    QList<Touch> onFilm(const TouchEvent& event) const;
    void handleTap(const Touch& touch);
    void dragged(const Touch& touch);
    QRectF subtitleUnderFinger();
    QRect pauseArea() const;
    void showPauseArea();
    Orientation subtitleOrientation();
    void placeSubtitles();
    void placeSeekLabel();
    void showSubtitleLabel(bool visible = true);
    void chooseSubtitleEncoding();
    double subtitleScale() const;

    PlaySession session_;
    std::unique_ptr<LockWatch> lockWatch_;  // over what it plays
    std::unique_ptr<MediaPlayerService> service_;
    std::unique_ptr<FilmOutput> output_;
    std::unique_ptr<FilmWindow> filmWindow_;

    // What the user has set
    bool allowPauseTouchGesture_ = true;
    bool allowSeekGesture_ = true, useAdvancedSeekGesture_ = true;
    int seekSeconds_ = 10;

    // Gestures
    FilmMouse mouse_{*this};
    struct Finger {
        QPointF place;
        qint64 restsSince = 0;
        bool onlyHolds = false;  // the device
    };
    QHash<int, Finger> fingers_;  // on the film; others may be on the controls
    QPointF touchStart_;
    double pinchDistance_ = 0;  // between two fingers
    double heldSubtitle_ = 0;   // the height of the line that the finger moves
    bool isInSubtitleArea_ = true;
    bool pausedByTap_ = false;    // or played on, by the last one
    bool ignoresFinger_ = false;  // it is left of a pinch, or has touched the film before
    SlideSeek slideSeek_;

    bool hiddenControl_ = false;
    bool isSubtitleHidden_ = false;
    bool hasShownSubtitle_ = false;  // a text, of the track that is chosen
    SubtitlePlace subtitlePlace_;

    PlayerView* playerView_ = nullptr;
    ImageView* musicImage_ = nullptr;
    SubtitleLabel* subtitleLabel_ = nullptr;
    ActivityIndicator* spinner_ = nullptr;
    FilmCaption* statusLabel_ = nullptr;
    Label* seekTimeLabel_ = nullptr;
    Label *convertInfoLabel_ = nullptr, *statusInfoLabel_ = nullptr;  // over a preview
    View* gesturePauseView_ = nullptr;
    PlayerControls* controls_ = nullptr;
    StepPanel* panels_[nudgePanels] = {};
    QPointer<NowPlayingBar> nowPlaying_;  // while it plays in the background
    QPointer<QWidget> borrower_;          // of the picture
    QPointer<Popover> popController_;
    QPointer<QWidget> popButton_;
    QPointer<TracksViewController> infoPanel_;
    QPointer<Alert> question_;
    DelayedCalls delayed_;
    QPointer<QWindow> window_;  // that we hear the mouse of
};
