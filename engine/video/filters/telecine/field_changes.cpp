/*
 * Measures changes sample by sample, but combs from column sums: each field's four rows in a block
 * are added up first, and the sums are compared. The list is resized to one record for each whole
 * block, and samples beyond the last whole block are ignored. Bands of block rows then fill it
 * side by side, each writing its own records, so they need no lock.
 */
#include "engine/video/filters/telecine/field_changes.h"

#include <cstdlib>

#include "engine/video/bands.h"
#include "platform/decoding/vectorised.h"

namespace {

constexpr int stretch = 256;  // columns that are summed downwards at one go

VECTORISED void measure_stretch(field_changes* blocks, plane_view old, plane_view now) {
    // 16 bits are enough, as each entry adds up four rows: 4 * 255 = 1020.
    int16_t change[2][stretch] = {}, old_sum[2][stretch] = {}, new_sum[2][stretch] = {};
    for (int y = 0; y < 8; y++) {
        const uint8_t *before = old.row(y), *after = now.row(y);
        for (int x = 0; x < now.w; x++) {
            change[y & 1][x] = int16_t(change[y & 1][x] + std::abs(after[x] - before[x]));
            old_sum[y & 1][x] = int16_t(old_sum[y & 1][x] + before[x]);
            new_sum[y & 1][x] = int16_t(new_sum[y & 1][x] + after[x]);
        }
    }
    for (int left = 0; left < now.w; left += 8) {
        field_changes block = {};
        for (int x = left; x < left + 8; x++) {
            block.even += change[0][x];
            block.odd += change[1][x];
            // Differences within a field cancel out in the sums, while a steady offset between the
            // fields remains: 10 in each row gives 40 a column.
            block.noise += std::abs(new_sum[1][x] - new_sum[0][x]);
            block.temp += std::abs(old_sum[1][x] - new_sum[0][x]);
            block.old_noise += std::abs(old_sum[1][x] - old_sum[0][x]);
        }
        *blocks++ = block;
    }
}

}  // namespace

void measure_field_changes(std::vector<field_changes>& blocks, plane_view old, plane_view now) {
    const int across = now.w / 8, down = now.h / 8;
    blocks.resize(size_t(across * down));
    if (blocks.empty()) return;
    for_each_band(8 * down, 8, [&](int first, int end) {
        for (int y = first; y < end; y += 8)
            for (int x = 0; x < 8 * across; x += stretch) {
                const int w = std::min(stretch, 8 * across - x);
                measure_stretch(&blocks[size_t(y / 8 * across + x / 8)], old.part(x, y, w, 8), now.part(x, y, w, 8));
            }
    });
}
