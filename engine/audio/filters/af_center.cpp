// Makes a centre channel from left and right. center=CHANNEL
#include "engine/audio/filters/added_channel.h"

namespace {

struct center_priv {
    added_channel channel{"Center", 1};
};

// The get flag is masked off, so reading and setting the channel share one case and set_or_get()
// tells them apart.
int control(af_instance_t& af, unsigned command, void* argument) {
    added_channel& channel = af.setup.get<center_priv>().channel;
    switch (command & ~AF_CONTROL_GET) {
        case AF_CONTROL_REINIT:
            return channel.reinit(af, argument);
        case AF_CONTROL_COMMAND_LINE:
            // The argument is read straight into the stored number, so set() here judges a value
            // that is already in place.
            af_read_arguments(af, argument, {&channel.number});
            return channel.set(channel.number);
        case AF_CONTROL_CENTER_CH:
            return channel.set_or_get(command, argument);
    }
    return AF_UNKNOWN;
}

af_data_t* play(af_instance_t& af, af_data_t* data) {
    const int channel = af.setup.get<center_priv>().channel.number;
    // The number can change while sound is playing, and a block may then still lack that channel.
    // Writing to it would land in the next frame.
    if (channel >= data->nch) return data;  // until the chain is fitted anew
    // Replaces what the channel held. Halving keeps the result between the two inputs: 0.5 and 0.3
    // give 0.4.
    return af_each_frame<float>(data, [&](float* frame) { frame[channel] = (frame[0] + frame[1]) * 0.5f; });
}

}  // namespace

extern const af_info_t af_info_center = {.info = "Audio filter for adding a center channel",
                                         .name = "center",
                                         .author = "",
                                         .comment = "",
                                         .flags = AF_FLAGS_NOT_REENTRANT,
                                         .open = af_open_with<center_priv, control, play>};
