// From the frequency lines of layer III to subband samples: alias reduction, inverse MDCT and overlap.
#pragma once
#include "engine/mpegaudio/spectrum.h"
#include "engine/mpegaudio/synthesis.h"

namespace mpegaudio {

// What a granule leaves to the next one of its channel.
using overlap_t = float[subband_lines][subbands];

// Writes 18 slots, and spoils the spectrum.
void transform_granule(const granule_info_t& granule, spectrum& in, overlap_t& overlap, time_slot* out);

}  // namespace mpegaudio
