// Packs 4:2:0 into YUY2 of half the height, which keeps all colours. halfpack=FIELD; 0 or 1 takes the rows of that
// field, any other the mean of both.
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/filters/yuy2_packing.h"
#include "engine/video/vf.h"

namespace {

// Joins two luma rows at a time into one packed row and gives it the chroma row that 4:2:0 has for
// those two, so chroma is neither dropped nor blended. The configuration announces YUY2 at half
// the height but leaves the display size alone; an odd last row is left out. One int in `priv`
// carries the choice of field to the pictures.
int halfpack_config(vf_instance_t& vf, int w, int h, int d_width, int d_height, unsigned flags, uint32_t) {
    return h > 1 ? vf_next_config(vf, w, h / 2, d_width, d_height, flags, IMGFMT_YUY2)
                 : vf_refuse(vf, "one row has no half");
}

int halfpack_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    mp_image_t* const out = vf_new_output(vf, IMGFMT_YUY2);
    if (!out) return 0;
    // Weight of the second row in eighths: 0 takes the first row, 8 the second, 4 the mean.
    const int field = vf.priv.get<int>(), of_second = field == 0 ? 0 : field == 1 ? 8 : 4;
    const auto row = [&](int plane, int y) { return plane_of(mpi, plane).row(y); };
    for (int y = 0; y < out->h; y++)
        pack_yuy2(plane_of(*out, 0).row(y), {row(0, 2 * y), row(0, 2 * y + 1), of_second}, {row(1, y), row(1, y), 0},
                  {row(2, y), row(2, y), 0}, mpi.w);
    return vf_next_put_image(vf, *out, pts);
}

int halfpack_open(vf_instance_t& vf, const char* args) {
    vf.query_format = vf_accepts_420_as_yuy2;
    vf.config = halfpack_config;
    vf.put_image = halfpack_put_image;
    // Without an argument the 2 stays, which means the mean.
    return vf_read_arguments(vf, args, {&vf.priv.make<int>(2)}) >= 0;
}

}  // namespace

extern const vf_info_t vf_info_halfpack = {
    "yuv planar 4:2:0 -> packed 4:2:2, half height", "halfpack", "", "", halfpack_open, nullptr};
