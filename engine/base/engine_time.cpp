#include "engine/base/engine_time.h"

#include <algorithm>

std::atomic<engine_time::time_point (*)()> engine_time_source = engine_time::now;

engine_time::time_point engine_now() {
    return engine_time_source.load()();
}

engine_time::duration engine_sleep(engine_time::duration left) {
    constexpr auto look_interval = std::chrono::milliseconds(1);
    return engine_time_source == engine_time::now ? left : std::min<engine_time::duration>(left, look_interval);
}
