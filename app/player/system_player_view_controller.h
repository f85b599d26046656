// The system movie player's own screen: one item, and the few controls that it takes to watch it.
#pragma once

#include <memory>

#include "app/playback/play_session.h"
#include "app/player/film_mouse.h"
#include "app/player/panels/tracks_view_controller.h"
#include "app/shell/folder_door.h"
#include "platform/ui/delayed_calls.h"
#include "platform/ui/screens/view_controller.h"

class ActivityIndicator;
class FilmCaption;
class FilmWindow;
class ImageView;
class Label;
class MediaPlayerService;
class PlayerView;
class SeekBar;
class Slider;
class SubtitleLabel;

class SystemPlayerViewController : public ViewController {
    Q_OBJECT
  public:
    enum class Resume { no, yes };  // yes: a file begins where it was left, and its place is kept

    // Whether the user wants this path or address on this screen rather than on the playback screen.
    static bool isWantedFor(const QString& url);
    static bool takes(const QString& address);  // by its name
    // Presents it, in place of whatever plays; first it may have to ask disks, and for the passcode of a locked folder.
    // Gives the screen that is there now, but null for what it doesn't take.
    static SystemPlayerViewController* playBySystemPlayer(const QString& address, Resume resume = Resume::no,
                                                          const FolderPass& pass = {}, const QUrl& page = {});
    static void closeIfShown();  // for whoever plays something else

    ~SystemPlayerViewController() override;

    PlaySession& session() { return session_; }

  protected:
    View* loadView() override;
    void viewDidLoad() override;
    void viewWillAppear() override;
    void viewDidAppear() override;
    void viewDidLayout() override;
    void touchesBegan(const TouchEvent& event) override {}
    void touchesEnded(const TouchEvent& event) override;
    bool keyPressed(QKeyEvent* event) override;
    bool eventFilter(QObject* object, QEvent* event) override;

  private:
    SystemPlayerViewController();

    static void begin(const QString& url, Resume resume, const QUrl& page, const FolderPass& pass);
    void makeControls();
    void connectSession();
    void openingEnds();
    void itemLoaded();
    void playbackChanged();
    void keepAwake();
    void tracksChanged();
    void leaveWhenClosed();
    void chooseTrack(TracksPanelPart category, Button* sender);
    void showControls(bool shown);
    void placeSubtitle();

    PlaySession session_;
    std::unique_ptr<MediaPlayerService> service_;
    std::unique_ptr<FilmWindow> filmWindow_;

    PlayerView* playerView_ = nullptr;
    ImageView* musicImage_ = nullptr;
    SubtitleLabel* subtitleLabel_ = nullptr;
    ActivityIndicator* spinner_ = nullptr;
    FilmCaption* statusLabel_ = nullptr;
    View *controls_ = nullptr, *topBar_ = nullptr, *bottomBar_ = nullptr;
    Button *doneButton_ = nullptr, *audioTrackButton_ = nullptr, *subtitleButton_ = nullptr;
    QPointer<Popover> trackPopover_;
    Label* titleLabel_ = nullptr;
    SeekBar* seekView_ = nullptr;
    Button *backButton_ = nullptr, *playPauseButton_ = nullptr, *forwardButton_ = nullptr;
    Slider* volumeView_ = nullptr;
    bool showsControls_ = true;
    FilmMouse mouse_{*this};
    DelayedCalls delayed_;
};
