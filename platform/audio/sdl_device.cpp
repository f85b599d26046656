#define SDL_MAIN_HANDLED
#include <SDL.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <mutex>

#include "platform/audio/sound_device.h"
#include "platform/audio/sound_queue.h"
#include "platform/audio/sound_volume.h"

namespace {

constexpr int64_t kStuckAfter = 5'000'000'000;  // without a request, as when PipeWire has ended: SDL doesn't notice

std::mutex sdlDevices;  // SDL's list of them has no lock
int sdlStarts = 0;      // which end all devices, and give out their numbers anew

bool initSdl() {
    SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");
    SDL_SetHint(SDL_HINT_APP_NAME, "Vesmira");
    SDL_SetHint(SDL_HINT_AUDIO_DEVICE_STREAM_ROLE, soundIsMusic() ? "Music" : "Movie");  // as PipeWire calls them
    return SDL_WasInit(SDL_INIT_AUDIO) || SDL_InitSubSystem(SDL_INIT_AUDIO) == 0;
}

// Somebody asked for silence, and ours keeps better time than SDL's.
bool silenceIsWanted() {
    const char* driver = SDL_GetCurrentAudioDriver();
    return driver && !strcmp(driver, "dummy");
}

class SdlDevice : public SoundDevice {
  public:
    SdlDevice(SoundQueue& queue, bool again) : queue_(queue) {
        SDL_AudioSpec wanted = {};
        wanted.freq = queue.rate();
        wanted.format = AUDIO_S16LSB;
        wanted.channels = uint8_t(queue.channels());
        wanted.samples = uint16_t(std::max(queue.rate() / kBlocksPerSecond, 64));
        wanted.callback = [](void* device, uint8_t* out, int length) {
            auto& self = *static_cast<SdlDevice*>(device);
            const int frames = length / (2 * self.queue_.channels());
            self.queue_.play(reinterpret_cast<int16_t*>(out), frames, self.clock(frames));
        };
        wanted.userdata = this;
        const std::lock_guard lock(sdlDevices);
        const auto open = [&] {
            if (initSdl() && !silenceIsWanted() && (!again || SDL_GetNumAudioDevices(0) != 0))
                id_ = SDL_OpenAudioDevice(nullptr, 0, &wanted, nullptr, 0);
            return id_ || silenceIsWanted();
        };
        if (!open() && SDL_WasInit(SDL_INIT_AUDIO)) {  // perhaps there is another way now
            SDL_QuitSubSystem(SDL_INIT_AUDIO);
            sdlStarts++;
            open();
        }
        start_ = sdlStarts;
        if (!id_) return;
        // SDL doesn't tell what waits behind it: two blocks in ALSA's ring, none in a file, elsewhere one.
        const std::string driver = SDL_GetCurrentAudioDriver();
        latency_ = queue.duration((driver == "disk" ? 0 : driver == "alsa" ? 2 : 1) * wanted.samples);
    }
    ~SdlDevice() override {
        const std::lock_guard lock(sdlDevices);
        if (id_ && start_ == sdlStarts) SDL_CloseAudioDevice(id_);
    }
    void start() override {
        asked_ = soundTime();
        queue_.begin(asked_ + latency_);
        SDL_PauseAudioDevice(id_, 0);
    }
    bool isLost() const override {
        if (soundTime() - asked_ > kStuckAfter) return true;
        const std::lock_guard lock(sdlDevices);
        return start_ != sdlStarts || SDL_GetAudioDeviceStatus(id_) == SDL_AUDIO_STOPPED;
    }
    bool opened() const { return id_ != 0; }

  private:
    // When the first of the next frames will be heard. A request can't come before the device has room, but it may come
    // late: then the device still has something left, unless it's later than that.
    int64_t clock(int frames) {
        asked_ = soundTime();
        const int64_t played = queue_.duration(given_), started = asked_ - played, late = started - started_;
        if (given_ == 0 || late < 0 || late > latency_) {
            started_ = started;
        } else {
            started_ += late / 64;  // clocks drift
        }
        given_ += frames;
        return started_ + played + latency_;
    }

    SoundQueue& queue_;
    SDL_AudioDeviceID id_ = 0;
    int start_ = 0;
    int64_t latency_ = 0;              // from a request to its first frame being heard
    int64_t given_ = 0, started_ = 0;  // frames given to the device, and when it began with the first
    std::atomic<int64_t> asked_ = 0;
};

}  // namespace

std::unique_ptr<SoundDevice> openSdlDevice(SoundQueue& queue, std::string& problem, bool again) {
    auto device = std::make_unique<SdlDevice>(queue, again);
    if (device->opened()) return device;
    if (silenceIsWanted()) return openSilence(queue, true);
    problem = SDL_GetError();
    return {};
}
