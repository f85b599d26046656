#include "platform/decoding/combs.h"

#include <numeric>
#include <vector>

#include "platform/decoding/vectorised.h"
#include "platform/decoding/yadif.h"

namespace {

constexpr int tile = 16;                                         // pixels, either way
constexpr int fewest = 32;                                       // of its pixels
constexpr uint8_t visible = 10;                                  // difference of brightness between neighbouring rows
constexpr int remembered = 12, mostLate = 6, longestRest = 250;  // pictures

[[gnu::always_inline]] inline uint8_t above(uint8_t a, uint8_t b) {
    return uint8_t((a > b ? a : b) - b);
}

// Four rows that are bright and dark in turn make a comb; a single line that stands out is a part of the picture.
VECTORISED void countCombed(uint8_t* __restrict counts, const uint8_t* a, const uint8_t* b, const uint8_t* c,
                            const uint8_t* d, int width) {
    for (int x = 0; x < width; x++) {
        const uint8_t bright = std::min(std::min(above(b[x], a[x]), above(b[x], c[x])), above(d[x], c[x]));
        const uint8_t dark = std::min(std::min(above(a[x], b[x]), above(c[x], b[x])), above(c[x], d[x]));
        counts[x] = uint8_t(counts[x] + (std::max(bright, dark) > visible));
    }
}

bool hasCombs(const PicturePlane& luma) {
    std::vector<uint8_t> counts(size_t(luma.width));
    for (int top = 0; top + tile + 3 <= luma.height; top += tile) {
        std::ranges::fill(counts, 0);
        for (int y = top; y < top + tile; y++)
            countCombed(counts.data(), luma.row(y), luma.row(y + 1), luma.row(y + 2), luma.row(y + 3), luma.width);
        for (int x = 0; x + tile <= luma.width; x += tile)
            if (std::accumulate(&counts[size_t(x)], &counts[size_t(x)] + tile, 0) >= fewest) return true;
    }
    return false;
}

}  // namespace

bool CombWatch::hasTime(bool isLate) {
    late_ = isLate ? late_ + 1 : 0;
    rest_ = late_ >= mostLate ? longestRest : std::max(rest_ - 1, 0);
    return rest_ == 0;
}

bool CombWatch::sees(const PicturePlane& luma) {
    combed_ = hasCombs(luma) ? remembered : std::max(combed_ - 1, 0);
    return combed_ > 0;
}

void mendCombs(const PicturePlane& to, const PicturePlane& from, const PicturePlane* previous, bool topFirst, int first,
               int end) {
    const PicturePlane& before = previous ? *previous : from;
    const RowCheck check = previous ? RowCheck::motionAndCombs : RowCheck::none;
    for (int y = first; y < end; y++) {
        // At an edge the row on the other side stands for both: the nearest one may be of the other field.
        const auto around = [y](const PicturePlane& rows, int away) {
            const int above = y - away, below = y + away;
            return RowPair{rows.nearestRow(above < 0 ? below : above),
                           rows.nearestRow(below < rows.height ? below : above)};
        };
        if (y % 2 != int(topFirst))
            std::copy_n(from.row(y), to.width, to.row(y));
        else
            rebuildRow(to.row(y),
                       {around(from, 1), around(before, 1), around(from, 1), before.row(y), from.row(y),
                        around(before, 2), around(from, 2)},
                       to.width, check);
    }
}
