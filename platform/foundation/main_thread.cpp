#include "platform/foundation/main_thread.h"

#include <QCoreApplication>
#include <QEvent>
#include <QThread>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>

namespace {

enum class Outcome { waiting, running, done, released };

struct Call {
    const void* owner;
    std::function<void()> run;
    Outcome outcome = Outcome::waiting;
};

struct Queue {
    std::mutex mutex;
    std::condition_variable changed;
    std::deque<std::shared_ptr<Call>> calls;
    bool woken = false;  // the event loop already knows that there is something to do
    bool closed = false;
};

Queue& queue() {
    static Queue& only = *new Queue;  // threads may still look at it while the process ends
    return only;
}

// Lives on the main thread and turns an event into a look at the queue.
class Waker : public QObject {
  public:
    Waker() { moveToThread(qApp->thread()); }

  protected:
    void customEvent(QEvent*) override { MainThread::runPending(); }
};

void wake(Queue& waiting) {
    if (waiting.woken) return;
    waiting.woken = true;
    static Waker& waker = *new Waker;
    QCoreApplication::postEvent(&waker, new QEvent(QEvent::User));
}

std::shared_ptr<Call> add(const void* owner, std::function<void()> run) {
    Queue& waiting = queue();
    const std::lock_guard lock(waiting.mutex);
    if (waiting.closed || !qApp) return nullptr;
    auto call = std::make_shared<Call>(Call{owner, std::move(run)});
    waiting.calls.push_back(call);
    wake(waiting);
    return call;
}

// Closures may own things whose destruction calls back here, so they die outside the lock.
void drop(const std::function<bool(const Call&)>& which, bool close) {
    Queue& waiting = queue();
    std::deque<std::shared_ptr<Call>> dropped;
    {
        const std::lock_guard lock(waiting.mutex);
        waiting.closed = waiting.closed || close;
        std::deque<std::shared_ptr<Call>> kept;
        for (std::shared_ptr<Call>& call : waiting.calls) {
            const bool released = which(*call);
            if (released) call->outcome = Outcome::released;
            (released ? dropped : kept).push_back(std::move(call));
        }
        waiting.calls = std::move(kept);
        waiting.changed.notify_all();
    }
}

}  // namespace

namespace MainThread {

bool isCurrent() {
    return qApp && QThread::currentThread() == qApp->thread();
}

bool mayWait() {
    return !isCurrent() || isForgiven;
}

void post(const void* owner, std::function<void()> call) {
    add(owner, std::move(call));
}

bool callAndWait(const void* owner, std::function<void()> call) {
    if (isCurrent()) {
        call();
        return true;
    }
    const std::shared_ptr<Call> added = add(owner, std::move(call));
    if (!added) return false;
    Queue& waiting = queue();
    std::unique_lock lock(waiting.mutex);
    waiting.changed.wait(lock, [&] { return added->outcome == Outcome::done || added->outcome == Outcome::released; });
    return added->outcome == Outcome::done;
}

void release(const void* owner) {
    drop([owner](const Call& call) { return call.owner == owner; }, false);
}

void shutDown() {
    drop([](const Call&) { return true; }, true);
}

void runPending() {
    Queue& waiting = queue();
    std::unique_lock lock(waiting.mutex);
    waiting.woken = false;
    // Calls made meanwhile wait for the next turn of the event loop, so that touches and drawing get theirs.
    for (size_t left = waiting.calls.size(); left > 0 && !waiting.calls.empty(); --left) {
        const std::shared_ptr<Call> call = std::move(waiting.calls.front());
        waiting.calls.pop_front();
        call->outcome = Outcome::running;
        lock.unlock();
        call->run();
        call->run = nullptr;
        lock.lock();
        call->outcome = Outcome::done;
        waiting.changed.notify_all();
    }
    if (!waiting.calls.empty() && !waiting.closed) wake(waiting);
}

}  // namespace MainThread
