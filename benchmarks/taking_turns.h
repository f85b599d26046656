#pragma once

#include <QElapsedTimer>
#include <algorithm>
#include <cstdio>
#include <functional>
#include <vector>

// Prints the medians of our time and a peer's, taking turns. Each answers whether it has worked.
inline void compare(const char* what, const char* peer, const std::function<bool()>& ours,
                    const std::function<bool()>& theirs) {
    constexpr int rounds = 7;
    std::vector<double> times[2];
    for (int turn = 0; turn < 2 * rounds; turn++) {
        QElapsedTimer clock;
        clock.start();
        if (!(turn % 2 ? theirs : ours)()) return (void)printf("%s failed\n", what);
        times[turn % 2].push_back(double(clock.nsecsElapsed()) / 1e6);
    }
    for (auto& list : times) std::ranges::sort(list);
    const double our = times[0][rounds / 2], their = times[1][rounds / 2];
    printf("%s: %.0f ms, %s %.0f ms (%.2f of its time)\n", what, our, peer, their, our / their);
}
