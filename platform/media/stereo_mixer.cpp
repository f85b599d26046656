/*
 * Wraps one libswresample context that turns frames of a single input format into packed 16-bit
 * stereo. build() keeps that format in a frame without samples, fits() compares later frames with
 * it, and mix() converts. When the input changes, build() has to run again before mix().
 */
#include "platform/media/stereo_mixer.h"

#include <numbers>

extern "C" {
#include <libavutil/opt.h>
}

bool StereoMixer::build(const AVFrame& like, int rate) {
    clear();
    like_.reset(av_frame_alloc());
    if (!like_ || av_channel_layout_copy(&like_->ch_layout, &like.ch_layout) < 0) return false;
    like_->format = like.format;
    like_->sample_rate = like.sample_rate;
    rate_ = rate;

    AVChannelLayout stereo = AV_CHANNEL_LAYOUT_STEREO;
    SwrContext* resampler = nullptr;
    if (swr_alloc_set_opts2(&resampler, &stereo, AV_SAMPLE_FMT_S16, rate, &like_->ch_layout,
                            AVSampleFormat(like.format), like.sample_rate, 0, nullptr) < 0) {
        return false;
    }
    resampler_.reset(resampler);
    // One channel goes to both sides as loud as it is.
    if (like.ch_layout.nb_channels == 1) av_opt_set_double(resampler, "rmvol", std::numbers::sqrt2, 0);
    // Frees the context on failure, so that whether one is left is the whole answer.
    if (swr_init(resampler) < 0) clear();
    return bool(resampler_);
}

bool StereoMixer::fits(const AVFrame& frame) const {
    return resampler_ && frame.format == like_->format && frame.sample_rate == like_->sample_rate &&
           av_channel_layout_compare(&frame.ch_layout, &like_->ch_layout) == 0;
}

libav::Frame StereoMixer::mix(const AVFrame* frame) {
    libav::Frame mixed(resampler_ ? av_frame_alloc() : nullptr);
    if (!mixed) return {};
    const int count = frame ? frame->nb_samples : 0;
    mixed->format = AV_SAMPLE_FMT_S16;
    mixed->sample_rate = rate_;
    mixed->ch_layout = AV_CHANNEL_LAYOUT_STEREO;
    // An upper bound that includes what the resampler still holds; swr_convert() then tells how
    // many samples it really wrote.
    mixed->nb_samples = swr_get_out_samples(resampler_.get(), count);
    if (mixed->nb_samples <= 0 || av_frame_get_buffer(mixed.get(), 0) < 0) return {};
    // Null samples with a count of 0 make swr_convert() flush what it held back.
    const auto** samples = frame ? const_cast<const uint8_t**>(frame->extended_data) : nullptr;
    mixed->nb_samples = swr_convert(resampler_.get(), mixed->data, mixed->nb_samples, samples, count);
    return mixed->nb_samples > 0 ? std::move(mixed) : libav::Frame();
}
