#pragma once

#include "app/library/file_list_view_controller.h"
#include "app/library/files/folder_watcher.h"

class FileTask;
class LibraryConverter;
class LockWatch;

// A folder of the library: its files can be opened, put in order and deleted, and its locked folders ask for the
// passcode. Other folders can be looked at and played; nothing in them changes. The list of a locked folder closes
// itself unless it was opened with the passcode.
class LibraryFolderViewController : public FileListViewController {
    Q_OBJECT
  public:
    // The whole library by default.
    explicit LibraryFolderViewController(const QString& folder = {}, const FolderPass& pass = {});
    ~LibraryFolderViewController() override;

    const QString& currentDir() const { return currentDir_; }
    void setEditing(bool editing) override;
    bool showsGuarded() const override { return pass_.isGood(); }

  protected:
    void viewDidLoad() override;

    Rows rowsFor(const QString& search) override;
    void foundNothing() override;
    void openFile(const FileEntry& file) override;
    void openFolder(const FileEntry& folder) override;
    void fillCell(FileCell& cell, const FileEntry& entry) override;
    QList<PlaylistItem> playlistItemsOf(const FileEntry& entry) override;
    void addToPlaylist() override;
    QList<Button*> makeEditButtons() override;

    EditStyle editStyle(RowIndex row) override {
        return isEditing() || !isOfLibrary_ ? EditStyle::None : EditStyle::Delete;
    }
    void deleteRow(RowIndex row) override;

  private:
    void withPass(const FileEntry& entry, const std::function<void(const FolderPass& pass)>& action,
                  bool holdsLocked = false);
    void leave();
    // With what plays with these folders, and the other entries as they are. Disks take their time.
    void readFilesOf(const QList<FileEntry>& entries, std::function<void(const QList<FileEntry>& files)> take);

    void pasteFiles();
    void deleteFiles(const QList<FileEntry>& files);
    void unpackArchive(const FileEntry& archive);

    const QString currentDir_;
    const bool isOfLibrary_;
    const FolderPass pass_;
    QString searched_;       // the last text
    QStringList justNamed_;  // the paths here that have got their names since that was typed
    std::unique_ptr<LockWatch> lockWatch_;
    FolderWatcher* watcher_ = nullptr;
    bool hasLookedForFilms_ = false;
    LibraryConverter* converter_ = nullptr;
    QPointer<FileTask> task_;  // one at a time: fingers tap twice before its overlay keeps them off
    Button* pasteFilesButton_ = nullptr;
};
