// The sound device. It takes any usual rate and channel count, and signed 16-bit samples only: the filter chain
// converts. Bursts for a receiver, which decodes them, go through as they are.
//
// About three quarters of a second wait in the queue, so that sound outlives a busy machine. What needs to be heard at
// once (pause, a seek) doesn't wait for them: the queue holds or drops them. On a slow machine a single picture can
// take longer than that, so there is room for more.
#include <algorithm>
#include <atomic>
#include <chrono>
#include <memory>
#include <thread>

#include "engine/audio/af_format.h"
#include "engine/audio/audio_out.h"
#include "engine/audio/reorder_ch.h"
#include "engine/base/abort_flag.h"
#include "engine/base/mp_msg.h"
#include "platform/audio/sound_queue.h"

namespace {

constexpr int buffers = 16, most_buffers = 40;
constexpr int highest_rate = 192000;  // what devices take; the filter chain converts the others

std::unique_ptr<SoundQueue> queue;

// Fading out and giving the device back take a tenth of a second. Only the next file and the end of the process wait
// for that, and not for ever: a sound server may hang.
struct closing_device {
    std::atomic<bool> busy = false;

    void start(std::unique_ptr<SoundQueue> old) {
        if (!old) return;
        wait();
        busy = true;
        std::thread([this, old = std::move(old)]() mutable {
            old.reset();
            busy = false;
        }).detach();
    }
    void wait() const {
        for (int tries = 0; busy && tries < 1000; tries++) std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
    ~closing_device() { wait(); }
} closing;

int buffer_size;     // bytes; space is offered in such pieces, so that the engine needn't wake up for each small one
int lead = buffers;  // that are offered
bool paused;

int frame_size() {
    return ao_data.channels * 2;
}

int control(int command, void* argument) {
    if (!queue) return -1;
    auto* const seconds = static_cast<float*>(argument);
    if (command == AOCONTROL_GET_QUEUED)
        *seconds = float(queue->queued()) / float(ao_data.samplerate);
    else if (command == AOCONTROL_SET_LEAD)
        lead = std::clamp(int(*seconds * float(ao_data.bps) / float(buffer_size)), buffers, most_buffers);
    else
        return -1;  // volume and balance are the filter chain's
    return 1;
}

int init(int rate, int channels, int format, int) {
    if (rate < 1 || channels < 1 || channels > 8) return 0;
    rate = std::min(rate, highest_rate);
    channels = std::max(channels, 2);                  // the device stays open when the sound becomes stereo on its way
    if (channels == 3 || channels == 5) channels = 6;  // of so few speakers, devices have none in the middle
    ao_data.samplerate = rate;
    ao_data.channels = channels;
    ao_data.format = is_for_receiver(format) ? AF_FORMAT_IEC61937_LE : AF_FORMAT_S16_LE;
    ao_data.bps = rate * channels * 2;
    ao_data.outburst = channels * 1024;
    buffer_size = std::max(1, ao_data.bps / 20 / ao_data.outburst) * ao_data.outburst;
    ao_data.buffersize = buffers * buffer_size;
    lead = buffers;
    closing.start(std::move(queue));
    paused = false;
    return 1;
}

// When there is sound for it, which comes behind the first picture: that needn't wait until the last film's device has
// been given back.
void open_device() {
    closing.wait();  // one device at a time
    queue =
        std::make_unique<SoundQueue>(ao_data.samplerate, ao_data.channels, most_buffers * buffer_size / frame_size());
    if (!queue->problem().empty()) {
        mp_msg(MSGT_AUDIOOUT, MSGL_WARN, "No sound device (%s): playing in silence.\n", queue->problem().c_str());
    }
}

float get_delay() {
    return queue ? float(queue->delay()) : 0;
}

void uninit(int immed) {
    if (!immed && !paused) {
        while (get_delay() > 0 && wait_unless_aborted(std::clamp(int(get_delay() * 1000), 1, 20))) {
        }
    }
    closing.start(std::move(queue));
}

void reset() {
    if (queue) queue->reset();
}

// Bytes.
int room() {
    if (!queue) open_device();
    return std::max(queue->room() * frame_size() - (most_buffers - lead) * buffer_size, 0);
}

int get_space() {
    return room() / buffer_size * buffer_size;
}

int play(const void* data, int len, int flags) {
    const int unit = flags & AOPLAY_FINAL_CHUNK ? frame_size() : ao_data.outburst;
    len = std::min(len, room()) / unit * unit;
    if (len <= 0) return 0;
    const int samples = len / 2;
    const auto* source = static_cast<const int16_t*>(data);
    std::vector<int16_t> reordered;
    if (ao_data.channels > 4 && ao_data.format == AF_FORMAT_S16_LE) {  // the device has the order of WAVE files
        reordered.assign(source, source + samples);
        reorder_channel_nch(reordered.data(), AF_CHANNEL_LAYOUT_ENGINE, AF_CHANNEL_LAYOUT_WAVE, ao_data.channels,
                            samples, 2);
        source = reordered.data();
    }
    return queue->write(source, samples / ao_data.channels) * frame_size();
}

void pause() {
    paused = true;
    if (queue) queue->pause();
}

void resume() {
    paused = false;
    if (queue) queue->resume();
}

const ao_info_t info = {.name = "Null audio output", .short_name = "null", .author = "", .comment = ""};

}  // namespace

extern const ao_functions_t audio_out_null = {
    .info = &info,
    .control = control,
    .init = init,
    .uninit = uninit,
    .reset = reset,
    .get_space = get_space,
    .play = play,
    .get_delay = get_delay,
    .pause = pause,
    .resume = resume,
};
