/*
 * Finds for each block the part of the earlier plane that matches it most cheaply, and copies that
 * part out. The plane is split into bands of whole block rows, and every search starts from no
 * motion, so no block depends on its neighbours.
 */
#include "engine/video/filters/telecine/motion_search.h"

#include "engine/video/bands.h"
#include "engine/video/filters/telecine/block_difference.h"

namespace {

struct motion {
    int x = 0, y = 0;  // in halves of a sample
};

template <int Size>
void fetch(uint8_t* to, ptrdiff_t stride, plane_view from, motion by) {
    // The shift rounds down and the low bit adds the half, so negative motion works: x = -3 starts
    // two columns to the left and averages with the next, 1.5 in all.
    const uint8_t* row = from.row(by.y >> 1) + (by.x >> 1);
    const ptrdiff_t right = by.x & 1, down = (by.y & 1) * from.stride;
    for (int y = 0; y < Size; y++, to += stride, row += from.stride)
        for (int x = 0; x < Size; x++)
            to[x] = uint8_t((row[x] + row[x + right] + row[x + down] + row[x + right + down] + 2) >> 2);
}

// The views begin at the block. Walks downhill in ever smaller steps.
template <int Size>
void predict_block(plane_view to, plane_view now, plane_view earlier, int effort, int penalty) {
    // 108 halves, or 54 samples, for blocks of 8. The rest of the margin holds the overhang of
    // blocks at the edge and the extra sample that fetch reads.
    constexpr int furthest = 2 * (motion_margin - Size - 2);
    const auto cost = [&](motion by) {
        uint8_t block[Size * Size];
        fetch<Size>(block, Size, earlier, by);
        return block_difference<Size>(block, Size, now.data, now.stride) +
               penalty * (std::abs(by.x) + std::abs(by.y)) / 2;
    };
    motion best;
    int lowest = cost(best);
    // Effort 0 takes steps of 4 and 2 only, so it stays on whole samples. A step is halved only
    // when none of the four ways is cheaper; each move lowers the cost, so the walk ends.
    for (int step = 4 << effort; step >= (effort ? 1 : 2);) {
        const motion centre = best;
        for (const motion way : {motion{-1, 0}, {1, 0}, {0, -1}, {0, 1}}) {
            const motion tried = {centre.x + way.x * step, centre.y + way.y * step};
            if (std::max(std::abs(tried.x), std::abs(tried.y)) > furthest) continue;
            if (const int its_cost = cost(tried); its_cost < lowest) lowest = its_cost, best = tried;
        }
        if (best.x == centre.x && best.y == centre.y) step /= 2;
    }
    fetch<Size>(to.data, to.stride, earlier, best);
}

}  // namespace

void predict_plane(plane_view to, plane_view now, plane_view earlier, int effort, int penalty) {
    const int size = effort ? 8 : 16;
    const auto predict = effort ? predict_block<8> : predict_block<16>;
    for_each_band(to.h, size, [&](int first, int end) {
        for (int y = first; y < end; y += size)
            for (int x = 0; x < to.w; x += size)
                predict(to.part(x, y, size, size), now.part(x, y, size, size), earlier.part(x, y, size, size), effort,
                        penalty);
    });
}
