/*
 * Plays a queue to nobody, at the pace of a real device. A thread takes block after block,
 * discards the samples and sleeps until the time it gave for that block; destroying the device
 * stops and joins it.
 */
#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

#include "platform/audio/sound_device.h"
#include "platform/audio/sound_queue.h"

namespace {

class SilentDevice : public SoundDevice {
  public:
    SilentDevice(SoundQueue& queue, bool isWanted) : queue_(queue), isWanted_(isWanted) {}

    void start() override {
        thread_ = std::jthread([this](const std::stop_token& stop) {
            // At least one frame: with none, a block would last no time and the loop would never
            // sleep.
            const int frames = std::max(queue_.rate() / kBlocksPerSecond, 1);
            const int64_t block = queue_.duration(frames);
            std::vector<int16_t> nobody(size_t(frames) * queue_.channels());
            std::mutex mutex;
            std::unique_lock lock(mutex);
            std::condition_variable_any wake;
            int64_t next = soundTime();
            // The same time that the first block gets below.
            queue_.begin(next + block);
            while (!stop.stop_requested()) {
                next += block;  // as if one waited in a device: the thread may wake up late
                queue_.play(nobody.data(), frames, next);
                // An absolute time, so a late wake-up shortens the next sleep and delays don't add
                // up. It needs soundTime() to count as steady_clock does.
                const std::chrono::steady_clock::time_point then{std::chrono::nanoseconds(next)};
                // Nothing notifies: only the time or a stop request ends this.
                wake.wait_until(lock, stop, then, [] { return false; });
            }
        });
    }
    bool isLost() const override { return !isWanted_; }
    bool isSilent() const override { return true; }

  private:
    SoundQueue& queue_;
    const bool isWanted_;
    std::jthread thread_;
};

}  // namespace

std::unique_ptr<SoundDevice> openSilence(SoundQueue& queue, bool isWanted) {
    return std::make_unique<SilentDevice>(queue, isWanted);
}
