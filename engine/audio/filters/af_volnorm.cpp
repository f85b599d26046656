// Turns quiet sound up and loud sound down, towards a wanted level. Works on the block itself.
#include <algorithm>
#include <cmath>

#include "engine/audio/filters/filter_support.h"

namespace {

// The memory is counted in blocks, but the least needed for a judgement in samples of all channels
// together: 32000 are a third of a second of stereo at 48 kHz.
constexpr int NSAMPLES = 128, MIN_SAMPLE_SIZE = 32000;
constexpr float MUL_MIN = 0.1f, MUL_MAX = 5, SMOOTH_MUL = 0.06f, SMOOTH_LASTAVG = 0.06f;

struct volnorm_priv {
    // One less than the number in the arguments: 0 smooths the factor from block to block, 1
    // derives it from the remembered blocks.
    int method = 0;
    float mul = 1;
    float lastavg = 8191.75f;
    int idx = 0;
    struct {
        float avg = 0;
        int len = 0;
    } mem[NSAMPLES];
    // A quarter of full scale in each unit: 32767 / 4 and 2^31 / 4.
    float mid_s16 = 8191.75f, mid_float = 536870912.0f;  // wanted levels
};

// How loud samples of a type are, and what silence is among them. The levels of floats are those of 32-bit integers.
struct scale_t {
    float unit, silence;
};
constexpr scale_t scale_of(const int16_t*) {
    // Silence is a hundredth of full scale, here and for floats.
    return {1, 327.67f};
}
constexpr scale_t scale_of(const float*) {
    return {2147483648.0f, 21474836.47f};
}

int16_t scaled(int16_t sample, float mul) {
    // Clamped before the cast, as a float outside the range of the type has no defined conversion.
    return int16_t(std::clamp(mul * float(sample), -32768.0f, 32767.0f));
}
float scaled(float sample, float mul) {
    return sample * mul;
}

int control(af_instance_t& af, unsigned command, void* argument) {
    auto& s = af.setup.get<volnorm_priv>();
    switch (command) {
        case AF_CONTROL_REINIT: {
            if (!argument) return AF_ERROR;
            auto& in = *static_cast<af_data_t*>(argument);
            // 16-bit samples stay as they are; every other format is asked for as float.
            const bool s16 = in.format == AF_FORMAT_S16_NE;
            af.data.rate = in.rate;
            af.data.nch = in.nch;
            af.data.format = s16 ? AF_FORMAT_S16_NE : AF_FORMAT_FLOAT_NE;
            af.data.bps = s16 ? 2 : 4;
            return af_test_output(af, &in);
        }
        case AF_CONTROL_COMMAND_LINE: {
            int method = 0;
            float target = 0.25f;
            af_read_arguments(af, argument, {&method, &target});
            // An unknown method is refused before anything is stored, so the earlier settings
            // stay.
            if (method != 1 && method != 2) return AF_ERROR;
            s.method = method - 1;
            s.mid_s16 = 32767 * target;
            s.mid_float = 2147483648.0f * target;
            return AF_OK;
        }
    }
    return AF_UNKNOWN;
}

template <class Sample>
void normalize(volnorm_priv& s, Sample* samples, int count, float wanted) {
    if (count <= 0) return;
    const scale_t scale = scale_of(samples);
    double sum = 0;
    for (int i = 0; i < count; i++) sum += double(samples[i]) * samples[i];
    // The root of the mean square, brought to the unit of the wanted level: floats averaging 0.25
    // give 536870912. An empty block has returned already, so count isn't 0.
    const float average = float(std::sqrt(sum / count)) * scale.unit;

    if (s.method == 0) {
        // A silent block leaves the factor alone; otherwise pauses would drive it up to its limit.
        if (average > scale.silence) {
            const float needed = wanted / (average * s.mul);
            // Goes 6 % of the way in each block. With an average of 2048, a wanted 8191.75 and a
            // factor of 1, needed is about 4 and the new factor 0.94 + 0.24 = 1.18.
            s.mul = std::clamp((1 - SMOOTH_MUL) * s.mul + SMOOTH_MUL * needed, MUL_MIN, MUL_MAX);
        }
    } else {
        double weighted = 0, length = 0;
        // Blocks weigh by their length, so unused entries with length 0 don't count. The current
        // block isn't among them yet.
        for (const auto& block : s.mem) {
            weighted += double(block.avg) * block.len;
            length += block.len;
        }
        // The length is tested first, which also keeps the division from meeting 0. Until enough
        // is remembered the factor stays.
        if (length > MIN_SAMPLE_SIZE && weighted / length >= scale.silence) {
            s.mul = std::clamp(float(wanted / (weighted / length)), MUL_MIN, MUL_MAX);
        }
    }
    for (int i = 0; i < count; i++) samples[i] = scaled(samples[i], s.mul);

    // The level after scaling, computed rather than measured, so clipping doesn't show in it.
    const float result = s.mul * average;
    if (s.method == 0) {
        s.lastavg = (1 - SMOOTH_LASTAVG) * s.lastavg + SMOOTH_LASTAVG * result;
    } else {
        s.mem[s.idx] = {result, count};
        // After entry 127 comes 0 again, over the oldest block.
        s.idx = (s.idx + 1) % NSAMPLES;
    }
}

af_data_t* play(af_instance_t& af, af_data_t* data) {
    auto& s = af.setup.get<volnorm_priv>();
    if (af.data.format == AF_FORMAT_S16_NE) {
        normalize(s, reinterpret_cast<int16_t*>(data->audio), data->len / 2, s.mid_s16);
    } else if (af.data.format == AF_FORMAT_FLOAT_NE) {
        normalize(s, reinterpret_cast<float*>(data->audio), data->len / 4, s.mid_float);
    }
    return data;
}

}  // namespace

extern const af_info_t af_info_volnorm = {.info = "Volume normalizer filter",
                                          .name = "volnorm",
                                          .author = "",
                                          .comment = "",
                                          .flags = AF_FLAGS_NOT_REENTRANT,
                                          .open = af_open_with<volnorm_priv, control, play>};
