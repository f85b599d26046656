// Adds, drops and routes channels.
#include <algorithm>
#include <cstdio>
#include <cstring>

#include "engine/audio/filters/filter_support.h"
#include "engine/base/mp_msg.h"

namespace {

// Both are channel indices from 0, `from` in the incoming frame and `to` in the outgoing one.
struct route_t {
    int from, to;
};
// Only the first nr routes count; entries beyond that are ignored.
struct channels_priv {
    route_t route[AF_NCH] = {};
    int nr = 0;
    int router = 0;  // the routes were given; otherwise they follow from the channel counts
};

bool check_count(const char* what, int count) {
    if (count >= 1 && count <= AF_NCH) return true;
    mp_msg(MSGT_AFILTER, MSGL_ERR, "[channels] The number of %s must be between 1 and %i. Current value is %i\n", what,
           AF_NCH, count);
    return false;
}

// Both reinit() and play() ask this, because the controls store routes and counts without
// comparing them with the sound. Having no routes at all is also refused.
bool check_routes(const channels_priv& s, int in, int out) {
    if (!check_count("routing pairs", s.nr)) return false;
    for (int i = 0; i < s.nr; i++) {
        const route_t& pair = s.route[i];
        if (pair.from < 0 || pair.from >= in || pair.to < 0 || pair.to >= out) {
            mp_msg(MSGT_AFILTER, MSGL_ERR, "[channels] Invalid routing in pair nr. %i.\n", i);
            return false;
        }
    }
    return true;
}

// The channel count in af.data is the wanted output, put there by set_channels(), so it must not
// be overwritten with that of the input. Rate, format and sample size are simply taken over.
int reinit(af_instance_t& af, const af_data_t& in) {
    auto& s = af.setup.get<channels_priv>();
    if (!s.router) {
        // Without routes of its own the filter would only copy, so it takes itself out of the
        // chain. Given routes stay even when the counts match, since they may swap channels.
        if (af.data.nch == in.nch) return AF_DETACH;
        if (in.nch == 1) {
            s.nr = std::min(af.data.nch, 2);
            // Mono goes to both front channels, or to the only one there is.
            for (int i = 0; i < s.nr; i++) s.route[i] = {0, i};
        } else {
            // Channels are cut off, not mixed: from six to two, just the first two survive. Going
            // the other way, the added ones get no route and stay at zero.
            s.nr = std::min(af.data.nch, in.nch);
            for (int i = 0; i < s.nr; i++) s.route[i] = {i, i};
            // The third of three stands in the middle. Where there are speakers at the back, those come before it.
            if (in.nch == 3 && af.data.nch > 4) s.route[2].to = 4;
        }
    }
    af.data.rate = in.rate;
    af.data.format = in.format;
    af.data.bps = in.bps;
    // How much a block grows: 3 from two channels to six. Without input channels it is 0, and the
    // check below then fails.
    af.mul = in.nch ? double(af.data.nch) / in.nch : 0;
    return check_routes(s, in.nch, af.data.nch) ? AF_OK : AF_ERROR;
}

// Only notes the count. Automatic routes are worked out from it at the next reinit().
int set_channels(af_instance_t& af, int count) {
    if (!check_count("output channels", count)) return AF_ERROR;
    af.data.nch = count;
    if (!af.setup.get<channels_priv>().router) {
        mp_msg(MSGT_AFILTER, MSGL_V, "[channels] Changing number of channels to %i\n", count);
    }
    return AF_OK;
}

// CHANNELS, or CHANNELS:PAIRS:FROM:TO:... With "2:2:0:1:1:0" the count is 2, and the two pairs
// swap left and right.
int command_line(af_instance_t& af, const char* text) {
    auto& s = af.setup.get<channels_priv>();
    int count = 0, pairs = 0, read = 0;
    // `read` is filled only when both numbers were found; in the example it is 3, where ":0:1:1:0"
    // begins. A lone count leaves `pairs` at 0 and the routes automatic.
    sscanf(text, "%i:%i%n", &count, &pairs, &read);
    if (pairs) {
        s.router = 1;
        // This just prints the complaint. What protects the array is the limit in the loop.
        check_count("routing pairs", pairs);
        s.nr = 0;
        route_t pair;
        for (int length = 0; s.nr < std::min(pairs, AF_NCH) && text[read] == ':'; read += length) {
            // %n doesn't add to the result, so 2 means a complete pair. At the first incomplete
            // one reading stops, and s.nr keeps the number of pairs really read, whatever was
            // announced.
            if (sscanf(text + read, ":%i:%i%n", &pair.from, &pair.to, &length) < 2) break;
            mp_msg(MSGT_AFILTER, MSGL_V, "[channels] Routing from channel %i to channel %i\n", pair.from, pair.to);
            s.route[s.nr++] = pair;
        }
    }
    return set_channels(af, count);
}

int control(af_instance_t& af, unsigned command, void* argument) {
    auto& s = af.setup.get<channels_priv>();
    switch (command) {
        case AF_CONTROL_REINIT:
            return reinit(af, *static_cast<af_data_t*>(argument));
        case AF_CONTROL_COMMAND_LINE:
            return command_line(af, static_cast<const char*>(argument));
        case AF_CONTROL_CHANNELS:
            return set_channels(af, *static_cast<int*>(argument));
        case AF_CONTROL_CHANNELS | AF_CONTROL_GET:
            *static_cast<int*>(argument) = af.data.nch;
            return AF_OK;
        case AF_CONTROL_CHANNELS_ROUTING:
        case AF_CONTROL_CHANNELS_ROUTING | AF_CONTROL_GET: {
            const auto& request = *static_cast<af_control_ext_t*>(argument);
            // Here `ch` is the index of a route and not of a channel.
            if (request.ch < 0 || request.ch >= AF_NCH) return AF_FALSE;
            auto* pair = static_cast<int*>(request.arg);
            route_t& route = s.route[request.ch];
            if (command & AF_CONTROL_GET) {
                pair[0] = route.from;
                pair[1] = route.to;
            } else {
                // Stored unchecked, since the channel counts may still change. The check comes in
                // reinit() and before each block.
                route = {pair[0], pair[1]};
            }
            return AF_OK;
        }
        case AF_CONTROL_CHANNELS_NR:
            s.nr = *static_cast<int*>(argument);
            return AF_OK;
        case AF_CONTROL_CHANNELS_NR | AF_CONTROL_GET:
            *static_cast<int*>(argument) = s.nr;
            return AF_OK;
        case AF_CONTROL_CHANNELS_ROUTER:
            s.router = *static_cast<int*>(argument);
            return AF_OK;
        case AF_CONTROL_CHANNELS_ROUTER | AF_CONTROL_GET:
            *static_cast<int*>(argument) = s.router;
            return AF_OK;
    }
    return AF_UNKNOWN;
}

af_data_t* play(af_instance_t& af, af_data_t* data) {
    if (af_resize_local_buffer(af, data) != AF_OK) return nullptr;
    const auto& s = af.setup.get<channels_priv>();
    const size_t bps = size_t(data->bps), in_step = bps * data->nch, out_step = bps * af.data.nch;
    // Whole frames only: 10 bytes of 16-bit stereo make 2 frames, and the last 2 bytes are
    // dropped.
    const size_t frames = size_t(data->len) / in_step;
    // Outputs that no route reaches must not keep sound from an earlier block.
    memset(af.data.audio, 0, frames * out_step);
    // With a bad route the block goes out as zeros of the right length, and nothing is read or
    // written outside a frame.
    if (check_routes(s, data->nch, af.data.nch)) {
        // Routes run in order, so if two share a target, the later one wins.
        for (int i = 0; i < s.nr; i++) {
            const uint8_t* in = data->audio + s.route[i].from * bps;
            uint8_t* out = af.data.audio + s.route[i].to * bps;
            for (size_t frame = 0; frame < frames; frame++, in += in_step, out += out_step) memcpy(out, in, bps);
        }
    }
    // The caller's block now points into this filter's own buffer, which the next call fills
    // again.
    data->audio = af.data.audio;
    data->len = int(frames * out_step);
    data->nch = af.data.nch;
    return data;
}

}  // namespace

extern const af_info_t af_info_channels = {.info = "Insert or remove channels",
                                           .name = "channels",
                                           .author = "",
                                           .comment = "",
                                           .flags = AF_FLAGS_REENTRANT,
                                           .open = af_open_with<channels_priv, control, play>};
