// Puts the fields side by side, the second at a multiple of 16 columns; fil=i weaves them together again. The rows are
// copied: changing strides alone would only do for a decoder that pads its rows to just that multiple.
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/telecine/fields.h"
#include "engine/video/vf.h"

namespace {

struct fil_priv {
    bool interleaves = false;
    int second_column = 0;  // where the bottom field begins
};

int fil_config(vf_instance_t& vf, int w, int h, int d_w, int d_h, unsigned flags, uint32_t fmt) {
    auto& p = vf.priv.get<fil_priv>();
    p.second_column = (w + 15) / 16 * (p.interleaves ? 8 : 16);
    if (p.interleaves ? w <= p.second_column : h < 2) return vf_refuse(vf, "The picture is too small.");
    return p.interleaves ? vf_next_config(vf, w - p.second_column, 2 * h, d_w / 2, 2 * d_h, flags, fmt)
                         : vf_next_config(vf, w + p.second_column, h / 2, 2 * d_w, d_h / 2, flags, fmt);
}

int fil_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    const auto& p = vf.priv.get<fil_priv>();
    mp_image_t* const out = vf_new_output(vf, mpi.imgfmt);
    if (!out) return 0;
    if (!(mpi.flags & MP_IMGFLAG_PLANAR)) out->planes[1] = mpi.planes[1];
    if (!p.interleaves) vf_mpi_clear(*out, 0, 0, out->w, out->h);
    for_each_plane(*out, mpi, [&](plane_view to, plane_view from, int plane) {
        for (int parity : {0, 1}) {
            const int left = parity * mpi.row_bytes(plane, p.second_column);
            const auto side = [left](plane_view wide) { return wide.part(left, 0, wide.w - left, wide.h); };
            if (p.interleaves)
                copy_plane(to.field(parity), side(from));
            else
                copy_plane(side(to), from.field(parity));
        }
    });
    return vf_next_put_image(vf, *out, pts);
}

int fil_open(vf_instance_t& vf, const char* args) {
    vf.priv.make<fil_priv>().interleaves = args && *args == 'i';
    vf.config = fil_config;
    vf.reqs = VFCAP_ACCEPT_STRIDE;
    vf.put_image = fil_put_image;
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_fil = {"fast (de)interleaver", "fil", "", "", fil_open, nullptr};
