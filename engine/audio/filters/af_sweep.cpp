// Replaces the sound with a tone that rises again and again. sweep=SPEED
#include "engine/audio/filters/filter_support.h"

namespace {

struct sweep_priv {
    // The step is what the phase gains per frame. At 0 the phase stays 0 and the output is
    // silence.
    double phase = 0, step = 0;
};

int control(af_instance_t& af, unsigned command, void* argument) {
    if (command == AF_CONTROL_REINIT) return af_work_in(af, argument, AF_FORMAT_S16_NE);
    if (command != AF_CONTROL_COMMAND_LINE) return AF_UNKNOWN;
    af_read_arguments(af, argument, {&af.setup.get<sweep_priv>().step});
    return AF_OK;
}

af_data_t* play(af_instance_t& af, af_data_t* data) {
    auto& s = af.setup.get<sweep_priv>();
    return af_each_frame<int16_t>(data, [&](int16_t* frame) {
        // The phase is squared, so equal steps make the tone rise steadily. All channels get the
        // same value.
        std::fill_n(frame, data->nch, int16_t(std::sin(s.phase * s.phase) * 32000));
        s.phase += s.step;
        // The angle grows by about 2 * step * phase per frame; at pi the tone reaches half the
        // sample rate, so it starts over. A step of 0.001 gets there at phase 1571, after some 33
        // s at 48 kHz.
        if (2 * s.step * s.phase >= 3.141592) s.phase = 0;
    });
}

}  // namespace

extern const af_info_t af_info_sweep = {.info = "sine sweep",
                                        .name = "sweep",
                                        .author = "",
                                        .comment = "",
                                        .flags = AF_FLAGS_REENTRANT,
                                        .open = af_open_with<sweep_priv, control, play>};
