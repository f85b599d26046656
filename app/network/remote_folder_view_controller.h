#pragma once

#include <QTimer>
#include <mutex>

#include "app/library/file_list_view_controller.h"
#include "app/network/remote_folder.h"
#include "app/shell/network_activity.h"

// Shows one folder of a server below a status line: its files can be played, downloaded and added to playlists. The
// folder is listed once, when the view loads. Each kind of server derives a thin screen from this one.
class RemoteFolderViewController : public FileListViewController {
    Q_OBJECT
  public:
    ~RemoteFolderViewController() override;

    const QString& status() const { return status_; }
    bool isListing() const { return activity_.has_value(); }

  signals:
    void listed(bool succeeded);
    // In here or further down, guests can't enter; later, with this login, somebody could.
    void guestRefused();
    void loggedIn(const Login& login);

  protected:
    // `streamType` is the player's RemoteStream. Without one, files can only be downloaded.
    RemoteFolderViewController(std::shared_ptr<const RemoteFolder> folder, std::optional<int> streamType);

    // The screen for the next level.
    virtual RemoteFolderViewController* screenFor(std::shared_ptr<const RemoteFolder> folder) const = 0;

    // The server's files are the same, but are read otherwise.
    void rename(const std::function<QString(const FileEntry& entry)>& nameOf);

    void viewDidLoad() override;
    Rows rowsFor(const QString& search) override;
    void openFile(const FileEntry& file) override;
    void openFolder(const FileEntry& folder) override;
    void fillCell(FileCell& cell, const FileEntry& entry) override;
    bool keepsPlaces() const override { return false; }
    QList<PlaylistItem> playlistItemsOf(const FileEntry& entry) override;
    QString headerText(int section) override { return status_; }

  private:
    void startListing();
    void takeArrivals();
    void finished(const std::optional<RemoteFolder::Failure>& failure);
    void download(const FileEntry& file);
    void askForLoginBecause(const QString& reason);

    std::shared_ptr<const RemoteFolder> folder_;
    std::optional<FileEntry> entry_;   // that it is in the folder above, if this screen has come from there
    std::optional<Login> typedLogin_;  // until it has proved right
    const std::optional<int> streamType_;
    QList<FileEntry> allFiles_;  // all of them, as they came
    QString status_;
    std::optional<NetworkActivity> activity_;  // while it is listed
    std::stop_source listing_;

    // What the listing thread has found since we last looked. Long lists take their time to be sorted and shown, so the
    // longer this one gets, the rarer that is done.
    struct Arrivals {
        std::mutex mutex;
        QList<FileEntry> entries;
        QString status;
        bool areAnnounced = false;
        qsizetype count = 0;  // of all that ever came
    };
    const std::shared_ptr<Arrivals> arrivals_ = std::make_shared<Arrivals>();
    QTimer arrivalTimer_;
};
