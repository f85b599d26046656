#include "platform/decoding/yadif.h"

#include <algorithm>

#include "platform/decoding/vectorised.h"

namespace {

constexpr int reach = 3;  // of the search for an edge, to either side

// In bytes and 16-bit words throughout, so that many pixels fit into a vector.
[[gnu::always_inline]] inline uint8_t distance(uint8_t a, uint8_t b) {
    return uint8_t((a > b ? a : b) - (a > b ? b : a));
}
[[gnu::always_inline]] inline uint8_t mean(uint8_t a, uint8_t b) {
    return uint8_t(uint8_t((a + b + 1) >> 1) - ((a ^ b) & 1));
}
[[gnu::always_inline]] inline uint8_t excess(uint8_t a, uint8_t b) {
    return uint8_t((a > b ? a : b) - b);
}
[[gnu::always_inline]] inline uint8_t least(uint8_t a, uint8_t b) {
    return a < b ? a : b;
}
[[gnu::always_inline]] inline uint8_t most(uint8_t a, uint8_t b) {
    return a > b ? a : b;
}

[[gnu::always_inline]] inline int16_t mismatch(const uint8_t* above, const uint8_t* below) {
    return int16_t(distance(above[-1], below[-1]) + distance(above[0], below[0]) + distance(above[1], below[1]));
}

// The mean of the rows in the direction in which they match best. A flat slope counts only if the steep one did.
[[gnu::always_inline]] inline uint8_t alongEdge(const uint8_t* above, const uint8_t* below) {
    auto best = int16_t(mismatch(above, below) - 1);
    uint8_t guess = mean(*above, *below);
#pragma GCC unroll 2
    for (int side = -1; side <= 1; side += 2) {
        const int16_t steep = mismatch(above + side, below - side), flat = mismatch(above + 2 * side, below - 2 * side);
        const uint8_t steepGuess = mean(above[side], below[-side]), flatGuess = mean(above[2 * side], below[-2 * side]);
        const uint8_t sideGuess = flat < steep ? flatGuess : steepGuess;
        const int16_t sideBest = flat < steep ? flat : steep;
        guess = steep < best ? sideGuess : guess;
        best = steep < best ? sideBest : best;
    }
    return guess;
}

// What is always allowed, and what a comb allows: each 0 or 255.
struct Allowances {
    uint8_t always, combs;
};

// The guess, kept as near to what the pixel is before and after as the motion around it allows.
[[gnu::always_inline]] inline uint8_t withinMotion(uint8_t guess, const RowSurroundings& s, int x, Allowances allow) {
    const uint8_t above = s.current.above[x], below = s.current.below[x], still = mean(s.earlier[x], s.later[x]);
    const uint8_t since = mean(distance(s.previous.above[x], above), distance(s.previous.below[x], below));
    const uint8_t until = mean(distance(s.next.above[x], above), distance(s.next.below[x], below));
    const uint8_t motion = most(mean(distance(s.earlier[x], s.later[x]), 0), most(since, until));

    // A comb: this row stands out from both neighbours, and another of its field does likewise.
    const uint8_t farAbove = mean(s.farEarlier.above[x], s.farLater.above[x]);
    const uint8_t farBelow = mean(s.farEarlier.below[x], s.farLater.below[x]);
    const uint8_t bright =
        least(excess(still, most(above, below)), most(excess(farAbove, above), excess(farBelow, below)));
    const uint8_t dark =
        least(excess(least(above, below), still), most(excess(above, farAbove), excess(below, farBelow)));
    const uint8_t allowed = most(motion, most(bright, dark) & allow.combs) | allow.always;
    return uint8_t(still + least(excess(guess, still), allowed) - least(excess(still, guess), allowed));
}

VECTORISED void rebuildInner(uint8_t* __restrict to, const RowSurroundings s, int width, Allowances allow) {
    for (int x = reach; x < width - reach; x++)
        to[x] = withinMotion(alongEdge(s.current.above + x, s.current.below + x), s, x, allow);
}

}  // namespace

void rebuildRow(uint8_t* to, const RowSurroundings& around, int width, RowCheck check) {
    const Allowances allow{uint8_t(check == RowCheck::none ? 255 : 0),
                           uint8_t(check == RowCheck::motionAndCombs ? 255 : 0)};
    rebuildInner(to, around, width, allow);
    const auto rebuildOuter = [&](int x) {
        uint8_t above[2 * reach + 1], below[2 * reach + 1];
        for (int i = 0; i <= 2 * reach; i++) {
            const int column = std::clamp(x + i - reach, 0, width - 1);
            above[i] = around.current.above[column], below[i] = around.current.below[column];
        }
        to[x] = withinMotion(alongEdge(above + reach, below + reach), around, x, allow);
    };
    for (int x = 0; x < std::min(reach, width); x++) rebuildOuter(x), rebuildOuter(width - 1 - x);
}
