#include "app/library/library_folder_view_controller.h"

#include <QDir>
#include <cerrno>
#include <filesystem>

#include "app/convert/unfinished_conversion.h"
#include "app/data/file_kinds.h"
#include "app/data/library_files.h"
#include "app/data/library_paths.h"
#include "app/library/file_name_view_controller.h"
#include "app/library/files/archive.h"
#include "app/library/files/clipboard.h"
#include "app/library/files/file_operations.h"
#include "app/library/files/file_task.h"
#include "app/library/files/work_folder.h"
#include "app/library/folder_settings_view_controller.h"
#include "app/library/library_converter.h"
#include "app/library/playlists/choose_playlist_view_controller.h"
#include "app/player/panels/file_details_view_controller.h"
#include "app/player/system_player_view_controller.h"
#include "app/shell/lock_watch.h"
#include "app/shell/root_view_controller.h"
#include "app/shell/shared_state.h"
#include "platform/foundation/background.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/notification_center.h"
#include "platform/foundation/text_order.h"
#include "platform/media/library/media_folders.h"
#include "platform/ui/layers/alert.h"
#include "platform/ui/screens/navigation_controller.h"
#include "platform/ui/touch/touch_router.h"

namespace {

RootViewController& root() {
    return *SharedState::shared()->rootController();
}

std::pair<QString, QString> whyEmpty(const QString& folder) {
    if (DiskNames::kindOf(folder).untilKnown(DiskNames::Kind::folder) != DiskNames::Kind::folder)
        return {localized("This folder is gone"), localized("It was moved or deleted, or has another name now.")};
    std::error_code error;
    std::filesystem::directory_iterator(DiskNames::pathOnDisk(folder).toStdString(), error);
    // Whoever took it for an empty one might delete it.
    return {localized(error ? "This folder can't be shown" : "This folder is empty"), {}};
}

void tell(const QString& message, const QString& title = {}) {
    (new Alert(title, message, {localized("OK")}))->show();
}

void tellUnpacked(bool intoParent) {
    const QString message =
        intoParent ? localized("Decompress file to parent folder completed") : localized("Decompress File Completed");
    (new Alert({}, message, {localized("Ok")}))->show();
}

void offerForPlaylist(const QList<FileEntry>& files) {
    if (files.isEmpty()) return showNotice(localized("There is nothing to play here"), "video");
    QList<PlaylistItem> items;
    for (const FileEntry& file : files) items.append(playlistItemFor(file.path));
    ChoosePlaylistViewController::present(items);
}

// Names the first of the files that something couldn't be done with, and says why if that is known.
void tellOfFailures(const QStringList& paths, const char* one, const char* several, const QString& why = {}) {
    if (paths.isEmpty()) return;
    const QString name = paths.first().section('/', -1);
    const QString what =
        paths.size() == 1 ? localized(one).arg(name) : localized(several).arg(name, QString::number(paths.size() - 1));
    why.isEmpty() ? tell(what) : tell(why, what);
}

}  // namespace

LibraryFolderViewController::LibraryFolderViewController(const QString& folder, const FolderPass& pass)
    : currentDir_(folder.isEmpty() ? LibraryFiles::libraryFolder() : folder),
      isOfLibrary_(LibraryPaths::isAtOrIn(currentDir_, LibraryFiles::libraryFolder())),
      pass_(pass) {
    if (folder.isEmpty()) {
        Clipboard::clear();
        const QString advice =
            localized("Send films and music from a computer with \"Wi-Fi\", or copy them into this folder:");
        setEmptyText(localized("No films yet"), advice + "\n\n" + QDir::toNativeSeparators(currentDir_));
    } else {
        setTitle(QDir(folder).dirName());
    }
}

LibraryFolderViewController::~LibraryFolderViewController() {
    NotificationCenter::defaultCenter().removeObserver(this);
}

void LibraryFolderViewController::viewDidLoad() {
    if (isOfLibrary_)
        runInBackground([folder = currentDir_] {
            if (folder == LibraryFiles::libraryFolder()) QDir().mkpath(folder);  // somebody may have deleted it
            WorkFolder::removeLeftovers(folder);
            removeUnfinishedConversion(folder);
        });
    converter_ = new LibraryConverter(this, pass_);
    // Somebody may delete the library's own folder, too, or put another one in its place.
    const QString top = isOfLibrary_ ? QFileInfo(LibraryFiles::libraryFolder()).path() : currentDir_;
    watcher_ = new FolderWatcher(currentDir_, top, this);
    FileListViewController::viewDidLoad();
    lockWatch_ = std::make_unique<LockWatch>(
        pass_, [this] { return QStringList{currentDir_}; }, [this] { leave(); });
    lockWatch_->look();

    auto& notices = NotificationCenter::defaultCenter();
    notices.addObserver(this, "PasteOperationKey", [this](const Notification&) { readRows(); });
    notices.addObserver(this, "FileNameChangedKey", [this](const Notification& notice) {
        const QString path = notice.userInfo["NewNameView_PathKey"].toString();
        if (QFileInfo(path).path() == currentDir_) justNamed_.append(path);
        followSelected(notice.userInfo["NewNameView_OldPathKey"].toString(), path);
        readRows();
    });

    // Files come and go in other ways too.
    connect(watcher_, &FolderWatcher::changed, this, [this](bool hasOnlyGrown) {
        if (!isEditing() && !(hasOnlyGrown && isSearching())) return readRows();
        if (!watcher_->isThere()) setEditing(false);
    });
}

void LibraryFolderViewController::foundNothing() {
    if (currentDir_ != LibraryFiles::libraryFolder())
        return runInBackground(
            this, [folder = currentDir_] { return whyEmpty(folder); },
            [this](const auto& reason) { setEmptyText(reason.first, reason.second); });
    // Whoever starts for the first time may have films already, where the desktop keeps them.
    if (std::exchange(hasLookedForFilms_, true)) return;
    const auto findFilms = [] {
        return findMediaFiles({MediaFolder::movies}, FileKinds::isFilmName, [] { return false; }).files.size();
    };
    runInBackground(this, findFilms, [this](qsizetype films) {
        if (films == 0) return;
        setEmptyText(
            localized("Your films are in “%1”").arg(localized("iPod Library")),
            localized("Choose it among the sources. It shows this folder:") + "\n\n" + pathOf(MediaFolder::movies));
    });
}

// Rows

// What lies in locked folders isn't found, however deep; but whoever is in one has given the passcode. Whoever makes a
// folder for what was found sees it there, whatever its name.
FileListViewController::Rows LibraryFolderViewController::rowsFor(const QString& search) {
    if (std::exchange(searched_, search) != search) justNamed_.clear();
    return [folder = currentDir_, search, named = justNamed_](const auto& cancelled, const auto& found) {
        if (search.isEmpty()) return readFolder(folder, cancelled);
        QList<FileEntry> files = searchFolder(folder, search, cancelled, found);
        if (named.isEmpty()) return files;
        for (const FileEntry& entry : readFolder(folder, cancelled))
            if (named.contains(entry.path) && !nameContains(entry.name, search)) files.append(entry);
        return files;
    };
}

void LibraryFolderViewController::fillCell(FileCell& cell, const FileEntry& entry) {
    FileListViewController::fillCell(cell, entry);
    // What a search finds may lie deeper, under a name that many folders have.
    if (const QString folder = QFileInfo(entry.path).path(); folder != currentDir_) {
        // The size stands first: behind a name in Arabic or Hebrew, it would be torn apart.
        const QString size =
            entry.isFolder || !entry.isKnown ? QString() : LibraryFiles::fileSizeText(entry.size) + "   ";
        cell.setDetail(size + folder.mid(currentDir_.size() + 1));
    }
    if (isEditing()) {
        // The row's end is taken by its mark.
        if (entry.isFolder && entry.isLocked) cell.setIcon("folder-locked");
        if (!isOfLibrary_) return cell.setActions({});
        return cell.setActions(
            {{"rename", localized("Rename"), [entry] {
                  root().presentSheet(entry.isFolder
                                          ? static_cast<ViewController*>(new FolderSettingsViewController(entry.path))
                                          : FileNameViewController::forRename(entry.path));
              }}});
    }
    if (entry.isFolder) {
        if (entry.isLocked) cell.setAccessoryIcon("lock", localized("Locked"));
        const auto add = [this, entry](const FolderPass&) { readFilesOf({entry}, offerForPlaylist); };
        const auto playAll = [this, entry](const FolderPass& pass) {
            readFilesOf({entry}, [pass](const QList<FileEntry>& files) { play(files, {}, pass); });
        };
        return cell.setActions(
            {{"add-to-playlist", localized("Add to Playlist"), [=, this] { withPass(entry, add, entry.holdsLocked); }},
             {"play", localized("Play"), [=, this] { withPass(entry, playAll); }}});
    }
    QList<FileCell::Action> actions;
    const bool isOpen = isOfLibrary_ && !entry.isLocked;
    if (isOpen && FileKinds::canBeConverted(entry.name) && currentDir_ != LibraryFiles::libraryFolder() + "/Inbox")
        actions.append({"hardware", localized("hardware decoder"), [this, entry] { converter_->offer(entry.path); }});
    if (isOpen && FileKinds::isArchiveName(entry.name))
        actions.append({"unpack", localized("Decompress"), [this, entry] { unpackArchive(entry); }});
    actions.append({"more", localized("File info"), [this, entry] {
                        root().present(FileDetailsViewController::sheetFor(entry.path, entry.size, pass_),
                                       Presentation::FormSheet);
                    }});
    cell.setActions(actions);
}

void LibraryFolderViewController::readFilesOf(const QList<FileEntry>& entries,
                                              std::function<void(const QList<FileEntry>& files)> take) {
    if (task_) return;
    struct Files {
        QList<FileEntry> all;
        bool areWhole = false;
    };
    const auto files = std::make_shared<Files>();
    const auto work = [=, sort = orderShown()](FileTask::State& state) {
        const auto cancelled = [&] { return state.cancelled.load(); };
        for (const FileEntry& entry : entries) {
            if (!entry.isFolder) {
                files->all.append(entry);
                continue;
            }
            QList<FileEntry> inside = readFolder(entry.path, cancelled);
            inside.removeIf([](const FileEntry& one) {
                return one.isFolder || !FileKinds::playsWithItsFolder(one.name) || one.isLocked;
            });
            sort(inside);
            files->all.append(inside);
        }
        files->areWhole = !cancelled();
    };
    const auto done = [files, take = std::move(take)] {
        if (files->areWhole) take(files->all);
    };
    task_ = new FileTask(localized("Loading..."), true, work, done, this);
}

QList<PlaylistItem> LibraryFolderViewController::playlistItemsOf(const FileEntry& entry) {
    return entry.isFolder ? QList<PlaylistItem>() : QList{playlistItemFor(entry.path)};
}

void LibraryFolderViewController::addToPlaylist() {
    QList<FileEntry> entries = selectedFiles();
    entries.removeIf([](const FileEntry& one) { return one.isFolder && (one.isLocked || one.holdsLocked); });
    if (std::ranges::none_of(entries, &FileEntry::isFolder)) return FileListViewController::addToPlaylist();
    readFilesOf(entries, offerForPlaylist);
}

// Opening

void LibraryFolderViewController::openFolder(const FileEntry& folder) {
    withPass(folder,
             [this, folder](const FolderPass& pass) { goTo(new LibraryFolderViewController(folder.path, pass)); });
}

void LibraryFolderViewController::openFile(const FileEntry& file) {
    if (FileKinds::isSubtitleName(file.name)) return;
    if (FileKinds::isPictureName(file.name)) {
        showPictures(file, pass_);
    } else if (FileKinds::isArchiveName(file.name)) {
        withPass(file, [this, file](const FolderPass&) { unpackArchive(file); });
    } else if (SystemPlayerViewController::isWantedFor(file.path)) {
        SystemPlayerViewController::playBySystemPlayer(file.path, SystemPlayerViewController::Resume::yes, pass_);
    } else {
        play(shownFiles(), file.path, pass_);
    }
}

// Rows may change, and the list may close, while the passcode is typed.
void LibraryFolderViewController::withPass(const FileEntry& entry,
                                           const std::function<void(const FolderPass& pass)>& action,
                                           bool holdsLocked) {
    const auto act = [list = QPointer(this), action](const FolderPass& pass) {
        if (list) action(pass);
    };
    if (entry.isLocked || holdsLocked) return FolderDoor::ask(act);
    entry.isKnown ? action(pass_) : FolderDoor::openAll({entry.path}, pass_, act);
}

// Also while it waits behind another entry of the menu.
void LibraryFolderViewController::leave() {
    NavigationController* navigation = navigationController();
    const QList<ViewController*> stack = navigation ? navigation->stack() : QList<ViewController*>();
    if (const qsizetype index = stack.indexOf(this); index > 0) navigation->popTo(stack[index - 1], false);
}

void LibraryFolderViewController::unpackArchive(const FileEntry& archive) {
    if (!isOfLibrary_) return showNotice(localized("There is nothing to play here"), "video");
    if (task_) return;
    const bool fromInbox = currentDir_.endsWith("/Inbox");
    const QString folder = fromInbox ? LibraryFiles::libraryFolder() : QFileInfo(archive.path).path();
    const QString newFolder = fromInbox ? QString() : QFileInfo(archive.name).completeBaseName();
    const auto outcome = std::make_shared<Archive::Outcome>();
    const auto work = [=, path = archive.path](FileTask::State& state) {
        *outcome = Archive::unpack(path, folder, newFolder, [&](double progress) {
            state.progress = progress;
            return !state.cancelled;
        });
    };
    const auto done = [=, this] {
        TouchRouter::instance().letGo(view());  // the rest of a double click would unpack it again
        readRows();
        switch (*outcome) {
            case Archive::Outcome::done:
                return tellUnpacked(fromInbox);
            case Archive::Outcome::cancelled:
                return;
            case Archive::Outcome::diskFull:
                return tell(localized("There isn't enough room to decompress this file."));
            case Archive::Outcome::fileTooLarge:
                return tell(localized(FailureCode::fileTooLarge));
            case Archive::Outcome::notWritable:
                return tell(localized("Nothing can be written to this folder."));
            case Archive::Outcome::locked:
                return tell(localized("Archives with a password can't be decompressed."));
            case Archive::Outcome::unknownKind:
                return tell(localized("This kind of archive can't be decompressed on this device."));
            case Archive::Outcome::inParts:
                return tell(localized("Archives in several parts can't be decompressed."));
            case Archive::Outcome::damaged:
                return tell(localized("This archive is damaged and can't be decompressed."));
        }
    };
    task_ = new FileTask(localized("Decompressing"), true, work, done, this);
}

// Choosing several

void LibraryFolderViewController::setEditing(bool editing) {
    FileListViewController::setEditing(editing);
    if (editing) {
        if (pasteFilesButton_) pasteFilesButton_->setEnabled(!Clipboard::files().isEmpty());
    } else {
        readRows();  // what has changed meanwhile
    }
}

QList<Button*> LibraryFolderViewController::makeEditButtons() {
    if (!isOfLibrary_) return {};
    auto* newFolderButton = makeEditButton("new-folder", localized("New Folder"), localized("New Folder"));
    connect(newFolderButton, &Button::tapped, this,
            [this] { root().presentSheet(FileNameViewController::forNewFolder(currentDir_)); });
    pasteFilesButton_ = makeEditButton("paste", localized("Paste"), localized("Paste files"));
    connect(pasteFilesButton_, &Button::tapped, this, &LibraryFolderViewController::pasteFiles);
    return {newFolderButton, makeCutButton(), pasteFilesButton_,
            makeDeleteButton(localized("Delete selected files?"),
                             [this](const QList<FileEntry>& files) { deleteFiles(files); })};
}

void LibraryFolderViewController::pasteFiles() {
    if (task_) return;
    const auto pasted = std::make_shared<FileOperations::Pasted>();
    task_ = new FileTask(
        localized("Moving"), true,
        [pasted, paths = Clipboard::files(), folder = currentDir_](FileTask::State& state) {
            *pasted = FileOperations::paste(paths, folder, [&](double progress) {
                state.progress = progress;
                return !state.cancelled;
            });
        },
        [this, pasted] {
            NotificationCenter::defaultCenter().post("PasteOperationKey");
            if (pasted->error == ECANCELED) return;  // the rest can still be pasted
            Clipboard::clear();
            pasteFilesButton_->setEnabled(false);
            tellOfFailures(pasted->left, "%1 couldn't be moved.", "%1 and %2 more couldn't be moved.",
                           localized(whyItDoesntFit(pasted->error)));
        },
        this);
}

void LibraryFolderViewController::deleteRow(RowIndex row) {
    deleteFiles({shownFiles()[row.row]});
}

void LibraryFolderViewController::deleteFiles(const QList<FileEntry>& files) {
    if (task_) return;
    const QStringList paths = pathsOf(files);
    const auto left = std::make_shared<QStringList>();
    task_ = new FileTask(
        localized("Deleting"), false, [paths, left](FileTask::State&) { *left = FileOperations::remove(paths); },
        [this, paths, left] {
            const QSet<QString> stay(left->begin(), left->end());
            QStringList gone = paths;
            gone.removeIf([&](const QString& path) { return stay.contains(path); });
            removeRows(gone);
            tellOfFailures(*left, "%1 couldn't be deleted.", "%1 and %2 more couldn't be deleted.");
        },
        this);
}
