// Mixes each output channel from all input channels. The downmix and the balance are such mixes.
#include <algorithm>
#include <cstdio>
#include <cstring>

#include "engine/audio/filters/filter_support.h"
#include "engine/base/mp_msg.h"

namespace {

// Multiplies each float frame by a matrix of levels, one row per output and one column per input.
// The levels come from the command line, from a control call for one row, or from a balance that
// fills the upper left two by two corner. A fixed output count takes effect at the next reinit,
// which also settles on float samples; without one, the output has as many channels as the input.
// Levels start at zero, so an output without any set level is silent, except that a single channel
// with no fixed count passes through untouched.
struct pan_priv {
    int nch = 0;                       // output channels, 0: as many as come in
    float level[AF_NCH][AF_NCH] = {};  // [output][input]
};

// A refused count leaves the former one in place.
int set_outputs(pan_priv& s, int count) {
    if (count < 1 || count > AF_NCH) {
        mp_msg(MSGT_AFILTER, MSGL_ERR,
               "[pan] The number of output channels must be between 1 and %i. Current value is %i\n", AF_NCH, count);
        return AF_ERROR;
    }
    s.nch = count;
    return AF_OK;
}

// The text is the output count followed by levels, input by input. "2:1:0:0.5:0.5" stores 1 and 0
// for input 0 into outputs 0 and 1, then 0.5 into both for input 1. Levels that aren't given keep
// their values.
int command_line(pan_priv& s, const char* text) {
    int count = 0, read = 0;
    // Text without a leading number leaves the count at 0, which set_outputs refuses.
    sscanf(text, "%i%n", &count, &read);
    if (set_outputs(s, count) != AF_OK) return AF_ERROR;
    float gain;
    // The bound keeps i / count below AF_NCH. Reading ends without an error at the first piece
    // that isn't a colon and a number.
    for (int i = 0, length = 0; i < AF_NCH * count && sscanf(text + read, ":%f%n", &gain, &length) == 1; i++) {
        s.level[i % count][i / count] = gain;
        mp_msg(MSGT_AFILTER, MSGL_V, "[pan] Pan level from channel %i to channel %i = %f\n", i / count, i % count,
               gain);
        read += length;
    }
    return AF_OK;
}

int control(af_instance_t& af, unsigned command, void* argument) {
    auto& s = af.setup.get<pan_priv>();
    switch (command) {
        case AF_CONTROL_REINIT: {
            if (!argument) return AF_ERROR;
            auto& in = *static_cast<af_data_t*>(argument);
            af.data.rate = in.rate;
            af.data.format = AF_FORMAT_FLOAT_NE;
            af.data.bps = 4;
            af.data.nch = s.nch ? s.nch : in.nch;
            // Output size relative to input size: six channels down to two give 1/3.
            af.mul = in.nch ? double(af.data.nch) / in.nch : 0;
            if (in.format == af.data.format && in.bps == af.data.bps) return AF_OK;
            in.format = af.data.format;
            in.bps = af.data.bps;
            return AF_FALSE;
        }
        case AF_CONTROL_COMMAND_LINE:
            return command_line(s, static_cast<const char*>(argument));
        case AF_CONTROL_PAN_LEVEL:
        case AF_CONTROL_PAN_LEVEL | AF_CONTROL_GET: {
            // `ch` names an output, and `arg` must have room for AF_NCH floats, one for each
            // input.
            const auto& request = *static_cast<af_control_ext_t*>(argument);
            if (request.ch < 0 || request.ch >= AF_NCH) return AF_FALSE;
            auto* levels = static_cast<float*>(request.arg);
            if (command & AF_CONTROL_GET) {
                std::copy_n(s.level[request.ch], AF_NCH, levels);
            } else {
                std::copy_n(levels, AF_NCH, s.level[request.ch]);
            }
            return AF_OK;
        }
        case AF_CONTROL_PAN_NOUT:
            return set_outputs(s, *static_cast<int*>(argument));
        case AF_CONTROL_PAN_NOUT | AF_CONTROL_GET:
            *static_cast<int*>(argument) = af.data.nch;
            return AF_OK;
        case AF_CONTROL_PAN_BALANCE: {
            // A balance needs outputs that correspond to the inputs, so it is refused once an
            // output count is fixed.
            if (s.nch) return AF_ERROR;
            const float balance = *static_cast<float*>(argument);
            // A balance of 0.25 gives output 0 the levels 0.75 and 0.25, and output 1 the levels 0
            // and 1. With -0.25 the roles are swapped.
            s.level[0][0] = std::min(1.0f, 1.0f - balance);
            s.level[0][1] = std::max(0.0f, balance);
            s.level[1][0] = std::max(0.0f, -balance);
            s.level[1][1] = std::min(1.0f, 1.0f + balance);
            return AF_OK;
        }
        case AF_CONTROL_PAN_BALANCE | AF_CONTROL_GET:
            if (s.nch) return AF_ERROR;
            *static_cast<float*>(argument) = s.level[0][1] - s.level[1][0];
            return AF_OK;
    }
    return AF_UNKNOWN;
}

af_data_t* play(af_instance_t& af, af_data_t* data) {
    const auto& s = af.setup.get<pan_priv>();
    // The levels aren't consulted here, so a mono stream isn't silenced by the zeros they start
    // with.
    if (!s.nch && data->nch == 1) return data;  // one channel has no balance
    if (af_resize_local_buffer(af, data) != AF_OK) return nullptr;
    // Four bytes per float: 4800 bytes of six channels are 200 frames, which become 1600 bytes of
    // two channels.
    const int in_nch = data->nch, out_nch = af.data.nch, frames = data->len / 4 / in_nch;
    const auto* in = reinterpret_cast<const float*>(data->audio);
    auto* out = reinterpret_cast<float*>(af.data.audio);
    for (int frame = 0; frame < frames; frame++, in += in_nch) {
        for (int o = 0; o < out_nch; o++) {
            // Sums are not limited to the range of -1 to 1; they are handed on as they come.
            float sum = 0;
            for (int i = 0; i < in_nch; i++) sum += s.level[o][i] * in[i];
            *out++ = sum;
        }
    }
    data->audio = af.data.audio;
    data->len = frames * out_nch * 4;
    data->nch = out_nch;
    return data;
}

}  // namespace

extern const af_info_t af_info_pan = {.info = "Panning audio filter",
                                      .name = "pan",
                                      .author = "",
                                      .comment = "",
                                      .flags = AF_FLAGS_REENTRANT,
                                      .open = af_open_with<pan_priv, control, play>};
