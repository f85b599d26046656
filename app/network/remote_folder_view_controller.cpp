/*
 * Lists a remote folder on a background thread and shows its entries as they come. The worker's
 * reports collect in arrivals_, under its mutex; a posted call starts a timer, takeArrivals()
 * moves the entries to allFiles_ on the main thread, and finished() fetches the rest and settles
 * the status. Where a login is refused, the user is asked for another and the listing starts
 * again. A login that worked goes up through loggedIn, so that the screens above use it for
 * folders opened later.
 */
#include "app/network/remote_folder_view_controller.h"

#include <QDateTime>
#include <QLocale>

#include "app/data/file_kinds.h"
#include "app/data/library_files.h"
#include "app/library/playlists/choose_playlist_view_controller.h"
#include "app/network/downloads/download_queue.h"
#include "app/player/playback_view_controller.h"
#include "platform/foundation/background.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/text_order.h"
#include "platform/ui/layers/alert.h"

namespace {

constexpr qsizetype mostEntries = 100'000;
constexpr std::chrono::seconds longWait(5);

// A folder shows "--", and a file of unknown size "?"; an unknown date is left out.
QString detailOf(const FileEntry& entry) {
    QString size = "--";
    if (!entry.isFolder) size = entry.size == RemoteFolder::unknownSize ? "?" : LibraryFiles::fileSizeText(entry.size);
    if (entry.date == 0) return size;
    return size + "  " + QLocale().toString(QDateTime::fromSecsSinceEpoch(entry.date), QLocale::ShortFormat);
}

}  // namespace

RemoteFolderViewController::RemoteFolderViewController(std::shared_ptr<const RemoteFolder> folder,
                                                       std::optional<int> streamType)
    : folder_(std::move(folder)), streamType_(streamType) {
    setWaitsForRows(false);
}

RemoteFolderViewController::~RemoteFolderViewController() {
    listing_.request_stop();
}

void RemoteFolderViewController::viewDidLoad() {
    status_ = localized("Receiving");
    FileListViewController::viewDidLoad();
    if (!streamType_) setRightItems({});  // choosing several is for playlists only
    arrivalTimer_.setSingleShot(true);
    connect(&arrivalTimer_, &QTimer::timeout, this, &RemoteFolderViewController::takeArrivals);
    startListing();
}

// Listing

void RemoteFolderViewController::startListing() {
    activity_.emplace();
    setRowsAreComing(true);
    // Runs on the worker's thread, so the screen is reached only through the posted call, which
    // checks that it still exists.
    const auto report = [self = QPointer(this), arrivals = arrivals_, listing = listing_](
                            const QList<FileEntry>& entries, const QString& status) mutable {
        const std::lock_guard lock(arrivals->mutex);
        // With 99,990 entries so far and 20 more, 10 are taken, and the count of 100,010 stops the
        // listing. The lower bound of 0 matters for later reports, since mid() with a negative
        // length would take everything.
        arrivals->entries.append(entries.mid(0, std::max<qsizetype>(0, mostEntries - arrivals->count)));
        if (!status.isEmpty()) arrivals->status = status;
        if ((arrivals->count += entries.size()) > mostEntries) listing.request_stop();
        // One announcement covers all reports until takeArrivals() clears the flag, which keeps
        // the event queue short.
        if (std::exchange(arrivals->areAnnounced, true)) return;
        MainThread::post(qApp, [self] {
            // The pause grows with the list, as its rows are read anew each time: 10,000 entries
            // wait 200 ms, fewer than 50 none.
            if (self) self->arrivalTimer_.start(int(self->allFiles_.size() / 50));
        });
    };
    runInBackground(
        this, [folder = folder_, report, stop = listing_.get_token()] { return folder->list(report, stop); },
        [this](const std::optional<RemoteFolder::Failure>& failure) { finished(failure); });
    QTimer::singleShot(longWait, this, [this] {
        // Only a listing that is still without entries after five seconds gets this hint.
        if (!isListing() || !allFiles_.isEmpty()) return;
        status_ = localized("Waiting for the server, which may be waking up.");
        table()->reload();
    });
}

void RemoteFolderViewController::takeArrivals() {
    {
        const std::lock_guard lock(arrivals_->mutex);
        allFiles_.append(std::exchange(arrivals_->entries, {}));
        if (!arrivals_->status.isEmpty()) status_ = arrivals_->status;
        arrivals_->areAnnounced = false;
    }
    readRows();
}

void RemoteFolderViewController::finished(const std::optional<RemoteFolder::Failure>& failure) {
    activity_.reset();
    arrivalTimer_.stop();
    takeArrivals();
    const bool isCut = arrivals_->count > mostEntries;
    // The limit comes first, since a listing that was stopped for it may return a failure.
    status_ = isCut ? localized("There are more files. The first %1 are shown.").arg(QLocale().toString(mostEntries))
              : failure ? failure->status
                        : localized("File Listing Successful");
    if (failure) {
        setEmptyText(localized("This folder can't be shown"), failure->reason);
    } else {
        setEmptyText(localized("This folder is empty"), {});
    }
    setRowsAreComing(false);
    table()->reload();  // for the status: reading leaves it alone where no row has changed
    emit listed(isCut || !failure);
    const Failure cause = failure ? failure->code : FailureCode::none;
    if (cause.code == FailureCode::loginNeeded) emit guestRefused();
    // Told just once, and only when a listing with the typed login has succeeded.
    if (!failure && typedLogin_) emit loggedIn(*std::exchange(typedLogin_, {}));
    // After a typed login, other refusals also bring the question back. A hidden screen doesn't
    // ask.
    const bool mayHelp = cause.code == FailureCode::loginNeeded || cause.code == FailureCode::wrongLogin ||
                         (typedLogin_ && cause.isLoginRefusal());
    if (mayHelp && isVisible()) askForLoginBecause(failure->reason);
}

void RemoteFolderViewController::askForLoginBecause(const QString& reason) {
    askForLogin(this, title(), reason, folder_->user(), [this](const Login& login) {
        // Marks this attempt, so that finished() can report the login if it works.
        typedLogin_ = login;
        folder_ = folder_->as(login);
        status_ = localized("Receiving");
        startListing();
        table()->reload();
    });
}

FileListViewController::Rows RemoteFolderViewController::rowsFor(const QString& search) {
    // The filter works on its own copy of the entries, so allFiles_ can change meanwhile. A search
    // leaves out names that start with a dot, which the full list keeps.
    return [all = allFiles_, search](const auto&...) {
        QList<FileEntry> found = all;
        if (search.isEmpty()) return found;
        found.removeIf(
            [&](const FileEntry& entry) { return entry.name.startsWith(u'.') || !nameContains(entry.name, search); });
        return found;
    };
}

void RemoteFolderViewController::rename(const std::function<QString(const FileEntry&)>& nameOf) {
    if (entry_) setTitle(nameOf(*entry_));
    const auto renameAll = [&](QList<FileEntry>& entries) {
        for (FileEntry& entry : entries) entry.name = nameOf(entry);
    };
    renameAll(allFiles_);
    {
        // Entries that have been reported but not yet taken need new names too.
        const std::lock_guard lock(arrivals_->mutex);
        renameAll(arrivals_->entries);
    }
    renameRows(nameOf);
    // A reading under way may have copied the former names, and a search may match other rows now.
    if (isReading() || (isSearching() && !isEditing())) readRows();
}

// Rows

void RemoteFolderViewController::fillCell(FileCell& cell, const FileEntry& entry) {
    FileListViewController::fillCell(cell, entry);
    cell.setDetail(detailOf(entry));
    QList<FileCell::Action> actions;
    if (!entry.isFolder && !isEditing()) {
        if (streamType_) {
            actions.append({"add-to-playlist", localized("Add to Playlist"),
                            [this, entry] { ChoosePlaylistViewController::present(playlistItemsOf(entry)); }});
        }
        actions.append({"downloads", localized("Download"), [this, entry] { download(entry); }});
    }
    cell.setActions(actions);
}

QList<PlaylistItem> RemoteFolderViewController::playlistItemsOf(const FileEntry& entry) {
    if (entry.isFolder) return {};
    return {{entry.name, folder_->playlistAddressOf(entry)}};
}

void RemoteFolderViewController::openFolder(const FileEntry& folder) {
    RemoteFolderViewController* screen = screenFor(folder_->subfolder(folder));
    screen->setTitle(folder.name);
    screen->entry_ = folder;
    connect(screen, &RemoteFolderViewController::guestRefused, this, &RemoteFolderViewController::guestRefused);
    connect(screen, &RemoteFolderViewController::loggedIn, this, [this](const Login& login) {
        folder_ = folder_->as(login);  // for its neighbours
        emit loggedIn(login);
    });
    goTo(screen);
}

void RemoteFolderViewController::openFile(const FileEntry& file) {
    // Without a stream type nothing opens, and subtitles go along with a video instead of opening
    // alone.
    if (!streamType_ || FileKinds::isSubtitleName(file.name)) return;
    if (FileKinds::isPictureName(file.name)) return showPictures(file);
    PlayRequest request;
    request.remoteStreamType = RemoteStream(*streamType_);
    for (const FileEntry& entry : shownFiles()) {
        if (entry.isFolder || FileKinds::isSubtitleName(entry.name)) continue;
        // The index is the size before the append: with two files already in the playlist, it is
        // 2.
        if (entry.path == file.path) request.index = int(request.playlist.size());
        // The tapped file goes in even if it wouldn't play with its folder, or the index would
        // point elsewhere.
        if (entry.path == file.path || FileKinds::playsWithItsFolder(entry.name)) request.playlist.append(entry.path);
    }
    for (const FileEntry& entry : allFiles_) {  // also those that a search has hidden
        if (!entry.isFolder && FileKinds::isSubtitleName(entry.name)) request.subtitles.append(entry.path);
    }
    PlaybackViewController::play(request);
}

void RemoteFolderViewController::download(const FileEntry& file) {
    DownloadQueue::shared().add(folder_->downloadOf(file));
    showNotice(localized("Added to queue"));
}
