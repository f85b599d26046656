#include "platform/foundation/background.h"

#include <QThreadPool>
#include <deque>
#include <mutex>

namespace {

struct Jobs {
    std::mutex mutex;
    std::deque<std::function<void()>> waiting;  // for their workers to begin
};
Jobs& jobs = *new Jobs;  // never freed: the thread sanitizer can't see that the pool has ended by then

std::function<void()> nextJob() {
    const std::lock_guard lock(jobs.mutex);
    std::function<void()> job = std::move(jobs.waiting.front());
    jobs.waiting.pop_front();
    return job;
}

// Jobs mostly wait, for disks, servers and keyrings, and those that wait mustn't hold up others. Qt paints with the
// same pool, and the screen would stand still once they had taken all of its threads. So they don't count among them.
void doNextJob() {
    QThreadPool* pool = QThreadPool::globalInstance();
    pool->releaseThread();
    nextJob()();
    pool->reserveThread();
}

}  // namespace

// The jobs pass through a lock of our own, which the thread sanitizer can see, unlike those inside Qt.
void runInBackground(std::function<void()> work) {
    {
        const std::lock_guard lock(jobs.mutex);
        jobs.waiting.push_back(std::move(work));
    }
    QThreadPool::globalInstance()->start(doNextJob);
}
