#pragma once

#include <QFileSystemWatcher>
#include <optional>

#include "app/library/file_list_view_controller.h"
#include "app/library/files/growth_watcher.h"

class FileTask;
class LibraryConverter;

// A folder of the library: its files can be opened, put in order and deleted, and its locked folders ask for the
// passcode. Other folders can be looked at and played; nothing in them changes.
class LibraryFolderViewController : public FileListViewController {
    Q_OBJECT
  public:
    explicit LibraryFolderViewController(const QString& folder = {});  // the whole library by default
    ~LibraryFolderViewController() override;

    const QString& currentDir() const { return currentDir_; }
    void setEditing(bool editing) override;
    bool showsGuarded() const override;

  protected:
    void viewDidLoad() override;

    Rows rowsFor(const QString& search) override;
    void foundNothing() override;
    void openFile(const FileEntry& file) override;
    void openFolder(const FileEntry& folder) override { withPasscode(Action::open, folder); }
    void fillCell(FileCell& cell, const FileEntry& entry) override;
    QList<PlaylistItem> playlistItemsOf(const FileEntry& entry) override;
    void addToPlaylist() override;
    QList<Button*> makeEditButtons() override;

    EditStyle editStyle(RowIndex row) override {
        return isEditing() || !isOfLibrary_ ? EditStyle::None : EditStyle::Delete;
    }
    void deleteRow(RowIndex row) override;

  private:
    // What may have to wait for the passcode of a locked folder.
    enum class Action { open, play, addToPlaylist };
    void withPasscode(Action action, const FileEntry& folder);
    void run(Action action, const FileEntry& folder);
    // With what plays with these folders, and the other entries as they are. Disks take their time.
    void readFilesOf(const QList<FileEntry>& entries, std::function<void(const QList<FileEntry>& files)> take);
    void goOnUnlocked(const QString& folderName);

    void watchFolder();
    void openAmong(const QList<FileEntry>& files, const FileEntry& file);
    void showPictures(const QList<FileEntry>& files, const FileEntry& first);
    void pasteFiles();
    void deleteFiles(const QList<FileEntry>& files);
    void unpackArchive(const FileEntry& archive);

    const QString currentDir_;
    const bool isOfLibrary_;
    QFileSystemWatcher watcher_;
    GrowthWatcher growth_;
    QString watchedAs_;  // what it calls the folder
    bool isThere_ = true, hasLookedForFilms_ = false;
    QTimer rereadDelay_;
    std::optional<std::pair<Action, FileEntry>> pending_;
    LibraryConverter* converter_ = nullptr;
    QPointer<FileTask> task_;  // one at a time: fingers tap twice before its overlay keeps them off
    Button* pasteFilesButton_ = nullptr;
};
