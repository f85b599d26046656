#pragma once

#include <QString>
#include <memory>

// While one of these lives, the device doesn't go to sleep by itself. Does nothing where nobody listens. Main thread.
class KeepAwake {
  public:
    enum class What {
        screen,  // which neither dims nor locks
        device,  // whose screen may: there is something to be heard
    };
    explicit KeepAwake(const QString& reason, What what = What::screen);  // for the user, if the desktop shows it
    ~KeepAwake();
    KeepAwake(const KeepAwake&) = delete;
    KeepAwake& operator=(const KeepAwake&) = delete;

    What what() const { return what_; }

  private:
    struct Request;
    const What what_;
    std::shared_ptr<Request> request_;
    std::shared_ptr<void> screen_;
};
