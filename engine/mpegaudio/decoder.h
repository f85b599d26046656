// Decodes the frames of one stream of MPEG-1, 2 or 2.5 audio, layers I to III. A new decoder has no past.
#pragma once
#include <span>
#include <vector>

#include "engine/mpegaudio/hybrid.h"

namespace mpegaudio {

enum class heard_channels { both, left, right };

class decoder {
  public:
    // Writes the header's number of samples, always as interleaved stereo. `frame` begins with the header and may be
    // cut short. What is damaged, or needs frames that weren't seen, becomes silence.
    void decode(const mp3_header& header, std::span<const uint8_t> frame, heard_channels heard, int16_t* samples);

  private:
    void do_layer3(const mp3_header& header, std::span<const uint8_t> body, subband_samples& out);

    std::vector<uint8_t> body_;       // of the frame, padded
    std::vector<uint8_t> main_data_;  // the bit reservoir
    overlap_t overlap_[2] = {};
    synthesis filters_[2];
};

}  // namespace mpegaudio
