// Brings the two views of a stereo picture into another arrangement. stereo3d=IN:OUT, by the names of stereo_formats.h
#include "engine/base/mp_msg.h"
#include "engine/base/text.h"
#include "engine/video/bands.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/geometry/stereo_formats.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/vf.h"
#include "platform/decoding/vectorised.h"

namespace {

using enum stereo_layout;

// Both hold an index into stereo_formats. The options "in" and "out" write any number here, so a
// code is checked in stereo3d_config before it indexes the table.
struct stereo3d_priv {
    int in = 12, out = 3;  // side by side to red and cyan
};

bool is_code(int code) {
    return code >= 0 && size_t(code) < std::size(stereo_formats);
}

// 0 is the left one. Of a picture that holds only one, the whole.
plane_view view_of(plane_view picture, const stereo_format& format, int eye) {
    // For a format with right_first the two places swap: the left eye, 0, gets place 1. The width
    // counts bytes, three to a pixel, so in a side by side picture of 640 pixels the left view
    // then starts at byte 960. The even width that stereo3d_config insists on keeps that middle on
    // a pixel's first byte.
    const int place = eye ^ format.right_first;
    if (format.layout == side_by_side) return picture.part(place * picture.w / 2, 0, picture.w / 2, picture.h);
    if (format.layout == above_below) return picture.part(0, place * picture.h / 2, picture.w, picture.h / 2);
    return picture;
}

// The 0 means failure to both kinds of caller: as the result of stereo3d_config and, turned into
// false, as that of parse_format.
int refuse(const char* reason) {
    mp_msg(MSGT_VFILTER, MSGL_WARN, "[stereo3d] %s\n", reason);
    return 0;
}

int stereo3d_config(vf_instance_t& vf, int w, int h, int d_width, int d_height, unsigned flags, uint32_t fmt) {
    const auto& p = vf.priv.get<stereo3d_priv>();
    if (w % 2 || h % 2) return refuse("invalid height or width");
    // Only these two layouts hold both views whole and apart. For others view_of would hand out
    // the same picture for both eyes.
    if (!is_code(p.in) || (stereo_formats[p.in].layout != side_by_side && stereo_formats[p.in].layout != above_below))
        return refuse("stereo format of input is not supported");
    if (!is_code(p.out)) return refuse("stereo format of output is not supported");
    const stereo_format &in = stereo_formats[p.in], &out = stereo_formats[p.out];
    // Works out one direction: returns the new size in pixels and changes `shown`, the display
    // size, in place. Side by side, squeezed, 1280 wide and shown at 1280, to anaglyph: the result
    // is 640; `shown` doubles to 2560 as the views get their full width back, then shrinks with
    // the picture by 640/1280 to 1280.
    const auto along = [&](stereo_layout layout, int size, int& shown) {
        // Halving comes first and loses nothing, as odd sizes were refused above.
        const int result = size / (in.layout == layout ? 2 : 1) * (out.layout == layout ? 2 : 1);
        shown = shown * (in.layout == layout && in.squeezed ? 2 : 1) / (out.layout == layout && out.squeezed ? 2 : 1);
        // With a screen size set by the user, the display size doesn't follow the change in
        // pixels. The product is taken in 64 bits because two sizes multiplied can exceed an int.
        if (!opt_screen_size_x && !opt_screen_size_y) shown = int(int64_t(shown) * result / size);
        return result;
    };
    const int width = along(side_by_side, w, d_width), height = along(above_below, h, d_height);
    return vf_next_config(vf, width, height, d_width, d_height, flags, fmt);
}

// Each row of the matrix makes one output colour from six weights, three for the left pixel and
// three for the right. Weights are fixed point with 65536 for 1: 32768 on a left red of 200 and
// 32768 on a right red of 100 give 9830400 >> 16 = 150. `to` must not overlap the sources, as
// __restrict promises the compiler.
VECTORISED void mix_row(uint8_t* __restrict to, const uint8_t* left, const uint8_t* right, const int (&matrix)[3][6],
                        int pixels) {
    for (int x = 0; x < 3 * pixels; x += 3) {
        for (int colour = 0; colour < 3; colour++) {
            const int* const m = matrix[colour];
            to[x + colour] = clipped((m[0] * left[x] + m[1] * left[x + 1] + m[2] * left[x + 2] + m[3] * right[x] +
                                      m[4] * right[x + 1] + m[5] * right[x + 2]) >>
                                     16);
        }
    }
}

void arrange(plane_view to, const stereo_format& out, const plane_view (&views)[2]) {
    if (out.layout == anaglyph)
        return for_each_band(to.h, 1, [&](int first, int end) {
            // A row depends on no other row, so the bands can be done in any order. The width in
            // bytes is divided by 3 to get pixels.
            for (int y = first; y < end; y++)
                mix_row(to.row(y), views[0].row(y), views[1].row(y), out.matrix, to.w / 3);
        });
    if (out.layout == mono) return copy_plane(to, views[out.right_first]);
    // For interleaved output each view gives only the lines of the field it fills, so half of its
    // lines go unused. In the other layouts each view goes whole into its own part of the output.
    for (const int eye : {0, 1}) {
        const int field = eye ^ out.right_first;
        out.layout == interleaved ? copy_plane(to.field(field), views[eye].field(field))
                                  : copy_plane(view_of(to, out, eye), views[eye]);
    }
}

int stereo3d_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    const auto& p = vf.priv.get<stereo3d_priv>();
    // With equal codes every halving in stereo3d_config is undone by a doubling, so the size is
    // unchanged and the picture can go on without a copy.
    if (p.in == p.out) return vf_pass_on(vf, mpi, pts);
    mp_image_t* const out = vf_new_output(vf, IMGFMT_RGB24);
    if (!out) return 0;
    const plane_view whole = plane_of(mpi, 0);
    arrange(plane_of(*out, 0), stereo_formats[p.out],
            {view_of(whole, stereo_formats[p.in], 0), view_of(whole, stereo_formats[p.in], 1)});
    return vf_next_put_image(vf, *out, pts);
}

int stereo3d_open(vf_instance_t& vf, const char*) {
    // One plane with three bytes per pixel is what mix_row and the offsets in view_of are built
    // on, so other formats can't simply be added here.
    vf.query_format = vf_accepts<IMGFMT_RGB24>;
    vf.config = stereo3d_config;
    vf.put_image = stereo3d_put_image;
    return 1;
}

// Stores the place in the table, the same number that "in" and "out" take directly. An unknown
// name leaves the field as it was.
bool parse_format(const m_option_t&, std::string_view, std::string_view name, void* code) {
    const auto* const found = std::ranges::find_if(stereo_formats, [&](const stereo_format& format) {
        return equals_ignoring_case(name, format.short_name) || equals_ignoring_case(name, format.long_name);
    });
    if (found == std::end(stereo_formats)) return refuse("there is no stereo format of that name");
    *static_cast<int*>(code) = int(found - stereo_formats);
    return true;
}

const m_option_type_t stereo_format_name = {"Stereo format", true, parse_format};
// Two pairs of options share the same two ints: one takes names, the other plain numbers.
const m_option_t stereo3d_fields[] = {
    {.name = "stereo_in", .type = &stereo_format_name, .offset = offsetof(stereo3d_priv, in)},
    {.name = "stereo_out", .type = &stereo_format_name, .offset = offsetof(stereo3d_priv, out)},
    {.name = "in", .type = &m_type_int, .offset = offsetof(stereo3d_priv, in)},
    {.name = "out", .type = &m_type_int, .offset = offsetof(stereo3d_priv, out)},
    {}};
const m_struct_t stereo3d_options = {"stereo3d", m_struct_defaults<stereo3d_priv>, stereo3d_fields};

}  // namespace

extern const vf_info_t vf_info_stereo3d = {"stereoscopic 3d view",     "stereo3d",    "",
                                           "view stereoscopic videos", stereo3d_open, &stereo3d_options};
