// Takes out what left and right have in common, which is mostly the voice.
#include "engine/audio/filters/filter_support.h"

namespace {

// Writes the scaled difference of the first two channels to both of them, in place, so that what
// they share cancels; control asks for float samples.
struct karaoke_priv {};

int control(af_instance_t& af, unsigned command, void* argument) {
    return command == AF_CONTROL_REINIT ? af_work_in(af, argument, AF_FORMAT_FLOAT_NE) : AF_UNKNOWN;
}

af_data_t* play(af_instance_t&, af_data_t* data) {
    // Mono has no second sample to subtract.
    if (data->nch < 2) return data;
    // 0.5 and 0.3 both become 0.14. Further channels stay untouched.
    return af_each_frame<float>(data, [](float* frame) { frame[0] = frame[1] = (frame[0] - frame[1]) * 0.7f; });
}

}  // namespace

extern const af_info_t af_info_karaoke = {.info = "Simple karaoke/voice-removal audio filter",
                                          .name = "karaoke",
                                          .author = "",
                                          .comment = "",
                                          .flags = AF_FLAGS_NOT_REENTRANT,
                                          .open = af_open_with<karaoke_priv, control, play>};
