/*
 * Stands between a request to open something and the opening, for the sake of locked folders.
 * openAll() opens at once with a good pass or without locks; otherwise a Question finds out
 * whether any of the files is locked, and then either opens or asks for the passcode through
 * ask(). openTransfer() has no list of files to check and goes straight to ask().
 */
#include "app/shell/folder_door.h"

#include <QPointer>
#include <QSet>

#include "app/data/folder_locks.h"
#include "app/data/passcodes.h"
#include "app/shell/opening_wait.h"
#include "app/shell/passcode_gate_view_controller.h"
#include "platform/foundation/localization.h"
#include "platform/ui/screens/app_window.h"

namespace {

// Whether any of these files lies in a locked folder.
class Question : public OpeningWait {
  public:
    Question(const QStringList& files, const std::function<void(bool areLocked)>& answer)
        : answer_(answer), unknown_(files.begin(), files.end()) {
        FolderLocks::find(this, files, [this](const QStringList& asked, const QSet<QString>& locked) {
            for (const QString& file : asked) unknown_.remove(file);
            // One locked file settles it at once. "Not locked" has to wait for a report on every
            // file: with three files and two reported free, one stays in unknown_ and there is no
            // answer yet.
            if (!locked.isEmpty() || unknown_.isEmpty()) finish(!locked.isEmpty());
        });
    }

  private:
    void finish(bool areLocked) {
        // Later reports find answer_ empty, so the answer is given only once.
        if (!answer_) return;
        end();
        std::exchange(answer_, {})(areLocked);  // which may ask again, and that deletes this
    }

    std::function<void(bool areLocked)> answer_;
    QSet<QString> unknown_;
};

}  // namespace

bool FolderPass::isGood() const {
    // The first test keeps an empty pass from matching an empty stored passcode.
    return !passcode_.isEmpty() && passcode_ == Passcodes::stored(PasscodeOf::folders);
}

namespace FolderDoor {

void openAll(const QStringList& files, const FolderPass& pass,
             const std::function<void(const FolderPass& pass)>& open) {
    static QPointer<Question> last;
    // Drops a question still waiting, so an earlier request no longer opens its files. QPointer
    // turns null once a Question is gone, and deleting null does nothing.
    delete last;
    if (pass.isGood() || !FolderLocks::areAny()) return open(pass);
    // Copies open and pass, because the answer can come after this call has returned.
    last = new Question(files, [=](bool areLocked) { areLocked ? ask(open) : open(pass); });
}

void ask(const std::function<void(const FolderPass& pass)>& open, const QString& title) {
    if (!FolderLocks::areAny()) return open({});  // whoever knew of a lock may not have heard yet that it is off
    AppWindow::main()->root()->present(new PasscodeGateViewController(open, title));
}

void openTransfer(const std::function<void()>& open) {
    ask([=](const FolderPass&) { open(); }, localized("WiFi Transfer shows locked folders too"));
}

}  // namespace FolderDoor
