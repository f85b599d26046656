#include "engine/mpegaudio/synthesis.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "engine/mpegaudio/synthesis_window.h"
#include "platform/decoding/vectorised.h"

namespace mpegaudio {
namespace {

struct synthesis_tables {
    alignas(32) float cosines[subbands][subbands];
    alignas(32) float window[512];  // scaled to 16 bits

    synthesis_tables() {
        for (int band = 0; band < subbands; band++) {
            for (int i = 0; i < subbands; i++)
                cosines[band][i] = float(std::cos(i * (2 * band + 1) * std::numbers::pi / 64));
        }
        for (int i = 0; i <= 256; i++) window[i] = float(window_taps[i]) / 2;
        for (int i = 1; i < 256; i++) window[512 - i] = i % 64 ? -window[i] : window[i];
    }
};

}  // namespace

// A plain product with a matrix fills the vector registers so well that a fast transform gains little.
VECTORISED void synthesise(synthesis& filter, const time_slot* slots, int count, int16_t* __restrict samples) {
    static const synthesis_tables tables;
    constexpr float rounder = 3 << 22;  // a sum with it has no bits left for a fraction
    for (int slot = 0; slot < count; slot++, samples += subbands) {
        float dct[subbands] = {};
        for (int band = 0; band < subbands; band++) {
            for (int i = 0; i < subbands; i++) dct[i] += slots[slot][band] * tables.cosines[band][i];
        }
        // The standard's 64 values are these 32, mirrored; number 16 is always zero.
        filter.newest = (filter.newest - 1) % 16;
        float* values = filter.history[filter.newest];
        for (int i = 0; i < 16; i++) values[i] = dct[16 + i];
        for (int i = 0; i < 32; i++) values[17 + i] = -dct[31 - i];
        for (int i = 0; i < 16; i++) values[48 + i] = -dct[i];

        float sums[subbands] = {};
        for (unsigned age = 0; age < 16; age++) {
            const float* half = filter.history[(filter.newest + age) % 16] + age % 2 * subbands;
            const float* window = tables.window + age * subbands;
            for (int i = 0; i < subbands; i++) sums[i] += half[i] * window[i];
        }
        for (int i = 0; i < subbands; i++)
            samples[i] = int16_t(int(std::min(32767.f, std::max(-32768.f, sums[i])) + rounder - rounder));
    }
}

}  // namespace mpegaudio
