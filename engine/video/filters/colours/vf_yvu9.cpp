// Makes 4:2:0 of 4:1:0 by repeating the chroma.
#include "engine/video/filter_pictures.h"
#include "engine/video/plane_view.h"
#include "engine/video/vf.h"

namespace {

// Both names of the input are answered for YV12, the format that pictures leave in.
int yvu9_query_format(vf_instance_t& vf, uint32_t fmt) {
    return fmt == IMGFMT_YVU9 || fmt == IMGFMT_IF09 ? vf_query_converted(vf, IMGFMT_YV12) : 0;
}

int yvu9_config(vf_instance_t& vf, int width, int height, int d_width, int d_height, unsigned flags, uint32_t) {
    // The next filter is configured only if it takes YV12; otherwise the result is 0.
    return vf_next_takes_yv12(vf, "YVU9") && vf_next_config(vf, width, height, d_width, d_height, flags, IMGFMT_YV12);
}

int yvu9_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    mp_image_t* const out = vf_new_output(vf, IMGFMT_YV12);
    if (!out) return 0;
    // For 640x480, chroma grows from 160x120 to 320x240, so each sample fills a block of two by
    // two: the one at x = 5, y = 3 comes from x = 2, y = 1. Luma has the same size in both and is
    // copied.
    for_each_plane(*out, mpi, [](plane_view to, plane_view from, int plane) {
        if (plane == 0) return copy_plane(to, from);
        for (int y = 0; y < to.h; y++)
            for (int x = 0; x < to.w; x++) to.row(y)[x] = from.row(y / 2)[x / 2];
    });
    vf_clone_mpi_attributes(*out, mpi);
    return vf_next_put_image(vf, *out, pts);
}

int yvu9_open(vf_instance_t& vf, const char*) {
    vf.query_format = yvu9_query_format;
    vf.config = yvu9_config;
    vf.put_image = yvu9_put_image;
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_yvu9 = {"fast YVU9->YV12 conversion", "yvu9", "", "", yvu9_open, nullptr};
