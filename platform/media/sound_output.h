#pragma once

#include <chrono>
#include <cmath>
#include <deque>
#include <memory>
#include <optional>

#include "platform/audio/sound_queue.h"
#include "platform/media/filter_graph.h"
#include "platform/media/stereo_mixer.h"

// From decoded sound to the device: in stereo, at the speed asked for with its pitch kept, and exactly in its place.
// Nothing here waits. For one thread.
class SoundOutput {
  public:
    // Drops what waits. What is added next is cut, or led by silence, so that it begins at `position`.
    void restart(double position);
    void setSpeed(double speed) { wantedSpeed_ = std::round(speed * 1000) / 1000; }  // as fine as the filter has it
    void setPaused(bool paused);

    // One device for several songs: what is added to the next output is heard right behind the last of this one, which
    // only tells from then on what is still heard of it. An output that awaits a device of some rate opens none before
    // it delivers. 0: none comes.
    void awaitDevice(int rate) { awaitedRate_ = rate; }
    std::unique_ptr<SoundQueue> passOn();
    void take(std::unique_ptr<SoundQueue> device);
    int rate() const { return rate_; }  // of the device; 0 before the first sound

    bool add(libav::Frame frame, double time);   // NaN: it follows the last one. False when it can't be converted.
    void finish();                               // no more will come
    bool hasSound() const { return isPlaced_; }  // since the restart
    bool deliver();                              // true when the device has taken everything

    struct Heard {
        double position, speed;
        double written;  // the position behind all that the device was given
        double delay;    // seconds until that has been heard
    };
    std::optional<Heard> heard();  // nothing before the first sound after a restart

  private:
    // Frames for the device, which begin at a place in the film and run through it at a speed.
    struct Piece {
        int64_t frames;
        double position, speed;
        libav::Frame samples;  // null for silence
        int64_t delivered = 0;
    };

    bool prepare(const AVFrame& frame);
    void pass(libav::Frame mixed);
    void takeFiltered();
    void append(int64_t frames, libav::Frame samples);
    double placeOf(const Piece& piece, double frame) const { return piece.position + frame * piece.speed / rate_; }

    void openDevice();
    double delay() const;

    std::unique_ptr<SoundQueue> device_;
    int rate_ = 0;
    int awaitedRate_ = 0;
    bool paused_ = false;
    std::chrono::steady_clock::time_point silentFrom_;  // once it has passed its device on
    StereoMixer mixer_;
    FilterGraph tempo_;
    double speed_ = 1, wantedSpeed_ = 1;
    bool isPlaced_ = false;
    double nextIn_ = 0, nextOut_ = 0;  // positions before and behind the filters
    std::deque<Piece> waiting_, playing_;
    int64_t playingFrames_ = 0;
};
