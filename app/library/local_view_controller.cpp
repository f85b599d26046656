/*
 * Shows one folder as a list and acts on taps in it. The list is reread on notices from the app
 * and on changes the file system reports, the latter gathered by a short timer. Opening or playing
 * a subfolder goes through withPasscode(): it runs at once, or waits in pending_ until a
 * "PasswordEnter" notice names this list's own folder. Opening pushes another controller of this
 * class, so each level has its own watcher and pending request.
 */
#include "app/library/local_view_controller.h"

#include <QDesktopServices>
#include <QDir>
#include <QUrl>

#include "app/player/play_view_controller.h"
#include "app/player/resume_records.h"
#include "app/shell/kavendor_utility.h"
#include "app/shell/root_view_controller.h"
#include "app/shell/unlock_view_controller.h"
#include "app/shell/vesmira_app_delegate.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/notification_center.h"
#include "platform/ui/navigation_controller.h"

LocalViewController::LocalViewController(const QString& folder)
    : currentDir_(folder.isEmpty() ? KavendorUtility::newRootDocPath() : folder) {
    if (folder.isEmpty()) {
        // The root has to exist before viewDidLoad() hands it to the watcher, which can't watch a
        // missing path.
        QDir().mkpath(currentDir_);
    } else {
        setTitle(QDir(folder).dirName());
    }
}

LocalViewController::~LocalViewController() {
    // The observers hold this, so none may stay behind once the list is gone.
    NotificationCenter::defaultCenter().removeObserver(this);
}

void LocalViewController::viewDidLoad() {
    FileListViewController::viewDidLoad();
    fileListTableView()->setEmptyText(
        localized("No films yet"),
        localized("Copy films, music and subtitles into this folder, and they appear here."));

    auto& notices = NotificationCenter::defaultCenter();
    for (const char* name : {"FileNameChangedKey", "PasteOperationKey"})
        notices.addObserver(this, name, [this](const Notification&) { readDir(); });
    notices.addObserver(this, "PasswordEnter", [this](const Notification& notice) {
        passwordEnterNotify(notice.userInfo["UnlockFolderNameKey"].toString());
    });

    // Files come and go in other ways too. A download changes its folder many times a second.
    rereadDelay_.setSingleShot(true);
    rereadDelay_.setInterval(300);
    connect(&rereadDelay_, &QTimer::timeout, this, [this] {
        if (!isEditing()) readDir();
    });
    watcher_.addPath(currentDir_);
    connect(&watcher_, &QFileSystemWatcher::directoryChanged, this, [this] {
        // A running timer isn't started again, or a steady download would put the reread off for
        // as long as it lasts. Changes at 0, 100 and 200 ms give one reread at 300; the next
        // change at 350 gives one at 650.
        if (!rereadDelay_.isActive()) rereadDelay_.start();
    });
}

QList<FileEntry> LocalViewController::readRows() {
    return readFolder(currentDir_);
}

FileListViewController::Search LocalViewController::searchFor(const QString& text) {
    // Takes copies and not this, so the search can run without touching the controller.
    return [folder = currentDir_, text](const std::function<bool()>& cancelled) {
        return searchFolder(folder, text, cancelled);
    };
}

void LocalViewController::openFile(const FileEntry& file) {
    if (KavendorUtility::isSubtitleType(file.name)) return;
    if (KavendorUtility::isPictureType(file.name)) {
        QDesktopServices::openUrl(QUrl::fromLocalFile(file.path));
    } else {
        play(file);
    }
}

void LocalViewController::openFolder(const FileEntry& folder) {
    withPasscode(Action::open, folder);
}
void LocalViewController::playFolder(const FileEntry& folder) {
    withPasscode(Action::play, folder);
}

void LocalViewController::withPasscode(Action action, const FileEntry& folder) {
    if (!needPwd(folder.path, false)) return run(action, folder);
    pending_ = {action, folder};
    // The screen is given this list's folder, not the locked one, and passwordEnterNotify()
    // compares with the same path.
    VesmiraAppDelegate::sharedAppDelegate()->rootController()->present(new UnlockViewController(currentDir_));
}

void LocalViewController::passwordEnterNotify(const QString& folderName) {
    if (folderName != currentDir_ || !pending_) return;
    // Emptied before run(), so a second notice finds nothing to do.
    const auto [action, folder] = *std::exchange(pending_, std::nullopt);
    run(action, folder);
}

void LocalViewController::run(Action action, const FileEntry& folder) {
    if (action == Action::open) return navigationController()->push(new LocalViewController(folder.path));
    const QStringList files = KavendorUtility::subFiles(folder.path);
    if (!files.isEmpty()) PlayViewController::play({files});
}
