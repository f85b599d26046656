// What a frame of layer III says about its granules, and their scale factors.
#pragma once
#include <array>
#include <span>

#include "engine/demux/headers/audio_headers.h"
#include "engine/mpegaudio/frame_bits.h"

namespace mpegaudio {

inline constexpr int granule_lines = 576, subband_lines = 18;
inline constexpr int short_block = 2;  // a block type
inline constexpr int no_window = 3;    // of a long band

// The lines under one scale factor. The three windows of short bands are interleaved.
struct band_t {
    int first, count, window;
    int step() const { return window == no_window ? 1 : 3; }
};

// One channel of one granule.
struct granule_info_t {
    int scfsi, part2_3_length, big_values, global_gain, scalefac_compress, block_type;
    bool mixed_block_flag, preflag, scalefac_scale, count1table_select;
    int table_select[3];
    int region_end[3];              // lines
    int subblock_gain[4];           // by window
    std::span<const band_t> bands;  // in the order of the stream
};

struct layer3_side_info_t {
    int main_data_begin;
    granule_info_t granules[2][2];  // by granule and channel
};

using scale_factors = std::array<uint8_t, 39>;  // by band

// False when it can't be right.
bool III_read_side_info(const mp3_header& header, frame_bits& bits, layer3_side_info_t& info);
// `factors` holds those of the frame's granule before, which may stay.
void III_get_scale_factors_1(frame_bits& bits, const granule_info_t& granule, scale_factors& factors);
// For the low sample rates. `positions`: this is the second channel of intensity stereo. Sets the preflag.
void III_get_scale_factors_lsf(frame_bits& bits, granule_info_t& granule, bool positions, scale_factors& factors);

}  // namespace mpegaudio
