// What screens that are open have to do with locked folders. Main thread.
#pragma once

#include <QHash>

#include "app/shell/folder_door.h"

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

// For lists of files that may lie anywhere: those that can be named. Their disks have to tell, so a file counts as
// locked until they have; then, and whenever locks change, the list that owns this is told to look again.
class UnlockedFiles : public QObject {
  public:
    explicit UnlockedFiles(std::function<void()> changed);
    ~UnlockedFiles() override;

    bool has(const QString& file);

  private:
    void ask();

    const std::function<void()> changed_;
    QHash<QString, bool> known_;
    QStringList asked_;
    int turn_ = 0;  // what was asked before locks have changed comes too late
};
