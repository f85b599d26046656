// Volume by channel, with clipping and a power meter. Works on the block itself.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "engine/audio/filters/filter_support.h"
#include "engine/base/mp_msg.h"

namespace {

struct volume_priv {
    int enable[AF_NCH];
    float pow[AF_NCH] = {};  // estimated power
    float max[AF_NCH] = {};  // largest power that came in
    float level[AF_NCH];
    // The weight of the newest sample when the estimate falls; worked out at reinit for the float
    // path.
    float time = 0;  // how fast the estimate forgets
    int soft = 0;    // clip gently
    int fast = 0;    // 16-bit samples and whole numbers
    volume_priv() {
        std::fill_n(enable, AF_NCH, 1);
        std::fill_n(level, AF_NCH, 1.0f);
    }
};

int reinit(af_instance_t& af, af_data_t& in) {
    auto& s = af.setup.get<volume_priv>();
    af.data.rate = in.rate;
    af.data.nch = in.nch;
    // Even a fast filter takes the float path when floats come in, which spares a conversion.
    if (s.fast && in.format != AF_FORMAT_FLOAT_NE) {
        af.data.format = AF_FORMAT_S16_NE;
        af.data.bps = 2;
    } else {
        const float t = 2 - std::cos(2 * std::numbers::pi_v<float> * 15 / float(in.rate));
        // The coefficient of a one-pole low-pass at 15 Hz. At 48 kHz it is about 0.00196, so a
        // peak fades over some 500 samples.
        s.time = 1 - (t - std::sqrt(t * t - 1));
        mp_msg(MSGT_AFILTER, MSGL_DBG2, "[volume] Forgetting factor = %0.5f\n", s.time);
        af.data.format = AF_FORMAT_FLOAT_NE;
        af.data.bps = 4;
    }
    return af_test_output(af, &in);
}

int control(af_instance_t& af, unsigned command, void* argument) {
    auto& s = af.setup.get<volume_priv>();
    auto* floats = static_cast<float*>(argument);
    auto* ints = static_cast<int*>(argument);
    switch (command) {
        case AF_CONTROL_REINIT:
            return argument ? reinit(af, *static_cast<af_data_t*>(argument)) : AF_ERROR;
        case AF_CONTROL_COMMAND_LINE: {
            float gain = 0, levels[AF_NCH];
            af_read_arguments(af, argument, {&gain, &s.soft});
            std::fill_n(levels, AF_NCH, gain);
            // One gain for all channels goes through the same command as levels from outside, and
            // so gets the same limits of -200 and 60 dB.
            return control(af, AF_CONTROL_VOLUME_LEVEL, levels);
        }
        case AF_CONTROL_POST_CREATE:
            s.fast = !(static_cast<af_cfg_t*>(argument)->force & AF_FORCE_FLOAT);
            return AF_OK;
        case AF_CONTROL_PRE_DESTROY:
            // The 16-bit path measures no power, so there would be nothing to tell.
            if (!s.fast) {
                float most = *std::max_element(s.max, s.max + AF_NCH);
                // Powers take a factor of 10 for decibels, while the levels, being amplitudes,
                // take 20.
                af_to_dB(1, &most, &most, 10);
                mp_msg(MSGT_AFILTER, MSGL_INFO, "[volume] The maximum volume was %0.2fdB \n", most);
            }
            return AF_OK;
        case AF_CONTROL_VOLUME_ON_OFF:
            // The caller's array must hold AF_NCH entries, however many channels are playing; the
            // same goes for levels and probes.
            std::copy_n(ints, AF_NCH, s.enable);
            return AF_OK;
        case AF_CONTROL_VOLUME_ON_OFF | AF_CONTROL_GET:
            std::copy_n(s.enable, AF_NCH, ints);
            return AF_OK;
        case AF_CONTROL_VOLUME_SOFTCLIP:
            s.soft = *ints;
            return AF_OK;
        case AF_CONTROL_VOLUME_SOFTCLIP | AF_CONTROL_GET:
            *ints = s.soft;
            return AF_OK;
        case AF_CONTROL_VOLUME_LEVEL:
            return af_from_dB(AF_NCH, floats, s.level, 20, -200, 60);
        case AF_CONTROL_VOLUME_LEVEL | AF_CONTROL_GET:
            return af_to_dB(AF_NCH, s.level, floats, 20);
        case AF_CONTROL_VOLUME_PROBE | AF_CONTROL_GET:
            return af_to_dB(AF_NCH, s.pow, floats, 10);
        case AF_CONTROL_VOLUME_PROBE_MAX | AF_CONTROL_GET:
            return af_to_dB(AF_NCH, s.max, floats, 10);
    }
    return AF_UNKNOWN;
}

void scale_s16(const volume_priv& s, int16_t* samples, int count, int nch) {
    for (int c = 0; c < nch; c++) {
        // A channel switched off isn't muted: it passes unchanged, without level, clipping or
        // metering.
        if (!s.enable[c]) continue;
        // The level becomes a whole number in 256ths, with 1.0 as 255: a sample of 10000 comes out
        // as 10000 * 255 >> 8 = 9960.
        const int level = int(255.0 * s.level[c]);
        for (int i = c; i < count; i += nch) {
            // Needs 64 bits: at 60 dB the level is about 255000, and times 32768 that is over 8
            // billion. The clamp comes before the cast, so loud samples stop at the limit instead
            // of wrapping round.
            samples[i] = int16_t(std::clamp(int64_t(samples[i]) * level >> 8, int64_t(-32768), int64_t(32767)));
        }
    }
}

void scale_float(volume_priv& s, float* samples, int count, int nch) {
    for (int c = 0; c < nch; c++) {
        if (!s.enable[c]) continue;
        for (int i = c; i < count; i += nch) {
            float x = samples[i];
            // Taken before the level is applied, unlike the running estimate below.
            s.max[c] = std::max(s.max[c], x * x);
            x *= s.level[c];
            const float power = x * x;
            // Rises at once with a louder sample but sinks slowly: from 1, with time at 0.00196,
            // one silent sample leaves 0.998.
            s.pow[c] = power > s.pow[c] ? power : (1 - s.time) * s.pow[c] + s.time * power;
            // The power above is that before clipping, so the meter can show more than full scale.
            samples[i] = s.soft ? af_softclip(x) : std::clamp(x, -1.0f, 1.0f);
        }
    }
}

af_data_t* play(af_instance_t& af, af_data_t* data) {
    auto& s = af.setup.get<volume_priv>();
    if (af.data.format == AF_FORMAT_S16_NE) {
        scale_s16(s, reinterpret_cast<int16_t*>(data->audio), data->len / 2, af.data.nch);
    } else {
        scale_float(s, reinterpret_cast<float*>(data->audio), data->len / 4, af.data.nch);
    }
    return data;
}

}  // namespace

extern const af_info_t af_info_volume = {.info = "Volume control audio filter",
                                         .name = "volume",
                                         .author = "",
                                         .comment = "",
                                         .flags = AF_FLAGS_NOT_REENTRANT,
                                         .open = af_open_with<volume_priv, control, play>};
