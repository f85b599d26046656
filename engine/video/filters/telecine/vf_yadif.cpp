// Deinterlaces: rebuilds the rows of one field along the edges in the other, as far as the pictures before and after
// show motion there. yadif=MODE:PARITY, where modes 1 and 3 give a picture for each field, 2 and 3 skip a check, and
// the parity is 0 for top field first, 1 for bottom field first.
#include "engine/base/vectorised.h"
#include "engine/video/bands.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/filters.h"
#include "engine/video/filters/telecine/fields.h"

namespace {

enum deinterlacing { off, awaits_first_picture, on };
enum picture_age { next_picture, current_picture, previous_picture };

struct yadif_priv {
    int mode = 0, parity = -1;
    deinterlacing state = awaits_first_picture;
    picture_history window{3};
    const mp_image_t* input = nullptr;
    bool top_first = true;
};

struct row_pair {
    const uint8_t *above, *below;
};

// What lies around a missing row.
struct surroundings {
    row_pair current, previous, next;  // the field that is kept
    const uint8_t *earlier, *later;    // the row itself, half a picture's time away
    row_pair far_earlier, far_later;   // and its neighbours in that field
};

constexpr int reach = 3;  // of the search for an edge, to either side

// In bytes and 16-bit words throughout, so that many pixels fit into a vector.
[[gnu::always_inline]] inline uint8_t distance(uint8_t a, uint8_t b) {
    return uint8_t((a > b ? a : b) - (a > b ? b : a));
}
[[gnu::always_inline]] inline uint8_t mean(uint8_t a, uint8_t b) {
    return uint8_t(uint8_t((a + b + 1) >> 1) - ((a ^ b) & 1));
}
[[gnu::always_inline]] inline uint8_t excess(uint8_t a, uint8_t b) {
    return uint8_t((a > b ? a : b) - b);
}
[[gnu::always_inline]] inline uint8_t least(uint8_t a, uint8_t b) {
    return a < b ? a : b;
}
[[gnu::always_inline]] inline uint8_t most(uint8_t a, uint8_t b) {
    return a > b ? a : b;
}

[[gnu::always_inline]] inline int16_t mismatch(const uint8_t* above, const uint8_t* below) {
    return int16_t(distance(above[-1], below[-1]) + distance(above[0], below[0]) + distance(above[1], below[1]));
}

// The mean of the rows in the direction in which they match best. A flat slope counts only if the steep one did.
[[gnu::always_inline]] inline uint8_t along_edge(const uint8_t* above, const uint8_t* below) {
    auto best = int16_t(mismatch(above, below) - 1);
    uint8_t guess = mean(*above, *below);
#pragma GCC unroll 2
    for (int side = -1; side <= 1; side += 2) {
        const int16_t steep = mismatch(above + side, below - side), flat = mismatch(above + 2 * side, below - 2 * side);
        const uint8_t steep_guess = mean(above[side], below[-side]),
                      flat_guess = mean(above[2 * side], below[-2 * side]);
        const uint8_t side_guess = flat < steep ? flat_guess : steep_guess;
        const int16_t side_best = flat < steep ? flat : steep;
        guess = steep < best ? side_guess : guess;
        best = steep < best ? side_best : best;
    }
    return guess;
}

// The guess, kept as near to what the pixel is before and after as the motion around it allows. `check` is 0 or 255.
[[gnu::always_inline]] inline uint8_t within_motion(uint8_t guess, const surroundings& s, int x, uint8_t check) {
    const uint8_t above = s.current.above[x], below = s.current.below[x], still = mean(s.earlier[x], s.later[x]);
    const uint8_t since = mean(distance(s.previous.above[x], above), distance(s.previous.below[x], below));
    const uint8_t until = mean(distance(s.next.above[x], above), distance(s.next.below[x], below));
    const uint8_t motion = most(mean(distance(s.earlier[x], s.later[x]), 0), most(since, until));

    // A comb: this row stands out from both neighbours, and another of its field does likewise.
    const uint8_t far_above = mean(s.far_earlier.above[x], s.far_later.above[x]);
    const uint8_t far_below = mean(s.far_earlier.below[x], s.far_later.below[x]);
    const uint8_t bright =
        least(excess(still, most(above, below)), most(excess(far_above, above), excess(far_below, below)));
    const uint8_t dark =
        least(excess(least(above, below), still), most(excess(above, far_above), excess(below, far_below)));
    const uint8_t allowed = most(motion, most(bright, dark) & check);
    return uint8_t(still + least(excess(guess, still), allowed) - least(excess(still, guess), allowed));
}

VECTORISED void rebuild_inner(uint8_t* __restrict to, const surroundings s, int w, uint8_t check) {
    for (int x = reach; x < w - reach; x++)
        to[x] = within_motion(along_edge(s.current.above + x, s.current.below + x), s, x, check);
}

void filter_line(uint8_t* to, const surroundings& s, int w, uint8_t check) {
    rebuild_inner(to, s, w, check);
    const auto rebuild_outer = [&](int x) {
        uint8_t above[2 * reach + 1], below[2 * reach + 1];
        for (int i = 0; i <= 2 * reach; i++) {
            const int column = std::clamp(x + i - reach, 0, w - 1);
            above[i] = s.current.above[column], below[i] = s.current.below[column];
        }
        to[x] = within_motion(along_edge(above + reach, below + reach), s, x, check);
    };
    for (int x = 0; x < std::min(reach, w); x++) rebuild_outer(x), rebuild_outer(w - 1 - x);
}

void rebuild_rows(const yadif_priv& p, plane_view to, int plane, int field, int first, int end) {
    const plane_view previous = plane_of(p.window[previous_picture], plane);
    const plane_view current = plane_of(p.window[current_picture], plane);
    const plane_view next = plane_of(p.window[next_picture], plane);
    const plane_view earlier = field ? current : previous, later = field ? next : current;
    const int kept_parity = p.top_first ? field : !field;
    for (int y = first; y < end; y++) {
        const auto around = [y](plane_view rows, int away) {
            return row_pair{rows.nearest_row(y - away), rows.nearest_row(y + away)};
        };
        if (y % 2 == kept_parity)
            std::copy_n(current.row(y), to.w, to.row(y));
        else
            filter_line(to.row(y),
                        {around(current, 1), around(previous, 1), around(next, 1), earlier.row(y), later.row(y),
                         around(earlier, 2), around(later, 2)},
                        to.w, p.mode < 2 ? 255 : 0);
    }
}

int put_field(vf_instance_t& vf, int field, double pts) {
    const auto& p = vf.priv.get<yadif_priv>();
    mp_image_t* const out = vf_output_like(vf, *p.input);
    if (!out) return 0;
    for_each_band(out->h, 2, [&](int first, int end) {
        for (int i = 0; i < out->planes_with_samples(); i++)
            rebuild_rows(p, plane_of(*out, i), i, field, out->rows(i, first), out->rows(i, end));
    });
    return vf_next_put_image(vf, *out, pts);
}

int put_second_field(vf_instance_t& vf) {
    return put_field(vf, 1, second_field_time(vf.priv.get<yadif_priv>().window));
}

int yadif_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<yadif_priv>();
    if (!p.window.push(mpi, pts)) return 0;
    if (p.state == off) return vf_pass_on(vf, mpi, pts);
    if (std::exchange(p.state, on) == awaits_first_picture) return 0;

    p.top_first = p.parity < 0 ? !bottom_field_first(mpi) : !(p.parity & 1);
    p.input = &mpi;
    const bool both_fields = p.mode & 1;
    if (both_fields && vf.film.correct_pts) vf_queue_frame(vf, put_second_field);
    const int shown = put_field(vf, 0, pts);
    if (!both_fields || vf.film.correct_pts) return shown;
    vf_extra_flip(vf);
    return shown | put_field(vf, 1, pts);
}

int yadif_control(vf_instance_t& vf, int request, void* data) {
    deinterlacing& state = vf.priv.get<yadif_priv>().state;
    if (request == VFCTRL_SET_DEINTERLACE)
        state = *static_cast<int*>(data) ? on : off;
    else if (request == VFCTRL_GET_DEINTERLACE)
        *static_cast<int*>(data) = state;
    else
        return vf_next_control(vf, request, data);
    return CONTROL_OK;
}

void yadif_forget_pictures(vf_instance_t& vf) {
    auto& p = vf.priv.get<yadif_priv>();
    p.window.clear();
    if (p.state == on) p.state = awaits_first_picture;
}

int yadif_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<yadif_priv>();
    vf.query_format = vf_accepts_420<IMGFMT_Y800, IMGFMT_Y8>;
    vf.put_image = yadif_put_image;
    vf.control = yadif_control;
    vf.forget_pictures = yadif_forget_pictures;
    return vf_read_arguments(vf, args, {&p.mode, &p.parity}) >= 0;
}

}  // namespace

const vf_info_t vf_info_yadif = {"Yet Another DeInterlacing Filter", "yadif", "", "", yadif_open, nullptr};
