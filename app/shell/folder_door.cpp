#include "app/shell/folder_door.h"

#include <QPointer>
#include <QSet>
#include <algorithm>
#include <memory>

#include "app/data/folder_locks.h"
#include "app/data/passcodes.h"
#include "app/shell/passcode_gate_view_controller.h"
#include "platform/foundation/localization.h"
#include "platform/ui/delayed_calls.h"
#include "platform/ui/layers/alert.h"
#include "platform/ui/screens/app_window.h"

namespace {

// Which files lie in locked folders. Where a disk takes its time to tell, a sign says that something is going on, and
// nobody has to wait for it. What is only wanted beside the others counts as locked when it comes too late.
class Question : public QObject {
  public:
    using Answer = std::function<void(const QSet<QString>& locked)>;

    Question(const QStringList& wanted, const QStringList& others, const Answer& answer)
        : QObject(AppWindow::main()), wanted_(wanted), answer_(answer) {
        const QStringList all = wanted + others;
        locked_ = unknown_ = QSet<QString>(all.begin(), all.end());
        FolderLocks::find(this, all, [this](const QStringList& asked, const QSet<QString>& locked) {
            for (const QString& file : asked) {
                unknown_.remove(file);
                if (!locked.contains(file)) locked_.remove(file);
            }
            const bool areKnown = std::ranges::none_of(wanted_, [&](auto& file) { return unknown_.contains(file); });
            const bool isLocked = std::ranges::any_of(wanted_, [&](auto& file) { return locked.contains(file); });
            if (isLocked || unknown_.isEmpty()) return finish();
            if (areKnown && !delayed_.isPending("finish")) delayed_.after(patience, "finish", [this] { finish(); });
        });
        delayed_.after(unnoticed, "sign", [this] {
            overlay_ = std::make_unique<ActivityOverlay>(localized("Loading..."));
            overlay_->setCancel(localized("Cancel"));
            connect(overlay_.get(), &ActivityOverlay::cancelled, this, &QObject::deleteLater);
        });
    }

  private:
    static constexpr int unnoticed = 300, patience = 1000;

    void finish() {
        if (!answer_) return;
        delayed_.cancelAll();
        overlay_.reset();
        deleteLater();
        const QSet<QString> locked = locked_;
        std::exchange(answer_, {})(locked);  // which may ask again, and that deletes this
    }

    const QStringList wanted_;
    Answer answer_;
    QSet<QString> locked_, unknown_;
    DelayedCalls delayed_;
    std::unique_ptr<ActivityOverlay> overlay_;
};

void ask(const QStringList& wanted, const QStringList& others, const FolderPass& pass, const Question::Answer& answer) {
    static QPointer<Question> last;
    delete last;
    if (pass.isGood() || !FolderLocks::areAny()) return answer({});
    last = new Question(wanted, others, answer);
}

}  // namespace

bool FolderPass::isGood() const {
    return !passcode_.isEmpty() && passcode_ == Passcodes::stored(PasscodeOf::folders);
}

namespace FolderDoor {

void open(const QStringList& files, int first, const FolderPass& pass,
          const std::function<void(const QStringList& files, int first, const FolderPass& pass)>& open) {
    ::ask({files[first]}, files, pass, [=](const QSet<QString>& locked) {
        if (locked.contains(files[first])) return ask([=](const FolderPass& given) { open(files, first, given); });
        QStringList left;
        int start = 0;
        for (int i = 0; i < files.size(); i++) {
            if (i == first) start = int(left.size());
            if (!locked.contains(files[i])) left.append(files[i]);
        }
        open(left, start, pass);
    });
}

void openAll(const QStringList& files, const FolderPass& pass,
             const std::function<void(const FolderPass& pass)>& open) {
    ::ask(files, {}, pass, [=](const QSet<QString>& locked) { locked.isEmpty() ? open(pass) : ask(open); });
}

void ask(const std::function<void(const FolderPass& pass)>& open, const QString& title) {
    if (!FolderLocks::areAny()) return open({});  // whoever knew of a lock may not have heard yet that it is off
    AppWindow::main()->root()->present(new PasscodeGateViewController(open, title));
}

void openTransfer(const std::function<void()>& open) {
    ask([=](const FolderPass&) { open(); }, localized("WiFi Transfer shows locked folders too"));
}

}  // namespace FolderDoor
