// Hands on a part of the picture, without copying it. crop=W:H:X:Y; what is missing is whole or centred.
#include <algorithm>
#include <cstddef>

#include "engine/base/mp_msg.h"
#include "engine/video/filter_pictures.h"
#include "engine/video/vf.h"

namespace {

// Cuts a rectangle out of each picture by moving plane pointers, so no sample is copied. The
// options fill `asked`; crop_config turns it into `cut`, which fits the picture and begins on a
// chroma sample, and the drawing functions read only that. A picture arrives either whole, and
// crop_put_image exports a view into it, or in slices. For slices, crop_start_slice gets the
// target into vf.dmpi, crop_draw_slice trims each slice to the cut, and crop_put_image then just
// hands the target on and clears vf.dmpi.
struct rectangle {
    int w = -1, h = -1, x = -1, y = -1;
};

struct crop_priv {
    // `asked` stays as the user gave it, so that each new configuration can work out `cut` afresh
    // for another picture size.
    rectangle asked, cut;
};

// To a place where a sample of chroma begins.
void align(rectangle& cut, uint32_t fmt) {
    if (IMGFMT_IS_RGB(fmt) || IMGFMT_IS_BGR(fmt) || fmt == IMGFMT_Y800 || fmt == IMGFMT_Y8 || fmt == IMGFMT_444P)
        return;
    const bool quarters = fmt == IMGFMT_YVU9 || fmt == IMGFMT_IF09;
    // Clearing low bits only moves the corner left or up, so a cut that fitted still fits: x = 7
    // becomes 4 where four columns share a sample, and 6 where two do.
    cut.x &= quarters || fmt == IMGFMT_411P ? ~3 : ~1;
    if (quarters) cut.y &= ~3;
    if (fmt == IMGFMT_YV12 || fmt == IMGFMT_I420 || fmt == IMGFMT_IYUV) cut.y &= ~1;
}

int crop_query_format(vf_instance_t& vf, uint32_t fmt) {
    return imgfmt_is_ffmpeg(fmt) ? 0 : vf_default_query_format(vf, fmt);  // only the scaler knows their layout
}

int crop_config(vf_instance_t& vf, int width, int height, int d_width, int d_height, unsigned flags, uint32_t fmt) {
    auto& p = vf.priv.get<crop_priv>();
    rectangle& cut = p.cut = p.asked;
    // Zero counts as missing too, and a side larger than the picture shrinks to it.
    if (cut.w <= 0 || cut.w > width) cut.w = width;
    if (cut.h <= 0 || cut.h > height) cut.h = height;
    // A cut of 1440 out of 1920 columns begins at 240. The sizes must be settled before this.
    if (cut.x < 0) cut.x = (width - cut.w) / 2;
    if (cut.y < 0) cut.y = (height - cut.h) / 2;
    align(cut, fmt);
    // Only a position that was asked for can fail here, as a centred one fits: 700 columns from x
    // = 30 don't fit into 720, since 30 > 20.
    if (cut.x > width - cut.w || cut.y > height - cut.h) {
        mp_msg(MSGT_VFILTER, MSGL_WARN, "[CROP] Bad position/width/height - cropped area outside of the original!\n");
        return 0;
    }
    // The shown size shrinks by the same share, so pixels keep their shape: 720 columns shown as
    // 1024 and cut to 360 are shown as 512. A size set by option is left alone.
    if (!opt_screen_size_x && !opt_screen_size_y) {
        d_width = int(int64_t(d_width) * cut.w / width);
        d_height = int(int64_t(d_height) * cut.h / height);
    }
    return vf_next_config(vf, cut.w, cut.h, d_width, d_height, flags, fmt);
}

int crop_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    // The slices have already been drawn into vf.dmpi. Emptying it keeps the next picture from
    // being taken for this one.
    if (mpi.flags & MP_IMGFLAG_DRAW_CALLBACK && vf.dmpi)
        return vf_next_put_image(vf, *std::exchange(vf.dmpi, nullptr), pts);
    const rectangle& cut = vf.priv.get<crop_priv>().cut;
    mp_image_t* const out = vf_output_export(vf, mpi);
    if (!out) return 0;
    for (int i = 0; i < mpi.planes_with_samples(); i++) out->planes[i] = mpi.at(i, cut.x, cut.y);
    return vf_next_put_image(vf, *out, pts);
}

void crop_start_slice(vf_instance_t& vf, mp_image_t& mpi) {
    vf.dmpi = vf_get_image(vf.next, mpi.imgfmt, mpi.type, mpi.flags, -1, -1);
}

void crop_draw_slice(vf_instance_t& vf, uint8_t** src, int* stride, int w, int h, int x, int y) {
    const rectangle& cut = vf.priv.get<crop_priv>().cut;
    // The part that the slice and the cut have in common. With cut.y = 10, a slice of rows 0 to 15
    // keeps rows 10 to 15, which go to rows 0 to 5 of the output.
    const int left = std::max(x, cut.x), right = std::min(x + w, cut.x + cut.w);
    const int top = std::max(y, cut.y), bottom = std::min(y + h, cut.y + cut.h);
    if (!vf.dmpi || left >= right || top >= bottom) return;
    // A copy, because at() needs the format and the strides of the slice, and vf.dmpi must keep
    // its own planes for crop_put_image.
    mp_image_t slice = *vf.dmpi;
    for (int i = 0; i < std::min(slice.planes_with_samples(), 3); i++) {
        slice.planes[i] = src[i], slice.stride[i] = stride[i];
        slice.planes[i] = slice.at(i, left - x, top - y);
    }
    // Without planar samples the second plane isn't moved by the loop; it must still come from the
    // source, not from the target.
    if (!(slice.flags & MP_IMGFLAG_PLANAR)) slice.planes[1] = src[1];
    vf_next_draw_slice(vf, slice.planes, stride, right - left, bottom - top, left - cut.x, top - cut.y);
}

int crop_open(vf_instance_t& vf, const char*) {
    vf.query_format = crop_query_format;
    vf.config = crop_config;
    vf.put_image = crop_put_image;
    vf.start_slice = crop_start_slice;
    vf.draw_slice = crop_draw_slice;
    vf.reqs = VFCAP_ACCEPT_STRIDE;
    const rectangle& asked = vf.priv.get<crop_priv>().asked;
    mp_msg(MSGT_VFILTER, MSGL_INFO, "Crop: %d x %d, %d ; %d\n", asked.w, asked.h, asked.x, asked.y);
    return 1;
}

// The lowest value of x and y is -1, so that centring can also be asked for outright.
const m_option_t crop_fields[] = {{"w", nullptr, &m_type_int, M_OPT_MIN, 0, 0, nullptr, offsetof(crop_priv, asked.w)},
                                  {"h", nullptr, &m_type_int, M_OPT_MIN, 0, 0, nullptr, offsetof(crop_priv, asked.h)},
                                  {"x", nullptr, &m_type_int, M_OPT_MIN, -1, 0, nullptr, offsetof(crop_priv, asked.x)},
                                  {"y", nullptr, &m_type_int, M_OPT_MIN, -1, 0, nullptr, offsetof(crop_priv, asked.y)},
                                  {nullptr, nullptr, nullptr}};
const m_struct_t crop_options = {"crop", m_struct_defaults<crop_priv>, crop_fields};

}  // namespace

extern const vf_info_t vf_info_crop = {"cropping", "crop", "", "", crop_open, &crop_options};
