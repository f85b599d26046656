// Makes fields of pictures. tinterlace=MODE
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/picture_history.h"
#include "engine/video/vf.h"

namespace {

// Changes how rows are spread over pictures, in one of five modes. The modes that join two
// pictures hold the first of a pair and weave it with the second, so two pictures go in for each
// one out. The keep modes pass on every other picture, and the mode with black turns each picture
// into one field of a picture twice as high. The configured height and the row copying must agree
// on which modes double the height.
enum interlace_mode { weave_whole, keep_odd, keep_even, weave_with_black, weave_fields };

struct tinterlace_priv {
    int mode = weave_whole;
    bool odd = true;  // of the last picture, counted from 0
    picture_history held{1};
};

int tinterlace_config(vf_instance_t& vf, int w, int h, int d_width, int d_height, unsigned flags, uint32_t fmt) {
    const int mode = vf.priv.get<tinterlace_priv>().mode,
              factor = mode == weave_whole || mode == weave_with_black ? 2 : 1;
    return vf_next_config(vf, w, h * factor, d_width, d_height * factor, flags, fmt);
}

// Fills the rows of one field, from all rows of the picture or from those of the same field.
void weave(mp_image_t& out, const mp_image_t& mpi, int field) {
    for_each_plane(out, mpi, [&](plane_view to, plane_view from, int) {
        // When the heights are equal, 480 to 480, only the matching 240 rows are taken. Into 960
        // rows all 480 go, and they fill one field.
        copy_plane(to.field(field), out.h == mpi.h ? from.field(field) : from);
    });
}

int tinterlace_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<tinterlace_priv>();
    // The flag starts true, so the first picture is number 0 and even: keep_even passes it on and
    // keep_odd drops it.
    p.odd = !p.odd;
    if (p.mode == keep_odd || p.mode == keep_even)
        return p.odd == (p.mode == keep_odd) ? vf_pass_on(vf, mpi, MP_NOPTS_VALUE) : 0;
    if (p.mode != weave_with_black && !p.held.size()) {
        p.held.push(mpi, pts);
        return 0;
    }
    mp_image_t* const out = vf_new_output(vf, mpi.imgfmt);
    if (!out) return 0;
    if (p.mode == weave_with_black) {
        vf_mpi_clear(*out, 0, 0, out->w, out->h);
        weave(*out, mpi, p.odd);
    } else {
        weave(*out, p.held[0], 0);
        weave(*out, mpi, 1);
        // Without this the next picture would be woven with an old one instead of starting a pair
        // of its own.
        p.held.clear();
    }
    return vf_next_put_image(vf, *out, MP_NOPTS_VALUE);
}

int tinterlace_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<tinterlace_priv>();
    if (vf_read_arguments(vf, args, {&p.mode}) < 0) return 0;
    if (p.mode < weave_whole || p.mode > weave_fields) return vf_refuse(vf, "the mode is 0 to 4");
    vf.reqs = VFCAP_ACCEPT_STRIDE;
    vf.query_format = vf_accepts_420<>;
    vf.config = tinterlace_config;
    vf.put_image = tinterlace_put_image;
    vf.forget_pictures = [](vf_instance_t& vf) { vf.priv.get<tinterlace_priv>().held.clear(); };
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_tinterlace = {
    "temporal field interlacing", "tinterlace", "", "", tinterlace_open, nullptr};
