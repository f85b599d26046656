/*
 * Two listeners for changes of the folder locks. LockWatch has the paths of an open screen looked
 * up and closes the screen if one of them is locked. UnlockedFiles remembers an answer for each
 * file, gathers new questions until the event loop runs again and then asks them together. Neither
 * asks while the pass is good or nothing is locked.
 */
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

UnlockedFiles::UnlockedFiles(std::function<void()> changed, const FolderPass& pass)
    : changed_(std::move(changed)), pass_(pass) {
    NotificationCenter::defaultCenter().addObserver(this, FolderLocks::changed, [this](const Notification&) {
        // Answers still under way carry the old number, so ask() drops them and they can't fill
        // the emptied table.
        turn_++;
        known_.clear();
        changed_();
    });
}

UnlockedFiles::~UnlockedFiles() {
    NotificationCenter::defaultCenter().removeObserver(this);
}

bool UnlockedFiles::has(const QString& file) {
    const auto known = known_.constFind(file);
    if (known != known_.cend() && known->value_or(false)) return true;
    if (pass_.isGood() || !FolderLocks::areAny()) return true;
    if (known != known_.cend()) return false;
    // An empty value means asked but not answered: the file isn't asked for twice, and neither
    // has() nor lacks() says yes to it.
    known_.insert(file, {});
    if (asked_.isEmpty()) QTimer::singleShot(0, this, &UnlockedFiles::ask);
    asked_.append(file);
    return false;
}

bool UnlockedFiles::lacks(const QString& file) const {
    return !known_.value(file).value_or(true) && !pass_.isGood();
}

void UnlockedFiles::ask() {
    const auto take = [this, turn = turn_](const QStringList& files, const QSet<QString>& locked) {
        if (turn != turn_) return;
        for (const QString& file : files) known_.insert(file, !locked.contains(file));
        constexpr int together = 20;  // hundreds of folders may answer at once
        // The first answer starts the wait, and those that come within it share its one call.
        if (!delayed_.isPending("changed")) delayed_.after(together, "changed", changed_);
    };
    FolderLocks::find(this, std::exchange(asked_, {}), take);
}
