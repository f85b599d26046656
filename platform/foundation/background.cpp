#include "platform/foundation/background.h"

#include <QThreadPool>
#include <deque>
#include <mutex>

namespace {

// Jobs mostly wait, for disks, servers and keyrings; a few of those mustn't hold up all others.
constexpr int mostWorkers = 24;

struct Jobs {
    std::mutex mutex;
    std::deque<std::function<void()>> waiting;
    int workers = 0;
};
Jobs& jobs = *new Jobs;  // never freed: the thread sanitizer can't see that the pool has ended by then

// Without one, the worker that asked has ended.
std::function<void()> nextJob() {
    const std::lock_guard lock(jobs.mutex);
    if (jobs.waiting.empty()) {
        jobs.workers--;
        return {};
    }
    std::function<void()> job = std::move(jobs.waiting.front());
    jobs.waiting.pop_front();
    return job;
}

// Qt paints with the same pool, and the screen would stand still once our jobs had taken all of its threads. So they
// don't count among them.
void workUntilDone() {
    QThreadPool* pool = QThreadPool::globalInstance();
    pool->releaseThread();
    while (const std::function<void()> job = nextJob()) job();
    pool->reserveThread();
}

}  // namespace

// The jobs pass through a lock of our own, which the thread sanitizer can see, unlike those inside Qt.
void runInBackground(std::function<void()> work) {
    {
        const std::lock_guard lock(jobs.mutex);
        jobs.waiting.push_back(std::move(work));
        if (jobs.workers == mostWorkers) return;
        jobs.workers++;
    }
    QThreadPool::globalInstance()->start(workUntilDone);
}
