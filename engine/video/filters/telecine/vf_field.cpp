// Shows one field, as a picture of half the height. field=0 is the top one, field=1 the bottom one.
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/telecine/fields.h"
#include "engine/video/vf.h"

namespace {

struct field_priv {
    int field = 0;
};

int field_config(vf_instance_t& vf, int w, int h, int d_w, int d_h, unsigned flags, uint32_t fmt) {
    if (h < 2) return vf_refuse(vf, "The picture has only one row.");
    return vf_next_config(vf, w, h / 2, d_w, d_h, flags, fmt);
}

int field_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    mp_image_t* const out = vf_output_export(vf, mpi);
    if (!out) return 0;
    for (int i = 0; i < mpi.planes_with_samples(); i++) {
        const plane_view plane = plane_of(mpi, i), wanted = plane.field(vf.priv.get<field_priv>().field & 1);
        // The bottom field of an odd number of chroma rows can be a row short.
        out->planes[i] = wanted.h >= out->rows(i, out->h) ? wanted.data : plane.data;
        out->stride[i] = int(wanted.stride);
    }
    return vf_next_put_image(vf, *out, pts);
}

int field_open(vf_instance_t& vf, const char* args) {
    vf.config = field_config;
    vf.reqs = VFCAP_ACCEPT_STRIDE;
    vf.put_image = field_put_image;
    return vf_read_arguments(vf, args, {&vf.priv.make<field_priv>().field}) >= 0;
}

}  // namespace

extern const vf_info_t vf_info_field = {"extract single field", "field", "", "", field_open, nullptr};
