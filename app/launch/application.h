#pragma once

#include <QStringList>

#include "app/shell/shared_state.h"

class DownloadQueue;
class FolderPass;
struct PlayRequest;

// The application's start and end, and what is handed to it from outside. Main thread.
class Application : public SharedState {
  public:
    Application();
    ~Application() override;

    // Brings up the first screen, asks for the passcode if there is one, and shows what we were started with: paths,
    // URLs, or "vesmira://" and an address.
    void launch(const QStringList& addresses = {});
    // The desktop or a second start hands us something; without anything, our window comes to the front.
    void open(const QStringList& addresses);

  private:
    // Plays films and music. Pictures and folders are only looked at when there is nothing to play.
    void show(const QStringList& addresses);
    void show(const PlayRequest& request, const QStringList& pictures, const QStringList& folders);
    void openFolder(const QString& path, const FolderPass& pass);  // in the library

    QStringList waiting_;  // for the passcode
    bool isLocked_ = false;
    std::unique_ptr<QObject> asked_;
    std::unique_ptr<DownloadQueue> downloads_;
};
