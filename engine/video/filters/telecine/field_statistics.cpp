/*
 * Measures two pictures block by block and then condenses the blocks into counts for the whole
 * picture. `diff_fields` lays out the blocks and has `measure_stretch` fill four sums for each, in
 * bands that run side by side. `count_block` then goes through them on one thread, so the totals
 * need no lock. The order of the four sums is shared by `block_sums`, `measures` and the
 * thresholds, and has to stay the same in all three.
 */
#include "engine/video/filters/telecine/field_statistics.h"

#include <array>

#include "engine/video/bands.h"
#include "platform/decoding/vectorised.h"

namespace {

constexpr int stretch = 256;            // columns that are summed downwards at one go
using block_sums = std::array<int, 4>;  // even, odd, noise, temp: partners differ in the lowest bit
constexpr int64_t field_measures::*measures[] = {&field_measures::even, &field_measures::odd, &field_measures::noise,
                                                 &field_measures::temp};

[[gnu::always_inline]] inline uint8_t distance(uint8_t a, uint8_t b) {
    return uint8_t((a > b ? a : b) - (a > b ? b : a));
}
[[gnu::always_inline]] inline uint8_t least(uint8_t a, uint8_t b) {
    return a < b ? a : b;
}
// The rounded value a quarter of the way: from 10 to 50 it is (30 + 50 + 2) >> 2 = 20.
[[gnu::always_inline]] inline uint8_t quarter_way(uint8_t from, uint8_t to) {
    return uint8_t(uint16_t(3 * from + to + 2) >> 2);
}

// The sums stay within 16 bits: a column reaches 4 * 255 = 1020, and a block 8 * 1020 = 8160. They
// are shifted back up at the end, so the thresholds mean the same with and without halved samples.
template <int Shift>
[[gnu::always_inline]] inline void sum_stretch(block_sums* blocks, plane_view old, plane_view now, int top,
                                               bool simple) {
    uint16_t columns[4][stretch] = {};
    // Combined by "or", 255 makes the lower distance the largest possible, so that it never
    // decides the minimum.
    const uint8_t ignored = simple ? 255 : 0;
    for (int y = top; y < top + 8; y += 2) {
        const uint8_t *rows[5], *old_rows[5];
        // Row 1 is the even row at y and row 3 the next one; rows 0, 2 and 4 are the odd ones
        // around them. The outer rows may belong to neighbouring blocks.
        for (int i = 0; i < 5; i++) rows[i] = now.nearest_row(y - 1 + i), old_rows[i] = old.nearest_row(y - 1 + i);
        for (int x = 0; x < now.w; x++) {
            const auto at = [x](const uint8_t* row) { return uint8_t(row[x] >> Shift); };
            const uint8_t even = at(rows[1]), next_even = at(rows[3]),
                          odd_change = distance(at(rows[2]), at(old_rows[2]));
            // Each field is interpolated to the same two heights, y + 1/2 and y + 3/2, so a smooth
            // slope doesn't look like a comb. The comb is also held down to the change of the odd
            // row: where that hasn't changed, it counts as 0.
            const uint8_t upper = quarter_way(even, next_even), lower = quarter_way(next_even, even);
            const auto comb = [&](uint8_t above, uint8_t odd, uint8_t below) {
                return least(least(distance(upper, quarter_way(odd, above)), odd_change),
                             distance(lower, quarter_way(odd, below)) | ignored);
            };
            columns[0][x] = uint16_t(columns[0][x] + distance(even, at(old_rows[1])));
            columns[1][x] = uint16_t(columns[1][x] + odd_change);
            columns[2][x] = uint16_t(columns[2][x] + comb(at(rows[0]), at(rows[2]), at(rows[4])));
            columns[3][x] = uint16_t(columns[3][x] + comb(at(old_rows[0]), at(old_rows[2]), at(old_rows[4])));
        }
    }
    for (int left = 0; left < now.w; left += 8, blocks++)
        for (size_t i = 0; i < 4; i++) {
            uint16_t sum = 0;
            for (int x = 0; x < 8; x++) sum = uint16_t(sum + columns[i][left + x]);
            (*blocks)[i] = sum << Shift;
        }
}

VECTORISED void measure_stretch(block_sums* blocks, plane_view old, plane_view now, int top, int fast) {
    if (fast < 2)
        sum_stretch<0>(blocks, old, now, top, false);
    else
        sum_stretch<1>(blocks, old, now, top, fast > 3);
}

void count_block(frame_stats& s, const block_sums& block, const stats_settings& settings) {
    const int comb = settings.comb_thres, thresholds[] = {settings.diff_thres, settings.diff_thres, comb, comb};
    bool bigger[4];
#pragma GCC unroll 4
    for (size_t i = 0; i < 4; i++) {
        // Compares each sum with its partner, but with a margin of at least the threshold. For a
        // partner of 100 and a threshold of 128, `doubled` is 228 and `bigger` begins at 164; for
        // a partner of 200 they are 400 and 300.
        const int partner = block[i ^ 1], doubled = partner + std::max(partner, thresholds[i]);
        bigger[i] = block[i] >= (partner + doubled + 1) / 2;
        s.bigger.*measures[i] += bigger[i];
        s.twox.*measures[i] += block[i] >= doubled;
        s.max.*measures[i] = std::max<int64_t>(s.max.*measures[i], block[i]);
    }
    // Both combs are high and neither stands out, so the block can't tell which fields belong
    // together. It counts as interlaced and is left out of tiny, low, high and sad, but `bigger`,
    // `twox` and `max` already include it.
    if (const int both_comb = std::min(block[2], block[3]); !bigger[2] && !bigger[3] && both_comb > comb) {
        s.interlaced_low++;
        s.interlaced_high += both_comb > 2 * comb;
        return;
    }
#pragma GCC unroll 4
    for (size_t i = 0; i < 4; i++) {
        s.tiny.*measures[i] += block[i] > thresholds[i];
        s.low.*measures[i] += block[i] > 2 * thresholds[i];
        s.high.*measures[i] += block[i] > 4 * thresholds[i];
        s.sad.*measures[i] += block[i] >= settings.sad_thres ? block[i] : 0;
    }
}

}  // namespace

frame_stats diff_fields(const stats_settings& settings, plane_view old, plane_view now, bool bottom_first) {
    // Leaves out some rows at the top and 8 columns at the left. A picture of 720 x 480 skips 10
    // rows and has 88 x 57 blocks.
    const int skipped = (3 * now.h >> 7) & ~1, down = (now.h - skipped - 8) / 8, across = (now.w - 9) / 8;
    if (down < 1 || across < 1) return {};
    std::vector<block_sums> blocks(size_t(across * down));
    for_each_band(8 * down, 8, [&](int first, int end) {
        for (int y = first; y < end; y += 8)
            for (int x = 0; x < 8 * across; x += stretch) {
                const int w = std::min(stretch, 8 * across - x);
                // The parts keep their full height so that rows above and below a block can be
                // read. With the bottom field first all blocks begin one row higher, and "even"
                // then means the odd rows of the picture.
                measure_stretch(&blocks[size_t(y / 8 * across + x / 8)], old.part(8 + x, 0, w, old.h),
                                now.part(8 + x, 0, w, now.h), skipped + y - bottom_first, settings.fast);
            }
    });
    frame_stats s;
    for (const block_sums& block : blocks) count_block(s, block, settings);
    s.blocks = across * down;
    // Divides by all blocks, including those that added nothing: if half of them have 200 and the
    // others 0, the result is 1600. The early return above keeps the divisor from being 0.
    for (const auto measure : measures) s.sad.*measure = s.sad.*measure * 16 / s.blocks;
    return s;
}
