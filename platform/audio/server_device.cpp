#include <pulse/pulseaudio.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <string_view>
#include <thread>

#include "platform/audio/sound_device.h"
#include "platform/audio/sound_queue.h"
#include "platform/audio/sound_volume.h"

namespace {

constexpr int64_t kMillisecond = 1'000'000;
constexpr int64_t kWaiting = 100 * kMillisecond;       // of sound in the server and the device: we may be that late
constexpr int64_t kSilentAfter = 1000 * kMillisecond;  // without an answer
constexpr int64_t kTryEvery = 1000 * kMillisecond;
constexpr int64_t kGatherFor = 100 * kMillisecond;  // before the first sound, or a gap might follow its first moments
constexpr int64_t kJitter = 25 * kMillisecond;      // of what the server tells

// One that was there is probably restarted: who went elsewhere would hold the device that it needs.
constexpr int64_t kExpectedFor = 30'000 * kMillisecond;
constexpr int64_t kNotYet = INT64_MIN / 2;
std::atomic<int64_t> lastThere = kNotYet;
std::atomic<bool> turnsUsAway = false;

struct Release {
    void operator()(pa_mainloop* loop) const { pa_mainloop_free(loop); }
    void operator()(pa_proplist* list) const { pa_proplist_free(list); }
    void operator()(pa_context* context) const {
        pa_context_disconnect(context);
        pa_context_unref(context);
    }
    void operator()(pa_stream* stream) const {
        pa_stream_disconnect(stream);
        pa_stream_unref(stream);
    }
};
template <typename T>
using Owned = std::unique_ptr<T, Release>;

bool isExpected() {
    return soundTime() - lastThere < kExpectedFor;
}

// Nothing here waits for the server: it is spoken to on a thread that sleeps until there is an answer.
class ServerDevice : public SoundDevice {
  public:
    explicit ServerDevice(SoundQueue& queue) : queue_(queue), loop_(pa_mainloop_new()) {
        connect(PA_CONTEXT_NOAUTOSPAWN);
    }

    void start() override {
        answered_ = soundTime();
        queue_.begin(answered_ + kWaiting);
        thread_ = std::jthread([this](const std::stop_token& end) { run(end); });
    }
    bool isLost() const override { return isLost_; }
    bool isThere() const { return context_ && PA_CONTEXT_IS_GOOD(pa_context_get_state(context_.get())); }

  private:
    void run(const std::stop_token& end) {
        pa_mainloop* const loop = loop_.get();
        const std::stop_callback wake(end, [loop] { pa_mainloop_wakeup(loop); });
        while (pa_mainloop_prepare(loop, 20'000) >= 0 && !end.stop_requested() && pa_mainloop_poll(loop) >= 0 &&
               pa_mainloop_dispatch(loop) >= 0) {
            if (isConnected()) feed();
            if (silence_ || soundTime() - answered_ < kSilentAfter) continue;
            silence_ = openSilence(queue_, false);
            silence_->start();
        }
        const int64_t unheard = silence_ ? 0 : std::clamp<int64_t>(heard_ - soundTime(), 0, 2 * kWaiting);
        std::this_thread::sleep_for(std::chrono::nanoseconds(unheard));  // or the softened end is cut off
    }

    void connect(pa_context_flags_t flags) {
        tryAt_ = soundTime() + kTryEvery;
        tryStreamAt_ = 0;
        stream_.reset();
        context_.reset();
        if (!loop_) return;
        const Owned<pa_proplist> ours(pa_proplist_new());
        pa_proplist_sets(ours.get(), PA_PROP_APPLICATION_NAME, "Vesmira");
        pa_proplist_sets(ours.get(), PA_PROP_APPLICATION_ID, "org.vesmira.Vesmira");
        pa_proplist_sets(ours.get(), PA_PROP_APPLICATION_ICON_NAME, "org.vesmira.Vesmira");
        context_.reset(pa_context_new_with_proplist(pa_mainloop_get_api(loop_.get()), nullptr, ours.get()));
        if (context_) pa_context_connect(context_.get(), nullptr, flags, nullptr);
    }

    // Looks after the connection and its stream. True while there is one that the device plays.
    bool isConnected() {
        const int64_t now = soundTime();
        if (!isThere()) {
            const bool hangs = context_ && pa_context_errno(context_.get()) == PA_ERR_TIMEOUT;
            if (hangs) lastThere = now;
            if (!isExpected()) {
                turnsUsAway = lastThere == kNotYet;
                isLost_ = true;
            } else if (now > tryAt_) {
                connect(PA_CONTEXT_NOFLAGS);  // starts it, where the system leaves that to its clients
            }
            return false;
        }
        if (pa_context_get_state(context_.get()) != PA_CONTEXT_READY) return false;
        lastThere = now;
        const pa_stream_state_t state = stream_ ? pa_stream_get_state(stream_.get()) : PA_STREAM_UNCONNECTED;
        if (!PA_STREAM_IS_GOOD(state) && now > tryStreamAt_) openStream();
        return state == PA_STREAM_READY && pa_stream_is_suspended(stream_.get()) == 0;
    }

    void openStream() {
        tryStreamAt_ = soundTime() + kTryEvery;
        const pa_sample_spec format = {PA_SAMPLE_S16NE, uint32_t(queue_.rate()), uint8_t(queue_.channels())};
        pa_channel_map speakers;
        pa_channel_map_init_extend(&speakers, format.channels, PA_CHANNEL_MAP_WAVEEX);
        const Owned<pa_proplist> says(pa_proplist_new());
        pa_proplist_sets(says.get(), PA_PROP_MEDIA_ROLE, soundIsMusic() ? "music" : "video");
        stream_.reset(pa_stream_new_with_proplist(context_.get(), "Vesmira", &format, &speakers, says.get()));
        if (!stream_) return;
        pa_buffer_attr buffer;
        buffer.maxlength = buffer.prebuf = buffer.minreq = buffer.fragsize = uint32_t(-1);
        buffer.tlength = uint32_t(pa_usec_to_bytes(kWaiting / 1000, &format));
        const auto flags = pa_stream_flags_t(PA_STREAM_ADJUST_LATENCY | PA_STREAM_AUTO_TIMING_UPDATE);
        pa_stream_connect_playback(stream_.get(), nullptr, &buffer, flags, nullptr, nullptr);
        gatherUntil_ = soundTime() + kGatherFor;
        wasOff_ = true;
    }

    void feed() {
        const size_t frame = 2 * queue_.channels();
        const pa_timing_info* timing = pa_stream_get_timing_info(stream_.get());
        if (!timing || timing->write_index_corrupt || timing->read_index_corrupt) return;  // it is being asked
        measure(*timing);
        size_t wanted = pa_stream_writable_size(stream_.get());
        if (wanted == size_t(-1) || wanted < frame) return;
        if (silence_) {  // what still waits there from before is old
            silence_.reset();
            answered_ = soundTime();
            queue_.begin(answered_ + kWaiting);
            if (pa_operation* flush = pa_stream_flush(stream_.get(), nullptr, nullptr)) pa_operation_unref(flush);
            wasOff_ = true;
            return;
        }
        if (queue_.queued() < int64_t(wanted / frame) && soundTime() < gatherUntil_) return;
        while (wanted >= frame) {
            void* block = nullptr;
            size_t size = wanted;
            if (pa_stream_begin_write(stream_.get(), &block, &size) < 0 || !block) return;
            const int frames = int(std::min(size, wanted) / frame);
            answered_ = soundTime();
            const int64_t written = queue_.duration(timing->write_index / frame);
            // An idle device may have gathered seconds of silence, which makes way once there is sound.
            const bool isIdle = timing->sink_usec > 500'000;
            const pa_usec_t late = isIdle ? timing->configured_sink_usec : timing->sink_usec;
            const int64_t soonest = answered_ + 1000 * int64_t(late);
            began_ = std::max(began_, soonest - written);
            heard_ = began_ + written + queue_.duration(frames);
            queue_.play(static_cast<int16_t*>(block), frames, began_ + written);
            pa_stream_write(stream_.get(), block, frames * frame, nullptr, 0, PA_SEEK_RELATIVE);
            wanted -= frames * frame;
        }
    }

    // What the server tells now and then wavers by some milliseconds. By more it is another device, or a gap.
    void measure(const pa_timing_info& timing) {
        if (pa_timeval_cmp(&timing.timestamp, &told_) == 0) return;
        told_ = timing.timestamp;
        answered_ = soundTime();
        if (!timing.playing) return;
        const int64_t then = soundTime() - 1000 * int64_t(pa_timeval_age(&told_));
        const int64_t read = queue_.duration(timing.read_index / (2 * queue_.channels()));
        const int64_t off = then + 1000 * int64_t(timing.sink_usec) - read - began_;
        const bool isOff = std::abs(off) > kJitter;
        if (!isOff)
            began_ += off / 4;
        else if (wasOff_)
            began_ += off;
        wasOff_ = isOff && !wasOff_;
    }

    SoundQueue& queue_;
    std::atomic<bool> isLost_ = false;  // there is no server after all
    int64_t tryAt_ = 0, tryStreamAt_ = 0;
    int64_t answered_ = 0;  // when the server last wanted more, or told how far it is
    int64_t gatherUntil_ = 0;
    timeval told_ = {};
    int64_t began_ = 0;   // when the stream's first frame would have been heard, had all been played without a gap
    bool wasOff_ = true;  // that, by what the server told last
    int64_t heard_ = 0;   // when all that the server has will have been heard
    Owned<pa_mainloop> loop_;
    Owned<pa_context> context_;
    Owned<pa_stream> stream_;
    std::unique_ptr<SoundDevice> silence_;  // while the server wants nothing
    std::jthread thread_;
};

}  // namespace

std::unique_ptr<SoundDevice> openServerDevice(SoundQueue& queue) {
    const char* wanted = std::getenv("SDL_AUDIODRIVER");
    if (turnsUsAway || (wanted && *wanted && !std::string_view(wanted).starts_with("pulse"))) return {};
    auto device = std::make_unique<ServerDevice>(queue);
    if (!device->isThere() && !isExpected()) return {};
    return device;
}
