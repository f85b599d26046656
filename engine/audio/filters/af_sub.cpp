// Makes a channel for a subwoofer from the low tones of left and right. sub=HZ:CHANNEL
#include "engine/audio/filter_design.h"
#include "engine/audio/filters/added_channel.h"

namespace {

// A Butterworth low-pass of the fourth order, in two sections.
constexpr float numerator[3] = {1, 0, 0}, denominators[2][3] = {{1, 0.765367f, 1}, {1, 1.847759f, 1}};

struct sub_priv {
    added_channel channel{"Subwoofer", 5};
    float cut_off = 60, gain = 1;
    // The coefficients are worked out at a reinit from the cut-off of that moment. Each section
    // has a row of four, two for feedback and two for output, and keeps its last two inner values
    // from block to block.
    float coefficients[2][4] = {}, history[2][2] = {};
};

int set_cut_off(sub_priv& s, float hertz) {
    // Written as a negation so that a NaN, which fails both comparisons, is turned away too. The
    // field keeps its old value then.
    if (!(hertz >= 20 && hertz <= 300)) {
        mp_msg(MSGT_AFILTER, MSGL_ERR, "[sub] Cutoff frequency must be between 20Hz and 300Hz current value is %0.2f\n",
               double(hertz));
        return AF_ERROR;
    }
    s.cut_off = hertz;
    return AF_OK;
}

int control(af_instance_t& af, unsigned command, void* argument) {
    auto& s = af.setup.get<sub_priv>();
    switch (command & ~AF_CONTROL_GET) {
        case AF_CONTROL_REINIT: {
            const int result = s.channel.reinit(af, argument);
            // Both sections get a pointer to this one gain, so it must begin at 1 rather than at
            // what the last reinit left there.
            s.gain = 1;
            for (int i = 0; i < 2; i++)
                if (af_filter_szxform(numerator, denominators[i], 1, s.cut_off, float(af.data.rate), &s.gain,
                                      s.coefficients[i]))
                    return AF_ERROR;
            return result;
        }
        case AF_CONTROL_COMMAND_LINE:
            af_read_arguments(af, argument, {&s.cut_off, &s.channel.number});
            // The channel is checked first; a bad one ends the matter before the cut-off is looked
            // at.
            return s.channel.set(s.channel.number) == AF_OK ? set_cut_off(s, s.cut_off) : AF_ERROR;
        case AF_CONTROL_SUB_CH:
            return s.channel.set_or_get(command, argument);
        case AF_CONTROL_SUB_FC:
            return command & AF_CONTROL_GET ? af_set_or_get(command, argument, s.cut_off)
                                            : set_cut_off(s, *static_cast<float*>(argument));
    }
    return AF_UNKNOWN;
}

af_data_t* play(af_instance_t& af, af_data_t* data) {
    auto& s = af.setup.get<sub_priv>();
    // The block may still have too few channels, and writing would then land in the next frame or
    // behind the block.
    if (s.channel.number >= data->nch) return data;  // until the chain is fitted anew
    return af_each_frame<float>(data, [&](float* frame) {
        // Half the sum of left and right, so two equal channels of 0.8 go in as 0.8, times the
        // gain from the design.
        float sample = s.gain * 0.5f * (frame[0] + frame[1]);
        for (int i = 0; i < 2; i++) {
            const float* const c = s.coefficients[i];
            auto& [last, before] = s.history[i];
            // Feedback comes first, then the output from the new value and the two old ones; the
            // history may move on only after both. The output of the first section is the input of
            // the second.
            const float now = af_without_tiny(sample - last * c[0] - before * c[1]);
            sample = now + last * c[2] + before * c[3];
            before = last, last = now;
        }
        // Whatever the channel held before is replaced.
        frame[s.channel.number] = sample;
    });
}

}  // namespace

extern const af_info_t af_info_sub = {.info = "Audio filter for adding a sub-base channel",
                                      .name = "sub",
                                      .author = "",
                                      .comment = "",
                                      .flags = AF_FLAGS_NOT_REENTRANT,
                                      .open = af_open_with<sub_priv, control, play>};
