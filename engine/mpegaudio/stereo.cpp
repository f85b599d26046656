#include "engine/mpegaudio/stereo.h"

#include <cmath>
#include <numbers>
#include <utility>

namespace mpegaudio {
namespace {

// From these positions on, a band stays as it is.
constexpr int no_position = 7, no_position_lsf = 16;

// Of left and right.
std::pair<double, double> shares_at(int position, const mp3_header& header, const granule_info_t& second) {
    if (header.low_rate) {
        const double share = std::exp2(-((position + 1) / 2) * (second.scalefac_compress & 1 ? 0.5 : 0.25));
        return position & 1 ? std::pair(share, 1.0) : std::pair(1.0, share);
    }
    const double ratio = std::tan(position * std::numbers::pi / 12);
    return {ratio / (1 + ratio), 1 / (1 + ratio)};
}

// Intensity stereo holds for the bands above the last sound of the second channel, window by window.
uint64_t find_intensity_bands(std::span<const band_t> bands, const spectrum& right) {
    uint64_t found = 0;
    bool sounds[4] = {};
    for (size_t index = bands.size(); index--;) {
        const band_t& band = bands[index];
        for (int i = 0; i < band.count; i++) {
            if (right.lines[band.first + i * band.step()] != 0) sounds[band.window] = sounds[no_window] = true;
        }
        if (!sounds[band.window]) found |= uint64_t(1) << index;
    }
    return found;
}

}  // namespace

void undo_joint_stereo(const mp3_header& header, const granule_info_t& second, const scale_factors& positions,
                       spectrum& left, spectrum& right) {
    if (!has_mid_side(header) && !has_intensity(header)) return;
    const uint64_t intensity_bands = has_intensity(header) ? find_intensity_bands(second.bands, right) : 0;
    const int used = left.used = right.used = std::max(left.used, right.used);
    if (has_mid_side(header)) {
        for (int i = 0; i < used; i++) {
            const float mid = left.lines[i], side = right.lines[i];
            left.lines[i] = mid + side;
            right.lines[i] = mid - side;
        }
    }
    const double gain = has_mid_side(header) ? std::numbers::sqrt2 : 1;  // takes back what mid and side were given
    for (size_t index = 0; intensity_bands >> index; index++) {
        if (!(intensity_bands >> index & 1)) continue;
        const band_t& band = second.bands[index];
        const size_t step = size_t(band.step());
        // The highest band has no position of its own.
        const int position = positions[index + step < second.bands.size() ? index : index - step];
        if (position >= (header.low_rate ? no_position_lsf : no_position)) continue;
        const auto [left_share, right_share] = shares_at(position, header, second);
        for (int i = 0, line = band.first; i < band.count; i++, line += band.step()) {
            right.lines[line] = float(left.lines[line] * gain * right_share);
            left.lines[line] = float(left.lines[line] * gain * left_share);
        }
    }
}

}  // namespace mpegaudio
