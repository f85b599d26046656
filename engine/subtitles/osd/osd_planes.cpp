/*
 * Holds the pixels of display pieces and blends them into pictures of several layouts.
 * draw_clipped cuts a piece to the frame and hands the visible part to a callback, in the form
 * that the vo_draw_alpha functions take. These walk the pixels through for_each_covered, skip the
 * uncovered ones and leave the arithmetic to a small function for each kind of pixel.
 */
#include "engine/subtitles/osd/osd_planes.h"

#include <algorithm>
#include <cstring>

#include "engine/base/mp_msg.h"

namespace {

// With 200 under it, transparency 128 and brightness 50 give 100 + 50 = 150. The brightness has to
// leave room for what survives of the picture, since a sum above 255 would wrap in the cast.
uint8_t blended(int under, int brightness, int transparency) {
    return uint8_t((under * transparency >> 8) + brightness);
}

template <int PixelBytes, class Blend>
void for_each_covered(int w, int h, const uint8_t* src, const uint8_t* srca, int srcstride, uint8_t* dst, int dststride,
                      Blend blend) {
    for (int y = 0; y < h; y++) {
        const ptrdiff_t from = ptrdiff_t(y) * srcstride;
        uint8_t* const row = dst + ptrdiff_t(y) * dststride;
        for (int x = 0; x < w; x++)
            if (srca[from + x]) blend(row + x * PixelBytes, src[from + x], srca[from + x]);
    }
}

void blend_luma(uint8_t* pixel, int brightness, int transparency) {
    *pixel = blended(*pixel, brightness, transparency);
}

// Samples here take two bytes on a scale four times as fine, so 8-bit brightness is multiplied by
// 4. memcpy keeps the access valid at odd addresses.
void blend_deep_luma(uint8_t* pixel, int brightness, int transparency) {
    uint16_t luma;
    memcpy(&luma, pixel, 2);
    luma = uint16_t((luma * transparency >> 8) + 4 * brightness);
    memcpy(pixel, &luma, 2);
}

// `Luma` is the offset of the luma byte in the pair. The other byte is colour with 128 as its
// neutral value, so it fades towards 128: 228 at transparency 128 becomes 178.
template <int Luma>
void blend_pair(uint8_t* pixel, int brightness, int transparency) {
    blend_luma(pixel + Luma, brightness, transparency);
    pixel[1 - Luma] = uint8_t(((pixel[1 - Luma] - 128) * transparency >> 8) + 128);
}

void blend_three(uint8_t* pixel, int brightness, int transparency) {
    for (int i = 0; i < 3; i++) blend_luma(pixel + i, brightness, transparency);
}

// Field widths are listed from the lowest bits up. Each field is widened to 8 bits while it is
// scaled, then cut back: a 5-bit 31 at transparency 128 gives 124, plus brightness 50 is 174, and
// 174 >> 3 is 21.
template <int... FieldBits>
void blend_word(uint8_t* pixel, int brightness, int transparency) {
    const int word = pixel[0] | pixel[1] << 8;
    int result = 0, shift = 0;
    for (const int bits : {FieldBits...}) {
        const int field = word >> shift & ((1 << bits) - 1);
        result |= ((field * transparency >> bits) + brightness) >> (8 - bits) << shift;
        shift += bits;
    }
    pixel[0] = uint8_t(result);
    pixel[1] = uint8_t(result >> 8);
}

}  // namespace

void osd_planes::allocate(int width, int height, uint8_t first_brightness, uint8_t first_transparency) {
    w = std::max(width, 0);
    h = std::max(height, 0);
    // Rows are padded to a multiple of 8, so 13 pixels take 16 bytes; step between rows by
    // `stride`, not by `w`.
    stride = (w + 7) & ~7;
    brightness.assign(at(0, h), first_brightness);
    transparency.assign(at(0, h), first_transparency);
}

void draw_clipped(const osd_planes& planes, int dxs, int dys, const draw_alpha_t& draw_alpha) {
    const int left = std::max(planes.x, 0), right = std::min(planes.x + planes.w, dxs);
    const int top = std::max(planes.y, 0), bottom = std::min(planes.y + planes.h, dys);
    // Must come before the element addresses are taken below, because empty planes have no first
    // element.
    if (left >= right || top >= bottom) return;
    const size_t first = planes.at(left - planes.x, top - planes.y);
    draw_alpha(left, top, right - left, bottom - top, &planes.brightness[first], &planes.transparency[first],
               planes.stride);
}

void vo_draw_alpha_init() {
    if (mp_msg_test(MSGT_OSD, MSGL_V)) mp_msg(MSGT_OSD, MSGL_INFO, "Using Unoptimized OnScreenDisplay\n");
}

// The blend function comes last, as variadic arguments, because the commas in its template list
// would otherwise split it into several macro arguments.
#define BLENDER(layout, pixel_bytes, ...)                                                             \
    void vo_draw_alpha_##layout(int w, int h, const uint8_t* src, const uint8_t* srca, int srcstride, \
                                uint8_t* dstbase, int dststride) {                                    \
        for_each_covered<pixel_bytes>(w, h, src, srca, srcstride, dstbase, dststride,                 \
                                      [](auto... pixel) { __VA_ARGS__(pixel...); });                  \
    }

BLENDER(yv12, 1, blend_luma)
BLENDER(yv12_10, 2, blend_deep_luma)
BLENDER(yuy2, 2, blend_pair<0>)
BLENDER(uyvy, 2, blend_pair<1>)
BLENDER(rgb12, 2, blend_word<4, 4, 4>)
BLENDER(rgb15, 2, blend_word<5, 5, 5>)
BLENDER(rgb16, 2, blend_word<5, 6, 5>)
BLENDER(rgb24, 3, blend_three)
BLENDER(rgb32, 4, blend_three)
