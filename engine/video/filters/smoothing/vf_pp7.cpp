// Takes out blocks and ringing: transforms the 7 x 7 samples around each one, drops the coefficients that the
// quantiser couldn't have carried, and rebuilds the middle. pp7=QUANTISER:MODE
#include <array>

#include "engine/video/bands.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/filters/smoothing/block_quantisers.h"
#include "engine/video/vf.h"
#include "platform/decoding/vectorised.h"

namespace {

// What happens to a coefficient above its limit: hard keeps it whole, soft takes the limit off,
// and medium rises twice as fast as soft until it is whole again. With a limit of 10, a size of 15
// becomes 15, 5 or 10, and a size of 25 becomes 25, 15 or 25.
enum threshold_mode { hard, soft, medium };
constexpr int highest_quantiser = 98, reach = 3;

// Both by 4 x horizontal + vertical coefficient. The weights are in 1/4096.
constexpr int16_t factor[16] = {4096, 3276, 4096, 1638, 3276, 2621, 3276, 1310,
                                4096, 3276, 4096, 1638, 1638, 1310, 1638, 655};
// Limits by quantiser and coefficient. The two norms make up for odd-numbered coefficients coming
// out larger than even ones, in each direction. For quantiser 10 the limit is 2 * 2 * 10 * 4 - 1 =
// 159 if both numbers are even, and 251 if one is odd. Quantiser 0 counts as 1, or its limits
// would be negative.
constexpr auto thres2 = [] {
    constexpr double norms[] = {2, 3.16227766017};
    std::array<std::array<int16_t, 16>, highest_quantiser + 1> table{};
    for (int q = 0; q <= highest_quantiser; q++)
        for (int i = 0; i < 16; i++) table[q][i] = int16_t(norms[i & 1] * norms[i >> 2 & 1] * std::max(1, q) * 4 - 1);
    return table;
}();

// pp7_put_image fills the quantisers and the mirrored source before the bands start; filter_band
// then only reads them, so bands can share this.
struct pp7_priv {
    block_quantisers quantisers;
    int mode = hard;
    plane_buffer source;
};

using line = std::vector<int16_t>;

// Of the seven samples around `middle`, `step` apart.
template <class Sample>
[[gnu::always_inline]] inline std::array<int16_t, 4> transform(const Sample* middle, ptrdiff_t step) {
    // The samples are folded around the middle one, so equal distances on both sides count alike.
    // A flat area of value c gives 8c, 0, 0, 0.
    const int twice = 2 * *middle, p1 = middle[-step] + middle[step], p2 = middle[-2 * step] + middle[2 * step];
    const int p3 = middle[-3 * step] + middle[3 * step];
    return {int16_t(twice + p3 + p2 + p1), int16_t(2 * (twice - p3) + p1 - p2), int16_t(twice + p3 - p2 - p1),
            int16_t(twice - p3 - 2 * (p1 - p2))};
}

// The vertical half of the transform, for one of its four coefficients at a time. add_coefficients
// runs the horizontal half over the result.
VECTORISED void transform_columns(const uint8_t* row, ptrdiff_t stride, int count, int v, int16_t* __restrict to) {
    for (int x = 0; x < count; x++) {
        const auto all = transform(row + x, stride);
        to[x] = v == 0 ? all[0] : v == 1 ? all[1] : v == 2 ? all[2] : all[3];
    }
}

// Adds what the four coefficients with the vertical number `v` give. `limits` are those of even and of odd ones.
VECTORISED void add_coefficients(const int16_t* columns, int v, const int16_t* even_limits, const int16_t* odd_limits,
                                 int mode, int count, int* __restrict sums) {
    const int16_t weights[4] = {factor[v], factor[4 + v], factor[8 + v], factor[12 + v]};
    // With `spared` at 0 the mean coefficient, v = 0 and h = 0, gets a limit of 0 and passes whole
    // in each mode, which preserves the brightness. At -1 the mask leaves the limit as it is.
    const int16_t steepness = mode == medium ? 2 : 1, spared = v == 0 ? 0 : -1;
    for (int x = 0; x < count; x++) {
        const auto coefficients = transform(columns + x, 1);
        int sum = 0;
        for (int h = 0; h < 4; h++) {
            const int16_t value = coefficients[h], size = std::max(value, int16_t(-value));
            const auto limit = int16_t(h == 0 ? even_limits[x] & spared : h % 2 ? odd_limits[x] : even_limits[x]);
            const int16_t excess = std::max(int16_t(size - limit), int16_t(0));
            const int16_t rising = std::min(size, int16_t(steepness * excess));
            const int16_t kept = mode == hard && excess > 0 ? size : rising;
            sum += int16_t(value < 0 ? -kept : kept) * weights[h];
        }
        sums[x] += sum;
    }
}

void filter_band(const pp7_priv& p, plane_view to, plane_view from, int plane, int first, int end) {
    // Limits are filled eight at a time, so their lines are rounded up to a multiple of 8: a width
    // of 90 needs 96.
    const size_t whole_groups = size_t(to.w + 7) / 8 * 8;
    line columns(size_t(to.w + 2 * reach));
    line limits[2][2] = {{line(whole_groups), line(whole_groups)},
                         {line(whole_groups), line(whole_groups)}};  // [v & 1][h & 1]
    std::vector<int> sums(size_t(to.w));
    for (int y = first; y < end; y++) {
        // The limits are renewed on every fourth row, and also on the first row of a band, which
        // may start between those and has no limits yet.
        for (int x = 0; x < to.w && (y == first || y % 4 == 0); x += 8) {
            // The quantiser is capped at the last row of the table.
            const auto& row = thres2[size_t(std::min(p.quantisers.at(plane, x, y), highest_quantiser))];
            for (int v = 0; v < 2; v++)
                for (int h = 0; h < 2; h++) std::fill_n(&limits[v][h][size_t(x)], 8, row[size_t(4 * h + v)]);
        }
        // Half of 4096, so that the shift by 12 below rounds.
        std::ranges::fill(sums, 2048);
        for (int v = 0; v < 4; v++) {
            // It starts `reach` samples before the row, so `columns[reach]` belongs to x = 0 and
            // the horizontal transform has three entries on either side.
            transform_columns(from.row(y) - reach, from.stride, int(columns.size()), v, columns.data());
            add_coefficients(&columns[reach], v, limits[v % 2][0].data(), limits[v % 2][1].data(), p.mode, to.w,
                             sums.data());
        }
        for (int x = 0; x < to.w; x++)
            to.row(y)[x] = clipped(((sums[size_t(x)] >> 12) + ordered_dither[y & 7][x & 7]) >> 6);
    }
}

int pp7_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<pp7_priv>();
    const bool known = p.quantisers.take(mpi);
    return vf_filter_planes(vf, mpi, pts, [&](plane_view to, plane_view from, int plane) {
        // Without quantisers there are no limits to go by, so the plane passes unchanged.
        if (!known) return copy_plane(to, from);
        // The copy supplies the samples beyond the edges, and keeps the source intact while the
        // results are written.
        p.source.take_mirrored(from, reach);
        const plane_view source = p.source.view();
        for_each_band(to.h, 1, [&](int first, int end) { filter_band(p, to, source, plane, first, end); });
    });
}

int pp7_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<pp7_priv>();
    if (vf_read_arguments(vf, args, {&p.quantisers.fixed, &p.mode}) < 0) return 0;
    // Any number other than those of hard and soft means medium.
    if (p.mode != hard && p.mode != soft) p.mode = medium;
    p.quantisers.own_for_b_pictures = true;
    vf.query_format = vf_accepts_planes<>;
    vf.get_image = vf_lend_next_picture;
    vf.put_image = pp7_put_image;
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_pp7 = {"postprocess 7", "pp7", "", "", pp7_open, nullptr};
