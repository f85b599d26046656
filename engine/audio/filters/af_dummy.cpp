// Passes blocks on, so that a chain is never empty.
#include "engine/audio/af.h"
#include "engine/base/mp_msg.h"

namespace {

// Takes over whatever format is offered, so this filter by itself never calls for a conversion.
// Other commands are left unknown.
int control(af_instance_t& af, unsigned command, void* argument) {
    if (command != AF_CONTROL_REINIT) return AF_UNKNOWN;
    af.data = *static_cast<af_data_t*>(argument);
    mp_msg(MSGT_AFILTER, MSGL_V, "[dummy] Was reinitialized: %iHz/%ich/%s\n", af.data.rate, af.data.nch,
           af_fmt2str_short(af.data.format));
    return AF_OK;
}

// Hands back the very same block, without a copy.
af_data_t* play(af_instance_t&, af_data_t* data) {
    return data;
}

// There are no settings to keep, so only the two functions are hooked up.
int open(af_instance_t& af) {
    af.control = control;
    af.play = play;
    return AF_OK;
}

}  // namespace

extern const af_info_t af_info_dummy = {
    .info = "dummy", .name = "dummy", .author = "", .comment = "", .flags = AF_FLAGS_REENTRANT, .open = open};
