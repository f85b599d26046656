#pragma once

#include <QString>
#include <memory>

// While one of these lives, the device neither dims its screen nor sleeps: a film isn't idleness. Main thread.
// Where the desktop has no such service, nothing happens.
class StayAwake {
  public:
    explicit StayAwake(const QString& reason);  // for whoever asks the desktop why
    ~StayAwake();
    StayAwake(const StayAwake&) = delete;
    StayAwake& operator=(const StayAwake&) = delete;

  private:
    struct Request;
    std::shared_ptr<Request> request_;
};
