// Shows a red, a green and a blue ramp instead of the film, to check the order of bytes. rgbtest=WIDTH:HEIGHT
#include <cstring>

#include "engine/base/mp_msg.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filter_pictures.h"
#include "engine/video/plane_view.h"
#include "engine/video/vf.h"

namespace {

// Zero keeps that side of the film's own size.
struct rgbtest_priv {
    int w = 0, h = 0;
};

struct bit_field {
    int shift, bits;
};
// Where red, green and blue lie in a pixel that is read as a little-endian number.
struct pixel_layout {
    uint32_t fmt;
    bit_field colours[3];
};
// The shift counts from the lowest bit: green in the 16-bit formats, {5, 6}, covers bits 5 to 10,
// the mask 0x07E0.
constexpr pixel_layout layouts[] = {
    {IMGFMT_RGB12, {{0, 4}, {4, 4}, {8, 4}}},  {IMGFMT_BGR12, {{8, 4}, {4, 4}, {0, 4}}},
    {IMGFMT_RGB15, {{0, 5}, {5, 5}, {10, 5}}}, {IMGFMT_BGR15, {{10, 5}, {5, 5}, {0, 5}}},
    {IMGFMT_RGB16, {{0, 5}, {5, 6}, {11, 5}}}, {IMGFMT_BGR16, {{11, 5}, {5, 6}, {0, 5}}},
    {IMGFMT_RGB24, {{0, 8}, {8, 8}, {16, 8}}}, {IMGFMT_BGR24, {{16, 8}, {8, 8}, {0, 8}}},
    {IMGFMT_RGBA, {{0, 8}, {8, 8}, {16, 8}}},  {IMGFMT_BGRA, {{16, 8}, {8, 8}, {0, 8}}},
    {IMGFMT_ARGB, {{8, 8}, {16, 8}, {24, 8}}}, {IMGFMT_ABGR, {{24, 8}, {16, 8}, {8, 8}}}};

// The null for a format outside the table is what makes the query and the config refuse it.
const pixel_layout* layout_of(uint32_t fmt) {
    const auto found = std::ranges::find(layouts, fmt, &pixel_layout::fmt);
    return found == std::end(layouts) ? nullptr : found;
}

int rgbtest_query_format(vf_instance_t& vf, uint32_t fmt) {
    return layout_of(fmt) ? vf_query_converted(vf, fmt) : 0;
}

int rgbtest_config(vf_instance_t& vf, int width, int height, int d_width, int d_height, unsigned flags, uint32_t fmt) {
    const auto& p = vf.priv.get<rgbtest_priv>();
    mp_msg(MSGT_VFILTER, MSGL_V, "rgb test format:%s\n", vo_format_name(fmt));
    // Each side is replaced on its own, in the picture and in the display size alike: 320:0 gives
    // a width of 320 and the film's height.
    if (p.w > 0) width = d_width = p.w;
    if (p.h > 0) height = d_height = p.h;
    return layout_of(fmt) ? vf_next_config(vf, width, height, d_width, d_height, flags, fmt) : 0;
}

// The incoming picture is not read; only its time stamp goes on.
int rgbtest_put_image(vf_instance_t& vf, mp_image_t&, double pts) {
    mp_image_t* const out = vf_new_output(vf, vf.fmt.orig_fmt);
    if (!out) return 0;
    // Dereferenced without a test, so the output must have a format from the table, which
    // rgbtest_config insists on.
    const pixel_layout& layout = *layout_of(out->imgfmt);
    for (int y = 0; y < out->h; y++) {
        // Since y is below the height, the index stays within 0 to 2. At a height of 240, rows 0
        // to 79 are red, 80 to 159 green and 160 to 239 blue.
        const bit_field colour = layout.colours[3 * y / out->h];
        for (int x = 0; x < out->w; x++) {
            // The ramp runs from 0 up to 255 at most, then loses the low bits that the field has
            // no room for. At x = 320 of 640 it is 128; green with 6 bits at 5 gives 32 << 5 =
            // 0x0400. Bits outside the field, alpha included, stay 0.
            const uint32_t pixel = uint32_t(256 * x / out->w) >> (8 - colour.bits) << colour.shift;
            // Copies just the bytes of one pixel: writing all four in a 24-bit format would run
            // past the end of the row at its last pixel.
            memcpy(out->at(0, x, y), &pixel, size_t(out->bpp / 8));
        }
    }
    return vf_next_put_image(vf, *out, pts);
}

int rgbtest_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<rgbtest_priv>();
    vf.query_format = rgbtest_query_format;
    vf.config = rgbtest_config;
    vf.put_image = rgbtest_put_image;
    return vf_read_arguments(vf, args, {&p.w, &p.h}) >= 0;
}

}  // namespace

extern const vf_info_t vf_info_rgbtest = {"rgbtest", "rgbtest", "", "", rgbtest_open, nullptr};
