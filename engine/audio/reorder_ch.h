// Sources, files and filters each have their own order of the channels; this puts interleaved samples from one into
// another, in place.
#pragma once
#include <cstdint>

enum channel_layout_id {
    AF_CHANNEL_LAYOUT_ENGINE = 0,  // front left, front right, rear left, rear right, centre, low frequencies, sides
    AF_CHANNEL_LAYOUT_WAVE = 2,    // fronts, centre, low frequencies, rears, sides
    AF_CHANNEL_LAYOUT_LAVC = 3     // the same
};

// `samples` counts single samples. Other than 5, 6 or 8 channels stay as they are.
void reorder_channel_nch(void* buffer, int from, int to, int channels, int samples, int sample_size);
void reorder_channel(void* buffer, int from_code, int to_code, int samples, int sample_size);
