// Puts the lower view of a stereo picture to the right of the upper one. down3dright=SKIPPED_ROWS:SCALE_W:SCALE_H
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/vf.h"
#include "platform/decoding/vectorised.h"

namespace {

// Splits a picture into its upper and lower halves and writes them side by side, plane by plane.
// down3dright_open admits only scales of 1 and 2, and the arithmetic of the other functions
// depends on that. down3dright_config derives the size of the output from them, and
// down3dright_put_image fills each output row with two calls of put_view, one for each half.
struct down3dright_priv {
    // A scalew of 1 keeps the total width and so halves each view, while 2 keeps the views whole.
    // A scaleh of 2 gives half the rows, and 1 repeats each row to keep the height.
    int skipline = 0, scalew = 1, scaleh = 2;
};

int down3dright_config(vf_instance_t& vf, int w, int h, int d_width, int d_height, unsigned flags, uint32_t fmt) {
    const auto& p = vf.priv.get<down3dright_priv>();
    // The lower view would begin at or beyond the last row: of 480 rows, 240 can't be skipped.
    if (h / 2 <= p.skipline) return vf_refuse(vf, "no rows are left");
    return vf_next_config(vf, w * p.scalew, h / p.scaleh - p.skipline, d_width, d_height, flags, fmt);
}

// Fills `count` samples with the whole row, or with it at half its width.
VECTORISED void put_view(uint8_t* __restrict to, int count, const uint8_t* row, int width, bool halved) {
    // Where the output is wider than the view, the last sample of the row fills the rest. Halving
    // 5 samples yields 2, so a third would repeat row[4].
    const int filled = std::min(count, halved ? width / 2 : width);
    if (!halved) std::copy_n(row, filled, to);
    for (int x = 0; halved && x < filled; x++) to[x] = uint8_t((row[2 * x] + row[2 * x + 1]) >> 1);
    std::fill(to + filled, to + count, row[width - 1]);
}

int down3dright_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    const auto& p = vf.priv.get<down3dright_priv>();
    mp_image_t* const out = vf_new_output(vf, mpi.imgfmt);
    if (!out) return 0;
    for_each_plane(*out, mpi, [&](plane_view to, plane_view from, int plane) {
        // The other planes have half the rows, so they skip half as many: with 576 rows and 8
        // skipped, the lower view begins at row 296 of the first plane and 148 of the others.
        const int lower = from.h / 2 + (plane ? p.skipline / 2 : p.skipline), half = to.w / 2;
        for (int y = 0; y < to.h; y++) {
            // With scaleh 2 this is y itself; with 1 it is y / 2, so output rows 4 and 5 both show
            // row 2.
            const int row = y * p.scaleh / 2;
            put_view(to.row(y), half, from.nearest_row(row), from.w, p.scalew == 1);
            // An odd width gives its spare sample to the right view.
            put_view(to.row(y) + half, to.w - half, from.nearest_row(lower + row), from.w, p.scalew == 1);
        }
    });
    return vf_next_put_image(vf, *out, pts);
}

int down3dright_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<down3dright_priv>();
    if (vf_read_arguments(vf, args, {&p.skipline, &p.scalew, &p.scaleh}) < 0) return 0;
    if (p.skipline < 0 || std::min(p.scalew, p.scaleh) < 1 || std::max(p.scalew, p.scaleh) > 2)
        return vf_refuse(vf, "it skips 0 rows or more, and scales by 1 or 2");
    vf.query_format = vf_accepts_420<>;
    vf.config = down3dright_config;
    vf.put_image = down3dright_put_image;
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_down3dright = {
    "convert stereo movie from top-bottom to left-right field", "down3dright", "", "", down3dright_open, nullptr};
