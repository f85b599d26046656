#include "platform/foundation/notification_center.h"

#include <algorithm>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <vector>

#include "platform/foundation/main_thread.h"

namespace {

struct Observer {
    const void* owner;
    QString name;
    NotificationCenter::Handler handler;
    int running = 0;
    bool removed = false;
};

// None of these is ever destroyed: other threads may still post while the process ends.
auto& centre_mutex = *new std::mutex;
auto& finished = *new std::condition_variable;
auto& observers = *new std::vector<std::shared_ptr<Observer>>;
// What this very thread is in the middle of, the innermost first. A vector would have to be destroyed with the thread,
// and its first use waits for the loader, which may be busy with a hundred libraries.
struct Handling {
    const Observer* observer;
    const Handling* outer;
};
thread_local const Handling* handling = nullptr;

bool busyElsewhere(const Observer& observer) {
    int here = 0;
    for (const Handling* one = handling; one; one = one->outer) here += one->observer == &observer;
    return observer.running > here;
}

}  // namespace

NotificationCenter& NotificationCenter::defaultCenter() {
    static NotificationCenter center;
    return center;
}

void NotificationCenter::addObserver(const void* owner, const QString& name, Handler handler) {
    const std::lock_guard lock(centre_mutex);
    observers.push_back(std::make_shared<Observer>(Observer{owner, name, std::move(handler)}));
}

void NotificationCenter::addObserver(QObject* owner, const QString& name, Handler handler) {
    addObserver(static_cast<const void*>(owner), name, std::move(handler));
#ifndef QT_NO_DEBUG
    QObject::connect(owner, &QObject::destroyed, [owner = static_cast<const void*>(owner)] {
        const std::lock_guard lock(centre_mutex);
        Q_ASSERT_X(std::ranges::none_of(observers, [&](const auto& one) { return one->owner == owner; }),
                   "NotificationCenter", "an observer dies without having been removed");
    });
#endif
}

void NotificationCenter::removeObserver(const void* owner) {
    remove([&](const void* its, const QString&) { return its == owner; });
}

void NotificationCenter::removeObserver(const void* owner, const QString& name) {
    remove([&](const void* its, const QString& called) { return its == owner && called == name; });
}

void NotificationCenter::remove(const std::function<bool(const void*, const QString&)>& which) {
    std::vector<std::shared_ptr<Observer>> gone;
    std::unique_lock lock(centre_mutex);
    std::erase_if(observers, [&](const std::shared_ptr<Observer>& observer) {
        if (!which(observer->owner, observer->name)) return false;
        observer->removed = true;
        gone.push_back(observer);
        return true;
    });
    for (const std::shared_ptr<Observer>& observer : gone) {
        while (busyElsewhere(*observer)) {
            if (!MainThread::isCurrent()) {
                finished.wait(lock);
                continue;
            }
            // The handler may itself be waiting for the main thread, which is here.
            lock.unlock();
            MainThread::runPending();
            lock.lock();
            if (busyElsewhere(*observer)) finished.wait_for(lock, std::chrono::milliseconds(2));
        }
    }
    lock.unlock();  // handlers die outside the lock
}

void NotificationCenter::post(const QString& name, const QVariantMap& userInfo) {
    const Notification notification{name, userInfo};
    std::unique_lock lock(centre_mutex);
    std::vector<std::shared_ptr<Observer>> listeners;
    std::copy_if(observers.begin(), observers.end(), std::back_inserter(listeners),
                 [&](const std::shared_ptr<Observer>& observer) { return observer->name == name; });
    for (const std::shared_ptr<Observer>& observer : listeners) {
        if (observer->removed) continue;
        ++observer->running;
        const Handling now{observer.get(), handling};
        handling = &now;
        lock.unlock();
        observer->handler(notification);
        lock.lock();
        handling = now.outer;
        --observer->running;
        finished.notify_all();
    }
    lock.unlock();
}
