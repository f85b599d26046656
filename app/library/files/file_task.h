#pragma once

#include <QPointer>
#include <QTimer>
#include <atomic>
#include <functional>
#include <memory>

class ActivityOverlay;
class KeepAwake;

// Work on files that may take a while. It runs on another thread; when it isn't over at once, an overlay says what is
// going on and keeps fingers off. Belongs to a screen, and deletes itself when it is done.
class FileTask : public QObject {
    Q_OBJECT
  public:
    struct State {
        std::atomic<double> progress = -1;  // 0 to 1, once it is known
        std::atomic<bool> cancelled = false;
    };
    // `work` takes along what it needs; it outlives the screen if that closes. `done` is then not called.
    FileTask(const QString& text, bool canBeCancelled, std::function<void(State&)> work, std::function<void()> done,
             QObject* screen);
    ~FileTask() override;

  private:
    void showProgress();

    const std::shared_ptr<State> state_ = std::make_shared<State>();
    const QString text_;
    const bool canBeCancelled_;
    QTimer timer_;
    std::unique_ptr<ActivityOverlay> overlay_;
    std::unique_ptr<KeepAwake> awake_;  // a season takes hours to a slow stick
};
