#pragma once
#include <cstdlib>

#include "engine/video/plane_view.h"

// The sum of the absolute differences between the squares that begin at these places.
template <int Size>
inline int block_difference(const uint8_t* a, ptrdiff_t a_stride, const uint8_t* b, ptrdiff_t b_stride) {
    int sum = 0;
    for (int y = 0; y < Size; y++, a += a_stride, b += b_stride) {
#pragma GCC unroll 1  // unrolled, it isn't recognised as the one instruction that it is
        for (int x = 0; x < Size; x++) sum += std::abs(a[x] - b[x]);
    }
    return sum;
}
