#include "platform/audio/sound_queue.h"

#include <SDL.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <thread>

#include "platform/audio/sound_volume.h"

namespace {

using namespace std::chrono_literals;
constexpr int kRate = 48000;

// What a queue plays, recorded by SDL's disk driver.
class Recording {
  public:
    Recording() : path_(std::filesystem::temp_directory_path() / ("sound_queue_" + std::to_string(getpid()))) {
        SDL_QuitSubSystem(SDL_INIT_AUDIO);
        setenv("SDL_AUDIODRIVER", "disk", 1);
        setenv("SDL_DISKAUDIOFILE", path_.c_str(), 1);
    }
    ~Recording() {
        SDL_QuitSubSystem(SDL_INIT_AUDIO);
        std::filesystem::remove(path_);
        setenv("SDL_AUDIODRIVER", "dummy", 1);
    }
    std::vector<int16_t> samples() const {
        std::vector<int16_t> result(std::filesystem::file_size(path_) / 2);
        std::ifstream(path_, std::ios::binary).read(reinterpret_cast<char*>(result.data()), result.size() * 2);
        return result;
    }
    // Whoever can't open one starts SDL anew.
    void endAllDevices() const {
        setenv("SDL_DISKAUDIOFILE", "/", 1);
        EXPECT_NE(SoundQueue(kRate, 1, kRate).problem(), "");
        setenv("SDL_DISKAUDIOFILE", path_.c_str(), 1);
    }

  private:
    std::filesystem::path path_;
};

std::vector<int16_t> wave(int frames, int channels = 1) {
    std::vector<int16_t> result;
    for (int i = 1; i <= frames; i++)
        result.insert(result.end(), channels, int16_t(std::lround(20000 * std::sin(i * 0.03))));
    return result;
}

int largestStep(const std::vector<int16_t>& samples) {
    int step = 0;
    for (size_t i = 1; i < samples.size(); i++) step = std::max(step, std::abs(samples[i] - samples[i - 1]));
    return step;
}

double secondsNow() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

void wait(const SoundQueue& queue) {
    while (queue.delay() > 0) std::this_thread::sleep_for(1ms);
}

}  // namespace

TEST(SoundQueue, PlaysToTheBitAcrossItsEnd) {
    Recording recording;
    const auto written = wave(kRate, 2);
    {
        SoundQueue queue(kRate, 2, 16000);
        ASSERT_EQ(queue.problem(), "");
        for (size_t done = 0; done < written.size();) {
            done += 2 * queue.write(&written[done], (written.size() - done) / 2);
            std::this_thread::sleep_for(1ms);
        }
        wait(queue);
    }
    const auto played = recording.samples();
    const auto begin = std::find_if(played.begin(), played.end(), [](int16_t sample) { return sample != 0; });
    ASSERT_GE(played.end() - begin, long(written.size()));
    EXPECT_TRUE(std::equal(written.begin(), written.end(), begin));
}

TEST(SoundQueue, TheDeviceRestsInALongPauseAndNothingIsLost) {
    Recording recording;
    const auto written = wave(kRate / 4);
    {
        SoundQueue queue(kRate, 1, kRate);
        const auto isOpen = [] { return SDL_GetAudioDeviceStatus(2) != SDL_AUDIO_STOPPED; };  // SDL's first id
        ASSERT_TRUE(isOpen());
        queue.pause();
        queue.write(written.data(), int(written.size()));
        const auto threads = [] {
            return std::ranges::distance(std::filesystem::directory_iterator("/proc/self/task"));
        };
        const auto awake = threads();
        for (int wait = 0; wait < 600 && threads() > awake - 2; wait++) std::this_thread::sleep_for(50ms);
        ASSERT_FALSE(isOpen());
        for (int change = 0; change < 10; change++) {
            queue.reset();
            EXPECT_EQ(queue.write(written.data(), int(written.size())), int(written.size()));
        }
        queue.resume();
        wait(queue);
    }
    const auto played = recording.samples();
    const auto softened = written.begin() + kRate / 100;  // the beginning, since a reset has gone before
    EXPECT_NE(std::search(played.begin(), played.end(), softened, written.end()), played.end());
}

TEST(SoundQueue, GoesOnWhenItsDeviceIsLost) {
    Recording recording;
    const auto written = wave(kRate);
    {
        SoundQueue queue(kRate, 1, kRate);
        queue.write(written.data(), int(written.size()));
        recording.endAllDevices();
        for (int wait = 0; wait < 600 && queue.delay() > 0; wait++) std::this_thread::sleep_for(50ms);
        EXPECT_EQ(queue.delay(), 0);
    }
    const auto played = recording.samples();
    EXPECT_NE(std::search(played.begin(), played.end(), written.end() - kRate / 2, written.end()), played.end());
}

TEST(SoundQueue, NeverClicks) {
    Recording recording;
    const auto written = wave(kRate / 2);
    {
        SoundQueue queue(kRate, 1, kRate);
        queue.reset();  // what comes now begins in the middle of a wave
        queue.write(&written[40], 20000);
        std::this_thread::sleep_for(100ms);
        queue.pause();
        std::this_thread::sleep_for(100ms);
        queue.resume();
        std::this_thread::sleep_for(100ms);
        queue.reset();
        queue.write(&written[77], 5000);
        wait(queue);  // until it has run dry
        queue.write(&written[133], 20000);
        std::this_thread::sleep_for(100ms);
    }
    const auto played = recording.samples();
    EXPECT_GT(*std::max_element(played.begin(), played.end()), 19000);
    EXPECT_LT(largestStep(played), 1000);  // the wave's own are 600
}

TEST(SoundQueue, TellsTheDelayAndKeepsItInPauses) {
    constexpr int capacity = 5 * kRate;
    for (const char* driver : {"dummy", "no such driver"}) {
        SCOPED_TRACE(driver);
        SDL_QuitSubSystem(SDL_INIT_AUDIO);
        setenv("SDL_AUDIODRIVER", driver, 1);
        SoundQueue queue(kRate, 1, capacity);
        EXPECT_EQ(queue.problem().empty(), driver == std::string("dummy"));
        const auto written = wave(capacity);
        queue.pause();  // or the device may make room at any moment
        EXPECT_EQ(queue.write(written.data(), capacity), capacity);
        EXPECT_EQ(queue.write(written.data(), 1), 0);
        queue.resume();
        std::this_thread::sleep_for(100ms);
        // The clock goes evenly through several of the device's blocks, not in their steps. A busy machine has to be in
        // time for them first.
        double uneven = 1;
        while (uneven > 0.01 && queue.delay() > 1) {
            std::vector<double> ends;
            for (int i = 0; i < 20; i++) {
                std::this_thread::sleep_for(5ms);
                ends.push_back(secondsNow() + queue.delay());
            }
            uneven = std::ranges::max(ends) - std::ranges::min(ends);
        }
        EXPECT_LT(uneven, 0.01);

        queue.pause();
        double held = 0;
        while (held != queue.delay()) {
            held = queue.delay();
            std::this_thread::sleep_for(100ms);
        }
        ASSERT_GT(held, 0.1);
        const double resumed = secondsNow();
        queue.resume();
        while (queue.delay() > held - 0.1) std::this_thread::sleep_for(1ms);
        EXPECT_GT(secondsNow() - resumed, 0.05);
        queue.reset();
        EXPECT_EQ(queue.delay(), 0);
        EXPECT_EQ(queue.room(), capacity);
        EXPECT_EQ(queue.write(written.data(), capacity), capacity);
    }
    setenv("SDL_AUDIODRIVER", "dummy", 1);
}

TEST(SoundQueue, FollowsTheVolumeWithoutClicks) {
    Recording recording;
    const auto written = wave(kRate / 2);
    int64_t heard = 0;
    {
        SoundQueue queue(kRate, 1, kRate);
        queue.write(written.data(), int(written.size()));
        while (queue.queued() > kRate / 4) std::this_thread::sleep_for(1ms);
        setSoundVolume(0);
        heard = kRate / 2 - queue.queued();
        wait(queue);
        setSoundVolume(1);
    }
    const auto played = recording.samples();
    EXPECT_GT(*std::max_element(played.begin(), played.end()), 19000);
    EXPECT_LE(largestStep(played), largestStep(written) + 100);
    const auto sounds = [](int16_t sample) { return sample != 0; };
    const auto first = std::find_if(played.begin(), played.end(), sounds);
    const auto last = std::find_if(played.rbegin(), played.rend(), sounds).base();
    EXPECT_LE(last - first, heard + kRate / 25);
}
