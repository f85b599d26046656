#include "engine/mpegaudio/layer12.h"

#include <array>
#include <cmath>

#include "engine/mpegaudio/allocation_tables.h"

namespace mpegaudio {
namespace {

// How one channel of one subband is coded.
struct coded_band {
    int levels = 0;      // none: silent
    float step[3] = {};  // between two levels, for each third of the frame
};

// The factor for an index is 2^(1 - index / 3). The table holds twice that, because levels from -1
// to 1 lie 2 / levels apart: index 3 with 3 levels gives 2 / 3.
float take_step(frame_bits& bits, int levels) {
    static const auto factors = [] {
        std::array<float, 64> table{};  // the last index silences
        for (size_t i = 0; i < 63; i++) table[i] = float(std::exp2(2 - double(i) / 3));
        return table;
    }();
    return factors[size_t(bits.take_bits(6))] / float(levels);
}

// From this subband on, both channels share their samples.
int joint_bound(const mp3_header& header) {
    return header.mode == 1 ? header.mode_extension * 4 + 4 : subbands;
}

const allocation_table& choose_table(const mp3_header& header) {
    if (header.low_rate) return alloc_4;
    // For each channel, in kbit/s: 192 in stereo counts as 96, which means alloc_0 at 48000 Hz and
    // alloc_1 at 44100 Hz.
    const int bitrate = header.bitrate / header.channels;
    if (bitrate <= 48) return header.samplerate == 32000 ? alloc_3 : alloc_2;
    return bitrate <= 80 || header.samplerate == 48000 ? alloc_0 : alloc_1;
}

// Seven levels take 3 bits, and codes 0 to 6 become -3 to 3. No levels take no bits and give 0,
// which decode_layer1 relies on for silent subbands.
int take_sample(frame_bits& bits, int levels) {
    return bits.take_bits(int(std::bit_width(unsigned(levels)))) - levels / 2;
}

template <int levels, int width>
std::array<int, 3> take_group(frame_bits& bits) {
    // One code holds three samples as digits to the base `levels`, the first one lowest. With 3
    // levels, 17 has the digits 2, 2, 1 and gives 1, 1, 0. Codes from 27 up stand for no triple
    // and become silence.
    const int code = bits.take_bits(width), zero = levels / 2;
    if (code >= levels * levels * levels) return {};
    return {code % levels - zero, code / levels % levels - zero, code / (levels * levels) - zero};
}

std::array<int, 3> take_triple(frame_bits& bits, int levels) {
    if (levels == 3) return take_group<3, 5>(bits);
    if (levels == 5) return take_group<5, 7>(bits);
    if (levels == 9) return take_group<9, 10>(bits);
    // Braces fix the order of the three reads from left to right; arguments of a function call
    // would not.
    return {take_sample(bits, levels), take_sample(bits, levels), take_sample(bits, levels)};
}

// Needs two passes, because the selectors of all subbands come before the first scale factor.
void take_layer2_steps(frame_bits& bits, int channels, coded_band (&bands)[subbands][2]) {
    int scfsi[subbands][2] = {};
    for (int band = 0; band < subbands; band++) {
        for (int channel = 0; channel < channels; channel++) {
            if (bands[band][channel].levels) scfsi[band][channel] = bits.take_bits(2);
        }
    }
    for (int band = 0; band < subbands; band++) {
        for (int channel = 0; channel < channels; channel++) {
            auto& [levels, step] = bands[band][channel];
            if (!levels) continue;
            const int shared = scfsi[band][channel];
            step[0] = take_step(bits, levels);
            // Selector 0 reads three factors, 1 shares the first between two thirds, 2 uses one
            // throughout, and 3 shares the second between the last two thirds.
            step[1] = shared == 1 || shared == 2 ? step[0] : take_step(bits, levels);
            step[2] = shared >= 2 ? step[1] : take_step(bits, levels);
        }
    }
}

}  // namespace

void decode_layer1(const mp3_header& header, frame_bits bits, subband_samples& out) {
    const int bound = joint_bound(header);
    coded_band bands[subbands][2];
    for (int band = 0; band < subbands; band++) {
        for (int channel = 0, allocation = 0; channel < header.channels; channel++) {
            // `allocation` outlives the turn of channel 0, so in shared subbands channel 1 takes
            // it over without reading.
            if (!channel || band < bound) allocation = bits.take_bits(4);
            // Allocation 1 gives (2 << 1) - 1 = 3 levels, and 0 leaves the subband silent.
            if (allocation) bands[band][channel].levels = (2 << allocation) - 1;
        }
    }
    for (auto& band : bands) {
        for (coded_band& coded : band) {
            if (coded.levels) coded.step[0] = take_step(bits, coded.levels);
        }
    }
    for (int slot = 0; slot < 12; slot++) {
        for (int band = 0; band < subbands; band++) {
            for (int channel = 0, sample = 0; channel < header.channels; channel++) {
                const coded_band& coded = bands[band][channel];
                if (!channel || band < bound) sample = take_sample(bits, coded.levels);
                // A shared sample is still scaled by each channel's own step.
                out[channel][slot][band] = float(sample) * coded.step[0];
            }
        }
    }
}

void decode_layer2(const mp3_header& header, frame_bits bits, subband_samples& out) {
    const int bound = joint_bound(header);
    auto [run, limit] = choose_table(header);
    coded_band bands[subbands][2];
    for (int band = 0; band < limit; band++) {
        // The runs follow each other by rising `end`, and no limit exceeds the last one, so `run`
        // stays inside its table.
        if (band == run->end) run++;
        for (int channel = 0, allocation = 0; channel < header.channels; channel++) {
            if (!channel || band < bound) allocation = bits.take_bits(run->width);
            bands[band][channel].levels = run->levels[allocation];
        }
    }
    take_layer2_steps(bits, header.channels, bands);
    for (int slot = 0; slot < most_slots; slot += 3) {
        for (int band = 0; band < limit; band++) {
            std::array<int, 3> triple{};
            for (int channel = 0; channel < header.channels; channel++) {
                const coded_band& coded = bands[band][channel];
                if (!coded.levels) continue;
                // Channel 1 reuses the triple in shared subbands. It has the same levels there, so
                // a triple has been read whenever this point is reached.
                if (!channel || band < bound) triple = take_triple(bits, coded.levels);
                // The steps change after 12 slots each: slots 12 to 23 use step[1].
                for (int i = 0; i < 3; i++) out[channel][slot + i][band] = float(triple[i]) * coded.step[slot / 12];
            }
        }
    }
}

}  // namespace mpegaudio
