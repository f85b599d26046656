#include "app/shell/lock_watch.h"

#include <QTimer>

#include "app/data/folder_locks.h"
#include "platform/foundation/notification_center.h"

LockWatch::LockWatch(const FolderPass& pass, std::function<QStringList()> shown, std::function<void()> close)
    : pass_(pass), shown_(std::move(shown)), close_(std::move(close)) {
    NotificationCenter::defaultCenter().addObserver(this, FolderLocks::changed,
                                                    [this](const Notification&) { look(); });
}

LockWatch::~LockWatch() {
    NotificationCenter::defaultCenter().removeObserver(this);
}

void LockWatch::look() {
    if (pass_.isGood() || !FolderLocks::areAny()) return;
    FolderLocks::find(this, shown_(), [this](const QStringList&, const QSet<QString>& locked) {
        if (!locked.isEmpty()) close_();
    });
}

UnlockedFiles::UnlockedFiles(std::function<void()> changed) : changed_(std::move(changed)) {
    NotificationCenter::defaultCenter().addObserver(this, FolderLocks::changed, [this](const Notification&) {
        turn_++;
        known_.clear();
        changed_();
    });
}

UnlockedFiles::~UnlockedFiles() {
    NotificationCenter::defaultCenter().removeObserver(this);
}

bool UnlockedFiles::has(const QString& file) {
    if (!FolderLocks::areAny()) return true;
    if (const auto known = known_.constFind(file); known != known_.cend()) return *known;
    known_.insert(file, false);
    if (asked_.isEmpty()) QTimer::singleShot(0, this, &UnlockedFiles::ask);
    asked_.append(file);
    return false;
}

void UnlockedFiles::ask() {
    const auto take = [this, turn = turn_](const QStringList& files, const QSet<QString>& locked) {
        if (turn != turn_) return;
        for (const QString& file : files) known_.insert(file, !locked.contains(file));
        changed_();
    };
    FolderLocks::find(this, std::exchange(asked_, {}), take);
}
