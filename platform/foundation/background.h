#pragma once

#include <QCoreApplication>
#include <QPointer>
#include <QTimer>
#include <chrono>
#include <functional>
#include <utility>

#include "platform/foundation/main_thread.h"

// Does something that may take long, or wait for a disk or a server, while the screen goes on. It begins at once,
// whatever others wait for. The application waits for it before it ends.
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

// What one asks again and again, such as a list at each letter of a search. One question is under way, and of those
// that come meanwhile only the newest follows it, or begins beside it when that takes long: a disk that is silent holds
// up few workers, however quickly one types, and nobody who asks for something else. It belongs to the owner of its
// questions. Main thread.
class LatestQuestion {
  public:
    template <class Work, class Take>
    void ask(QObject* owner, Work work, Take take) {
        newest_ = [=, this] {
            runInBackground(owner, work, [this, take, number = ++begun_](const auto& answer) {
                if (number == begun_) isUnderWay_ = false;
                askNewest();
                take(answer);  // which may end us
            });
        };
        askNewest();
        constexpr std::chrono::milliseconds patience(500);
        if (!newest_) return;
        QTimer::singleShot(patience, owner, [this] {
            if (newest_) isUnderWay_ = false;
            askNewest();
        });
    }

    bool isUnderWay() const { return isUnderWay_; }

  private:
    void askNewest() {
        if (isUnderWay_ || !newest_) return;
        isUnderWay_ = true;
        std::exchange(newest_, {})();
    }

    std::function<void()> newest_;
    bool isUnderWay_ = false;
    int begun_ = 0;
};
