// The one clock that the engine goes by. Any thread.
#pragma once
#include <atomic>
#include <chrono>

using engine_time = std::chrono::steady_clock;  // what its times are made of

engine_time::time_point engine_now();
// For how long to sleep when something is due after `left`.
engine_time::duration engine_sleep(engine_time::duration left);

// Where the time comes from. A test can put a clock here that it turns by itself; sleepers look at it often then.
extern std::atomic<engine_time::time_point (*)()> engine_time_source;
