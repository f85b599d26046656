// Takes out noise: splits each plane into wavelet bands that all keep its size, and shrinks the details.
// ow=DEPTH:LUMA_STRENGTH:CHROMA_STRENGTH
#include <array>

#include "engine/video/bands.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/vf.h"
#include "platform/decoding/vectorised.h"

namespace {

// The 9/7 pair of Cohen, Daubechies and Feauveau, from the middle outwards: low, then high.
constexpr int reach = 4;
using taps = std::array<double, reach + 1>;
// With both sides counted, the low taps add up to the square root of 2 and the high ones to 0.
// Flat areas therefore leave no details, and as rows and columns are both filtered, the low band
// doubles in scale with each level.
constexpr taps coeff[2] = {
    {0.8526986790075339, 0.377402855611824, -0.1106244044181779, -0.0238494650193278, 0.03782845550691221},
    {0.7884856164073855, -0.41809227322312503, -0.040689417609647054, 0.06453888262907925, 0}};
constexpr taps icoeff[2] = {
    {0.7884856164073855, 0.41809227322312503, -0.040689417609647054, -0.06453888262907925, 0},
    {0.8526986790075339, -0.377402855611824, -0.1106244044181779, 0.0238494650193278, 0.03782845550691221}};

struct band {
    std::vector<float> values;
    int w = 0, h = 0;

    void resize(int width, int height) {
        w = width, h = height;
        values.resize(std::max(values.size(), size_t(w) * size_t(h)));
    }
    float* row(int y) { return values.data() + ptrdiff_t(y) * w; }
};

struct ow_priv {
    int depth = 8;
    float strength[2] = {1, 1};
    band low, halves[2];
    std::vector<std::array<band, 3>> details;  // of each level
};

// The neighbours of a row's samples: nine rows, the middle one being itself.
using neighbours = std::array<const float*, 2 * reach + 1>;

// Samples `step` apart form a line of their own, which is mirrored without repeating its ends.
int mirrored_in_phase(int place, int step, int length) {
    // `step` must be a power of two for this mask, which gives the right phase for negative places
    // too. With a step of 4 and a length of 10, place -4 is index -1 and mirrors to place 4; place
    // 11 has phase 3, whose line is 3 and 7, and mirrors to 3.
    const int phase = place & (step - 1), last = (length - 1 - phase) / step;
    int index = (place - phase) / step;
    while (index < 0 || index > last) index = index < 0 ? -index : 2 * last - index;
    return phase + index * step;
}

neighbours above_and_below(band& from, int y, int step) {
    neighbours rows;
    for (int k = -reach; k <= reach; k++)
        rows[size_t(k + reach)] = from.row(mirrored_in_phase(y + k * step, step, from.h));
    return rows;
}

// The result points into `room`, so it holds only until the next call with the same one. That is
// why `go_up`, which needs two rows at once, keeps two rooms.
neighbours left_and_right(band& from, int y, int step, std::vector<float>& room) {
    const int margin = reach * step;
    room.resize(size_t(from.w + 2 * margin));
    float* const row = room.data() + margin;
    std::copy_n(from.row(y), from.w, row);
    for (int x = 0; x < margin; x++)
        for (const int outside : {-1 - x, from.w + x}) row[outside] = row[mirrored_in_phase(outside, step, from.w)];
    neighbours rows;
    // Each pointer is the same row moved by some steps, so the filters can treat neighbours to the
    // left and right just like those in other rows.
    for (int k = -reach; k <= reach; k++) rows[size_t(k + reach)] = row + k * step;
    return rows;
}

[[gnu::always_inline]] inline double weighted(const neighbours& rows, int x, const taps& weights) {
    double sum = weights[0] * rows[reach][x];
    for (size_t k = 1; k <= reach; k++) sum += weights[k] * (rows[reach - k][x] + rows[reach + k][x]);
    return sum;
}

VECTORISED void analyse(const neighbours rows, int count, float* __restrict low, float* __restrict high) {
    for (int x = 0; x < count; x++)
        low[x] = float(weighted(rows, x, coeff[0])), high[x] = float(weighted(rows, x, coeff[1]));
}

VECTORISED void synthesise(const neighbours low, const neighbours high, int count, float* __restrict to) {
    // Low taps of both directions together double a flat area, as the root of 2 is applied twice;
    // the half takes that back.
    for (int x = 0; x < count; x++) to[x] = float(0.5 * (weighted(low, x, icoeff[0]) + weighted(high, x, icoeff[1])));
}

VECTORISED void shrink(float* row, int count, float strength) {
    // With a strength of 1, a detail of 3 becomes 2, one of -3 becomes -2, and one of 0.5
    // vanishes. Larger details lose the same amount, so there is no jump at the limit.
    for (int x = 0; x < count; x++)
        row[x] = row[x] > strength ? row[x] - strength : row[x] < -strength ? row[x] + strength : 0;
}

// `low` becomes the low band of the next level.
void go_down(ow_priv& p, std::array<band, 3>& details, int step, float strength) {
    const int w = p.low.w, h = p.low.h;
    for (band& detail : details) detail.resize(w, h);
    for_each_band(h, 1, [&](int first, int end) {
        std::vector<float> room;
        for (int y = first; y < end; y++)
            analyse(left_and_right(p.low, y, step, room), w, p.halves[0].row(y), p.halves[1].row(y));
    });
    // The columns may only begin once all rows are split, because they read rows of `halves` from
    // other bands and overwrite `low`, the input of the first pass. Of the details, 0 is high only
    // down the columns, 1 only along the rows, and 2 in both directions.
    for_each_band(h, 1, [&](int first, int end) {
        for (int y = first; y < end; y++) {
            analyse(above_and_below(p.halves[0], y, step), w, p.low.row(y), details[0].row(y));
            analyse(above_and_below(p.halves[1], y, step), w, details[1].row(y), details[2].row(y));
            for (band& detail : details) shrink(detail.row(y), w, strength);
        }
    });
}

// Undoes `go_down` in reverse, columns before rows, and needs the details and the step of the same
// level. `low` has to hold the low band of that level and ends up as that of the finer one.
void go_up(ow_priv& p, std::array<band, 3>& details, int step) {
    const int w = p.low.w, h = p.low.h;
    for_each_band(h, 1, [&](int first, int end) {
        for (int y = first; y < end; y++) {
            synthesise(above_and_below(p.low, y, step), above_and_below(details[0], y, step), w, p.halves[0].row(y));
            synthesise(above_and_below(details[1], y, step), above_and_below(details[2], y, step), w,
                       p.halves[1].row(y));
        }
    });
    for_each_band(h, 1, [&](int first, int end) {
        std::vector<float> rooms[2];
        for (int y = first; y < end; y++)
            synthesise(left_and_right(p.halves[0], y, step, rooms[0]), left_and_right(p.halves[1], y, step, rooms[1]),
                       w, p.low.row(y));
    });
}

void denoise(ow_priv& p, plane_view to, plane_view from, float strength) {
    // Lowered until the largest step, half of `1 << depth`, fits twice into the shorter side: 100
    // samples allow 6 levels. With less, some phase would have a single sample, and the mirroring
    // loop in `mirrored_in_phase` would never end for places outside.
    size_t depth = size_t(p.depth);
    while (1 << depth > std::min(from.w, from.h)) depth--;
    if (p.details.size() < depth) p.details.resize(depth);
    for (band* whole : {&p.low, &p.halves[0], &p.halves[1]}) whole->resize(from.w, from.h);
    for (int y = 0; y < from.h; y++) std::copy_n(from.row(y), from.w, p.low.row(y));
    // Goes from the finest level to the coarsest and then back, as each level splits the low band
    // that the one before left in `p.low`.
    for (size_t level = 0; level < depth; level++) go_down(p, p.details[level], 1 << level, strength);
    for (size_t level = depth; level-- > 0;) go_up(p, p.details[level], 1 << level);
    // The cast cuts fractions off, so what the dither adds beforehand decides whether a value ends
    // up at the level below or above.
    for (int y = 0; y < to.h; y++) {
        const float* const row = p.low.row(y);
        for (int x = 0; x < to.w; x++)
            to.row(y)[x] =
                uint8_t(std::clamp(row[x] + float(ordered_dither[x & 7][y & 7]) / 64 + 1.0f / 128, 0.0f, 255.0f));
    }
}

int ow_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<ow_priv>();
    return vf_filter_planes(
        vf, mpi, pts, [&](plane_view to, plane_view from, int plane) { denoise(p, to, from, p.strength[plane > 0]); });
}

int ow_config(vf_instance_t& vf, int w, int h, int d_width, int d_height, unsigned flags, uint32_t fmt) {
    auto& p = vf.priv.get<ow_priv>();
    p = {.depth = p.depth, .strength = {p.strength[0], p.strength[1]}};  // the bands of another size can go
    return vf_next_config(vf, w, h, d_width, d_height, flags, fmt);
}

int ow_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<ow_priv>();
    int unused_mode = 0;
    float unused_delta = 0;
    if (vf_read_arguments(vf, args, {&p.depth, &p.strength[0], &p.strength[1], &unused_mode, &unused_delta}) < 0)
        return 0;
    p.depth = std::clamp(p.depth, 0, 15);
    for (float& strength : p.strength) strength = std::max(strength, -1e6f);  // so that sums stay finite
    vf.query_format = vf_accepts_planes<>;
    vf.config = ow_config;
    vf.get_image = vf_lend_next_picture;
    vf.put_image = ow_put_image;
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_ow = {"overcomplete wavelet denoiser", "ow", "", "", ow_open, nullptr};
