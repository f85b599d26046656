// The system movie player's own screen: one item, and the few controls that it takes to watch it.
#pragma once

#include <memory>

#include "app/playback/ways/playback.h"
#include "platform/foundation/keep_awake.h"
#include "platform/ui/delayed_calls.h"
#include "platform/ui/view_controller.h"

class ActivityIndicator;
class ImageView;
class Label;
class PlayerView;
class PlaySeekView;
class Slider;
class SubtitleLabel;

class MoviePlayerViewController : public ViewController {
    Q_OBJECT
  public:
    enum class Resume { no, yes };  // yes: a file begins where it was left, and its place is kept

    // Whether the user wants this path or address on this screen rather than on the playback screen.
    static bool isWantedFor(const QString& url);
    // Presents it, in place of whatever plays. Null for a name that the system player doesn't take.
    static MoviePlayerViewController* playMovieAtURL(const QString& address, Resume resume = Resume::no);
    static void closeIfShown();  // for whoever plays something else

    double position() const;
    void close();

  protected:
    View* loadView() override;
    void viewDidLoad() override;
    void viewDidLayout() override;
    void touchesBegan(const TouchEvent& event) override {}
    void touchesEnded(const TouchEvent& event) override;
    bool keyPressed(QKeyEvent* event) override;

  private:
    MoviePlayerViewController(const QString& url, Resume resume);

    void makeControls();
    void open(Way way, double position);
    void dropPlayback();
    void itemLoaded();
    void itemFailed(const QString& reason);
    void setPaused(bool paused);
    void seekTo(double position);
    void showControls(bool shown);
    void placeSubtitle();
    double playedTime() const;
    void storePlayedTime(double position);

    const QString url_;
    const bool resumes_;
    Playback* playback_ = nullptr;  // a child; null when the screen has closed
    Adjustments adjustments_;
    bool isLoaded_ = false;
    double openedAt_ = 0;

    PlayerView* playerView_ = nullptr;
    ImageView* musicImage_ = nullptr;
    SubtitleLabel* subtitleLabel_ = nullptr;
    ActivityIndicator* spinner_ = nullptr;
    View *controls_ = nullptr, *topBar_ = nullptr, *bottomBar_ = nullptr;
    Button* doneButton_ = nullptr;
    Label* titleLabel_ = nullptr;
    PlaySeekView* seekView_ = nullptr;
    Button *backButton_ = nullptr, *playPauseButton_ = nullptr, *forwardButton_ = nullptr;
    Slider* volumeView_ = nullptr;
    bool showsControls_ = true;
    DelayedCalls delayed_;
    std::unique_ptr<KeepAwake> awake_;
};
