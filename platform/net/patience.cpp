/*
 * Spaces out attempts: 2 s, 3 s, 4.5 s and so on, up to 15 min each.
 */
#include "platform/net/patience.h"

#include <algorithm>

std::optional<std::chrono::milliseconds> Patience::nextPause() {
    using namespace std::chrono_literals;
    constexpr std::chrono::milliseconds shortest = 2s, longest = 15min, all = 24h;
    // After hurry(), 0 is raised to 2 s again, but waited_ goes on counting.
    pause_ = std::clamp(pause_ * 3 / 2, shortest, longest);
    waited_ += pause_;
    if (waited_ > all) return {};
    return pause_;
}
