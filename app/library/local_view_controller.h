// A folder of the library.
#pragma once

#include <QFileSystemWatcher>

#include "app/library/file_list_view_controller.h"

class LocalViewController : public FileListViewController {
    Q_OBJECT
  public:
    explicit LocalViewController(const QString& folder = {});  // the whole library by default
    ~LocalViewController() override;

    const QString& currentDir() const { return currentDir_; }

  protected:
    void viewDidLoad() override;

    QList<FileEntry> readRows() override;
    Search searchFor(const QString& text) override;
    void openFile(const FileEntry& file) override;
    void openFolder(const FileEntry& folder) override;
    void playFolder(const FileEntry& folder) override;

  private:
    // What waits for the passcode of a locked folder.
    enum class Action { open, play };
    // Runs the action now if no passcode is needed, or keeps it in pending_ and puts up the unlock
    // screen.
    void withPasscode(Action action, const FileEntry& folder);
    void run(Action action, const FileEntry& folder);
    void passwordEnterNotify(const QString& folderName);

    const QString currentDir_;
    QFileSystemWatcher watcher_;
    // While it runs, a reread is already due and further changes add nothing.
    QTimer rereadDelay_;
    // At most one request: a newer one replaces it, and it is emptied before it runs.
    std::optional<std::pair<Action, FileEntry>> pending_;
};
