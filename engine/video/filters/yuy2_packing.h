// For filters that make YUY2 of planar 4:2:0.
#pragma once
#include "engine/video/filters/plane_filters.h"
#include "platform/decoding/vectorised.h"

inline int vf_accepts_420_as_yuy2(vf_instance_t& vf, uint32_t fmt) {
    return fmt == IMGFMT_YV12 || fmt == IMGFMT_I420 || fmt == IMGFMT_IYUV ? vf_next_query_format(vf, IMGFMT_YUY2) : 0;
}

// Two rows of a plane, of which the second counts for so many eighths.
struct mixed_rows {
    const uint8_t *first, *second;
    int eighths;

    [[gnu::always_inline]] uint8_t at(int x) const {
        return uint8_t(((8 - eighths) * first[x] + eighths * second[x]) >> 3);
    }
};

VECTORISED inline void pack_yuy2(uint8_t* __restrict to, const mixed_rows y, const mixed_rows u, const mixed_rows v,
                                 int pixels) {
    int pair = 0;
    for (; pair < pixels / 2; pair++)
        to[4 * pair] = y.at(2 * pair), to[4 * pair + 1] = u.at(pair), to[4 * pair + 2] = y.at(2 * pair + 1),
               to[4 * pair + 3] = v.at(pair);
    if (pixels % 2)
        to[4 * pair] = to[4 * pair + 2] = y.at(2 * pair), to[4 * pair + 1] = u.at(pair), to[4 * pair + 3] = v.at(pair);
}
