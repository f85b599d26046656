#pragma once

#include <QCoreApplication>
#include <QPointer>
#include <functional>

#include "platform/foundation/main_thread.h"

// Does something that may take long while the screen goes on. The application waits for it before it ends.
void runInBackground(std::function<void()> work);

// Lives as long as background work that takes more than a moment. Qt paints with the same threads, so without it the
// screen stands still once such work has taken them all, which is soon on a small device.
struct LongWork {
    LongWork();
    ~LongWork();
    LongWork(const LongWork&) = delete;
    LongWork& operator=(const LongWork&) = delete;
};

// Hands the answer to `take` on the main thread, unless `owner` has gone meanwhile. `work` mustn't touch the owner.
template <class Work, class Take>
void runInBackground(QObject* owner, Work work, Take take) {
    runInBackground([work, take, owner = QPointer(owner)] {
        MainThread::post(qApp, [answer = work(), take, owner] {
            if (owner) take(answer);
        });
    });
}
