// Blurs within shapes: a neighbour counts the less the further away it is, and the more its brightness differs.
// sab=RADIUS:PRE_FILTER_RADIUS:STRENGTH, and the same again for the colours if they are to differ
#include <array>

#include "engine/video/bands.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/filters/smoothing/gaussian_blur.h"
#include "engine/video/vf.h"
#include "platform/decoding/vectorised.h"

namespace {

// The arguments for luma or for both chroma planes, in the order in which they are given.
struct plane_settings {
    float radius = 0, pre_filter_radius = 0, strength = 0;
};

// Made by `prepare` for one plane size. A neighbour's weight is the product of its horizontal,
// vertical and brightness weights, the last of them in 1/4096.
struct kernel {
    gaussian_blur pre_filter;            // brightness is compared without its noise
    std::vector<double> by_distance;     // along one axis
    std::array<int, 512> by_difference;  // 256 is none
};

// Both buffers serve one plane after another, so a plane must be finished before the next one is
// taken.
struct sab_priv {
    plane_settings settings[2];  // luma, chroma
    kernel kernels[2];
    plane_buffer source, brightness;
};

// Called for each new size, because the radius is limited by the plane and the pre-filter is made
// for its dimensions. False means that the pre-filter couldn't be made.
bool prepare(kernel& k, const plane_settings& settings, plane_view size) {
    k.by_distance = gaussian_weights(limited_radius(settings.radius, size.w, size.h), 3);
    // The cap on the strength keeps the bell from growing without bound.
    const std::vector<double> bell = gaussian_weights(std::min(settings.strength, 1e5f), 5);
    for (size_t i = 0, middle = bell.size() / 2; i < k.by_difference.size(); i++) {
        // Below the start of the bell this wraps round to a huge number, so one comparison catches
        // both ends. With 11 weights, `middle` is 5: entry 256 gets 4096, while entries 250 and
        // 262 fall outside and get 0.
        const size_t place = middle + i - 256;
        k.by_difference[i] = place < bell.size() ? int(bell[place] / bell[middle] * 4096 + 0.5) : 0;
    }
    return k.pre_filter.prepare(size.w, size.h, settings.pre_filter_radius, 1, SWS_POINT);
}

// The mirror stands on the first row and column, and behind the last.
void take_with_margin(plane_buffer& buffer, plane_view from, int margin) {
    buffer.take_mirrored(from, margin + 1);
    const plane_view to = buffer.view();
    // Columns come first, including those of the rows below the picture. The rows copied upwards
    // afterwards take their side margins along, which fills the corners. Column -1 equals column
    // 1, and row -2 equals row 2.
    for (int y = 0; y < to.h + margin; y++)
        for (int x = 1; x <= margin; x++) to.row(y)[-x] = to.row(y)[x];
    for (int y = 1; y <= margin; y++) std::copy_n(to.row(y) - margin, to.w + 2 * margin, to.row(-y) - margin);
}

VECTORISED void add_neighbours(const uint8_t* samples, const uint8_t* brightness, const uint8_t* own_brightness,
                               const int* by_difference, unsigned by_distance, int count, unsigned* __restrict sums,
                               unsigned* __restrict weights) {
    for (int x = 0; x < count; x++) {
        // Two bytes differ by -255 to 255, so the index stays within 1 to 511. The difference is
        // taken from the pre-filtered brightness, but the sample that is added is the unfiltered
        // one.
        const unsigned weight = unsigned(by_difference[256 + own_brightness[x] - brightness[x]]) * by_distance;
        sums[x] += samples[x] * weight;
        weights[x] += weight;
    }
}

// Goes through the neighbours' positions outside and the samples of a row inside, so each pass
// adds one shifted row to the sums. It reads `reach` rows and columns beyond the plane, which
// take_with_margin has filled.
void filter_band(const kernel& k, plane_view to, plane_view from, plane_view brightness, int first, int end) {
    const int reach = int(k.by_distance.size() / 2);
    // Points to the middle weight, so that it can be indexed from -reach to reach.
    const double* const bell = &k.by_distance[size_t(reach)];
    std::vector<unsigned> sums, weights;
    for (int y = first; y < end; y++) {
        sums.assign(size_t(to.w), 0);
        weights.assign(size_t(to.w), 0);
        for (int dy = -reach; dy <= reach; dy++) {
            for (int dx = -reach; dx <= reach; dx++) {
                // In 1/1024, rounded. Corners of the square that come to less than half a unit are
                // skipped.
                const auto by_distance = unsigned(bell[dx] * bell[dy] * 1024 + 0.5);
                if (!by_distance) continue;
                add_neighbours(from.row(y + dy) + dx, brightness.row(y + dy) + dx, brightness.row(y),
                               k.by_difference.data(), by_distance, to.w, sums.data(), weights.data());
            }
        }
        // Division by the weights actually gathered keeps the brightness right where neighbours
        // were left out. If the distance weights have all rounded to 0, the sample stays as it
        // was.
        for (size_t x = 0; x < sums.size(); x++)
            to.row(y)[x] = weights[x] ? uint8_t((sums[x] + weights[x] / 2) / weights[x]) : from.row(y)[x];
    }
}

int sab_config(vf_instance_t& vf, int w, int h, int d_width, int d_height, unsigned flags, uint32_t fmt) {
    auto& p = vf.priv.get<sab_priv>();
    for (int i = 0; i < 2; i++)
        if (!prepare(p.kernels[i], p.settings[i], plane_size(fmt, i, w, h)))
            return vf_refuse(vf, "the scaler can't blur so");
    return vf_next_config(vf, w, h, d_width, d_height, flags, fmt);
}

int sab_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<sab_priv>();
    return vf_filter_planes(vf, mpi, pts, [&](plane_view to, plane_view from, int plane) {
        kernel& k = p.kernels[plane > 0];
        const int reach = int(k.by_distance.size() / 2);
        take_with_margin(p.source, from, reach);
        // Needs the same margin as the source, since both are read at the same shifted places.
        take_with_margin(p.brightness, k.pre_filter.of(from), reach);
        const plane_view source = p.source.view(), brightness = p.brightness.view();
        for_each_band(to.h, 1, [&](int first, int end) { filter_band(k, to, source, brightness, first, end); });
    });
}

int sab_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<sab_priv>();
    auto& [luma, chroma] = p.settings;
    const int count = vf_read_arguments(vf, args,
                                        {&luma.radius, &luma.pre_filter_radius, &luma.strength, &chroma.radius,
                                         &chroma.pre_filter_radius, &chroma.strength});
    // Any other count would leave a group of settings half filled.
    if (count != 3 && count != 6) return vf_refuse(vf, "it needs two radii and a strength, once or twice");
    if (count == 3) chroma = luma;
    for (const plane_settings& settings : p.settings)
        if (std::min({settings.radius, settings.pre_filter_radius, settings.strength}) < 0)
            return vf_refuse(vf, "no value can be negative");
    vf.query_format = vf_accepts_three_planes<>;
    vf.config = sab_config;
    vf.put_image = sab_put_image;
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_sab = {"shape adaptive blur", "sab", "", "", sab_open, nullptr};
