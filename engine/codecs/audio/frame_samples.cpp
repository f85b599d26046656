/*
 * Converts decoded FFmpeg frames into packed samples with a format, layout and channel order that
 * the engine's filters take. take() has set_up() choose the output and build a converter, which is
 * reused until the input format or layout changes. It then fills `bytes` and reorders the channels
 * in place. `format` and `channels` are set only when a converter is built and hold for the later
 * frames that reuse it.
 */
#include "engine/codecs/audio/frame_samples.h"

#include <algorithm>

#include "engine/audio/af.h"
#include "engine/audio/reorder_ch.h"

namespace {

struct format_pair {
    AVSampleFormat packed;
    int engine;
};

// The packed format that holds a decoder's samples best, and the engine's name for it.
format_pair packed_format(int format) {
    switch (av_get_packed_sample_fmt(AVSampleFormat(format))) {
        case AV_SAMPLE_FMT_U8:
            return {AV_SAMPLE_FMT_U8, AF_FORMAT_U8};
        case AV_SAMPLE_FMT_S16:
            return {AV_SAMPLE_FMT_S16, AF_FORMAT_S16_NE};
        case AV_SAMPLE_FMT_S32:
        case AV_SAMPLE_FMT_S64:
            return {AV_SAMPLE_FMT_S32, AF_FORMAT_S32_NE};
        default:
            return {AV_SAMPLE_FMT_FLT, AF_FORMAT_FLOAT_NE};
    }
}

// The engine knows one layout for each number of channels. Others are brought to the next larger one that has a place
// for every speaker.
uint64_t engine_layout(const AVChannelLayout& layout) {
    if (layout.order == AV_CHANNEL_ORDER_NATIVE && is_engine_layout(layout.u.mask)) return layout.u.mask;
    const bool low = av_channel_layout_index_from_channel(&layout, AV_CHAN_LOW_FREQUENCY) >= 0;
    // A 6.1 frame gets 7.1, a 4.1 frame 5.1 and a 4.0 frame 5.0. More than eight channels are
    // mixed down to 7.1.
    return layout.nb_channels > 6 ? AV_CH_LAYOUT_7POINT1 : low ? AV_CH_LAYOUT_5POINT1_BACK : AV_CH_LAYOUT_5POINT0_BACK;
}

// Where the channels belong when nobody tells.
AVChannelLayout usual_layout(int channels) {
    AVChannelLayout layout = {};
    // FFmpeg's default for four channels is 4.0, with a front and a back centre. Quad is a layout
    // the engine knows, so the channels pass unmixed.
    if (channels == 4) {
        av_channel_layout_from_mask(&layout, AV_CH_LAYOUT_QUAD);
    } else {
        av_channel_layout_default(&layout, channels);
    }
    return layout;
}

}  // namespace

bool is_engine_layout(uint64_t mask) {
    static constexpr uint64_t known[] = {
        AV_CH_LAYOUT_MONO,         AV_CH_LAYOUT_STEREO,  AV_CH_LAYOUT_SURROUND,     AV_CH_LAYOUT_2POINT1,
        AV_CH_LAYOUT_QUAD,         AV_CH_LAYOUT_2_2,     AV_CH_LAYOUT_5POINT0_BACK, AV_CH_LAYOUT_5POINT0,
        AV_CH_LAYOUT_5POINT1_BACK, AV_CH_LAYOUT_5POINT1, AV_CH_LAYOUT_7POINT1,
    };
    return std::ranges::count(known, mask);
}

bool frame_samples::set_up(const AVFrame& frame) {
    // The sample rate isn't compared: input and output share it, so a new rate needs no new
    // converter.
    if (converter_ && frame_format_ == frame.format && av_channel_layout_compare(&layout_, &frame.ch_layout) == 0) {
        return true;
    }
    frame_format_ = frame.format;
    av_channel_layout_copy(&layout_, &frame.ch_layout);
    const int count = layout_.nb_channels;
    const bool told = layout_.order != AV_CHANNEL_ORDER_UNSPEC;
    // More channels than speakers are those of single microphones, with a stereo mix in front.
    const bool microphones = !told && count > AF_NCH;
    // `in` may borrow the channel map of a custom layout from layout_, so it must not be
    // uninitialised here.
    AVChannelLayout in = told || microphones ? layout_ : usual_layout(count);
    AVChannelLayout out = {};
    av_channel_layout_from_mask(&out, microphones ? AV_CH_LAYOUT_STEREO : engine_layout(in));
    const format_pair packed = packed_format(frame.format);
    format = packed.engine;
    channels = out.nb_channels;
    SwrContext* converter = nullptr;
    swr_alloc_set_opts2(&converter, &out, packed.packed, frame.sample_rate, &in, AVSampleFormat(frame.format),
                        frame.sample_rate, 0, nullptr);
    converter_.reset(converter);
    if (converter && microphones) {
        std::vector<double> gains(size_t(count) * 2);  // of each channel for the left, then for the right
        // With 16 channels these are entries 0 and 17: the first channel goes left, the second
        // right, the rest stay silent. The matrix has to be set before swr_init().
        gains[0] = gains[size_t(count) + 1] = 1;
        swr_set_matrix(converter, gains.data(), count);
    }
    return converter && swr_init(converter) >= 0;
}

bool frame_samples::take(const AVFrame& frame) {
    if (!set_up(frame)) {
        // A converter that failed to start must go, or the next frame of the same kind would pass
        // the check in set_up() and use it.
        converter_.reset();
        return false;
    }
    const int size = af_fmt2bits(format) / 8;
    // For example, 1024 samples of 5.1 in float take 1024 * 6 * 4 = 24576 bytes.
    bytes.resize(size_t(frame.nb_samples) * channels * size);
    uint8_t* out = bytes.data();
    const int frames = swr_convert(converter_.get(), &out, frame.nb_samples,
                                   const_cast<const uint8_t**>(frame.extended_data), frame.nb_samples);
    bytes.resize(size_t(std::max(frames, 0)) * channels * size);
    reorder_channel_nch(bytes.data(), AF_CHANNEL_LAYOUT_LAVC, AF_CHANNEL_LAYOUT_ENGINE, channels, frames * channels,
                        size);
    return frames >= 0;
}
