// Doubles the size of drawn pictures, and keeps their diagonal lines sharp.
#include <bit>
#include <cstring>

#include "engine/video/bands.h"
#include "engine/video/filter_pictures.h"
#include "engine/video/plane_view.h"
#include "engine/video/vf.h"

namespace {

using pixel = uint32_t;

// The pixel `a`, which becomes four, and those around it, as they lie.
// clang-format off
struct neighbourhood {
    // Their order is fixed: double_row gathers the pixels row by row and bit_cast fills the fields
    // by position, so `a` is number 5, from row y and column x. Moving a field would change what
    // the tests below compare.
    pixel i, e, f, j,
          g, a, b, k,
          h, c, d, l,
          m, n, o, p;
};
// clang-format on

pixel mean(pixel a, pixel b) {
    // Averages the three low bytes at once. Clearing each lowest bit before the shift keeps it out
    // of the byte below, and the last term restores 1 where both were odd: 5 and 7 give 2 + 3 + 1
    // = 6, while 5 and 4 give 4. The top byte comes out as 0.
    return ((a & 0xFEFEFE) >> 1) + ((b & 0xFEFEFE) >> 1) + (a & b & 0x010101);
}

// Three parts of the first to one of the second.
pixel mostly(pixel a, pixel b) {
    constexpr pixel high = 0xFCFCFC, low = 0x030303;
    // The quarters and the remainders are summed apart, so that no byte overflows into the next: 7
    // and 2 give 3 * 1 + 0, plus (3 * 3 + 2) >> 2 = 2, which is 5. Remainders reach 12 at most,
    // and the mask removes what the shift brings down from the byte above.
    return 3 * ((a & high) >> 2) + ((b & high) >> 2) + (low & (3 * (a & low) + (b & low)) >> 2);
}

// Where two diagonals cross, the colour that is rarer around them is the line.
pixel crossing(const neighbourhood& s) {
    const auto vote = [&](pixel one, pixel other) {
        // Gives 1 when both pixels have the colour of d, -1 when both have that of b, and 0
        // otherwise or when b and d are equal.
        return (one != s.b || other != s.b) - (one != s.d || other != s.d);
    };
    // Each pair lies outside one corner of the square a, b, c, d. A positive sum means that d
    // surrounds it more often, so b is the rarer; a tie is mixed.
    const int votes = vote(s.h, s.n) + vote(s.g, s.e) + vote(s.o, s.l) + vote(s.f, s.k);
    return votes > 0 ? s.b : votes < 0 ? s.d : mean(s.d, s.b);
}

// Keeps `a` itself unless its neighbours suggest that an edge of another colour passes, and then
// mixes that colour in by half.
pixel top_left(const neighbourhood& s) {
    if (s.b == s.c && s.a != s.d && s.b == s.h && s.f != s.b) return mean(s.b, s.a);
    return s.g == s.c && s.g == s.d && s.a != s.h && s.i != s.g ? mean(s.g, s.a) : s.a;
}

pixel bottom_left(const neighbourhood& s) {
    if (s.b != s.c && s.a == s.d && s.g == s.a && s.o != s.g) return mean(s.c, s.g);
    return s.a == s.h && s.a == s.b && s.g != s.c && s.a != s.m ? mean(s.c, s.a) : s.c;
}

// The upper and the lower.
std::pair<pixel, pixel> right_side(const neighbourhood& s) {
    // At least one diagonal has a single colour here. If a and d differ, it is that of b and c; if
    // b and c differ, that of a and d; if neither does, both diagonals are lines and crossing
    // decides.
    if (s.b == s.c || s.a == s.d) {
        const pixel line = s.a != s.d ? s.b : s.b != s.c ? s.a : crossing(s);
        return {line, line};
    }
    // No diagonal matches from here on. A colour that runs on beyond the square, as b, d and e do,
    // gets three quarters; otherwise both count the same.
    const pixel top = s.b == s.d && s.e == s.d && s.f != s.a && s.i != s.e   ? mostly(s.b, s.a)
                      : s.a == s.c && s.a == s.f && s.e != s.b && s.a != s.j ? mostly(s.a, s.b)
                                                                             : mean(s.a, s.b);
    const pixel bottom = s.b == s.d && s.b == s.n && s.o != s.c && s.b != s.m   ? mostly(s.b, s.c)
                         : s.a == s.c && s.a == s.o && s.d != s.n && s.a != s.p ? mostly(s.a, s.d)
                                                                                : mean(s.c, s.d);
    return {top, bottom};
}

void double_row(plane_view to, plane_view from, int y) {
    // The width of a plane is in bytes, and a pixel has four.
    const int w = from.w / 4;
    const uint8_t* const rows[] = {from.nearest_row(y - 1), from.row(y), from.nearest_row(y + 1),
                                   from.nearest_row(y + 2)};
    for (int x = 0; x < w; x++) {
        // Columns beyond the sides repeat the outermost pixel: with w = 5, x = 4 reads columns 3,
        // 4, 4 and 4.
        const int columns[] = {std::max(x - 1, 0), x, std::min(x + 1, w - 1), std::min(x + 2, w - 1)};
        pixel around[16];
        for (int i = 0; i < 16; i++) memcpy(&around[i], rows[i / 4] + 4 * columns[i % 4], 4);
        const auto s = std::bit_cast<neighbourhood>(around);
        const auto [top_right, bottom_right] = right_side(s);
        const pixel top[] = {top_left(s), top_right}, bottom[] = {bottom_left(s), bottom_right};
        // One pixel becomes two in each of two rows: x = 3 in row 2 fills bytes 24 to 31 of rows 4
        // and 5.
        memcpy(to.row(2 * y) + 8 * x, top, 8);
        memcpy(to.row(2 * y + 1) + 8 * x, bottom, 8);
    }
}

int sai_config(vf_instance_t& vf, int width, int height, int d_width, int d_height, unsigned flags, uint32_t fmt) {
    return vf_next_config(vf, 2 * width, 2 * height, 2 * d_width, 2 * d_height, flags, fmt);
}

int sai_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    mp_image_t* const out = vf_new_output(vf, mpi.imgfmt);
    if (!out) return 0;
    for_each_band(mpi.h, 1, [&](int first, int end) {
        // Row y writes only rows 2y and 2y + 1 and reads its neighbours from the untouched source,
        // so bands don't depend on each other.
        for (int y = first; y < end; y++) double_row(plane_of(*out, 0), plane_of(mpi, 0), y);
    });
    return vf_next_put_image(vf, *out, pts);
}

int sai_open(vf_instance_t& vf, const char*) {
    vf.query_format = vf_accepts<IMGFMT_BGR32>;
    vf.config = sai_config;
    vf.put_image = sai_put_image;
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_2xsai = {"2xSai BGR bitmap 2x scaler", "2xsai", "", "", sai_open, nullptr};
