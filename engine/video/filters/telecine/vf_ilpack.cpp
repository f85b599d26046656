// Packs interlaced 4:2:0 into YUY2, each row with the colours of its own field. ilpack=MODE; 0 nearest, 1 linear.
#include "engine/base/mp_msg.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/filters/yuy2_packing.h"
#include "engine/video/vf.h"

namespace {

// Writes each row as YUY2 from its own luma row and from chroma rows of the same field, since
// mixing fields would smear the colours of moving things. The mode, kept as a plain int, decides
// if one chroma row is used or two are mixed.
int ilpack_config(vf_instance_t& vf, int w, int h, int d_width, int d_height, unsigned flags, uint32_t) {
    return vf_next_config(vf, w, h, d_width, d_height, flags, IMGFMT_YUY2);
}

mixed_rows colours_of_row(plane_view chroma, int y, bool linear) {
    constexpr int of_further_row[4] = {1, 3, 3, 1};
    // Chroma rows alternate between the fields too, so steps of 2 stay within one. Luma rows 0 to
    // 3 take chroma rows 0, 1, 0, 1; row 2 mixes in row 2 with weight 3, and row 5 takes row 3 and
    // mixes in row 1.
    const int nearest = y / 4 * 2 + y % 2, further = nearest + (y & 2 ? 2 : -2);
    // At the top and bottom the further row can lie outside the plane; its weight is then 0.
    const bool mixed = linear && further >= 0 && further < chroma.h;
    return {chroma.nearest_row(nearest), chroma.nearest_row(further), mixed ? of_further_row[y % 4] : 0};
}

int ilpack_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    mp_image_t* const out = vf_new_output(vf, IMGFMT_YUY2);
    if (!out) return 0;
    // Any mode but 0 counts as linear, which is the fallback that the warning on opening speaks
    // of.
    const bool linear = vf.priv.get<int>();
    for (int y = 0; y < mpi.h; y++) {
        const uint8_t* const luma = plane_of(mpi, 0).row(y);
        pack_yuy2(plane_of(*out, 0).row(y), {luma, luma, 0}, colours_of_row(plane_of(mpi, 1), y, linear),
                  colours_of_row(plane_of(mpi, 2), y, linear), mpi.w);
    }
    return vf_next_put_image(vf, *out, pts);
}

int ilpack_open(vf_instance_t& vf, const char* args) {
    int& mode = vf.priv.make<int>(1);
    if (vf_read_arguments(vf, args, {&mode}) < 0) return 0;
    if (mode != 0 && mode != 1) mp_msg(MSGT_VFILTER, MSGL_WARN, "ilpack: unknown mode %d (fallback to linear)\n", mode);
    vf.query_format = vf_accepts_420_as_yuy2;
    vf.config = ilpack_config;
    vf.put_image = ilpack_put_image;
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_ilpack = {
    "4:2:0 planar -> 4:2:2 packed reinterlacer", "ilpack", "", "", ilpack_open, nullptr};
