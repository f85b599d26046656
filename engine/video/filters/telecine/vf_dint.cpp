// Drops pictures that look interlaced, but never two in a row. dint=SENSE:LEVEL
#include <array>

#include "engine/base/mp_msg.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/vf.h"
#include "platform/decoding/vectorised.h"

namespace {

constexpr int widest = 1200;  // pixels of a row that are looked at

struct dint_priv {
    float sense = 0.1f, level = 0.15f;
    int threshold = 0;
    unsigned most = 0;
    bool dropped_last = false;
};

using signs = std::array<int8_t, widest>;  // of the change from the row above

VECTORISED void planar_signs(int8_t* __restrict to, const uint8_t* above, const uint8_t* row, int threshold,
                             int count) {
    // Gives 1 for a rise above the threshold, -1 for a fall beyond it and 0 between, without a
    // branch.
    for (int x = 0; x < count; x++) to[x] = int8_t((row[x] - above[x] > threshold) - (above[x] - row[x] > threshold));
}

// Two-byte pixels are split into 5, 6 and 5 bits from the low end, so the middle component has
// twice the range of the others.
std::array<int, 3> components(const uint8_t* pixel, int bytes) {
    if (bytes > 2) return {pixel[0], pixel[1], pixel[2]};
    const int both = pixel[0] | pixel[1] << 8;
    return {both & 31, both >> 5 & 63, both >> 11};
}

void packed_signs(int8_t* to, const uint8_t* above, const uint8_t* row, int bytes, int threshold, int count) {
    for (int x = 0; x < count; x++) {
        const auto from = components(above + x * bytes, bytes), now = components(row + x * bytes, bytes);
        const auto [fall, rise] = std::minmax({now[0] - from[0], now[1] - from[1], now[2] - from[2]});
        // The largest rise is tested first, so a pixel where one component rises and another falls
        // counts as a rise.
        to[x] = int8_t(rise > threshold ? 1 : fall < -threshold ? -1 : 0);
    }
}

// Counts the places where a column falls and then rises again, with at most one flat row between.
// At a threshold of 25, rows of 90, 40, 40, 90 give -1, 0, 1 and so one tooth. Stops as soon as
// the limit is passed.
bool is_combed(const dint_priv& p, const mp_image_t& mpi) {
    const plane_view plane = plane_of(mpi, 0);
    const int count = std::min(mpi.w, widest);
    std::array<signs, 3> last{};
    unsigned teeth = 0;
    for (int y = 1; y < mpi.h && teeth <= p.most; y++) {
        // The three arrays are used in turn: this row, the one before and the one before that.
        // They start as zeros, so columns beyond `count` never add a tooth.
        signs &now = last[size_t(y % 3)], &above = last[size_t((y + 2) % 3)], &further = last[size_t((y + 1) % 3)];
        if (mpi.flags & MP_IMGFLAG_PLANAR || mpi.bpp == 8)
            planar_signs(now.data(), plane.row(y - 1), plane.row(y), p.threshold, count);
        else
            packed_signs(now.data(), plane.row(y - 1), plane.row(y), mpi.bpp / 8, p.threshold, count);
        // Rows 1 and 2 only fill the arrays, as a tooth needs the signs of two earlier rows.
        for (size_t x = 0; y >= 3 && x < widest; x++) teeth += (now[x] > 0) & ((above[x] ? above[x] : further[x]) < 0);
    }
    return teeth > p.most;
}

int dint_config(vf_instance_t& vf, int w, int h, int d_width, int d_height, unsigned flags, uint32_t fmt) {
    constexpr uint32_t packed[] = {IMGFMT_RGB32, IMGFMT_BGR32, IMGFMT_RGB24, IMGFMT_BGR24, IMGFMT_RGB16, IMGFMT_BGR16};
    auto& p = vf.priv.get<dint_priv>();
    mp_image_t layout;
    mp_image_setfmt(&layout, fmt);
    const bool planar = layout.flags & MP_IMGFLAG_PLANAR || fmt == IMGFMT_Y800 || fmt == IMGFMT_Y8;
    // Planar formats must have one byte for each sample, which eight pixels filling eight bytes
    // shows.
    if (planar ? layout.row_bytes(0, 8) != 8 : !std::ranges::count(packed, fmt)) {
        mp_msg(MSGT_VFILTER, MSGL_WARN, "Drop-interlaced filter doesn't support this outfmt :(\n");
        return 0;
    }
    // With the default level, 720x480 allows 0.15 * 0.5 * 480 * 720, about 25920 teeth. The width
    // is capped as in is_combed, so that the share stays the same for wide pictures.
    p.most = unsigned(std::clamp(p.level, 0.0f, 2.0f) * 0.5f * float(h) * float(std::min(w, widest)));
    p.threshold = int(std::clamp(p.sense, 0.0f, 2.0f) * float(planar ? 256 : 1 << layout.bpp / 3));
    // A sense of 2 would give 64 for 16 bits, which not even the 6-bit component can exceed. At 31
    // that one still can, but the 5-bit ones cannot.
    if (!planar && layout.bpp < 24) p.threshold = std::min(p.threshold, 31);
    mp_msg(MSGT_VFILTER, MSGL_INFO, "Drop-interlaced: %dx%d diff %d / level %u\n", w, h, p.threshold, p.most);
    p.dropped_last = false;
    return vf_next_config(vf, w, h, d_width, d_height, flags, fmt);
}

int dint_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<dint_priv>();
    // The picture after a dropped one is passed on without being measured, which keeps two drops
    // from following each other.
    p.dropped_last = !p.dropped_last && is_combed(p, mpi);
    return p.dropped_last ? 0 : vf_pass_on(vf, mpi, pts);
}

int dint_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<dint_priv>();
    vf.config = dint_config;
    vf.put_image = dint_put_image;
    return vf_read_arguments(vf, args, {&p.sense, &p.level}) >= 0;
}

}  // namespace

extern const vf_info_t vf_info_dint = {"drop interlaced frames", "dint", "", "", dint_open, nullptr};
