#pragma once

#include <QObject>
#include <QStringList>
#include <atomic>

class AppWindow;
class PlayViewController;
class RootViewController;

// The application itself: its start and end, and what all screens share. Main thread, unless noted.
class VesmiraAppDelegate : public QObject {
    Q_OBJECT
  public:
    VesmiraAppDelegate();
    ~VesmiraAppDelegate() override;

    static VesmiraAppDelegate* sharedAppDelegate();  // null when the application is ending, and in tests without one

    // Starts the application and plays what it was started with: paths, URLs, or "vesmira://" and an address.
    void launch(const QStringList& addresses = {});
    // Somebody hands us something to play: the desktop, or a second start.
    void openAddresses(const QStringList& addresses);

    // Modal screens are presented on it.
    RootViewController* rootController() const { return rootController_; }

    // The one playback screen. Whoever opens the first item makes it; it takes itself out when it closes.
    PlayViewController* globalPlayViewController() const { return globalPlayViewController_; }
    void setGlobalPlayViewController(PlayViewController* screen) { globalPlayViewController_ = screen; }

    // Network transfers under way, counted; the device stays awake meanwhile. Any thread.
    void didStartNetworking();
    void didStopNetworking();

    std::atomic<bool> inBackground = false;  // nobody can see the window

    // The playback screen's state that outlives it or that others look at.
    bool isPlayingOnTop = false;
    bool is_landscape = false;
    bool full_screen = false;  // the film fills the screen instead of fitting into it
    bool locked = false;       // the screen's own rotation lock
    bool lockSubtitlePos = false;
    bool isFromOpenIn = false;  // another application handed this item over
    int currentPlaylistIndex = -1;
    int currentPlaylistDetailIndex = -1;

  signals:
    void networkActivityChanged(bool active);

  private:
    AppWindow* window_ = nullptr;
    RootViewController* rootController_ = nullptr;
    PlayViewController* globalPlayViewController_ = nullptr;
    int transfers_ = 0;
};
