// Rebuilds one field from the other and from the picture before, wherever something has moved.
// kerndeint=THRESHOLD:MAP:ORDER:SHARP:TWOWAY; with MAP 1 it paints those places white instead.
#include "engine/video/bands.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/picture_history.h"
#include "engine/video/vf.h"
#include "platform/decoding/vectorised.h"

namespace {

// Deinterlaces by keeping one field and recomputing the rows of the other where the picture has
// changed since the one before. Each accepted picture enters the history, and its planes are then
// filtered in bands that read only the history and write only their own output rows. Within a row,
// the motion mask comes first, then either the white map or the kernel, whose raw values are
// limited and put in just where the mask is set. Switching the filter off or forgetting pictures
// empties the history, and the next picture then counts as moving everywhere.
struct kerndeint_priv {
    // Order is the parity of the rows that are rebuilt, 0 for the even ones. Map, sharp and twoway
    // act only when they are exactly 1, and a threshold of 0 rebuilds everything.
    int threshold = 10, map = 0, order = 0, sharp = 0, twoway = 0;
    int deinterlace = 1;
    picture_history pictures{2};
};

// A row of this picture and of the one before, and the way to the next row of each.
struct row_pair {
    const uint8_t *now, *before;
    ptrdiff_t now_step, before_step;
};

// The weights add up to 1000 or to 16, with Twoway as well as without, so a flat area keeps its
// value. Unsharp and one-way, neighbours of 100 and 120, 80 in the old row and 60 in the old rows
// two away give (8 * 220 + 2 * 80 - 120) >> 4 = 112. The negative weights can lead outside a byte,
// hence the 16 bits.
template <bool Sharp, bool Twoway>
VECTORISED void rebuild(int16_t* __restrict values, const row_pair rows, int count) {
    for (int x = 0; x < count; x++) {
        const auto now = [&](int y) -> int { return rows.now[x + y * rows.now_step]; };
        const auto before = [&](int y) -> int { return rows.before[x + y * rows.before_step]; };
        const auto own_field = [&](int y) { return before(y) + (Twoway ? now(y) : 0); };
        const int near = now(-1) + now(1), second = own_field(-2) + own_field(2);
        if constexpr (Sharp)
            values[x] = int16_t((526 * near + 170 * own_field(0) - 26 * (now(-3) + now(3)) - 116 * second +
                                 31 * (own_field(-4) + own_field(Twoway ? 4 : -4))) /
                                1000);
        else
            values[x] = int16_t((8 * near + 2 * own_field(0) - second) >> 4);
    }
}

// A byte has moved if it or the one right above or below differs by more than the threshold: with
// 10, a change of 10 stays and one of 11 counts. A threshold of -1 marks every byte.
VECTORISED void find_motion(uint8_t* __restrict moved, const row_pair rows, int threshold, int count) {
    for (int x = 0; x < count; x++) {
        const auto change = [&](int y) {
            return std::abs(rows.now[x + y * rows.now_step] - rows.before[x + y * rows.before_step]);
        };
        moved[x] = std::max(change(0), std::max(change(-1), change(1))) > threshold;
    }
}

// What differs between luma and chroma, for the even and the odd bytes of a row.
struct byte_kinds {
    int16_t highest[2];
    uint8_t white[2];
    int together;  // bytes that are painted as one
};
// YUY2 stores Y U Y V, so its even bytes are luma and its odd ones chroma, and four bytes make up
// one group of two pixels.
constexpr byte_kinds luma = {{235, 235}, {235, 235}, 1}, chroma = {{240, 240}, {128, 128}, 1},
                     packed = {{235, 240}, {235, 128}, 4};

// The row must already hold the picture's own samples, since bytes that haven't moved are left as
// they are. Rebuilt luma of 250 becomes 235, and -5 becomes 16.
VECTORISED void choose(uint8_t* __restrict row, const int16_t* values, const uint8_t* moved, const byte_kinds kinds,
                       int count) {
    for (int x = 0; x < count; x++) {
        const int16_t highest = x & 1 ? kinds.highest[1] : kinds.highest[0];
        const auto rebuilt = uint8_t(std::min(std::max(values[x], int16_t(16)), highest));
        row[x] = moved[x] ? rebuilt : row[x];
    }
}

// In packed rows one moved byte whitens its whole group: byte 6 starts at 4 and sets bytes 4 to 7
// to 235, 128, 235, 128.
void paint(uint8_t* row, const uint8_t* moved, const byte_kinds& kinds, int count) {
    for (int x = 0; x < count; x++)
        for (int i = 0, start = x - x % kinds.together; moved[x] && i < kinds.together; i++)
            row[start + i] = kinds.white[i & 1];
}

void filter_band(const kerndeint_priv& p, plane_view to, int plane, const byte_kinds& kinds, int first, int end) {
    constexpr int reach = 4;
    const plane_view now = plane_of(p.pictures[0], plane), before = plane_of(p.pictures[1], plane);
    const auto kernel = p.sharp == 1 ? (p.twoway == 1 ? rebuild<true, true> : rebuild<true, false>)
                                     : (p.twoway == 1 ? rebuild<false, true> : rebuild<false, false>);
    std::vector<int16_t> values(size_t(to.w));
    std::vector<uint8_t> moved(size_t(to.w));
    for (int y = first; y < end; y++) {
        // The kernels look up to four rows away, so the outer four rows can't be rebuilt, and a
        // plane of fewer than eight rows is kept whole.
        const bool kept = y % 2 != p.order || to.h < 2 * reach, at_edge = y < reach || y >= to.h - reach;
        // At the edge a row of the other field stands in, the partner in the pair: row 2 gets row
        // 3. If the last row has no partner below, it takes the one above. Elsewhere the row's own
        // samples are laid down for choose and paint to change.
        std::copy_n(now.row(kept || !at_edge ? y : (y ^ 1) < to.h ? y ^ 1 : y - 1), to.w, to.row(y));
        if (kept || at_edge) continue;
        const row_pair rows = {now.row(y), before.row(y), now.stride, before.stride};
        // Without a threshold or an earlier picture, -1 makes everything count as moved.
        find_motion(moved.data(), rows, p.threshold && p.pictures.size() > 1 ? p.threshold : -1, to.w);
        if (p.map == 1) {
            paint(to.row(y), moved.data(), kinds, to.w);
        } else {
            kernel(values.data(), rows, to.w);
            choose(to.row(y), values.data(), moved.data(), kinds, to.w);
        }
    }
}

int kerndeint_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<kerndeint_priv>();
    // While the filter is off nothing is pushed, so the history doesn't follow the film.
    if (!p.deinterlace || !p.pictures.push(mpi, pts)) return vf_pass_on(vf, mpi, pts);
    return vf_filter_planes(vf, mpi, pts, [&](plane_view to, plane_view, int plane) {
        const byte_kinds& kinds = mpi.imgfmt == IMGFMT_YUY2 ? packed : plane ? chroma : luma;
        for_each_band(to.h, 2, [&](int first, int end) { filter_band(p, to, plane, kinds, first, end); });
    });
}

int kerndeint_control(vf_instance_t& vf, int request, void* data) {
    auto& p = vf.priv.get<kerndeint_priv>();
    if (request == VFCTRL_GET_DEINTERLACE) {
        *static_cast<int*>(data) = p.deinterlace;
    } else if (request == VFCTRL_SET_DEINTERLACE) {
        p.deinterlace = *static_cast<int*>(data);
        // Otherwise the first picture after switching on again would be compared with one from
        // before the pause.
        p.pictures.clear();
    } else {
        return vf_next_control(vf, request, data);
    }
    return CONTROL_OK;
}

int kerndeint_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<kerndeint_priv>();
    if (vf_read_arguments(vf, args, {&p.threshold, &p.map, &p.order, &p.sharp, &p.twoway}) < 0) return 0;
    // The order is compared with y % 2, so a 5 would match no row and nothing would be rebuilt.
    p.order = std::clamp(p.order, 0, 1);
    vf.query_format = vf_accepts<IMGFMT_YV12, IMGFMT_YUY2>;
    vf.control = kerndeint_control;
    vf.put_image = kerndeint_put_image;
    vf.forget_pictures = [](vf_instance_t& vf) { vf.priv.get<kerndeint_priv>().pictures.clear(); };
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_kerndeint = {"Kernel Deinterlacer", "kerndeint", "", "", kerndeint_open, nullptr};
