#pragma once

#include <QCoreApplication>
#include <QPointer>
#include <functional>

#include "platform/foundation/main_thread.h"

// Does something that may take long, or wait for a disk or a server, while the screen goes on. The application waits
// for it before it ends.
void runInBackground(std::function<void()> work);

// Hands the answer to `take` on the main thread, unless `owner` has gone meanwhile. `work` mustn't touch the owner.
template <class Work, class Take>
void runInBackground(QObject* owner, Work work, Take take) {
    runInBackground([work, take, owner = QPointer(owner)] {
        MainThread::post(qApp, [answer = work(), take, owner] {
            if (owner) take(answer);
        });
    });
}
