#include "app/shell/folder_door.h"

#include <QPointer>
#include <QSet>
#include <memory>

#include "app/data/folder_locks.h"
#include "app/data/passcodes.h"
#include "app/shell/passcode_gate_view_controller.h"
#include "platform/foundation/localization.h"
#include "platform/ui/delayed_calls.h"
#include "platform/ui/layers/alert.h"
#include "platform/ui/screens/app_window.h"

namespace {

// Whether any of these files lies in a locked folder. Where a disk takes its time to tell, a sign says that something
// is going on, and nobody has to wait for it.
class Question : public QObject {
  public:
    Question(const QStringList& files, const std::function<void(bool areLocked)>& answer)
        : QObject(AppWindow::main()), answer_(answer), unknown_(files.begin(), files.end()) {
        FolderLocks::find(this, files, [this](const QStringList& asked, const QSet<QString>& locked) {
            for (const QString& file : asked) unknown_.remove(file);
            if (!locked.isEmpty() || unknown_.isEmpty()) finish(!locked.isEmpty());
        });
        delayed_.after(unnoticed, "sign", [this] {
            overlay_ = std::make_unique<ActivityOverlay>(localized("Loading..."));
            overlay_->setCancel(localized("Cancel"));
            connect(overlay_.get(), &ActivityOverlay::cancelled, this, &QObject::deleteLater);
        });
    }

  private:
    static constexpr int unnoticed = 300;

    void finish(bool areLocked) {
        if (!answer_) return;
        delayed_.cancelAll();
        overlay_.reset();
        deleteLater();
        std::exchange(answer_, {})(areLocked);  // which may ask again, and that deletes this
    }

    std::function<void(bool areLocked)> answer_;
    QSet<QString> unknown_;
    DelayedCalls delayed_;
    std::unique_ptr<ActivityOverlay> overlay_;
};

}  // namespace

bool FolderPass::isGood() const {
    return !passcode_.isEmpty() && passcode_ == Passcodes::stored(PasscodeOf::folders);
}

namespace FolderDoor {

void openAll(const QStringList& files, const FolderPass& pass,
             const std::function<void(const FolderPass& pass)>& open) {
    static QPointer<Question> last;
    delete last;
    if (pass.isGood() || !FolderLocks::areAny()) return open(pass);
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
