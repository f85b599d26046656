// A chain of sound filters to play tones through.
#pragma once
#include <algorithm>
#include <cmath>
#include <complex>
#include <cstdint>
#include <numbers>

#include "engine/audio/af.h"

// It derives from the engine's stream, so a test can pass it to the af_ functions directly. The
// constructor sets what comes in, build() what has to come out, and play() needs a chain that was
// built.
struct chain : af_stream_t {
    chain(int rate, int nch, int format) { set(input, rate, nch, format), set(output, 0, 0, AF_FORMAT_NOT_SET); }
    ~chain() { af_uninit(this); }

    static void set(af_data_t& data, int rate, int nch, int format) {
        data = {.rate = rate, .nch = nch, .format = format};
        af_fix_parameters(&data);
    }
    bool build(int rate, int nch, int format) {
        set(output, rate, nch, format);
        return af_init(this) == 0;
    }
    std::string names() const {
        std::string result;
        for (const af_instance_t* af = first; af; af = af->next)
            result += (af == first ? "" : " ") + std::string(af->info->name);
        return result;
    }
    // Plays samples in blocks of an odd size.
    template <class Out, class In>
    std::vector<Out> play(std::vector<In> samples) {
        std::vector<Out> result;
        // With 1001 frames a block doesn't fit the round sizes that filters work in, and the last
        // block may be shorter.
        const size_t block = 1001 * size_t(input.nch);
        for (size_t i = 0; i < samples.size(); i += block) {
            af_data_t data = input;
            // The filters get this memory itself and not a copy. That is why play() takes its
            // samples by value: the caller's stay as they are even if a filter writes in place.
            data.audio = reinterpret_cast<uint8_t*>(&samples[i]);
            data.len = int(std::min(block, samples.size() - i) * sizeof(In));
            const af_data_t* out = af_play(this, &data);
            // A failure in any block drops what was played before it, so the caller sees an empty
            // result.
            if (!out) return {};
            // The output is copied before the next block is played. Out must fit the format given
            // to build(), as nothing here converts the bytes.
            const auto* first = reinterpret_cast<const Out*>(out->audio);
            result.insert(result.end(), first, first + out->len / sizeof(Out));
        }
        return result;
    }
};

inline std::vector<int16_t> sine(double frequency, int rate, int frames, int nch, double level = 0.5) {
    std::vector<int16_t> result;
    for (int i = 0; i < frames; i++) {
        const double value = 32767 * level * std::sin(2 * std::numbers::pi * frequency * i / rate);
        result.insert(result.end(), size_t(nch), int16_t(std::lround(value)));
    }
    return result;
}

// How strong a tone is in the middle of a channel, as a part of full scale.
inline double tone(const std::vector<int16_t>& samples, int nch, int channel, int rate, double frequency) {
    std::complex<double> sum;
    // The middle half is measured, at most half a second, to keep clear of the start and the end:
    // of 48000 frames these are 24000 from frame 12000 on.
    const size_t frames = samples.size() / nch, count = std::min(frames / 2, size_t(rate) / 2);
    for (size_t i = 0; i < count; i++) {
        // The window fades both ends out, so a tone needn't fit in whole periods. Its mean is 1
        // and leaves the level as it is.
        const double window = 1 - std::cos(2 * std::numbers::pi * double(i) / double(count));
        sum += window * samples[(frames / 4 + i) * nch + channel] *
               std::polar(1.0, -2 * std::numbers::pi * frequency * double(i) / rate);
    }
    // A sine with peak A contributes A / 2 to the mean, hence the factor 2.
    return 2 * std::abs(sum) / double(count) / 32768;
}
