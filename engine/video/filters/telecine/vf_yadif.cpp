// Deinterlaces: rebuilds the rows of one field along the edges in the other, as far as the pictures before and after
// show motion there. yadif=MODE:PARITY, where modes 1 and 3 give a picture for each field, 2 and 3 skip a check, and
// the parity is 0 for top field first, 1 for bottom field first.
#include "engine/video/bands.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/telecine/fields.h"
#include "engine/video/vf.h"
#include "platform/decoding/yadif.h"

namespace {

// Keeps a window of three pictures and rebuilds the middle one, so output can start only when a
// second picture has come in. For each field shown, the rows of its parity are copied and the
// others are computed from their neighbours in space and time. One field is put out per picture,
// or two in the odd modes, either queued or straight after one another. The state decides between
// passing pictures on, filling the window and rebuilding.
enum deinterlacing { off, awaits_first_picture, on };
enum picture_age { next_picture, current_picture, previous_picture };

struct yadif_priv {
    // A parity below 0 leaves the field order to what each picture says of itself.
    int mode = 0, parity = -1;
    deinterlacing state = awaits_first_picture;
    picture_history window{3};
    const mp_image_t* input = nullptr;
    bool top_first = true;
};

void rebuild_rows(const yadif_priv& p, plane_view to, int plane, int field, int first, int end) {
    const plane_view previous = plane_of(p.window[previous_picture], plane);
    const plane_view current = plane_of(p.window[current_picture], plane);
    const plane_view next = plane_of(p.window[next_picture], plane);
    // The rows to rebuild belong to the other field. While the first field is shown, its nearest
    // moments are in the previous and the current picture; for the second field they are in the
    // current and the next.
    const plane_view earlier = field ? current : previous, later = field ? next : current;
    // Rows count from 0, so with the top field first, field 0 keeps the even rows and field 1 the
    // odd ones. With the bottom field first it is the reverse.
    const int kept_parity = p.top_first ? field : !field;
    for (int y = first; y < end; y++) {
        const auto around = [y](plane_view rows, int away) {
            return RowPair{rows.nearest_row(y - away), rows.nearest_row(y + away)};
        };
        if (y % 2 == kept_parity)
            std::copy_n(current.row(y), to.w, to.row(y));
        else
            rebuildRow(to.row(y),
                       {around(current, 1), around(previous, 1), around(next, 1), earlier.row(y), later.row(y),
                        around(earlier, 2), around(later, 2)},
                       to.w, p.mode < 2 ? RowCheck::motionAndCombs : RowCheck::motion);
    }
}

int put_field(vf_instance_t& vf, int field, double pts) {
    const auto& p = vf.priv.get<yadif_priv>();
    mp_image_t* const out = vf_output_like(vf, *p.input);
    if (!out) return 0;
    // Bands are counted in rows of the picture, and rows() turns their bounds into those of each
    // plane. Row numbers stay those of the whole plane, so the parity test holds in every band.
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
    // Pictures enter the window even while the filter is off, so that it has neighbours at hand
    // when it is switched on.
    if (!p.window.push(mpi, pts)) return 0;
    if (p.state == off) return vf_pass_on(vf, mpi, pts);
    if (std::exchange(p.state, on) == awaits_first_picture) return 0;

    p.top_first = p.parity < 0 ? !bottom_field_first(mpi) : !(p.parity & 1);
    // put_field() shapes its output after this picture, so it must be set before either field is
    // put.
    p.input = &mpi;
    const bool both_fields = p.mode & 1;
    // With exact times the second field is queued and gets a time of its own. Otherwise both leave
    // in this call, with an extra flip between them.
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
    // A filter that was switched off stays off. One that was on must first gather pictures again.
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

extern const vf_info_t vf_info_yadif = {"Yet Another DeInterlacing Filter", "yadif", "", "", yadif_open, nullptr};
