// The polyphase filterbank, the last stage of all three layers.
#pragma once
#include <cstdint>

namespace mpegaudio {

inline constexpr int subbands = 32, most_slots = 36;
using time_slot = float[subbands];
using subband_samples = time_slot[2][most_slots];  // of a frame, by channel

// The filter of one channel.
struct synthesis {
    alignas(32) float history[16][2 * subbands] = {};
    unsigned newest = 0;
};

// Gives 32 samples for each slot, rounded and saturated.
void synthesise(synthesis& filter, const time_slot* slots, int count, int16_t* samples);

}  // namespace mpegaudio
