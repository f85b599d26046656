#include "engine/base/abort_flag.h"

#include <chrono>
#include <condition_variable>
#include <mutex>

const std::shared_ptr<cancel_token>& engine_abort_token() {
    // Threads may outlive the end of main().
    static const auto* const token = new std::shared_ptr(std::make_shared<cancel_token>());
    return *token;
}

bool may_wait() {
    return !engine_abort_token()->cancelled();
}

void abort_engine_waits() {
    engine_abort_token()->cancel();
}

void allow_engine_waits() {
    engine_abort_token()->reset();
}

bool wait_unless_aborted(int milliseconds) {
    std::mutex mutex;
    std::condition_variable waiting;
    const abort_listener listener([&] {
        const std::lock_guard lock(mutex);
        waiting.notify_all();
    });
    std::unique_lock lock(mutex);
    return !waiting.wait_for(lock, std::chrono::milliseconds(milliseconds), [] { return !may_wait(); });
}
