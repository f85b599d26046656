// Puts the picture into a larger one with black borders.
#include <algorithm>
#include <cstddef>
#include <utility>

#include "engine/base/mp_msg.h"
#include "engine/subtitles/osd/osd.h"
#include "engine/video/vf.h"

namespace {

// Places each picture at an offset inside a larger one, and can draw the on-screen display over
// the result. expand_config turns the wishes into the out_ fields, which the rest relies on. A
// picture then takes one of three ways: expand_get_image lets the decoder draw straight into the
// larger picture, expand_start_slice and expand_draw_slice move slices into place, or
// expand_put_image copies it. The first two leave the larger picture in mpi.priv, where
// expand_put_image finds it. With the display on, only copying is used.
struct expand_priv {
    int w = -1, h = -1, x = -1, y = -1;  // as asked for
    int osd = 0;                         // draws the on-screen display, also into the borders
    double aspect = 0;
    int round = 1;

    // Worked out by expand_config for the current stream, apart from the wishes above, which are
    // needed again for the next one.
    int out_w = -1, out_h = -1, out_x = -1, out_y = -1;
    // The data is an MPEG stream and not rows of pixels, so there is nothing to put borders
    // around.
    bool passthrough = false;
    // Set by expand_start_slice and used up by the first call of expand_draw_slice.
    bool first_slice = false;
};

int enlarged(int asked, int size) {
    // -1 keeps the size and anything lower is added to it: -32 makes 608 out of 576. Other values
    // are the wanted size, which can't fall below that of the picture.
    if (asked == -1) return size;
    return asked < -1 ? size - asked : std::max(asked, size);
}

int rounded_up(int value, int unit) {
    // Taking 1 off first leaves exact multiples alone: with a unit of 16, 720 stays 720 and 721
    // becomes 736.
    return unit > 1 ? unit + unit * ((value - 1) / unit) : value;
}

int offset(int asked, int size, int out_size, int unit, const char* axis) {
    // A negative position, or one that would push the picture over the edge, is replaced by the
    // centre: 720 columns at 100 don't fit into 800, so they go to 40.
    int at = asked < 0 || asked + size > out_size ? (out_size - size) / 2 : asked;
    // The picture must begin where a chroma sample does, or its colours would be displaced against
    // its brightness: with a unit of 2, 21 becomes 20.
    if (at % unit) {
        at -= at % unit;
        mp_msg(MSGT_VFILTER, MSGL_ERR, "Specified %s offset not supported for YUV, reduced to %i.\n", axis, at);
    }
    return at;
}

int expand_config(vf_instance_t& vf, int width, int height, int d_width, int d_height, unsigned flags,
                  uint32_t outfmt) {
    auto& p = vf.priv.get<expand_priv>();
    p.passthrough = outfmt == IMGFMT_MPEGPES;
    if (p.passthrough) return vf_next_config(vf, width, height, d_width, d_height, flags, outfmt);
    // Serves only to look up the depth, flags and chroma shifts of the format; it holds no pixels.
    mp_image_t shape;
    mp_image_setfmt(&shape, outfmt);
    if (shape.bpp == 0 || outfmt == IMGFMT_IF09) return 0;

    p.out_w = enlarged(p.w, width);
    p.out_h = enlarged(p.h, height);
    if (p.aspect > 0 && d_width > 0 && d_height > 0) {
        // The wanted proportions in stored pixels, after dividing by the shape of one pixel. For
        // 720x576 shown as 768x576 and an aspect of 16/9, a pixel is 1.067 wide, which gives 1.667
        // and so 960x576.
        const double adjusted = p.aspect / (double(d_width) / d_height * height / width);
        // Enlarges whichever side is too short, and so never cuts into the picture.
        if (p.out_h < p.out_w / adjusted)
            p.out_h = int(p.out_w / adjusted + 0.5);
        else
            p.out_w = int(p.out_h * adjusted + 0.5);
    }
    // Must come after the aspect, which changes the sides, and before the offsets, which centre
    // within the final ones.
    p.out_w = rounded_up(p.out_w, p.round);
    p.out_h = rounded_up(p.out_h, p.round);
    // Without chroma any position will do, so the unit is then 1.
    const bool yuv = shape.flags & MP_IMGFLAG_YUV && shape.chroma_x_shift < 8;
    p.out_x = offset(p.x, width, p.out_w, yuv ? 1 << shape.chroma_x_shift : 1, "x");
    p.out_y = offset(p.y, height, p.out_h, yuv ? 1 << shape.chroma_y_shift : 1, "y");
    // The shown size grows with the borders, so the picture inside keeps its own: 720 columns
    // shown as 768 and widened to 960 are shown as 1024.
    if (!opt_screen_size_x && !opt_screen_size_y && !(screen_size_xy >= 0.001)) {
        d_width = int(int64_t(d_width) * p.out_w / width);
        d_height = int(int64_t(d_height) * p.out_h / height);
    }
    return vf_next_config(vf, p.out_w, p.out_h, d_width, d_height, flags, outfmt);
}

// Before the picture comes: with odd sides, it shares colours and a pair of rows with its border.
void clear_borders(const expand_priv& p, mp_image_t& mpi, int w, int h) {
    const auto clear = [&](int x, int y, int width, int height) {
        if (width > 0 && height > 0) vf_mpi_clear(mpi, x, y, width, height);
    };
    // The upper and lower borders take the whole width, the side ones only the rows of the
    // picture, so no area is cleared twice.
    clear(0, 0, p.out_w, p.out_y);
    clear(0, p.out_y, p.out_x, h);
    clear(p.out_x + w, p.out_y, p.out_w - p.out_x - w, h);
    clear(0, p.out_y + h, p.out_w, p.out_h - p.out_y - h);
}

mp_image_t* larger_picture(vf_instance_t& vf, const mp_image_t& mpi) {
    const auto& p = vf.priv.get<expand_priv>();
    // mpi.width and mpi.height can exceed the visible size, and that surplus must also fit behind
    // the offset.
    return vf_get_image(vf.next, mpi.imgfmt, mpi.type, mpi.flags, std::max(p.out_w, mpi.width + p.out_x),
                        std::max(p.out_h, mpi.height + p.out_y));
}

void expand_get_image(vf_instance_t& vf, mp_image_t& mpi) {
    const auto& p = vf.priv.get<expand_priv>();
    if (p.passthrough || p.osd) return;  // a decoder may refer to its pictures later, and must find no text there
    // Rows of the larger picture lie further apart than mpi.width suggests, so the caller must
    // have declared in its flags that it can cope.
    if (p.out_w != mpi.width && !(mpi.flags & (MP_IMGFLAG_ACCEPT_STRIDE | 0x20))) return;
    mp_image_t* const dmpi = larger_picture(vf, mpi);
    if (!dmpi) return;
    // The filter behind wants slices and offers no memory to draw into, so mpi stays as it came.
    if (dmpi->flags & MP_IMGFLAG_DRAW_CALLBACK && !(dmpi->flags & MP_IMGFLAG_DIRECT)) {
        mp_msg(MSGT_VFILTER, MSGL_INFO, "Full DR not possible, trying SLICES instead!\n");
        return;
    }
    clear_borders(p, *dmpi, vf.w, vf.h);
    for (int i = 0; i < dmpi->planes_with_samples(); i++) {
        // The caller draws its first pixel at the offset, and the unchanged stride carries each
        // row past the borders.
        mpi.planes[i] = dmpi->at(i, p.out_x, p.out_y);
        mpi.stride[i] = dmpi->stride[i];
    }
    mpi.width = dmpi->width;
    mpi.flags |= MP_IMGFLAG_DIRECT;
    mpi.flags &= ~unsigned(MP_IMGFLAG_DRAW_CALLBACK);
    mpi.memory = dmpi->memory;
    // expand_put_image gets the larger picture back from here; without it, a picture marked as
    // direct would be dropped.
    mpi.priv.lend(*dmpi);
}

void expand_start_slice(vf_instance_t& vf, mp_image_t& mpi) {
    auto& p = vf.priv.get<expand_priv>();
    // Slices would pass on before any text could be drawn over them. Without this flag,
    // expand_put_image takes the whole picture and copies it.
    if (!vf.next->draw_slice || p.osd) {
        mpi.flags &= ~unsigned(MP_IMGFLAG_DRAW_CALLBACK);
        return;
    }
    vf.dmpi = larger_picture(vf, mpi);
    if (vf.dmpi && !(vf.dmpi->flags & MP_IMGFLAG_DRAW_CALLBACK))
        mp_msg(MSGT_VFILTER, MSGL_WARN, "WARNING! Next filter doesn't support SLICES, get ready for sig11...\n");
    // An empty priv tells expand_put_image that no larger picture could be had.
    if (vf.dmpi)
        mpi.priv.lend(*vf.dmpi);
    else
        mpi.priv.reset();
    p.first_slice = true;
}

void expand_draw_slice(vf_instance_t& vf, uint8_t** src, int* stride, int w, int h, int x, int y) {
    auto& p = vf.priv.get<expand_priv>();
    if (!vf.dmpi) return;
    const auto draw_bars = [&] {
        const auto bar = [&](int from, int to) {
            if (from >= to) return;
            uint8_t* planes[4] = {};
            // A bar is sent as a slice of vf.dmpi's own rows, over the full width.
            for (int i = 0; i < vf.dmpi->planes_with_samples(); i++) planes[i] = vf.dmpi->at(i, 0, from);
            vf_next_draw_slice(vf, planes, vf.dmpi->stride, vf.dmpi->w, to - from, 0, from);
        };
        // A bar goes with the slice that touches it. With 576 rows at offset 72 in 720, the first
        // slice brings rows 0 to 71 and the last one rows 648 to 719.
        if (y == 0) bar(0, p.out_y);
        if (y + h == vf.h) bar(p.out_y + vf.h, p.out_h);
    };
    // Keeps the slices in sequence, whether they come from the top down or from the bottom up: the
    // bar beside the first slice goes before it, the bar beside the last one after it. The
    // exchange stands first so that the flag is cleared by each call.
    const bool bars_first = std::exchange(p.first_slice, false) || (y == 0 && h == vf.h);
    if (bars_first) draw_bars();
    vf_next_draw_slice(vf, src, stride, w, h, x + p.out_x, y + p.out_y);
    if (!bars_first) draw_bars();
}

alpha_blender* blender_for(const mp_image_t& mpi) {
    // These two are asked for before the general test of YUV, as their brightness and colour share
    // one plane and need blenders of their own.
    if (mpi.imgfmt == IMGFMT_YUY2) return vo_draw_alpha_yuy2;
    if (mpi.imgfmt == IMGFMT_UYVY) return vo_draw_alpha_uyvy;
    // Eight pixels must take eight bytes in the first plane, that is one byte each, or the blender
    // would misread them.
    if (mpi.flags & MP_IMGFLAG_YUV) return mpi.row_bytes(0, 8) == 8 ? vo_draw_alpha_yv12 : nullptr;
    if (!IMGFMT_IS_RGB(mpi.imgfmt) && !IMGFMT_IS_BGR(mpi.imgfmt)) return nullptr;
    constexpr std::pair<uint32_t, alpha_blender*> by_depth[] = {{12, vo_draw_alpha_rgb12},
                                                                {15, vo_draw_alpha_rgb15},
                                                                {16, vo_draw_alpha_rgb16},
                                                                {24, vo_draw_alpha_rgb24},
                                                                {32, vo_draw_alpha_rgb32}};
    // The low six bits of these formats give the depth. One that isn't listed yields null, and
    // draw_osd then draws nothing.
    for (const auto& [depth, blender] : by_depth)
        if ((mpi.imgfmt & 0x3F) == depth) return blender;
    return nullptr;
}

// Each picture comes with fresh borders, so there is no old text to remove.
void draw_osd(const expand_priv& p, mp_image_t& mpi) {
    alpha_blender* const blend = blender_for(mpi);
    if (!blend) return;
    vo_draw_text(p.out_w, p.out_h,
                 [&](int x, int y, int w, int h, const uint8_t* src, const uint8_t* srca, int stride) {
                     // Asking for eight pixels and dividing by 8 gives the bytes of one: 3 at a
                     // depth of 24, so x = 10 lies 30 bytes into the row. Only the first plane is
                     // drawn on.
                     blend(w, h, src, srca, stride,
                           mpi.planes[0] + ptrdiff_t(y) * mpi.stride[0] + mpi.row_bytes(0, 8) / 8 * x, mpi.stride[0]);
                 });
}

int expand_control(vf_instance_t& vf, int request, void* data) {
    // The request ends here, since draw_osd does the work; passed on, it could have the text drawn
    // a second time.
    if (request == VFCTRL_DRAW_OSD && vf.priv.get<expand_priv>().osd) return CONTROL_TRUE;
    return vf_next_control(vf, request, data);
}

int expand_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<expand_priv>();
    if (p.passthrough) {
        mp_image_t* const dmpi = vf_get_image(vf.next, IMGFMT_MPEGPES, MP_IMGTYPE_EXPORT, 0, mpi.w, mpi.h);
        if (!dmpi) return 0;
        dmpi->planes[0] = mpi.planes[0];
        return vf_next_put_image(vf, *dmpi, pts);
    }

    mp_image_t* dmpi;
    if (mpi.flags & (MP_IMGFLAG_DIRECT | MP_IMGFLAG_DRAW_CALLBACK)) {
        if (!mpi.priv) {
            mp_msg(MSGT_VFILTER, MSGL_WARN, "Why do we get NULL??\n");
            return 0;
        }
        dmpi = &mpi.priv.get<mp_image_t>();
        // The picture was only lent, so dmpi stays usable after this. Both references go, lest the
        // next picture find an old one.
        mpi.priv.reset();
        vf.dmpi = nullptr;
    } else {
        dmpi = vf_get_image(vf.next, mpi.imgfmt, MP_IMGTYPE_TEMP, MP_IMGFLAG_ACCEPT_STRIDE | MP_IMGFLAG_OVERWRITE,
                            p.out_w, p.out_h);
        if (!dmpi) return 0;
        clear_borders(p, *dmpi, mpi.w, mpi.h);
        // Copies just the visible part, each plane to its own place behind the offset.
        for (int i = 0; i < mpi.planes_with_samples(); i++)
            vf_copy_rows(dmpi->at(i, p.out_x, p.out_y), mpi.planes[i], mpi.row_bytes(i, mpi.w), mpi.rows(i, mpi.h),
                         dmpi->stride[i], mpi.stride[i]);
    }
    // Comes after the picture, which would otherwise cover the text.
    if (p.osd) draw_osd(p, *dmpi);
    vf_clone_mpi_attributes(*dmpi, mpi);
    // In a packed format the second plane holds no rows of the picture, so it goes along without
    // an offset.
    if (!(mpi.flags & MP_IMGFLAG_PLANAR)) dmpi->planes[1] = mpi.planes[1];
    return vf_next_put_image(vf, *dmpi, pts);
}

int expand_open(vf_instance_t& vf, const char*) {
    vf.config = expand_config;
    vf.control = expand_control;
    vf.query_format = vf_next_query_format;
    vf.get_image = expand_get_image;
    vf.put_image = expand_put_image;
    vf.start_slice = expand_start_slice;
    vf.draw_slice = expand_draw_slice;
    const auto& p = vf.priv.get<expand_priv>();
    mp_msg(MSGT_VFILTER, MSGL_INFO, "Expand: %d x %d, %d ; %d, osd: %d, aspect: %f, round: %d\n", p.w, p.h, p.x, p.y,
           p.osd, p.aspect, p.round);
    return 1;
}

// w and h have no lower limit, because negative values say how much to add.
const m_option_t expand_fields[] = {
    {"w", nullptr, &m_type_int, 0, 0, 0, nullptr, offsetof(expand_priv, w)},
    {"h", nullptr, &m_type_int, 0, 0, 0, nullptr, offsetof(expand_priv, h)},
    {"x", nullptr, &m_type_int, M_OPT_MIN, -1, 0, nullptr, offsetof(expand_priv, x)},
    {"y", nullptr, &m_type_int, M_OPT_MIN, -1, 0, nullptr, offsetof(expand_priv, y)},
    {"osd", nullptr, &m_type_flag, 0, 0, 1, nullptr, offsetof(expand_priv, osd)},
    {"aspect", nullptr, &m_type_double, M_OPT_MIN, 0, 0, nullptr, offsetof(expand_priv, aspect)},
    {"round", nullptr, &m_type_int, M_OPT_MIN, 1, 0, nullptr, offsetof(expand_priv, round)},
    {nullptr, nullptr, nullptr}};
const m_struct_t expand_options = {"expand", m_struct_defaults<expand_priv>, expand_fields};

}  // namespace

extern const vf_info_t vf_info_expand = {"expanding & osd", "expand", "", "", expand_open, &expand_options};
