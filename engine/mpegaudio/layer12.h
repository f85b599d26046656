// Layers I and II: from the bits behind header and CRC to subband samples. Frames don't depend on each other.
#pragma once
#include "engine/demux/headers/audio_headers.h"
#include "engine/mpegaudio/frame_bits.h"
#include "engine/mpegaudio/synthesis.h"

namespace mpegaudio {

// `out` must be zero: subbands without bits aren't written.
void decode_layer1(const mp3_header& header, frame_bits bits, subband_samples& out);
void decode_layer2(const mp3_header& header, frame_bits bits, subband_samples& out);

}  // namespace mpegaudio
