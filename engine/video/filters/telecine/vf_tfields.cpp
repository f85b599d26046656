// Makes a picture of each field. tfields=MODE:PARITY; mode 0 takes the rows as they are, 1 fills in the missing ones,
// 2 to 4 move both fields by a quarter of a row to the same place.
#include "engine/base/globals.h"
#include "engine/video/bands.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/filters/telecine/fields.h"
#include "engine/video/vf.h"
#include "platform/decoding/vectorised.h"

namespace {

// Turns each picture into two, one per field, in the order in which the fields were taken. An
// incoming picture is stored, its first field is put out at once, and the second follows directly
// or from the frame queue, which is why both are made from the history and not from the argument.
// The rows of a field are shared with the stored picture where the layout permits, and otherwise
// computed in bands. Except in mode 1 the output has half the height.
struct tfields_priv {
    int mode = 4, parity = -1;
    picture_history pictures{2};
};

// A plane of one row has only one field.
plane_view field_of(plane_view plane, int field) {
    return plane.h > 1 ? plane.field(field) : plane;
}

// The other field stays wherever it doesn't stick out.
VECTORISED void deint(uint8_t* __restrict to, const uint8_t* above, const uint8_t* own, const uint8_t* below,
                      int count) {
    // The ends of the row lack a diagonal neighbour and are copied.
    to[0] = own[0], to[count - 1] = own[count - 1];
    for (int x = 1; x < count - 1; x++) {
        const uint8_t sample = own[x];
        const auto mean =
            uint8_t((above[x - 1] + 2 * above[x] + above[x + 1] + below[x - 1] + 2 * below[x] + below[x + 1]) >> 3);
        // Between rows of 100 and 110 a sample of 105 stays, while 150 sticks out and becomes the
        // mean, 105.
        to[x] = sample > std::max(above[x], below[x]) || sample < std::min(above[x], below[x]) ? mean : sample;
    }
}

// These two move a row by a quarter of the way to the next.
VECTORISED void qpel_li(uint8_t* __restrict to, const uint8_t* own, const uint8_t* next, int rounding, int count) {
    // With 100 and 110 the exact value is 102.5: a rounding of 0 gives 102, one of 2 gives 103.
    for (int x = 0; x < count; x++) to[x] = uint8_t((3 * own[x] + next[x] + rounding) >> 2);
}

// The weights 111, 29, -9 and -3 add up to 128. A negative step moves the row upwards.
VECTORISED void qpel_4tap(uint8_t* __restrict to, const uint8_t* own, ptrdiff_t step, int count) {
    for (int x = 0; x < count; x++)
        to[x] = clipped((111 * own[x] + 29 * own[x + step] - 9 * own[x - step] - 3 * own[x + 2 * step] + 64) >> 7);
}

void make_row(int mode, plane_view to, plane_view whole, int field, int y) {
    if (mode == 1) {
        // The field's own rows are kept, and so are the first and last row, which lack a neighbour
        // for deint.
        if (y % 2 == field || y == 0 || y == to.h - 1)
            return copy_plane(to.part(0, y, to.w, 1), whole.part(0, y, to.w, 1));
        return deint(to.row(y), whole.row(y - 1), whole.row(y), whole.row(y + 1), to.w);
    }
    const plane_view from = field_of(whole, field);
    // Row y of the top field lies at 2y of the picture and that of the bottom field at 2y + 1. A
    // quarter of the way down for one and up for the other, half a picture row each, brings both
    // to 2y + 0.5.
    const int towards = field ? -1 : 1, rows = std::min(to.h, from.h);
    // The rows needed are checked first: the four-tap filter wants one behind and two ahead, the
    // linear one just the next. Near the edges the method steps down to linear, then to a plain
    // copy.
    const auto has = [&](int steps) { return y < rows && y + steps * towards >= 0 && y + steps * towards < rows; };
    if (mode == 0 || !has(1))
        std::copy_n(from.nearest_row(y), to.w, to.row(y));
    else if (mode == 2 || !has(-1) || !has(2))
        qpel_li(to.row(y), from.row(y), from.row(y + towards), mode == 2 ? 0 : 2, to.w);
    else
        qpel_4tap(to.row(y), from.row(y), towards * from.stride, to.w);
}

mp_image_t* picture_of_field(vf_instance_t& vf, int mode, const mp_image_t& mpi, int field) {
    // Both fields must have equally many rows in every plane. In 4:2:0 the height has to be a
    // multiple of 4: 480 can be shared, 482 would leave 241 chroma rows.
    const bool shares_rows = mode == 0 && mpi.h % (2 << (mpi.planes_with_samples() > 1 ? mpi.chroma_y_shift : 0)) == 0;
    mp_image_t* const out = shares_rows ? vf_output_export(vf, mpi) : vf_new_output(vf, mpi.imgfmt);
    if (!out) return nullptr;
    out->fields = 0;
    if (!(mpi.flags & MP_IMGFLAG_PLANAR)) out->planes[1] = mpi.planes[1];
    for_each_plane(*out, mpi, [&](plane_view to, plane_view from, int plane) {
        if (shares_rows) {
            // Starting at the field's first row with twice the stride skips the other field
            // without copying a sample.
            out->planes[plane] = from.row(field), out->stride[plane] *= 2;
            return;
        }
        for_each_band(to.h, 1, [&](int first, int end) {
            for (int y = first; y < end; y++) make_row(mode, to, from, field, y);
        });
    });
    return out;
}

int put_field(vf_instance_t& vf, int number) {
    auto& p = vf.priv.get<tfields_priv>();
    // The queued second field may find the history already forgotten.
    if (!p.pictures.size()) return 0;
    const mp_image_t& mpi = p.pictures[0];
    const bool bottom_first = p.parity >= 0 ? p.parity & 1 : bottom_field_first(mpi);
    // Number counts in time, and the result is the field's place: with the bottom field first, 0
    // becomes 1.
    mp_image_t* const out = picture_of_field(vf, p.mode, mpi, number ^ bottom_first);
    return out ? vf_next_put_image(vf, *out, number ? second_field_time(p.pictures) : mpi.pts) : 0;
}

int tfields_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    if (!vf.priv.get<tfields_priv>().pictures.push(mpi, pts)) return 0;
    const int first = put_field(vf, 0);
    if (vf.film.correct_pts) {
        // With correct timestamps the second field waits in the queue and brings its own time;
        // otherwise both go out in this call, with a flip in between if the first was shown.
        vf_queue_frame(vf, [](vf_instance_t& vf) { return put_field(vf, 1); });
        return first;
    }
    if (first) vf_extra_flip(vf);
    return put_field(vf, 1) | first;
}

int tfields_config(vf_instance_t& vf, int w, int h, int d_width, int d_height, unsigned flags, uint32_t fmt) {
    // Half of a single row is 0, which is refused; an odd height loses its last row.
    const int height = vf.priv.get<tfields_priv>().mode == 1 ? h : h / 2;
    return height ? vf_next_config(vf, w, height, d_width, d_height, flags, fmt)
                  : vf_refuse(vf, "one row has no fields");
}

int tfields_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<tfields_priv>();
    if (vf_read_arguments(vf, args, {&p.mode, &p.parity}) < 0) return 0;
    if (p.mode < 0 || p.mode > 4) return vf_refuse(vf, "the mode is 0 to 4");
    // Rows are mixed byte by byte.
    if (p.mode == 1) vf.query_format = vf_accepts_420<>;
    if (p.mode > 1)
        vf.query_format = vf_accepts_planes<IMGFMT_NV12, IMGFMT_NV21, IMGFMT_YUY2, IMGFMT_UYVY, IMGFMT_RGB24,
                                            IMGFMT_BGR24, IMGFMT_RGB32, IMGFMT_BGR32>;
    vf.reqs = VFCAP_ACCEPT_STRIDE;
    vf.config = tfields_config;
    vf.put_image = tfields_put_image;
    vf.forget_pictures = vf_forget_history<tfields_priv>;
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_tfields = {"temporal field separation", "tfields", "", "", tfields_open, nullptr};
