#include "platform/media/sound_output.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

constexpr int channels = 2;
constexpr double queuedSeconds = 0.4;  // a busy machine may be that late; a new speed is heard that late
constexpr double smallestGap = 0.1;    // time stamps are rounded, and some are sloppy
constexpr double longestGap = 30;
// Of the device. The song that follows is converted to it, and may have more to lose than this one.
constexpr int lowestRate = 44100, highestRate = 192000;

// One filter goes down to half the speed. Fractions, since a decimal point depends on the user's language.
std::string tempoFilters(double speed) {
    std::string filters;
    for (; speed < 0.5; speed *= 2) filters += "atempo=1/2,";
    return filters + "atempo=" + std::to_string(std::lround(speed * 1000)) + "/1000,";
}

void dropSamples(AVFrame& frame, int count) {
    const auto format = AVSampleFormat(frame.format);
    av_samples_copy(frame.extended_data, frame.extended_data, 0, count, frame.nb_samples - count,
                    frame.ch_layout.nb_channels, format);
    frame.nb_samples -= count;
}

}  // namespace

void SoundOutput::restart(double position) {
    if (device_) device_->reset();
    mixer_.clear();
    tempo_.clear();
    waiting_.clear();
    playing_.clear();
    playingFrames_ = 0;
    nextIn_ = nextOut_ = position;
    isPlaced_ = false;
}

void SoundOutput::setPaused(bool paused) {
    if (std::exchange(paused_, paused) == paused || !device_) return;
    if (paused)
        device_->pause();
    else
        device_->resume();
}

void SoundOutput::openDevice() {
    device_ = std::make_unique<SoundQueue>(rate_, channels, int(rate_ * queuedSeconds));
    if (paused_) device_->pause();
}

std::unique_ptr<SoundQueue> SoundOutput::passOn() {
    using namespace std::chrono;
    silentFrom_ = steady_clock::now() + round<steady_clock::duration>(duration<double>(device_->delay()));
    return std::move(device_);
}

void SoundOutput::take(std::unique_ptr<SoundQueue> device) {
    device_ = std::move(device);
}

double SoundOutput::delay() const {
    if (device_) return device_->delay();
    return std::max(std::chrono::duration<double>(silentFrom_ - std::chrono::steady_clock::now()).count(), 0.0);
}

bool SoundOutput::prepare(const AVFrame& frame) {
    if (frame.sample_rate <= 0) return false;
    if (!device_) {
        rate_ = awaitedRate_ ? awaitedRate_ : std::clamp(frame.sample_rate, lowestRate, highestRate);
        if (!awaitedRate_) openDevice();
    }
    if (speed_ == wantedSpeed_ && mixer_.fits(frame)) return true;
    finish();
    speed_ = wantedSpeed_;
    nextOut_ = nextIn_;
    if (!mixer_.build(frame, rate_)) return false;
    if (speed_ == 1) return true;
    AVFrame mixed{};
    mixed.format = AV_SAMPLE_FMT_S16;
    mixed.sample_rate = rate_;
    mixed.ch_layout = AV_CHANNEL_LAYOUT_STEREO;
    if (tempo_.build(mixed, tempoFilters(speed_) + "aformat=s16:channel_layouts=stereo")) return true;
    mixer_.clear();  // or the next frame would pass for one that can be played
    return false;
}

bool SoundOutput::add(libav::Frame frame, double time) {
    if (!prepare(*frame)) return false;
    const double gap = std::isnan(time) ? 0 : time - nextIn_;
    if (gap < 0 && !isPlaced_) {
        const double early = std::round(-gap * frame->sample_rate);
        if (early >= frame->nb_samples) return true;
        if (av_frame_make_writable(frame.get()) < 0) return false;
        dropSamples(*frame, int(early));
    } else if (gap > (isPlaced_ ? smallestGap : 0)) {
        if (gap < longestGap)
            append(std::llround(gap / speed_ * rate_), nullptr);
        else
            nextOut_ += gap;
        nextIn_ = time;
    }
    isPlaced_ = true;
    nextIn_ += double(frame->nb_samples) / frame->sample_rate;
    pass(mixer_.mix(frame.get()));
    return true;
}

void SoundOutput::finish() {
    pass(mixer_.mix(nullptr));
    tempo_.put(nullptr);
    takeFiltered();
    mixer_.clear();
    tempo_.clear();
}

void SoundOutput::pass(libav::Frame mixed) {
    if (!mixed) return;
    const int frames = mixed->nb_samples;
    if (speed_ == 1) return append(frames, std::move(mixed));
    tempo_.put(mixed.get());
    takeFiltered();
}

void SoundOutput::takeFiltered() {
    while (libav::Frame frame = tempo_.take()) {
        const int frames = frame->nb_samples;
        append(frames, std::move(frame));
    }
}

void SoundOutput::append(int64_t frames, libav::Frame samples) {
    if (frames <= 0) return;
    waiting_.push_back({frames, nextOut_, speed_, std::move(samples)});
    nextOut_ = placeOf(waiting_.back(), double(frames));
}

bool SoundOutput::deliver() {
    constexpr int block = 4096;
    static constexpr int16_t silence[block * channels] = {};
    if (!device_ && !waiting_.empty()) openDevice();
    while (!waiting_.empty()) {
        Piece& piece = waiting_.front();
        const int16_t* samples =
            piece.samples ? reinterpret_cast<int16_t*>(piece.samples->data[0]) + piece.delivered * channels : silence;
        const int taken = device_->write(samples, int(std::min<int64_t>(piece.frames - piece.delivered, block)));
        if (taken == 0) return false;
        playing_.push_back({taken, placeOf(piece, double(piece.delivered)), piece.speed});
        playingFrames_ += taken;
        piece.delivered += taken;
        if (piece.delivered == piece.frames) waiting_.pop_front();
    }
    return true;
}

std::optional<SoundOutput::Heard> SoundOutput::heard() {
    if (playing_.empty()) return {};
    const double delay = this->delay(), unheard = delay * rate_;
    while (playing_.size() > 1 && double(playingFrames_ - playing_.front().frames) >= unheard) {
        playingFrames_ -= playing_.front().frames;
        playing_.pop_front();
    }
    const Piece &now = playing_.front(), &last = playing_.back();
    return Heard{placeOf(now, double(playingFrames_) - unheard), now.speed, placeOf(last, double(last.frames)), delay};
}
