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

// Opens what is wanted now: at once if nothing is locked at all, else when its disks have answered. If any of it needs
// the passcode, that is asked for. What is still waiting gives way to the next. What may be wanted later, such as the
// rest of a list, is left to the player and the photo viewer, which ask at its turn and pass over it: see
// UnlockedFiles.
void openAll(const QStringList& files, const FolderPass& pass, const std::function<void(const FolderPass& pass)>& open);
// For who knows that it is needed.
void ask(const std::function<void(const FolderPass& pass)>& open, const QString& title = {});
// For Wi-Fi transfer, which shows all folders to whoever is near.
void openTransfer(const std::function<void()>& open);

}  // namespace FolderDoor
