#include "engine/base/abort_flag.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <set>

namespace {

std::atomic<bool> allowed = true;
std::mutex waiting_mutex;
std::condition_variable waiting;

std::mutex listeners_mutex;
std::set<abort_listener*>& listeners() {
    static auto* const all = new std::set<abort_listener*>;  // threads may outlive the end of main()
    return *all;
}

}  // namespace

bool ContinueCacheLoop() {
    return allowed.load(std::memory_order_relaxed);
}

void abort_engine_waits() {
    {
        std::lock_guard lock(waiting_mutex);
        allowed = false;
    }
    waiting.notify_all();
    std::lock_guard lock(listeners_mutex);
    for (const auto* listener : listeners()) listener->wake_();
}

abort_listener::abort_listener(std::function<void()> wake) : wake_(std::move(wake)) {
    std::lock_guard lock(listeners_mutex);
    listeners().insert(this);
}

abort_listener::~abort_listener() {
    std::lock_guard lock(listeners_mutex);
    listeners().erase(this);
}

void allow_engine_waits() {
    allowed = true;
}

bool wait_unless_aborted(int milliseconds) {
    std::unique_lock lock(waiting_mutex);
    return !waiting.wait_for(lock, std::chrono::milliseconds(milliseconds), [] { return !allowed; });
}
