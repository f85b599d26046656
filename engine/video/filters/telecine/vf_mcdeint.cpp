// Behind a filter that makes a whole picture of each field: rebuilds the rows that it has guessed from the picture
// before, following the motion. mcdeint=MODE:PARITY:QP
#include "engine/video/bands.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/filters/telecine/motion_search.h"
#include "engine/video/vf.h"

namespace {

// Replaces every second row by a motion-compensated prediction from the filter's own last output,
// corrected by the error of that prediction in the true rows around it. Each plane is copied into
// buffers with a margin, predicted, rebuilt in bands and then stored as the reference for the next
// picture. The parity flips with each picture, as the true rows alternate. Until a reference
// exists the prediction is the input itself, so the first picture comes out unchanged.
struct mcdeint_priv {
    // Only the lowest bit of parity counts: -1 acts like 1 and rebuilds the even rows of the first
    // picture.
    int mode = 0, parity = -1, qp = 1;
    bool has_earlier = false;
    struct {
        plane_buffer now, earlier, predicted;
    } planes[3];
};

// By how many columns an edge that runs through this place leans, from -2 to 2.
int edge_direction(const uint8_t* above, const uint8_t* below) {
    // Three samples above, moved by the lean, are compared with three below, moved the other way.
    // At a lean of 2 this reaches three columns to the side, into the margin at the ends of a row.
    const auto mismatch = [&](int lean) {
        return std::abs(above[lean - 1] - below[-lean - 1]) + std::abs(above[lean] - below[-lean]) +
               std::abs(above[lean + 1] - below[1 - lean]);
    };
    // The head start of 1 favours the vertical: if it mismatches by 10, a lean needs 8 or less. A
    // lean of 2 is tried only if 1 on the same side was already better.
    int best = 0, lowest = mismatch(0) - 1;
    for (const int side : {-1, 1})
        for (int lean = side; std::abs(lean) <= 2 && mismatch(lean) < lowest; lean += side)
            lowest = mismatch(lean), best = lean;
    return best;
}

// The prediction, less what it is wrong by in the true rows above and below.
void rebuild_row(uint8_t* to, plane_view now, plane_view predicted, int y) {
    for (int x = 0; x < now.w; x++) {
        const uint8_t *const above = now.row(y - 1) + x, *const below = now.row(y + 1) + x;
        const int lean = edge_direction(above, below);
        const int upper = predicted.row(y - 1)[x + lean] - above[lean],
                  lower = predicted.row(y + 1)[x - lean] - below[-lean];
        // The more the two errors differ in size, the weaker the correction. Errors of 10 and 6
        // give (16 - 2) / 2 = 7 instead of the mean 8; 10 and -10 cancel out.
        const int both = upper + lower, disagreement = std::abs(std::abs(upper) - std::abs(lower)) / 2;
        to[x] = clipped(predicted.row(y)[x] - (both > 0 ? both - disagreement : both + disagreement) / 2);
    }
}

void deinterlace(mcdeint_priv& p, plane_view to, plane_view from, int plane) {
    auto& buffers = p.planes[plane];
    buffers.now.take(from, motion_margin);
    buffers.predicted.take(from, motion_margin);
    const plane_view now = buffers.now.view(), predicted = buffers.predicted.view();
    if (p.has_earlier) predict_plane(predicted, now, buffers.earlier.view(), p.mode, p.qp);
    for_each_band(to.h, 2, [&](int first, int end) {
        for (int y = first; y < end; y++) {
            const bool rebuilt = (y ^ p.parity) & 1;
            // The first and last row lack a true neighbour on one side and take the bare
            // prediction.
            if (rebuilt && y > 0 && y < to.h - 1)
                rebuild_row(to.row(y), now, predicted, y);
            else
                std::copy_n((rebuilt ? predicted : now).row(y), to.w, to.row(y));
        }
    });
    // This must wait until all bands are done, as the finished output is the next reference.
    buffers.earlier.take(to, motion_margin);
}

int mcdeint_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<mcdeint_priv>();
    const int result = vf_filter_planes(vf, mpi, pts, [&](plane_view to, plane_view from, int plane) {
        deinterlace(p, to, from, plane);
        // Set only at the last plane, so that no plane of the first picture is predicted from an
        // empty buffer.
        if (plane == mpi.planes_with_samples() - 1) p.has_earlier = true;
    });
    p.parity ^= 1;
    return result;
}

int mcdeint_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<mcdeint_priv>();
    if (vf_read_arguments(vf, args, {&p.mode, &p.parity, &p.qp}) < 0) return 0;
    p.mode = std::clamp(p.mode, 0, 3), p.qp = std::clamp(p.qp, 0, 1000);
    vf.query_format = vf_accepts_420<IMGFMT_Y800, IMGFMT_Y8>;
    vf.put_image = mcdeint_put_image;
    vf.forget_pictures = [](vf_instance_t& vf) { vf.priv.get<mcdeint_priv>().has_earlier = false; };
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_mcdeint = {"motion compensating deinterlacer", "mcdeint", "", "", mcdeint_open, nullptr};
