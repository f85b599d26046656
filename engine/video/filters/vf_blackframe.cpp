// Tells of pictures that are nearly black. blackframe=PERCENT:THRESHOLD
#include "engine/base/mp_msg.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/vf.h"

namespace {

struct blackframe_priv {
    int amount = 98, threshold = 32;
    unsigned pictures = 0, last_key = 0;
};

// Of the rows that were looked at: it gives up as soon as those are too bright.
int percent_black(const blackframe_priv& p, plane_view luma) {
    int64_t black = 0;
    int percent = 0;
    for (int y = 0; y < luma.h; y++) {
        black += std::count_if(luma.row(y), luma.row(y) + luma.w, [&](int sample) { return sample < p.threshold; });
        // The share covers the rows so far and is rounded down. At 98 percent and a width of 100,
        // a first row with 97 dark samples ends the search, even if all rows below are black.
        percent = int(black * 100 / (int64_t(y + 1) * luma.w));
        if (percent < p.amount) break;
    }
    return percent;
}

int blackframe_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    constexpr const char* type_names[] = {"unknown", "I", "P", "B"};
    auto& p = vf.priv.get<blackframe_priv>();
    // The cast turns negative types into large numbers, so they too become "unknown" and cannot
    // index outside the table.
    const int percent = percent_black(p, plane_of(mpi, 0)), type = unsigned(mpi.pict_type) > 3 ? 0 : mpi.pict_type;
    if (type == 1) p.last_key = p.pictures;
    if (percent >= p.amount)
        mp_msg(MSGT_VFILTER, MSGL_INFO, "vf_blackframe: %u, %i%%, %s (I:%u)\n", p.pictures, percent, type_names[type],
               p.last_key);
    p.pictures++;
    return vf_pass_on(vf, mpi, pts);
}

int blackframe_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<blackframe_priv>();
    vf.query_format = vf_accepts_planes<IMGFMT_NV12, IMGFMT_NV21>;
    vf.put_image = blackframe_put_image;
    return vf_read_arguments(vf, args, {&p.amount, &p.threshold}) >= 0;
}

}  // namespace

extern const vf_info_t vf_info_blackframe = {
    "detects black frames", "blackframe", "", "Useful for detecting scene transitions", blackframe_open, nullptr};
