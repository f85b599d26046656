#include "platform/foundation/background.h"

#include <QThreadPool>
#include <deque>
#include <mutex>

namespace {

struct Jobs {
    std::mutex mutex;
    std::deque<std::function<void()>> waiting;
};
Jobs& jobs = *new Jobs;  // never freed: the thread sanitizer can't see that the pool has ended by then

void doNext() {
    std::function<void()> job;
    {
        const std::lock_guard lock(jobs.mutex);
        job = std::move(jobs.waiting.front());
        jobs.waiting.pop_front();
    }
    job();
}

}  // namespace

// The jobs pass through a lock of our own, which the thread sanitizer can see, unlike those inside Qt.
void runInBackground(std::function<void()> work) {
    {
        const std::lock_guard lock(jobs.mutex);
        jobs.waiting.push_back(std::move(work));
    }
    QThreadPool::globalInstance()->start(doNext);
}

LongWork::LongWork() {
    QThreadPool::globalInstance()->releaseThread();
}

LongWork::~LongWork() {
    QThreadPool::globalInstance()->reserveThread();
}
