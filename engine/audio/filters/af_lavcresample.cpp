// Changes the sample rate, by FFmpeg's resampler.
#include <algorithm>

#include "engine/audio/filters/filter_support.h"
#include "engine/base/ffmpeg.h"

namespace {

// Converts interleaved 16-bit sound from one sample rate to another with an FFmpeg context that
// lives as long as the filter's settings stay the same. Commands only write the wanted settings. A
// reinit completes them with the input's rate and channels, builds the context from them and
// announces the output format, so it has to succeed before the first block is played. Each block
// then goes through the context into a buffer owned by the filter, and the block's descriptor is
// pointed at that buffer.
struct settings_t {
    int out_rate = 0, in_rate = 0, nch = 0;
    int filter_length = 16, linear = 0, phase_shift = 10;
    double cutoff = 0.8;
    bool operator==(const settings_t&) const = default;
};

struct resample_priv {
    // `wanted` may change at any time between blocks, while the running context still works by
    // `made`.
    settings_t wanted, made;  // `made`: what the context was made with
    // swr_free wants the address of the pointer, so the deleter hands it its own copy.
    std::unique_ptr<SwrContext, void (*)(SwrContext*)> context{nullptr,
                                                               [](SwrContext* context) { swr_free(&context); }};
};

// Reuses the context when nothing has changed, which also keeps the samples it still holds. A
// failed init drops the context, so the next call builds anew although `made` already equals
// `wanted`.
bool make_context(resample_priv& s) {
    if (s.context && s.made == s.wanted) return true;
    s.made = s.wanted;
    s.context.reset(swr_alloc());
    AVChannelLayout layout = {};
    av_channel_layout_default(&layout, s.made.nch);
    void* context = s.context.get();
    // Equal layouts and sample formats on both sides leave only the rate to convert.
    av_opt_set_chlayout(context, "in_chlayout", &layout, 0);
    av_opt_set_chlayout(context, "out_chlayout", &layout, 0);
    av_opt_set_int(context, "in_sample_rate", s.made.in_rate, 0);
    av_opt_set_int(context, "out_sample_rate", s.made.out_rate, 0);
    av_opt_set_sample_fmt(context, "in_sample_fmt", AV_SAMPLE_FMT_S16, 0);
    av_opt_set_sample_fmt(context, "out_sample_fmt", AV_SAMPLE_FMT_S16, 0);
    av_opt_set_int(context, "filter_size", s.made.filter_length, 0);
    av_opt_set_int(context, "phase_shift", s.made.phase_shift, 0);
    av_opt_set_int(context, "linear_interp", s.made.linear, 0);
    av_opt_set_double(context, "cutoff", s.made.cutoff, 0);
    if (swr_init(s.context.get()) >= 0) return true;
    s.context.reset();
    return false;
}

int reinit(af_instance_t& af, af_data_t& in) {
    auto& s = af.setup.get<resample_priv>();
    if (s.wanted.out_rate == in.rate || s.wanted.out_rate == 0) return AF_DETACH;
    if (in.rate <= 0 || in.nch < 1) return AF_ERROR;
    af.data.nch = std::min(in.nch, AF_NCH);
    af.data.format = AF_FORMAT_S16_NE;
    af.data.bps = 2;
    af.data.rate = s.wanted.out_rate;
    // Output bytes per input byte: 44100 to 48000 gives about 1.088.
    af.mul = double(s.wanted.out_rate) / in.rate;
    af.delay = 0;
    s.wanted.in_rate = in.rate;
    s.wanted.nch = af.data.nch;
    if (!make_context(s)) return AF_ERROR;

    // Otherwise `in` is rewritten to the format this filter takes, and AF_FALSE reports the
    // change.
    if (in.format == af.data.format && in.bps == 2 && in.nch == af.data.nch) return AF_OK;
    in.format = af.data.format;
    in.bps = 2;
    in.nch = af.data.nch;
    return AF_FALSE;
}

int control(af_instance_t& af, unsigned command, void* argument) {
    auto& s = af.setup.get<resample_priv>();
    switch (command) {
        case AF_CONTROL_REINIT:
            return reinit(af, *static_cast<af_data_t*>(argument));
        case AF_CONTROL_COMMAND_LINE: {
            settings_t& wanted = s.wanted;
            // Zero marks the cutoff as not given; whatever is still zero or below after reading is
            // derived from the filter length.
            wanted.cutoff = 0;
            af_read_arguments(
                af, argument,
                {&wanted.out_rate, &wanted.filter_length, &wanted.linear, &wanted.phase_shift, &wanted.cutoff});
            // Longer filters may cut off later: length 32 gives 1 - 6.5 / 40 = 0.8375, while
            // lengths up to 24 end at the floor of 0.80.
            if (wanted.cutoff <= 0) wanted.cutoff = std::max(1.0 - 6.5 / (wanted.filter_length + 8), 0.80);
            return AF_OK;
        }
        case AF_CONTROL_RESAMPLE_RATE:
            s.wanted.out_rate = *static_cast<int*>(argument);
            return AF_OK;
    }
    return AF_UNKNOWN;
}

af_data_t* play(af_instance_t& af, af_data_t* data) {
    auto& s = af.setup.get<resample_priv>();
    const int frame = 2 * af.data.nch, in_frames = data->len / frame;
    // An upper bound that also counts what the context has kept from earlier blocks; the true
    // count comes from swr_convert.
    const int room = swr_get_out_samples(s.context.get(), in_frames);
    if (room < 0) return nullptr;
    if (size_t(room) * frame > af.buffer.size()) af.buffer.resize(size_t(room) * frame);
    af.data.audio = af.buffer.data();
    const uint8_t* in = data->audio;
    const int frames = swr_convert(s.context.get(), &af.data.audio, room, &in, in_frames);
    if (frames < 0) return nullptr;
    // The delay is asked for in frames of the input rate and turned into bytes: 16 stereo frames
    // are 64 bytes.
    af.delay = double(swr_get_delay(s.context.get(), s.made.in_rate)) * frame;
    data->audio = af.data.audio;
    data->len = frames * frame;
    data->rate = af.data.rate;
    return data;
}

}  // namespace

extern const af_info_t af_info_lavcresample = {.info = "Sample frequency conversion using libavcodec",
                                               .name = "lavcresample",
                                               .author = "",
                                               .comment = "",
                                               .flags = AF_FLAGS_REENTRANT,
                                               .open = af_open_with<resample_priv, control, play>};
