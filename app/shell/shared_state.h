#pragma once

#include <QObject>
#include <QSize>
#include <QTimer>
#include <atomic>
#include <memory>

#include "platform/foundation/main_thread.h"

class AppWindow;
class KeepAwake;
class PlaybackViewController;
class RootViewController;

// What all screens share: the window, the playback screen, the state of the application. Main thread, unless noted.
class SharedState : public QObject {
    Q_OBJECT
  public:
    SharedState();
    ~SharedState() override;

    static SharedState* shared();

    AppWindow* window() const { return MainThread::assertCurrent(), window_.get(); }
    // Modal screens are presented on it.
    RootViewController* rootController() const { return MainThread::assertCurrent(), rootController_; }

    // The one playback screen. Whoever opens the first item makes it; it takes itself out when it closes.
    PlaybackViewController* playbackScreen() const { return MainThread::assertCurrent(), playbackScreen_; }
    void setPlaybackScreen(PlaybackViewController* screen) { playbackScreen_ = screen; }

    // Counts the network transfers under way; the screen stays on meanwhile. Any thread.
    void beginTransfer();
    void endTransfer();

    std::atomic<bool> inBackground = false;  // nobody can see the window

    // What the playback screen leaves behind or others look at.
    bool isPlaybackInFront = false;
    bool filmFillsScreen = false;     // instead of fitting into it
    bool locked = false;              // against turning
    bool areSubtitlesLocked = false;  // against gestures

  signals:
    void networkActivityChanged(bool active);
    // The window can no longer be seen, or can again.
    void enteredBackground();
    void enteredForeground();

  protected:
    // Makes the window around its screen, as it was the last time; showWindow() then lets it be seen.
    void makeWindow(RootViewController* root);
    void showWindow();
    void rememberWindow();

    bool eventFilter(QObject* object, QEvent* event) override;

  private:
    void placeWindow();
    void countTransfers(int change);

    std::unique_ptr<AppWindow> window_;
    RootViewController* rootController_ = nullptr;
    PlaybackViewController* playbackScreen_ = nullptr;
    QSize placedSize_, lastSize_;  // of the window at the start and, once we quit, at the end
    bool isScreenSmall_ = false;   // for the window and its frame
    int transfers_ = 0;
    QTimer disappearance_;  // of the window
    std::unique_ptr<KeepAwake> awake_;
};
