#pragma once

#include <chrono>

// The present moment in milliseconds, for fingers and for what they set in motion. Tests put a clock of theirs here.
inline double (*presentMoment)() = [] {
    const std::chrono::duration<double, std::milli> now = std::chrono::steady_clock::now().time_since_epoch();
    return now.count();
};
