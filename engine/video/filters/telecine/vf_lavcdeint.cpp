// Keeps the top field, and filters each row of the bottom one with its four neighbours.
#include "engine/video/bands.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/vf.h"
#include "platform/decoding/vectorised.h"

namespace {

// Smooths the bottom field vertically and leaves the top field as it is. The top rows are copied
// first, then each band filters its odd rows, reading only the source, so no result depends on a
// row that is already filtered. The weights -1, 4, 2, 4, -1 add up to 8, and the 4 rounds: a flat
// 100 gives 804 >> 3 = 100.
VECTORISED void filter_row(uint8_t* __restrict to, plane_view from, int y) {
    // Only the row above surely exists, as y is at least 1; the other neighbours can lie outside
    // the plane.
    const uint8_t *const first = from.nearest_row(y - 2), *const above = from.row(y - 1), *const own = from.row(y);
    const uint8_t *const below = from.nearest_row(y + 1), *const last = from.nearest_row(y + 2);
    for (int x = 0; x < from.w; x++)
        to[x] = clipped((4 * (above[x] + below[x]) + 2 * own[x] - first[x] - last[x] + 4) >> 3);
}

int lavcdeint_config(vf_instance_t& vf, int w, int h, int d_width, int d_height, unsigned flags, uint32_t fmt) {
    // Chroma at half the height then still has an even number of rows, a bottom one for each top
    // one.
    if (w % 4 || h % 4) return vf_refuse(vf, "width and height must be multiples of 4");
    return vf_next_config(vf, w, h, d_width, d_height, flags, fmt);
}

int lavcdeint_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    return vf_filter_planes(vf, mpi, pts, [](plane_view to, plane_view from, int) {
        copy_plane(to.field(0), from.field(0));
        for_each_band(to.h, 2, [&](int first, int end) {
            // Starting at first + 1 relies on every band beginning at an even row.
            for (int y = first + 1; y < end; y += 2) filter_row(to.row(y), from, y);
        });
    });
}

int lavcdeint_open(vf_instance_t& vf, const char*) {
    vf.query_format = vf_accepts_420<>;
    vf.config = lavcdeint_config;
    vf.put_image = lavcdeint_put_image;
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_lavcdeint = {
    "libavcodec's deinterlacing filter",
    "lavcdeint",
    "",
    "libavcodec's internal deinterlacer, in case you don't like the builtin ones (invoked with -pp or -npp)",
    lavcdeint_open,
    nullptr};
