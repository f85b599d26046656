// Straightens what was filmed at an angle. perspective=X0:Y0:X1:Y1:X2:Y2:X3:Y3:CUBIC, with the places that become the
// top left, top right, bottom left and bottom right corner.
#include <array>
#include <cmath>

#include "engine/video/bands.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/vf.h"

namespace {

// Maps each pixel of the target to a place in the source and interpolates there. The configuration
// solves the projection from the four corners once and stores a place for each luma pixel; the
// pictures then just look places up, and chroma planes use the same map scaled down. Each plane is
// first copied into a buffer with a margin, because places near or beyond the edge need samples
// from outside. The bands of rows share the map and that copy, and only read them.
constexpr int margin = 4;

// For each 1/256 of a sample, of the four samples around it, in 1/2048.
constexpr auto cubic_weights = [] {
    // A cubic kernel in two pieces: 1 at distance 0, and 0 at distances 1 and 2, so a place right
    // on a sample gives that sample unchanged.
    const auto kernel = [](double t) {
        return t < 1 ? 1 - 2.4 * t * t + 1.4 * t * t * t : 2.4 - 4.8 * t + 3 * t * t - 0.6 * t * t * t;
    };
    std::array<std::array<int, 4>, 256> table{};
    for (size_t i = 0; i < table.size(); i++) {
        // Distances to the samples at -1, 0, 1 and 2 from a place that lies f behind sample 0.
        const double f = double(i) / 256, weights[4] = {kernel(1 + f), kernel(f), kernel(1 - f), kernel(2 - f)};
        // Adding 2048 before the cut makes the number positive, so negative weights round to the
        // nearest too. Halfway between samples, -153.6 and 1177.6 become -154 and 1178, and two of
        // each give 2048.
        for (size_t k = 0; k < 4; k++) table[i][k] = int(weights[k] * 2048 + 2048.5) - 2048;  // they add up to 1
    }
    return table;
}();

// The low 8 bits are the fraction and the rest is the whole sample, rounded down for negative
// places as well: -1 is sample -1 and 255/256.
struct place {
    int u, v;  // in 1/256 of a sample
};

struct perspective_priv {
    double x[4] = {}, y[4] = {};
    int cubic = 0;
    std::vector<place> map;  // where each pixel comes from
    plane_buffer source;
};

int perspective_config(vf_instance_t& vf, int w, int h, int d_width, int d_height, unsigned flags, uint32_t fmt) {
    auto& p = vf.priv.get<perspective_priv>();
    const double *const x = p.x, *const y = p.y;
    // Cross product of the second and third corner as seen from the fourth. It is 0 when these
    // three are in line, and the division in `project` needs it.
    const double a = (x[1] - x[3]) * (y[2] - y[3]) + (x[2] - x[3]) * (y[3] - y[1]);
    // Both are 0 for a parallelogram; then the divisor is the same for all pixels and the mapping
    // is linear.
    const double b = x[0] - x[1] - x[2] + x[3], c = y[0] - y[1] - y[2] + y[3];
    if (a == 0) return vf_refuse(vf, "three corners lie on one line");
    const double per_column = h * (b * (y[2] - y[3]) + c * (x[3] - x[2])),
                 per_row = w * (c * (x[1] - x[3]) + b * (y[3] - y[1]));
    const auto project = [&](const double* corners, int column, int row) {
        const double numerator = a * corners[0] * w * h +
                                 column * (a * (corners[1] - corners[0]) * h + per_column * corners[1]) +
                                 row * (a * (corners[2] - corners[0]) * w + per_row * corners[2]);
        // Column 0 and row 0 give exactly the first corner, column w the second and row h the
        // third.
        const double place = numerator * 256 / (a * w * h + row * per_row + column * per_column);
        // The divisor can reach 0. The limits turn infinities, and also NaN, into numbers that an
        // int can hold.
        return int(std::fmin(std::fmax(std::floor(place + 0.5), -1e9), 1e9));
    };
    p.map = std::vector<place>(size_t(w) * size_t(h));
    for (int row = 0; row < h; row++)
        for (int column = 0; column < w; column++)
            p.map[size_t(row * w + column)] = {project(x, column, row), project(y, column, row)};
    return vf_next_config(vf, w, h, d_width, d_height, flags, fmt);
}

template <bool Cubic>
uint8_t sample(plane_view from, place at) {
    // Cubic reads from one sample before to two behind, so these limits reach from -4 to 3 past
    // the last sample, which is just the margin. The fraction stays as it was.
    const uint8_t* const s =
        from.row(std::clamp(at.v >> 8, 1 - margin, from.h + 1)) + std::clamp(at.u >> 8, 1 - margin, from.w + 1);
    const int across = at.u & 255, down = at.v & 255;
    if (!Cubic) {
        const auto in_row = [&](const uint8_t* row) { return (256 - across) * row[0] + across * row[1]; };
        // The weights multiply to 65536; 0x8000 is half of that, for rounding.
        return uint8_t(((256 - down) * in_row(s) + down * in_row(s + from.stride) + 0x8000) >> 16);
    }
    const auto &by_column = cubic_weights[size_t(across)], &by_row = cubic_weights[size_t(down)];
    // Half of 2048 * 2048, for rounding before the shift by 22.
    int sum = 0x200000;
    for (int i = 0; i < 4; i++) {
        const uint8_t* const row = s + (i - 1) * from.stride;
        sum += by_row[size_t(i)] *
               (by_column[0] * row[-1] + by_column[1] * row[0] + by_column[2] * row[1] + by_column[3] * row[2]);
    }
    // Negative weights can push the sum below 0 or above 255 at sharp edges.
    return clipped(sum >> 22);
}

int perspective_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<perspective_priv>();
    return vf_filter_planes(vf, mpi, pts, [&](plane_view to, plane_view from, int plane) {
        const int x_shift = plane ? mpi.chroma_x_shift : 0, y_shift = plane ? mpi.chroma_y_shift : 0;
        p.source.take(from, margin);
        for_each_band(
            to.h, 1,
            [=, source = p.source.view(), map = p.map.data(), width = mpi.w, cubic = p.cubic](int first, int end) {
                for (int y = first; y < end; y++) {
                    const place* const places = map + ptrdiff_t(y << y_shift) * width;
                    for (int x = 0; x < to.w; x++) {
                        // With 4:2:0, chroma pixel 10 looks at entry 20; a place of 5120 there,
                        // luma sample 20, becomes 2560, chroma sample 10.
                        const place at = {places[x << x_shift].u >> x_shift, places[x << x_shift].v >> y_shift};
                        to.row(y)[x] = cubic ? sample<true>(source, at) : sample<false>(source, at);
                    }
                }
            });
    });
}

int perspective_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<perspective_priv>();
    // No corner has a usable default, so anything but all nine values is refused.
    if (vf_read_arguments(vf, args,
                          {&p.x[0], &p.y[0], &p.x[1], &p.y[1], &p.x[2], &p.y[2], &p.x[3], &p.y[3], &p.cubic}) != 9)
        return vf_refuse(vf, "it needs four corners and the kind of interpolation");
    vf.query_format = vf_accepts_three_planes<>;
    vf.config = perspective_config;
    vf.put_image = perspective_put_image;
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_perspective = {"perspective correcture", "perspective", "", "",
                                              perspective_open,         nullptr};
