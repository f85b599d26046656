// The frequency lines of layer III: Huffman decoding and dequantisation.
#pragma once
#include "engine/mpegaudio/side_info.h"

namespace mpegaudio {

struct spectrum {
    alignas(32) float lines[granule_lines] = {};
    int used = 0;  // the lines from here on are zero
};

// Reads up to the bit `end` into an empty spectrum. `mid_side` takes that coding's factor into the gain.
void III_dequantize_sample(frame_bits bits, size_t end, const granule_info_t& granule, const scale_factors& factors,
                           bool mid_side, spectrum& out);

}  // namespace mpegaudio
