#pragma once

#include <QString>
#include <memory>

// While one of these lives, the desktop neither dims nor locks the screen. Does nothing where no desktop listens.
class KeepAwake {
  public:
    explicit KeepAwake(const QString& reason);  // for the user, if the desktop shows it
    ~KeepAwake();
    KeepAwake(const KeepAwake&) = delete;
    KeepAwake& operator=(const KeepAwake&) = delete;

  private:
    struct Request;
    std::shared_ptr<Request> request_;
};
