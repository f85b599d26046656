// What screens that are open have to do with locked folders. Main thread.
#pragma once

#include <QHash>
#include <optional>

#include "app/shell/folder_door.h"
#include "platform/ui/delayed_calls.h"

// Closes the screen that owns it as soon as something that it shows lies in a locked folder. Whoever has given the
// passcode goes on.
class LockWatch : public QObject {
  public:
    LockWatch(const FolderPass& pass, std::function<QStringList()> shown, std::function<void()> close);
    ~LockWatch() override;

    void look();  // also without a change, for a screen that nobody has asked for at a door

  private:
    const FolderPass pass_;
    const std::function<QStringList()> shown_;
    const std::function<void()> close_;
};

// For lists of files that may lie anywhere: those that can be named and shown. Their disks have to tell, so it has a
// file only when they have; then, and whenever locks change, the list that owns this is told to look again.
class UnlockedFiles : public QObject {
  public:
    explicit UnlockedFiles(std::function<void()> changed, const FolderPass& pass = {});
    ~UnlockedFiles() override;

    bool has(const QString& file);          // asks its disk
    bool lacks(const QString& file) const;  // for certain: others may only not be known yet

  private:
    void ask();

    const std::function<void()> changed_;
    const FolderPass pass_;
    QHash<QString, std::optional<bool>> known_;  // and those that were asked for
    QStringList asked_;
    int turn_ = 0;  // what was asked before locks have changed comes too late
    DelayedCalls delayed_;
};
