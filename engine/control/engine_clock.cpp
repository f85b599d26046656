#include <algorithm>
#include <chrono>
#include <mutex>

#include "engine/control/engine.h"

namespace {

std::mutex mutex;
engine_clock published;
std::chrono::steady_clock::time_point published_at;

}  // namespace

void publish_clock(engine_clock clock) {
    const std::lock_guard lock(mutex);
    published = clock;
    published_at = std::chrono::steady_clock::now();
}

engine_clock CorePlayerClock() {
    const std::lock_guard lock(mutex);
    const std::chrono::duration<double> since = std::chrono::steady_clock::now() - published_at;
    const double position = published.position + since.count() * published.speed;
    if (published.speed == 0 || position < published.end) return {position, published.speed, published.end};
    return {std::max(published.position, published.end), 0, published.end};
}
