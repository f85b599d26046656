// The dark rim that keeps white letters readable on any picture.
#include <algorithm>
#include <cmath>
#include <numeric>

#include "engine/subtitles/osd/font.h"

namespace {

// The four straight neighbours count in full and the diagonal ones by half: a lone pixel of 200
// gives 200 beside it and 100 at its corners. Pixels on the border are not written and keep the
// copy that make_outline() put there.
void widen_by_one(osd_planes& glyph) {
    for (int y = 1; y + 1 < glyph.h; y++) {
        for (int x = 1; x + 1 < glyph.w; x++) {
            const auto near = [&](int dx, int dy) { return glyph.brightness[glyph.at(x + dx, y + dy)]; };
            const int straight = near(0, 0) + near(-1, 0) + near(1, 0) + near(0, -1) + near(0, 1);
            const int diagonal = near(-1, -1) + near(1, -1) + near(-1, 1) + near(1, 1);
            glyph.transparency[glyph.at(x, y)] = uint8_t(std::min(straight + diagonal / 2, 255));
        }
    }
}

// Each pixel spreads over a disc with a soft edge.
void widen(osd_planes& glyph, double thickness, int radius) {
    for (int dy = -radius; dy <= radius; dy++) {
        for (int dx = -radius; dx <= radius; dx++) {
            // Full weight up to the thickness, then a fall to 0 within one pixel. With thickness
            // 2.5, distance 2 weighs 256, distance 3 weighs 128 and distance 3.5 nothing.
            const int weight = int(std::clamp(thickness + 1 - std::hypot(dx, dy), 0.0, 1.0) * 256 + 0.5);
            // The bounds keep the source pixel at x - dx, y - dy inside the planes.
            for (int y = std::max(dy, 0); y < glyph.h + std::min(dy, 0); y++) {
                for (int x = std::max(dx, 0); x < glyph.w + std::min(dx, 0); x++) {
                    uint8_t& cover = glyph.transparency[glyph.at(x, y)];
                    // The strongest contribution wins instead of a sum, so overlapping discs do
                    // not add up and the order of the loops does not matter.
                    cover = std::max(cover, uint8_t((glyph.brightness[glyph.at(x - dx, y - dy)] * weight + 128) >> 8));
                }
            }
        }
    }
}

// A bell of whole numbers, as high as it can be while they add up to at most 256.
std::vector<int> gaussian_taps(double radius) {
    const int reach = int(std::ceil(radius));
    // Makes the bell fall to 1/16 at the distance `radius`. The radius must not be 0, which
    // make_outline() sees to.
    const double steepness = std::log(1.0 / 256) / (2 * radius * radius);
    const auto taps_of = [&](double height) {
        std::vector<int> taps;
        for (int i = -reach; i <= reach; i++) taps.push_back(int(std::exp(steepness * i * i) * height + 0.5));
        return taps;
    };
    // Halves the step and keeps each one that leaves the sum within 256. Radius 1 ends with the
    // taps 14, 228, 14.
    double height = 0;
    for (double step = 256; step > 1e-6; step /= 2) {
        const std::vector<int> taps = taps_of(height + step);
        if (std::accumulate(taps.begin(), taps.end(), 0) <= 256) height += step;
    }
    return taps_of(height);
}

void blur_along(osd_planes& glyph, const std::vector<int>& taps, int dx, int dy) {
    const int reach = int(taps.size() / 2);
    // Reads from a copy, or pixels already blurred would flow into the next ones.
    const std::vector<uint8_t> sharp = glyph.transparency;
    for (int y = 0; y < glyph.h; y++) {
        for (int x = 0; x < glyph.w; x++) {
            // The 128 rounds to nearest. As the taps add up to at most 256, the result stays
            // within 255; what lies outside the planes counts as 0.
            int sum = 128;
            for (int i = -reach; i <= reach; i++) {
                const int column = x + i * dx, row = y + i * dy;
                if (column >= 0 && column < glyph.w && row >= 0 && row < glyph.h)
                    sum += sharp[glyph.at(column, row)] * taps[size_t(i + reach)];
            }
            glyph.transparency[glyph.at(x, y)] = uint8_t(sum >> 8);
        }
    }
}

}  // namespace

// The coverage starts as the brightness, which is what remains at thickness 0. A thickness above 0
// and up to 1 takes the simple way, so 0.3 and 1 look alike.
void make_outline(osd_planes& glyph, float thickness, float blur_radius) {
    glyph.transparency = glyph.brightness;
    const int radius = int(std::ceil(thickness));
    if (radius == 1) widen_by_one(glyph);
    if (radius > 1) widen(glyph, thickness, radius);
    if (blur_radius < 0.01f) return;
    const std::vector<int> taps = gaussian_taps(blur_radius);
    // A bell can be blurred along rows and then columns with the same result, up to rounding, as
    // in one go over the square, at far less cost.
    blur_along(glyph, taps, 1, 0);
    blur_along(glyph, taps, 0, 1);
}

void coverage_to_transparency(osd_planes& glyph, float factor) {
    const int darkness = int(factor * 256);
    for (size_t i = 0; i < glyph.transparency.size(); i++) {
        // Never leaves more than 255 minus the brightness, so that the blenders' sum cannot
        // overflow. With factor 0.75, full coverage under a black pixel leaves 64.
        const int left = std::min(255 - (glyph.transparency[i] * darkness >> 8), 255 - glyph.brightness[i]);
        // To the blenders 0 means untouched, so nearly clear pixels become 0 and fully covered
        // ones 1.
        glyph.transparency[i] = uint8_t(left >= 252 ? 0 : std::max(left, 1));
    }
}
