#include "platform/audio/sound_queue.h"

#define SDL_MAIN_HANDLED
#include <SDL.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <condition_variable>
#include <cstring>
#include <mutex>
#include <numbers>
#include <thread>

#include "platform/audio/sound_volume.h"

namespace {

std::atomic<float> volume = 1;

constexpr int64_t kSecond = 1'000'000'000;
constexpr int64_t kNever = INT64_MIN / 4;
// What the device asks for at a time is 40 ms: a busy machine may be that late. (Where SDL has to keep the time itself,
// it counts whole milliseconds.)
constexpr int kBlocksPerSecond = 25;
// A device that SDL has paused is still fed with silence, so it is closed. Not for a short pause: opening takes time.
constexpr std::chrono::seconds kRestAfter(3);
constexpr std::chrono::seconds kLookEvery(1);  // whether the device is still there
constexpr int64_t kStuckAfter = 5 * kSecond;   // without a request, as when PipeWire has ended: SDL doesn't notice

std::mutex sdlDevices;  // SDL's list of them has no lock
int sdlStarts = 0;      // which end all devices, and give out their numbers anew

// SDL has no way to tell PulseAudio what sounds, but that looks here when SDL connects: for each device, or (2.32) once
// for all. Other threads may read the environment at any moment: the entry is made before there are any, and only its
// last letters change.
char pulseRole[] = "PULSE_PROP_media.role=video";
[[maybe_unused]] const int pulseRoleIsThere = putenv(pulseRole);
std::atomic<bool> isMusic = false;

// False when it was ended before.
bool sleepFor(std::chrono::seconds time, const std::stop_token& end) {
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any().wait_for(lock, end, time, [] { return false; });
    return !end.stop_requested();
}

int64_t now() {
    return std::chrono::nanoseconds(std::chrono::steady_clock::now().time_since_epoch()).count();
}

bool initSdl() {
    SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");
    SDL_SetHint(SDL_HINT_APP_NAME, "Vesmira");
    SDL_SetHint(SDL_HINT_AUDIO_DEVICE_STREAM_ROLE, isMusic ? "Music" : "Movie");  // as PipeWire calls them
    std::ranges::copy(std::string_view(isMusic ? "music" : "video"), std::end(pulseRole) - sizeof("video"));
    return SDL_WasInit(SDL_INIT_AUDIO) || SDL_InitSubSystem(SDL_INIT_AUDIO) == 0;
}

}  // namespace

float soundVolume() {
    return volume;
}

void setSoundVolume(float wanted) {
    volume = std::clamp(wanted, 0.f, 1.f);
}

void setSoundIsMusic(bool wanted) {
    isMusic = wanted;
}

class SoundQueue::SdlDevice : public Device {
  public:
    // Who asks again and again only gets a device that is known to be there: libraries complain about others.
    explicit SdlDevice(SoundQueue& queue, bool again = false) : queue_(queue) {
        SDL_AudioSpec wanted = {};
        wanted.freq = queue.rate_;
        wanted.format = AUDIO_S16LSB;
        wanted.channels = uint8_t(queue.channels_);
        wanted.samples = uint16_t(std::max(queue.rate_ / kBlocksPerSecond, 64));
        wanted.callback = [](void* queue, uint8_t* out, int length) {
            auto& self = *static_cast<SoundQueue*>(queue);
            self.play(reinterpret_cast<int16_t*>(out), length / (2 * self.channels_));
        };
        wanted.userdata = &queue;
        const std::lock_guard lock(sdlDevices);
        const auto open = [&] {
            if (initSdl() && !silenceIsWanted() && (!again || SDL_GetNumAudioDevices(0) != 0))
                id_ = SDL_OpenAudioDevice(nullptr, 0, &wanted, nullptr, 0);
            return id_ || silenceIsWanted();
        };
        if (!open() && SDL_WasInit(SDL_INIT_AUDIO) && !awaitsDevice()) {  // perhaps the sound server was restarted
            SDL_QuitSubSystem(SDL_INIT_AUDIO);
            sdlStarts++;
            open();
        }
        start_ = sdlStarts;
        if (silenceIsWanted()) return;
        if (!id_) {
            problem_ = SDL_GetError();
            return;
        }
        // SDL doesn't tell what waits behind it: two blocks in ALSA's ring, none in a file, elsewhere one.
        const std::string driver = SDL_GetCurrentAudioDriver();
        blocks_ = driver == "disk" ? 0 : driver == "alsa" ? 2 : 1;
        frames_ = wanted.samples;
    }
    ~SdlDevice() override {
        const std::lock_guard lock(sdlDevices);
        if (id_ && start_ == sdlStarts) SDL_CloseAudioDevice(id_);
    }
    void start() {
        queue_.latency_ = queue_.duration(blocks_ * frames_);
        queue_.nextHeard_ = now() + queue_.latency_;
        SDL_PauseAudioDevice(id_, 0);
    }
    bool isLost() const override {
        if (now() - queue_.nextHeard_ > kStuckAfter) return true;
        const std::lock_guard lock(sdlDevices);
        return start_ != sdlStarts || SDL_GetAudioDeviceStatus(id_) == SDL_AUDIO_STOPPED;
    }
    bool opened() const { return id_ != 0; }
    const std::string& problem() const { return problem_; }
    // Somebody asked for silence, and SilentDevice keeps better time than SDL's.
    static bool silenceIsWanted() {
        const char* driver = SDL_GetCurrentAudioDriver();
        return driver && !strcmp(driver, "dummy");
    }

  private:
    // The server is there, but has nothing to play on. SDL hears of what comes; started anew it would crash.
    static bool awaitsDevice() {
        const char* driver = SDL_GetCurrentAudioDriver();
        return driver && !strcmp(driver, "pulseaudio") && SDL_GetNumAudioDevices(0) == 0;
    }

    SoundQueue& queue_;
    SDL_AudioDeviceID id_ = 0;
    int start_ = 0, blocks_ = 0, frames_ = 0;
    std::string problem_;
};

class SoundQueue::SilentDevice : public Device {
  public:
    SilentDevice(SoundQueue& queue, bool isWanted) : isWanted_(isWanted) {
        const int frames = std::max(queue.rate_ / kBlocksPerSecond, 1);
        const int64_t block = queue.duration(frames);
        queue.latency_ = block;  // as if one waited in a device: the thread may wake up late
        queue.nextHeard_ = now() + block;
        thread_ = std::jthread([&queue, frames, block](std::stop_token stop) {
            std::vector<int16_t> nobody(size_t(frames) * queue.channels_);
            std::mutex mutex;
            std::unique_lock lock(mutex);
            std::condition_variable_any wake;
            for (auto next = std::chrono::steady_clock::now(); !stop.stop_requested();) {
                queue.play(nobody.data(), frames);
                next += std::chrono::nanoseconds(block);
                wake.wait_until(lock, stop, next, [] { return false; });
            }
        });
    }

    bool isLost() const override { return !isWanted_; }
    bool isSilent() const override { return true; }

  private:
    const bool isWanted_;
    std::jthread thread_;
};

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
    auto device = std::make_unique<SdlDevice>(*this);
    problem_ = device->problem();
    use(std::move(device));
}

void SoundQueue::use(std::unique_ptr<SdlDevice> device) {
    device_.reset();
    given_ = 0;
    if (device->opened()) {
        device->start();
        device_ = std::move(device);
    } else {
        device_ = std::make_unique<SilentDevice>(*this, SdlDevice::silenceIsWanted());
    }
}

void SoundQueue::keepDevice() {
    keeper_ = std::jthread([this](const std::stop_token& end) {
        while (sleepFor(kLookEvery, end)) {
            if (!device_->isLost()) continue;
            if (!device_->isSilent()) device_.reset();  // before SDL gives its number to the next one
            auto next = std::make_unique<SdlDevice>(*this, true);
            if (next->opened() || !device_) use(std::move(next));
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
    const int64_t time = now(), ahead = epoch_ + duration(written_) - time;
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

void SoundQueue::play(int16_t* out, int frames) {
    const int64_t heard = clock(frames);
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

// When the first of the next frames will be heard. A request can't come before the device has room, but it may come
// late: then the device still has something left, unless it's later than that.
int64_t SoundQueue::clock(int frames) {
    const int64_t played = duration(given_), started = now() - played, late = started - started_;
    if (given_ == 0 || late < 0 || late > latency_) {
        started_ = started;
    } else {
        started_ += late / 64;  // clocks drift
    }
    given_ += frames;
    return started_ + played + latency_;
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
