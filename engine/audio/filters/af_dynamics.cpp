// "comp" and "gate" keep the settings of a compressor and of a noise gate, but leave the sound as it is.
#include <array>

#include "engine/audio/filters/filter_support.h"
#include "engine/base/mp_msg.h"

namespace {

template <class Value>
using per_channel = std::array<Value, AF_NCH>;

// One entry per channel. Times are stored as samples, counted at the rate in force when they were
// set. The last array means a ratio to "comp" and a range in decibels to "gate".
struct dynamics_priv {
    per_channel<int> on{}, attack{}, release{};  // samples
    per_channel<float> threshold{}, ratio_or_range{};
};

// One helper for both directions: with the get flag the stored levels are converted out to the
// caller, otherwise the caller's decibels are converted in, within the limits. `argument` must
// point to AF_NCH floats either way.
int decibels(unsigned command, void* argument, per_channel<float>& levels, float lowest, float highest) {
    auto* const outside = static_cast<float*>(argument);
    return command & AF_CONTROL_GET ? af_to_dB(AF_NCH, levels.data(), outside, 20)
                                    : af_from_dB(AF_NCH, outside, levels.data(), 20, lowest, highest);
}

// The same scheme for times. The rate is needed both ways, so it has to be known from a reinit
// first.
int milliseconds(unsigned command, void* argument, per_channel<int>& samples, int rate, float shortest, float longest) {
    auto* const outside = static_cast<float*>(argument);
    return command & AF_CONTROL_GET ? af_to_ms(AF_NCH, samples.data(), outside, rate)
                                    : af_from_ms(AF_NCH, outside, samples.data(), rate, shortest, longest);
}

// The five settings of each have codes in a row, from that of its switch on.
template <unsigned Switch>
int control(af_instance_t& af, unsigned command, void* argument) {
    auto& s = af.setup.get<dynamics_priv>();
    // Asks for floats, although play() doesn't touch them.
    if (command == AF_CONTROL_REINIT) return af_work_in(af, argument, AF_FORMAT_FLOAT_NE);
    if (command == AF_CONTROL_COMMAND_LINE) {
        // Arguments only earn a warning; AF_OK lets the filter be used all the same.
        mp_msg(MSGT_AFILTER, MSGL_WARN, "[%s] Takes no arguments.\n", af.info->name);
        return AF_OK;
    }
    // Shifts the codes of either filter onto those of the compressor, so that one list of cases
    // serves both: Switch itself always becomes AF_CONTROL_COMP_ON_OFF, and the code after it the
    // next one. The sum is unsigned, so a command below Switch wraps round without trouble.
    switch ((command & ~AF_CONTROL_GET) - Switch + AF_CONTROL_COMP_ON_OFF) {
        case AF_CONTROL_COMP_ON_OFF:
            return af_set_or_get(command, argument, s.on);
        case AF_CONTROL_COMP_THRESH:
            return decibels(command, argument, s.threshold, -60, -1);
        case AF_CONTROL_COMP_ATTACK:
            return milliseconds(command, argument, s.attack, af.data.rate, 0.1f, 500);
        case AF_CONTROL_COMP_RELEASE:
            return milliseconds(command, argument, s.release, af.data.rate, 10, 3000);
        case AF_CONTROL_COMP_RATIO:
            // The fifth code is where the two part: the gate converts decibels, the compressor
            // stores plain numbers.
            if (Switch == AF_CONTROL_GATE_ON_OFF) return decibels(command, argument, s.ratio_or_range, 0, 100);
            af_set_or_get(command, argument, s.ratio_or_range);
            if (command & AF_CONTROL_GET) return AF_OK;
            // The ratios were copied in unchecked, so they are limited afterwards: 0.5 becomes 1
            // and 20 becomes 10. A get has already returned above.
            for (float& ratio : s.ratio_or_range) ratio = std::clamp(ratio, 1.0f, 10.0f);
            return AF_OK;
    }
    return AF_UNKNOWN;
}

af_data_t* play(af_instance_t&, af_data_t* data) {
    return data;
}

}  // namespace

extern const af_info_t af_info_comp = {.info = "Compressor/expander audio filter",
                                       .name = "comp",
                                       .author = "",
                                       .comment = "",
                                       .flags = AF_FLAGS_NOT_REENTRANT,
                                       .open = af_open_with<dynamics_priv, control<AF_CONTROL_COMP_ON_OFF>, play>};
// The same code as "comp", built with the other first code.
extern const af_info_t af_info_gate = {.info = "Noise gate audio filter",
                                       .name = "gate",
                                       .author = "",
                                       .comment = "",
                                       .flags = AF_FLAGS_NOT_REENTRANT,
                                       .open = af_open_with<dynamics_priv, control<AF_CONTROL_GATE_ON_OFF>, play>};
