// Drops pictures that hardly differ from the last one shown. decimate=MAX:HI:LO:FRAC; a positive MAX is the most
// that are dropped in a row, a negative one the least distance between two.
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/filters/telecine/block_difference.h"
#include "engine/video/picture_history.h"
#include "engine/video/vf.h"

namespace {

struct decimate_priv {
    int max = 0, hi = 64 * 12, lo = 64 * 5;
    float frac = 0.33f;
    int64_t kept_in_row = 0, dropped_in_row = 0;
    picture_history kept{1};
};

bool is_nearly_equal(const decimate_priv& p, plane_view a, plane_view b) {
    // A 720x480 plane allows 0.33 * 30 * 45 = 445.5, so the 446th block above `lo` makes the
    // picture different. Blocks overlap, as they lie 4 samples apart, while the allowance counts
    // areas of 16 by 16.
    const double allowed = p.frac * float(a.h / 16 * (a.w / 16));
    int changed = 0;
    for (int y = 0; y + 8 <= a.h; y += 4) {
        for (int x = 8; x + 8 < a.w; x += 4) {
            const int difference = block_difference<8>(a.row(y) + x, a.stride, b.row(y) + x, b.stride);
            if (difference > p.hi || (difference > p.lo && ++changed > allowed)) return false;
        }
    }
    return true;
}

int decimate_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<decimate_priv>();
    // The first picture is always kept, as there is nothing to compare with. A maximum of -3 needs
    // two kept pictures before the next drop; 0 sets no limit.
    bool drop = p.kept.size() && (p.max > 0 ? p.dropped_in_row < p.max : p.kept_in_row + 1 + p.max >= 0);
    for (int i = 0; drop && i < mpi.planes_with_samples(); i++)
        drop = is_nearly_equal(p, plane_of(p.kept[0], i), plane_of(mpi, i));
    // A dropped picture does not enter the history, so slow changes add up against the last one
    // shown until they are large enough.
    if (drop) {
        p.dropped_in_row++, p.kept_in_row = 0;
        return 0;
    }
    p.kept_in_row++, p.dropped_in_row = 0;
    p.kept.push(mpi, pts);
    return vf_pass_on(vf, mpi, pts);
}

int decimate_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<decimate_priv>();
    vf.reqs = VFCAP_ACCEPT_STRIDE;
    vf.put_image = decimate_put_image;
    // After this the next picture has nothing to be compared with and is shown.
    vf.forget_pictures = [](vf_instance_t& vf) { vf.priv.get<decimate_priv>().kept.clear(); };
    return vf_read_arguments(vf, args, {&p.max, &p.hi, &p.lo, &p.frac}) >= 0;
}

}  // namespace

extern const vf_info_t vf_info_decimate = {"near-duplicate frame remover", "decimate", "", "", decimate_open, nullptr};
