// Joint stereo of layer III: from the coded channels to left and right.
#pragma once
#include "engine/mpegaudio/spectrum.h"

namespace mpegaudio {

inline bool has_mid_side(const mp3_header& header) {
    return header.mode == 1 && header.mode_extension & 2;
}
inline bool has_intensity(const mp3_header& header) {
    return header.mode == 1 && header.mode_extension & 1;
}

// `second` and `positions` are the side information and the scale factors of the second channel.
void undo_joint_stereo(const mp3_header& header, const granule_info_t& second, const scale_factors& positions,
                       spectrum& left, spectrum& right);

}  // namespace mpegaudio
