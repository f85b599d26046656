// What empties a queue of sound: a device, or nobody in its place. Each kind asks the queue from a thread of its own.
#pragma once
#include <chrono>
#include <cstdint>
#include <memory>
#include <string>

class SoundQueue;

class SoundDevice {
  public:
    virtual ~SoundDevice() = default;  // gives it back
    virtual void start() = 0;          // asks from now on
    virtual bool isLost() const = 0;   // there may be a better one now
    virtual bool isSilent() const { return false; }
};

// PulseAudio's, or PipeWire's in its place. It says how late they are, and keeps the pace in silence as long as the
// server hangs or somebody else holds what it plays on. Null without a server, or where SDL_AUDIODRIVER asks for
// something else.
std::unique_ptr<SoundDevice> openServerDevice(SoundQueue& queue);

// What is left: ALSA, a file, or silence that somebody has asked for. Null with a problem when nothing opens. Who asks
// again and again only gets a device that is known to be there: libraries complain about others.
std::unique_ptr<SoundDevice> openSdlDevice(SoundQueue& queue, std::string& problem, bool again = false);

std::unique_ptr<SoundDevice> openSilence(SoundQueue& queue, bool isWanted);

// Where SDL has to keep the time itself, it counts whole milliseconds: a block is 40 of them. A busy machine may be
// that late.
constexpr int kBlocksPerSecond = 25;

// Nanoseconds of the clock by which the queue is told when something is heard.
inline int64_t soundTime() {
    return std::chrono::nanoseconds(std::chrono::steady_clock::now().time_since_epoch()).count();
}
