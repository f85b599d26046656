#include "platform/audio/sound_queue.h"

#include <algorithm>
#include <cmath>
#include <condition_variable>
#include <mutex>
#include <numbers>
#include <thread>

#include "platform/audio/sound_device.h"
#include "platform/audio/sound_volume.h"

namespace {

std::atomic<float> volume = 1;
std::atomic<bool> isMusic = false;

constexpr int64_t kSecond = 1'000'000'000;
constexpr int64_t kNever = INT64_MIN / 4;
// A device that is paused is still fed with silence, so it is closed. Not for a short pause: opening takes time.
constexpr std::chrono::seconds kRestAfter(3);
constexpr std::chrono::seconds kLookEvery(1);  // whether the device is still there

// False when it was ended before.
bool sleepFor(std::chrono::seconds time, const std::stop_token& end) {
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any().wait_for(lock, end, time, [] { return false; });
    return !end.stop_requested();
}

}  // namespace

float soundVolume() {
    return volume;
}

void setSoundVolume(float wanted) {
    volume = std::clamp(wanted, 0.f, 1.f);
}

bool soundIsMusic() {
    return isMusic;
}

void setSoundIsMusic(bool wanted) {
    isMusic = wanted;
}

SoundQueue::SoundQueue(int rate, int channels, int capacity)
    : rate_(rate),
      channels_(channels),
      capacity_(capacity),
      ring_(2 * int64_t(capacity) + rate / 4),
      samples_(size_t(ring_) * channels),
      epoch_(kNever),
      last_(channels),
      step_(channels),
      gain_(volume * volume) {
    openDevice();
    keepDevice();
}

void SoundQueue::openDevice() {
    auto device = openServerDevice(*this);
    problem_.clear();
    if (!device) device = openSdlDevice(*this, problem_);
    use(device ? std::move(device) : openSilence(*this, false));
}

void SoundQueue::use(std::unique_ptr<SoundDevice> device) {
    device_.reset();
    device_ = std::move(device);
    device_->start();
}

void SoundQueue::keepDevice() {
    keeper_ = std::jthread([this](const std::stop_token& end) {
        while (sleepFor(kLookEvery, end)) {
            if (!device_->isLost()) continue;
            if (!device_->isSilent()) use(openSilence(*this, false));  // before SDL gives its number to the next one
            auto next = openServerDevice(*this);
            std::string problem;
            if (!next) next = openSdlDevice(*this, problem, true);
            if (next) use(std::move(next));
        }
    });
}

SoundQueue::~SoundQueue() {
    reset();
    for (int wait = 0; wait < 100 && !silent_; wait += 2) std::this_thread::sleep_for(std::chrono::milliseconds(2));
}

int64_t SoundQueue::duration(int64_t frames) const {
    return frames / rate_ * kSecond + frames % rate_ * kSecond / rate_;
}

int64_t SoundQueue::queued() const {
    const int64_t read = read_.load(std::memory_order_acquire);
    return written_.load(std::memory_order_relaxed) - std::max(read, dropped_.load(std::memory_order_relaxed));
}

int SoundQueue::room() const {
    const int64_t untouched = ring_ - (written_ - read_.load(std::memory_order_acquire));
    return int(std::max<int64_t>(0, std::min(capacity_ - queued(), untouched)));
}

int SoundQueue::write(const int16_t* samples, int frames) {
    frames = std::clamp(frames, 0, room());
    const int64_t written = written_.load(std::memory_order_relaxed), at = written % ring_;
    const int64_t first = std::min<int64_t>(frames, ring_ - at);
    std::copy_n(samples, first * channels_, &samples_[at * channels_]);
    std::copy_n(samples + first * channels_, (frames - first) * channels_, samples_.data());
    written_.store(written + frames, std::memory_order_release);
    return frames;
}

double SoundQueue::delay() const {
    const int64_t time = soundTime(), ahead = epoch_ + duration(written_) - time;
    // After a start, a reset or a pause, what is queued has to wait for the device's next request.
    const int64_t lead = paused_ ? 0 : std::max<int64_t>(nextHeard_ - time, 0), waiting = queued();
    return double(std::max(ahead, waiting ? lead + duration(waiting) : 0)) / kSecond;
}

void SoundQueue::pause() {
    if (paused_.exchange(true)) return;
    keeper_ = {};
    keeper_ = std::jthread([this](const std::stop_token& resumed) {
        if (!sleepFor(kRestAfter, resumed)) return;
        device_.reset();
        silent_ = resting_ = true;
    });
}

void SoundQueue::resume() {
    keeper_ = {};
    paused_ = resting_ = false;
    if (!device_) openDevice();
    keepDevice();
}

void SoundQueue::reset() {
    dropped_ = written_.load();
    epoch_ = kNever;
    if (resting_) read_ = written_.load();  // or there'd be no room left after a few times
}

void SoundQueue::begin(int64_t heard) {
    nextHeard_ = heard;
    playing_ = false;
    smoothing_ = 0;
    std::ranges::fill(last_, int16_t(0));
}

void SoundQueue::play(int16_t* out, int frames, int64_t heard) {
    const int64_t dropped = dropped_, read = std::max(read_.load(std::memory_order_relaxed), dropped);
    const bool jumped = read != read_.load(std::memory_order_relaxed);
    const int64_t waiting = written_.load(std::memory_order_acquire) - read;
    const int count = paused_ ? 0 : int(std::min<int64_t>(frames, waiting));

    const int64_t at = read % ring_, first = std::min<int64_t>(count, ring_ - at);
    std::copy_n(&samples_[at * channels_], first * channels_, out);
    std::copy_n(samples_.data(), (count - first) * channels_, out + first * channels_);
    std::fill(out + count * channels_, out + frames * channels_, int16_t(0));
    read_.store(read + count, std::memory_order_release);
    nextHeard_ = heard + duration(frames);  // after that, or delay() might count these frames twice
    if (count) {
        epoch_ = heard - duration(read);
        if (dropped_ != dropped) epoch_ = kNever;  // a reset came meanwhile and must have the last word
    }

    // The very first frame is meant as it is, unless somebody has moved to another place before it.
    const bool begins = count && (jumped || !playing_) && (read > 0 || dropped >= 0);
    const bool breaks_off = !count && playing_;
    join(out, count ? count : frames, begins || breaks_off);
    if (count && count < frames) join(out + count * channels_, frames - count, true);
    playing_ = count == frames;
    silent_ = !playing_ && !smoothing_;
    soften(out, frames);
}

// From the last volume to the present one without a step.
void SoundQueue::soften(int16_t* out, int frames) {
    const float wanted = volume * volume, start = gain_;
    if (wanted == 1 && start == 1) return;
    for (int i = 0; i < frames; i++) {
        const float gain = start + (wanted - start) * float(i + 1) / float(frames);
        for (int c = 0; c < channels_; c++) {
            int16_t& sample = out[i * channels_ + c];
            sample = int16_t(std::lround(float(sample) * gain));
        }
    }
    gain_ = wanted;
}

// Passes frames on, and where they don't continue the last ones, starts from there and fades the difference out.
void SoundQueue::join(int16_t* out, int frames, bool seam) {
    const int length = std::max(rate_ / 125, 1);  // 8 ms
    if (seam) {
        for (int c = 0; c < channels_; c++) step_[c] = float(last_[c] - out[c]);
        smoothing_ = std::any_of(step_.begin(), step_.end(), [](float step) { return step != 0; }) ? length : 0;
    }
    for (int i = 0; i < frames && smoothing_; i++, smoothing_--) {
        const float weight = 0.5f - 0.5f * std::cos(std::numbers::pi_v<float> * float(smoothing_) / float(length));
        for (int c = 0; c < channels_; c++) {
            int16_t& sample = out[i * channels_ + c];
            sample = int16_t(std::clamp(std::lround(float(sample) + weight * step_[c]), -32768l, 32767l));
        }
    }
    std::copy_n(out + (frames - 1) * channels_, channels_, last_.begin());
}
