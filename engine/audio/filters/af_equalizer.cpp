// Ten bands, an octave apart from 31 Hz on. equalizer=DB:DB:...
#include <numbers>

#include "engine/audio/filters/filter_support.h"
#include "engine/base/mp_msg.h"

namespace {

// Also the number of floats that a caller passes for one channel's gains.
constexpr int bands = 10;
constexpr double lowest_centre = 31.25, bandwidth = 1.2247449;

// The factors in a and b are shared by the channels, while each channel has its own history for
// each band. Only the first used_bands entries are in use.
struct equalizer_priv {
    float a[bands][2] = {}, b[bands][2] = {};
    float history[AF_NCH][bands][2] = {};
    float gains[AF_NCH][bands] = {};  // of the band that is added: 0 changes nothing
    int used_bands = 0;
    float output_gain = 1;
};

void set_gains(float* gains, const float* decibels) {
    // Turns decibels into the share of the band to add: 0 dB gives 0, 6 dB about 1, and -12 dB
    // about -0.75, which takes most of the band away.
    for (int k = 0; k < bands; k++) gains[k] = float(std::pow(10.0, std::clamp<double>(decibels[k], -12, 12) / 20) - 1);
}

void design(equalizer_priv& s, int rate) {
    s.used_bands = 0;
    // Centres double from 31.25 Hz up to 16000 Hz as long as the rate allows. At 8000 Hz the limit
    // is about 3636 Hz, so seven bands remain, the last at 2000 Hz.
    for (double centre = lowest_centre; s.used_bands < bands && centre <= rate / 2.2; centre *= 2) {
        const double angle = 2 * std::numbers::pi * centre / rate, slope = std::tan(angle * bandwidth / 2);
        // Stays between -1 and 1 while the slope is positive. At 36000 Hz the band at 16000 Hz
        // still passes the limit above, but its tangent has turned negative and c is about -1.33;
        // the loop further down drops it.
        const double c = (1 - slope) / (1 + slope);
        const int k = s.used_bands++;
        s.a[k][0] = float((1 + c) * std::cos(angle)), s.a[k][1] = float(-c);
        s.b[k][0] = float((1 - c) / 2), s.b[k][1] = -1.005f;
    }
    // A band that is wider than what the sample rate holds would swing up for ever.
    while (s.used_bands > 0 && std::abs(s.a[s.used_bands - 1][1]) >= 1) s.used_bands--;
    if (s.used_bands < bands)
        mp_msg(MSGT_AFILTER, MSGL_INFO, "[equalizer] Limiting the number of filters to %i due to low sample rate.\n",
               s.used_bands);
    float most = 0;
    // Looks at the gains of all channels, even of those that the sound doesn't have.
    for (const auto& channel : s.gains) most = std::max(most, std::ranges::max(channel));
    s.output_gain = most > 0 ? 0.1f + 20 * std::log10(most + 1) / 12 : 1;
}

int control(af_instance_t& af, unsigned command, void* argument) {
    auto& s = af.setup.get<equalizer_priv>();
    switch (command) {
        case AF_CONTROL_REINIT: {
            const int result = af_work_in(af, argument, AF_FORMAT_FLOAT_NE);
            // The bands depend on the rate, so they are designed only once the format has been
            // agreed on.
            if (result == AF_OK) design(s, af.data.rate);
            // Two frames, the length of the history, in bytes: 16 for stereo floats.
            af.delay = 2 * af.data.nch * af.data.bps;
            return result;
        }
        case AF_CONTROL_COMMAND_LINE: {
            float dB[bands] = {};
            af_read_arguments(af, argument,
                              {dB, dB + 1, dB + 2, dB + 3, dB + 4, dB + 5, dB + 6, dB + 7, dB + 8, dB + 9});
            // The command line sets the same ten gains for all channels; only the control below
            // tells channels apart.
            for (auto& channel : s.gains) set_gains(channel, dB);
            return AF_OK;
        }
        case AF_CONTROL_EQUALIZER_GAIN:
        case AF_CONTROL_EQUALIZER_GAIN | AF_CONTROL_GET: {
            // `arg` points to ten floats for the one channel. design() isn't run again, so new
            // gains are heard from the next block on, but used_bands and output_gain stay as the
            // last reinit left them.
            const auto& request = *static_cast<af_control_ext_t*>(argument);
            if (request.ch < 0 || request.ch >= AF_NCH) return AF_ERROR;
            auto* const decibels = static_cast<float*>(request.arg);
            if (command & AF_CONTROL_GET)
                std::ranges::transform(s.gains[request.ch], decibels,
                                       [](float gain) { return 20 * std::log10(gain + 1); });
            else
                set_gains(s.gains[request.ch], decibels);
            return AF_OK;
        }
    }
    return AF_UNKNOWN;
}

af_data_t* play(af_instance_t& af, af_data_t* data) {
    auto& s = af.setup.get<equalizer_priv>();
    return af_each_frame<float>(data, [&](float* frame) {
        for (int channel = 0; channel < data->nch; channel++) {
            float sample = frame[channel];
            for (int k = 0; k < s.used_bands; k++) {
                // References into the stored history, so each band carries on across blocks where
                // it left off.
                auto& [last, before] = s.history[channel][k];
                const float now = af_without_tiny(sample * s.b[k][0] + last * s.a[k][0] + before * s.a[k][1]);
                // The bands work in a row: each adds its share to the sample, and the next one
                // hears the result. With a gain of 0 the sample passes unchanged, but the history
                // still runs, so a later gain finds it up to date.
                sample += (now + before * s.b[k][1]) * s.gains[channel][k];
                // `before` has to take the old value first, or both would end up as `now`.
                before = last, last = now;
            }
            frame[channel] = sample * s.output_gain;
        }
    });
}

}  // namespace

extern const af_info_t af_info_equalizer = {.info = "Equalizer audio filter",
                                            .name = "equalizer",
                                            .author = "",
                                            .comment = "",
                                            .flags = AF_FLAGS_NOT_REENTRANT,
                                            .open = af_open_with<equalizer_priv, control, play>};
