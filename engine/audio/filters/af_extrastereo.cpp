// Multiplies the difference between left and right. extrastereo=FACTOR
#include "engine/audio/filters/filter_support.h"

namespace {

// Pushes left and right away from their mean, in place, by a factor that control sets and play
// reads anew for each block. On reinit, control asks for 16-bit samples in two channels, which the
// frame access in play relies on. A factor of 1 leaves the sound as it is, and 0 makes both sides
// equal.
struct extrastereo_priv {
    float factor = 2.5;
};

int control(af_instance_t& af, unsigned command, void* argument) {
    float& factor = af.setup.get<extrastereo_priv>().factor;
    switch (command) {
        case AF_CONTROL_REINIT:
            return af_work_in(af, argument, AF_FORMAT_S16_NE, 2);
        case AF_CONTROL_COMMAND_LINE:
            factor = 0;
            af_read_arguments(af, argument, {&factor});
            return AF_OK;
        case AF_CONTROL_ES_MUL:
        case AF_CONTROL_ES_MUL | AF_CONTROL_GET:
            return af_set_or_get(command, argument, factor);
    }
    return AF_UNKNOWN;
}

af_data_t* play(af_instance_t& af, af_data_t* data) {
    const float factor = af.setup.get<extrastereo_priv>().factor;
    return af_each_frame<int16_t>(data, [&](int16_t* frame) {
        // Taken before the loop, which overwrites the frame. With 1000 and 600 at factor 2.5 the
        // mean is 800, so the sides become 800 + 500 = 1300 and 800 - 500 = 300.
        const int mean = (frame[0] + frame[1]) / 2;
        for (int16_t& sample : std::span(frame, 2))
            sample = af_to_16_bits(mean + double(std::trunc(float(sample - mean) * factor)));
    });
}

}  // namespace

extern const af_info_t af_info_extrastereo = {.info = "Increase difference between audio channels",
                                              .name = "extrastereo",
                                              .author = "",
                                              .comment = "",
                                              .flags = AF_FLAGS_NOT_REENTRANT,
                                              .open = af_open_with<extrastereo_priv, control, play>};
