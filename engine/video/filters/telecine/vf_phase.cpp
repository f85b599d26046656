// Delays one field by a picture. phase=t (top first: the bottom field is delayed), b, or p for none; T and B choose
// between that and none by measuring, u between t and b, U among all; a and A go by the picture's flags.
#include <atomic>

#include "engine/base/mp_msg.h"
#include "engine/video/bands.h"
#include "engine/video/filters/telecine/fields.h"
#include "engine/video/vf.h"
#include "platform/decoding/vectorised.h"

namespace {

constexpr double not_measured = 65536;

struct phase_priv {
    char mode = 'A';
    picture_history pictures{2};
};

struct combs {
    double progressive = not_measured, top_first = not_measured, bottom_first = not_measured;
};

VECTORISED int64_t row_comb(plane_view own, plane_view other, int y) {
    const uint8_t *row = own.row(y), *far = own.row(y + 2), *above = other.row(y - 1), *below = other.row(y + 1);
    constexpr int stretch = 1024;  // so many squares fit into 32 bits
    int64_t sum = 0;
    for (int left = 0; left < own.w; left += stretch) {
        int part = 0;
        for (int x = left, end = std::min(left + stretch, own.w); x < end; x++) {
            const auto step = int16_t(4 * (row[x] - below[x]) + far[x] - above[x]);
            part += step * step;
        }
        sum += part;
    }
    return sum;
}

// How much the even rows of one plane comb with the odd rows of the other.
double comb(plane_view top, plane_view bottom) {
    if (top.h < 4) return 0;
    std::atomic<int64_t> total = 0;
    for_each_band(top.h - 3, 2, [&](int first, int end) {
        int64_t sum = 0;
        for (int y = first + 1; y <= end; y++) sum += y % 2 ? row_comb(bottom, top, y) : row_comb(top, bottom, y);
        total += sum;
    });
    return double(total) * 0.04 / (double(top.w) * (top.h - 3));
}

void report(char mode, const combs& measured) {
    if (!mp_msg_test(MSGT_VFILTER, MSGL_V)) return;
    mp_msg(MSGT_VFILTER, MSGL_INFO, "%c", mode);
    for (const double value : {measured.top_first, measured.bottom_first, measured.progressive})
        if (value == not_measured)
            mp_msg(MSGT_VFILTER, MSGL_INFO, "     N/A ");
        else
            mp_msg(MSGT_VFILTER, MSGL_INFO, " %8.2f", value);
    mp_msg(MSGT_VFILTER, MSGL_INFO, "        \n");
}

// One of p, t and b.
char resolve(char mode, const mp_image_t& before, const mp_image_t& mpi) {
    const bool ordered = mpi.fields & MP_IMGFIELD_ORDERED;
    if (mode == 'a') mode = !ordered ? 'p' : bottom_field_first(mpi) ? 'b' : 't';
    if (mode == 'A') mode = !ordered ? 'U' : bottom_field_first(mpi) ? 'B' : 'T';
    combs measured;
    if (mode != 'p' && mode != 't' && mode != 'b') {
        const plane_view old = plane_of(before, 0), now = plane_of(mpi, 0);
        auto& [none, top, bottom] = measured;
        if (mode != 'u') none = comb(now, now);
        if (mode != 'B') top = comb(now, old);
        if (mode != 'T') bottom = comb(old, now);
        mode = bottom < none && bottom < top ? 'b' : top < none && top < bottom ? 't' : 'p';
    }
    report(mode, measured);
    return mode;
}

int phase_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<phase_priv>();
    if (!p.pictures.push(mpi, pts)) return 0;
    const char mode = p.pictures.size() < 2 ? 'p' : resolve(p.mode, p.pictures[1], mpi);
    return vf_put_woven(vf, p.pictures[mode == 'b'], p.pictures[mode == 't'], mpi);
}

int phase_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<phase_priv>();
    vf.reqs = VFCAP_ACCEPT_STRIDE;
    vf.put_image = phase_put_image;
    vf.forget_pictures = vf_forget_history<phase_priv>;
    for (const std::string_view item : option_items(args, ':')) {
        if (item.empty() || item[0] == 'v') continue;
        if (item.find_first_of("ptbTBuUaA") != 0) return 0;
        p.mode = item[0];
    }
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_phase = {"phase shift fields", "phase", "", "", phase_open, nullptr};
