#include <algorithm>
#include <chrono>
#include <mutex>

#include "engine/base/engine_time.h"
#include "engine/control/engine.h"

namespace {

std::mutex mutex;
engine_clock published;
engine_time::time_point published_at;

}  // namespace

void publish_clock(engine_clock clock) {
    const std::lock_guard lock(mutex);
    published = clock;
    published_at = engine_now();
}

engine_clock current_clock() {
    const std::lock_guard lock(mutex);
    const std::chrono::duration<double> since = engine_now() - published_at;
    const double position = published.position + since.count() * published.speed;
    if (published.speed == 0 || position < published.end) return {position, published.speed, published.end};
    return {std::max(published.position, published.end), 0, published.end};
}
