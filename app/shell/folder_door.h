// The doors to what may lie in locked folders. Whoever plays a file, shows it or hands it out asks here by itself, so
// that nobody who has it do so needs to know of locks. Main thread.
#pragma once

#include <QObject>
#include <QStringList>
#include <functional>

// Its holder has typed the passcode of the locked folders. Only the screen that asks for it makes one that is good for
// anything, and that until the passcode is another one.
class FolderPass {
  public:
    FolderPass() = default;  // for who hasn't
    bool isGood() const;

  private:
    friend class PasscodeGateViewController;
    explicit FolderPass(const QString& passcode) : passcode_(passcode) {}
    QString passcode_;  // as it is stored
};

namespace FolderDoor {

// Opens a list of files that begins with the one at `first`: at once if nothing is locked at all, else when their disks
// have answered. If the first one needs the passcode, it is asked for, and opens all; else those that need it are left
// out. A list that is still waiting gives way to the next one.
void open(const QStringList& files, int first, const FolderPass& pass,
          const std::function<void(const QStringList& files, int first, const FolderPass& pass)>& open);
// The same for what is wanted whole: the passcode is asked for if anything in it needs that.
void openAll(const QStringList& files, const FolderPass& pass, const std::function<void(const FolderPass& pass)>& open);
// For who knows that it is needed.
void ask(const std::function<void(const FolderPass& pass)>& open, const QString& title = {});
// For Wi-Fi transfer, which shows all folders to whoever is near.
void openTransfer(const std::function<void()>& open);

}  // namespace FolderDoor
