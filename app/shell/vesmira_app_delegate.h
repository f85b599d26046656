#pragma once

#include <QObject>
#include <QSize>
#include <QStringList>
#include <atomic>
#include <memory>

class AppWindow;
class KeepAwake;
class PlayViewController;
class RootViewController;

// The application itself: its start and end, and what all screens share. Main thread, unless noted.
class VesmiraAppDelegate : public QObject {
    Q_OBJECT
  public:
    VesmiraAppDelegate();
    ~VesmiraAppDelegate() override;

    static VesmiraAppDelegate* sharedAppDelegate();

    // Brings up the first screen, asks for the passcode if there is one, and plays what we were started with: paths,
    // URLs, or "vesmira://" and an address.
    void launch(const QStringList& addresses = {});
    // The desktop or a second start hands us something to play; without anything, our window comes to the front.
    void open(const QStringList& addresses);

    AppWindow* window() const { return window_.get(); }
    // Modal screens are presented on it.
    RootViewController* rootController() const { return rootController_; }

    // The one playback screen. Whoever opens the first item makes it; it takes itself out when it closes.
    PlayViewController* globalPlayViewController() const { return globalPlayViewController_; }
    void setGlobalPlayViewController(PlayViewController* screen) { globalPlayViewController_ = screen; }

    // Counts the network transfers under way; the screen stays on meanwhile. Any thread.
    void didStartNetworking();
    void didStopNetworking();

    std::atomic<bool> inBackground = false;  // nobody can see the window

    // What the playback screen leaves behind or others look at.
    bool isPlayingOnTop = false;
    bool is_landscape = false;
    bool full_screen = false;      // the film fills the screen instead of fitting into it
    bool locked = false;           // against turning
    bool lockSubtitlePos = false;  // against gestures
    bool isFromOpenIn = false;     // another application handed this item over
    int currentPlaylistIndex = -1;
    int currentPlaylistDetailIndex = -1;

  signals:
    void networkActivityChanged(bool active);
    // The window can no longer be seen, or can again.
    void enteredBackground();
    void enteredForeground();

  protected:
    bool eventFilter(QObject* object, QEvent* event) override;

  private:
    void placeWindow();
    void rememberWindow();
    void play(const QStringList& addresses);
    void countTransfers(int change);

    std::unique_ptr<AppWindow> window_;
    RootViewController* rootController_ = nullptr;
    PlayViewController* globalPlayViewController_ = nullptr;
    QSize placedSize_;
    QStringList waiting_;  // for the passcode
    bool isLocked_ = false;
    int transfers_ = 0;
    std::unique_ptr<KeepAwake> awake_;
};
