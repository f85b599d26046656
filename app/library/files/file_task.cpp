#include "app/library/files/file_task.h"

#include "platform/foundation/background.h"
#include "platform/foundation/keep_awake.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/main_thread.h"
#include "platform/ui/layers/alert.h"

FileTask::FileTask(const QString& text, bool canBeCancelled, std::function<void(State&)> work,
                   std::function<void()> done, QObject* screen)
    : QObject(screen), text_(text), canBeCancelled_(canBeCancelled) {
    connect(&timer_, &QTimer::timeout, this, &FileTask::showProgress);
    timer_.start(250);
    const QPointer<FileTask> self(this);  // looked at on the main thread only
    runInBackground([self, state = state_, work = std::move(work), done = std::move(done)] {
        work(*state);
        MainThread::post(state.get(), [self, done] {
            if (!self) return;
            delete self;
            done();
        });
    });
}

FileTask::~FileTask() {
    state_->cancelled = true;
}

void FileTask::showProgress() {
    if (!overlay_) {
        overlay_ = std::make_unique<ActivityOverlay>(text_);
        awake_ = std::make_unique<KeepAwake>(text_, KeepAwake::What::device);
        if (canBeCancelled_) {
            overlay_->setCancel(localized("Cancel"));
            connect(overlay_.get(), &ActivityOverlay::cancelled, this, [this] { state_->cancelled = true; });
        }
    }
    if (const double progress = state_->progress; progress >= 0) overlay_->setProgress(progress);
}
