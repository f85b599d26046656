// The sound device: a queue of signed 16-bit samples that empties itself at the pace of the device.
//
// One thread owns the queue and fills it; the device reads from a thread of its own. Neither ever waits for the other.
// Wherever sound begins or breaks off in the middle of a wave (pause, resume, reset, a queue that ran dry), the step is
// smoothed, so that nothing clicks. Everything else is played as it was written, to the bit.
//
// A headset may vanish, and a sound server end. The queue goes on in silence then, and soon in whatever device there
// is.
#pragma once
#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "platform/audio/sound_device.h"

class SoundQueue {
  public:
    // Opens the device and starts it. Never fails: when no device opens, the queue empties at the same pace in silence,
    // and problem() says why. Lengths are in frames: one sample of each channel.
    SoundQueue(int rate, int channels, int capacity);
    ~SoundQueue();  // drops what is still queued
    SoundQueue(const SoundQueue&) = delete;

    int room() const;                               // frames that write() would take now
    int write(const int16_t* samples, int frames);  // returns the frames taken
    double delay() const;                           // seconds until the last frame written has been heard
    int64_t queued() const;                         // frames that the device hasn't taken yet

    void pause();   // holds what is queued; after a few seconds the device is closed, and wakes nobody
    void resume();  // goes on where pause() stopped
    void reset();   // drops what is queued

    const std::string& problem() const { return problem_; }

    // For the device. On its thread, it asks for the next frames and tells when the first of them will be heard.
    int rate() const { return rate_; }
    int channels() const { return channels_; }
    int64_t duration(int64_t frames) const;  // nanoseconds
    void play(int16_t* out, int frames, int64_t heard);
    void begin(int64_t heard);  // what comes next doesn't continue what was played before, which went elsewhere

  private:
    void openDevice();
    void use(std::unique_ptr<SoundDevice> device);
    void keepDevice();

    // The device's thread.
    void join(int16_t* out, int frames, bool seam);
    void soften(int16_t* out, int frames);

    const int rate_, channels_, capacity_;
    const int64_t ring_;  // more than the capacity, so that a reset makes room before the device has noticed it
    std::vector<int16_t> samples_;

    // Frames since the queue was opened. The owner moves `written_` and `dropped_`, the device moves `read_`.
    std::atomic<int64_t> written_ = 0, read_ = 0;
    std::atomic<int64_t> dropped_ = -1;  // a reset dropped everything before this frame
    std::atomic<bool> paused_ = false;
    std::atomic<bool> resting_ = false;  // there is no device: the owner may move `read_` as well
    // When frame 0 would have been heard, had everything been played since without a gap. It only moves when there is
    // one, so the delay can be told at any moment without asking the device. Nanoseconds.
    std::atomic<int64_t> epoch_;
    std::atomic<int64_t> nextHeard_ = 0;  // when the first frame of the device's next request will be heard
    std::atomic<bool> silent_ = true;

    // The device thread's.
    bool playing_ = false;       // its last frame came from the queue
    std::vector<int16_t> last_;  // that frame
    std::vector<float> step_;    // what is being smoothed, by channel
    int smoothing_ = 0;          // frames that this still takes
    float gain_;                 // of its last frame

    std::string problem_;
    std::unique_ptr<SoundDevice> device_;  // its thread ends before anything above goes; null while it rests
    std::jthread keeper_;  // has the device to itself, until the owner ends it: in a pause closes it, else replaces it
};
