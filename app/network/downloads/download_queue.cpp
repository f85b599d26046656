#include "app/network/downloads/download_queue.h"

#include <condition_variable>
#include <cstdio>
#include <thread>

#include "app/data/folder_locks.h"
#include "app/data/library_files.h"
#include "app/data/library_paths.h"
#include "app/data/passwords.h"
#include "app/data/settings_store.h"
#include "app/shell/network_activity.h"
#include "app/shell/password_question.h"
#include "platform/foundation/address.h"
#include "platform/foundation/background.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/main_thread.h"
#include "platform/foundation/notification_center.h"
#include "platform/net/network_changes.h"
#include "platform/ui/layers/alert.h"

namespace {

DownloadQueue* newest = nullptr;

// No server gets a password once more that it has refused: the row fails as it would then, and the user is asked.
Failure fetch(const Transport& transport, const DownloadRecord& row, DownloadFile& file, const std::stop_token& stop) {
    const Credentials::Account account = DownloadListStore::accountOf(row);
    if (account.user.isEmpty()) return transport(row, {}, file, stop);
    if (Passwords::isRefused(account)) return FailureCode::wrongLogin;
    if (Passwords::isRefused(account, row.fileURL)) return FailureCode::noAccess;
    return transport(row, Passwords::find(account).value_or(QString()), file, stop);
}

// Of one that has ended. A site may refuse a login for one page only.
void rememberLogin(const DownloadRecord& row) {
    const Credentials::Account account = DownloadListStore::accountOf(row);
    if (row.failure.isLoginRefusal() && row.downloadType != "HTTP")
        Passwords::noteRefusal(account, row.failure.code == FailureCode::wrongLogin ? QString() : row.fileURL);
    // Whoever was refused meanwhile may have met a crowd: the next one may try.
    if (row.failure.empty()) Passwords::answerRefusal(account, {});
}

QString serverOf(const DownloadRecord& row) {
    return row.fileURL.section(u'/', 0, 2);
}

// A server may take a moment to notice that somebody has left.
void waitForRoom(std::stop_token stop) {
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any().wait_for(lock, std::move(stop), std::chrono::seconds(1), [] { return false; });
}

}  // namespace

struct DownloadQueue::Transfer {
    QString filePath, downloadType, server;
    std::unique_ptr<DownloadFile> file;  // the thread's while it runs
    bool isUnwanted = false;             // the file
    NetworkActivity activity;
    std::jthread thread;

    bool isStopped() const { return thread.get_stop_token().stop_requested(); }
    ~Transfer() {
        thread.request_stop();
        thread.join();
        // Nobody waits for the disk to close or delete it.
        runInBackground([file = std::shared_ptr(std::move(file)), isUnwanted = isUnwanted] {
            if (file && isUnwanted) file->discard();
        });
    }
};

DownloadQueue::DownloadQueue(Transports transports)
    : transports_(std::move(transports)), previous_(std::exchange(newest, this)) {
    NotificationCenter::defaultCenter().addObserver(this, PathRecords::filesMoved, [this](const Notification& notice) {
        follow(notice.userInfo["Places"].value<PathRecords::Places>());
    });
    retry_.setSingleShot(true);
    connect(&retry_, &QTimer::timeout, this, &DownloadQueue::startWaiting);
}

DownloadQueue::~DownloadQueue() {
    NotificationCenter::defaultCenter().removeObserver(this);
    for (Transfer& transfer : transfers_) transfer.thread.request_stop();
    transfers_.clear();
    MainThread::release(this);
    newest = previous_;
}

DownloadQueue& DownloadQueue::shared() {
    return *newest;
}

// What the user asks for

QString DownloadQueue::add(const DownloadRequest& request) {
    DownloadRecord row = request.record;
    row.fileURL = withoutPassword(row.fileURL);
    row.status = DownloadQueued;
    // Whoever tries a dead link once more needs no second row.
    for (const DownloadRecord& old : QList(rows()))
        if (old.status == DownloadStopped && !old.hasFile && old.fileURL == row.fileURL) remove(old.filePath);
    // Keyboards leave a space behind what they complete.
    const QStringList folders = SettingsStore::text(request.folderSetting).trimmed().split(u'/', Qt::SkipEmptyParts);
    const QString name = LibraryPaths::safeName(request.name), wanted = u'/' + (folders + QStringList(name)).join(u'/');
    // Somebody may have deleted what has come before: only the disk knows whether its name is free.
    if (const DownloadRecord* old = find(wanted); old && old->hasFile) row.wantedName = name;
    row.filePath = store_.freeKey(wanted);
    if (!request.password.isEmpty()) Passwords::keep(DownloadListStore::accountOf(row), request.password);
    store_.append(row);
    startWaiting();
    return row.filePath;
}

// For a row whose file has this name now. Another one with the same name has none, or none any more.
void DownloadQueue::rename(QString from, const QString& to) {
    if (from == to) return;
    if (const DownloadRecord* other = find(to); other && other->status != DownloadCompleted) {
        const QString free = store_.freeKey(to);
        store_.change(to, [](DownloadRecord& row) { row.hasFile = false; });
        rename(to, free);
    }
    store_.removeIf([&](const DownloadRecord& old) { return old.filePath == to; });
    for (Transfer& transfer : transfers_)
        if (transfer.filePath == from) transfer.filePath = to;
    store_.change(from, [&](DownloadRecord& row) { row.filePath = to; });
}

void DownloadQueue::pause(const QString& filePath) {
    stop(filePath);
    store_.change(filePath, [](DownloadRecord& row) {
        if (row.status == DownloadCompleted) return;
        row.status = DownloadStopped;
        row.failure.clear();
    });
}

void DownloadQueue::resume(const QString& filePath) {
    store_.change(filePath, [](DownloadRecord& row) {
        if (row.status == DownloadRunning || row.status == DownloadCompleted) return;
        row.status = DownloadQueued;
        row.failure.clear();
        row.patience = {};
        row.pause = {};
        row.mayBeginAnew = true;
    });
    startWaiting();
}

void DownloadQueue::remove(const QString& filePath) {
    const DownloadRecord* found = find(filePath);
    if (!found) return;
    const DownloadRecord gone = *found;
    store_.removeIf([&](const DownloadRecord& row) { return row.filePath == gone.filePath; });
    if (gone.status == DownloadCompleted) return;
    stop(gone.filePath);
    bool isOpen = false;
    for (Transfer& transfer : transfers_)
        if (transfer.filePath == gone.filePath) isOpen = transfer.isUnwanted = true;
    if (!isOpen) deleteFile([gone] { std::remove(DiskNames::pathOnDisk(gone.localFile()).constData()); });
}

// A full disk takes the list without its row only once the file has gone.
void DownloadQueue::deleteFile(const std::function<void()>& work) {
    const auto run = [work] {
        work();
        return true;
    };
    runInBackground(this, run, [this](bool) { store_.save(); });
}

// What a transfer has open stays open, so it goes on.
void DownloadQueue::follow(const PathRecords::Places& places) {
    store_.saveOnce([&] {
        for (const DownloadRecord& row : QList(rows())) {
            const QString folder = row.filePath.section(u'/', 0, -2), name = row.filePath.mid(folder.size());
            rename(row.filePath,
                   row.hasFile ? PathRecords::moved(row.filePath, places) : PathRecords::moved(folder, places) + name);
        }
    });
}

// A transfer that only begins knows better. One that runs may wait for its server's last word, which some never say.
void DownloadQueue::noteSizes(const QHash<QString, qint64>& sizes) {
    store_.saveOnce([&] {
        for (const DownloadRecord& row : QList(rows())) {
            const bool isWhole = row.hasFile && row.expectedSize > 0 && sizes.value(row.filePath) == row.expectedSize;
            const bool begins = row.status == DownloadQueued && isUnderWay(row.filePath);
            if (!isWhole || row.status == DownloadCompleted || begins) continue;
            stop(row.filePath);
            store_.change(row.filePath, [](DownloadRecord& whole) {
                whole.status = DownloadCompleted;
                whole.failure.clear();
            });
        }
    });
}

void DownloadQueue::clearCompleted() {
    store_.removeIf([](const DownloadRecord& row) { return row.status == DownloadCompleted; });
}

// Transfers

bool DownloadQueue::isUnderWay(const QString& filePath) const {
    return std::ranges::count(transfers_, filePath, &Transfer::filePath) > 0;
}

void DownloadQueue::startWaiting() {
    QDeadlineTimer next = QDeadlineTimer::Forever;
    for (const DownloadRecord& row : rows()) {
        if (row.status != DownloadQueued || isUnderWay(row.filePath)) continue;
        if (!row.pause.hasExpired()) {
            next = std::min(next, row.pause);
            continue;
        }
        const qsizetype room = mostOfServer_.value(serverOf(row), transfersOfOneKind);
        if (std::ranges::count(transfers_, serverOf(row), &Transfer::server) < room &&
            std::ranges::count(transfers_, row.downloadType, &Transfer::downloadType) < transfersOfOneKind)
            start(row);
    }
    next.isForever() ? retry_.stop() : retry_.start(int(next.remainingTime()) + 1);
}

void DownloadQueue::start(const DownloadRecord& row) {
    Transfer& transfer = transfers_.emplace_back(row.filePath, row.downloadType, serverOf(row));
    const auto tell = [this, &transfer](qint64 total, const QString& key, const QString& disk) {
        MainThread::post(this, [=, this, &transfer] { began(transfer, total, key, disk); });
    };
    const auto run = [this, &transfer, row, tell, isCrowded = mostOfServer_.contains(transfer.server),
                      transport = transports_.value(row.downloadType)](std::stop_token stop) {
        if (isCrowded) waitForRoom(stop);
        DownloadFile& file = *(transfer.file = std::make_unique<DownloadFile>(row, tell));
        const qint64 former = file.size();
        Failure failure = transport ? file.failure() : FailureCode::unknownDownload;
        if (failure.empty() && !file.isWhole()) failure = fetch(transport, row, file, stop);
        failure = file.finish(failure);
        const Came came = file.size() > former ? Came::more : file.size() > 0 ? Came::before : Came::never;
        MainThread::post(this, [=, this, &transfer] { ended(transfer, failure, came); });
    };
    transfer.thread = std::jthread(run);
}

void DownloadQueue::stop(const QString& filePath) {
    for (Transfer& transfer : transfers_) {
        if (transfer.filePath == filePath) transfer.thread.request_stop();
    }
}

void DownloadQueue::began(Transfer& transfer, qint64 total, const QString& newKey, const QString& disk) {
    if (!newKey.isEmpty() && !transfer.isUnwanted) {
        rename(transfer.filePath, newKey);
        store_.change(newKey, [&](DownloadRecord& row) {
            row.hasFile = true;
            row.wantedName.clear();
            row.disk = disk;
        });
    }
    if (transfer.isStopped()) return;
    store_.change(transfer.filePath, [&](DownloadRecord& row) {
        row.status = DownloadRunning;
        row.failure.clear();
        if (total >= 0) row.expectedSize = total;
    });
}

// Many servers let one visitor have a few files at a time. Some say so, others refuse the login that works elsewhere.
bool DownloadQueue::mustWait(const Transfer& transfer, const Failure& failure) {
    const qsizetype others = std::ranges::count(transfers_, transfer.server, &Transfer::server) - 1;
    const bool loginWorks = std::ranges::any_of(rows(), [&](const DownloadRecord& row) {
        return row.status == DownloadRunning && serverOf(row) == transfer.server;
    });
    const bool isCrowded = failure.code == FailureCode::serverBusy || (failure.isLoginRefusal() && loginWorks);
    if (others == 0 || !isCrowded) return false;
    mostOfServer_[transfer.server] = others;
    return true;
}

// False when it has been waited for long enough.
bool DownloadQueue::awaitServer(const QString& filePath, const Failure& failure, Came came) {
    bool waits = false;
    store_.change(filePath, [&](DownloadRecord& row) {
        if (came == Came::more) row.patience = {};
        const auto pause = row.patience.nextPause();
        if (!pause) return;
        waits = true;
        row.status = DownloadQueued;
        row.mayBeginAnew = false;
        row.failure = failure;
        row.pause = QDeadlineTimer(*pause);
    });
    if (!waits || networkChanges_) return waits;
    networkChanges_ = std::make_unique<NetworkChanges>();
    connect(networkChanges_.get(), &NetworkChanges::changed, this, &DownloadQueue::networkChanged);
    return true;
}

void DownloadQueue::networkChanged() {
    store_.saveOnce([&] {
        for (const DownloadRecord& waiting : QList(rows())) {
            if (waiting.status != DownloadQueued) continue;
            store_.change(waiting.filePath, [](DownloadRecord& row) {
                row.patience.hurry();
                row.pause = {};
            });
        }
    });
    startWaiting();
}

void DownloadQueue::ended(Transfer& transfer, const Failure& failure, Came came) {
    if (transfer.isStopped()) {
        // The row is the user's, or the next transfer's.
    } else if (mustWait(transfer, failure)) {
        store_.change(transfer.filePath, [](DownloadRecord& row) {
            row.status = DownloadQueued;
            row.mayBeginAnew = false;
        });
    } else if (!failure.mayPass(came != Came::never) || !awaitServer(transfer.filePath, failure, came)) {
        store_.change(transfer.filePath, [&](DownloadRecord& row) {
            row.status = failure.empty() ? DownloadCompleted : DownloadStopped;
            row.failure = failure;
            if (failure.code == FailureCode::fileDeleted) row.hasFile = false;
        });
        if (const DownloadRecord* row = find(transfer.filePath)) {
            rememberLogin(*row);
            if (!failure.empty()) tell(*row);
        }
    }
    if (transfer.isUnwanted) deleteFile([file = std::shared_ptr(std::move(transfer.file))] { file->discard(); });
    const QString server = transfer.server;
    transfers_.remove_if([&](const Transfer& one) { return &one == &transfer; });
    startWaiting();
    // The next time it may have more room.
    if (!std::ranges::count(transfers_, server, &Transfer::server)) mostOfServer_.remove(server);
}

// A server that goes away fails all of its downloads; one alert is enough. What lies in a locked folder isn't named.
void DownloadQueue::tell(const DownloadRecord& row) {
    const auto show = [this, row](const QStringList&, const QSet<QString>& locked) {
        if (alert_ && alert_->isVisible()) return;
        const QString title =
            locked.isEmpty() ? localized("%1 couldn't be downloaded.").arg(row.name()) : localized("Downloader");
        if (row.failure.isLoginRefusal()) return askForPassword(title, row);
        alert_ = new Alert(title, localized(row.failure), {localized("OK")});
        alert_->show();
    };
    const QString file = LibraryFiles::libraryFolder() + row.filePath;
    FolderLocks::areAny() ? FolderLocks::find(this, {file}, show) : show({}, {});
}

// It has changed on the server, or went with the last run on a device that has no keyring.
void DownloadQueue::askForPassword(const QString& title, const DownloadRecord& row) {
    const Credentials::Account account = DownloadListStore::accountOf(row);
    alert_ = askForRefusedPassword(account, title, this, [this, account] {
        for (const DownloadRecord& refused : QList(rows())) {
            if (refused.failure.isLoginRefusal() && DownloadListStore::accountOf(refused) == account)
                resume(refused.filePath);
        }
    });
}
