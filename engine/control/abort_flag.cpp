#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>

#include "engine/control/engine.h"

namespace {

std::atomic<bool> allowed = true;
std::mutex waiting_mutex;
std::condition_variable waiting;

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
}

void allow_engine_waits() {
    allowed = true;
}

bool wait_unless_aborted(int milliseconds) {
    std::unique_lock lock(waiting_mutex);
    return !waiting.wait_for(lock, std::chrono::milliseconds(milliseconds), [] { return !allowed; });
}
