/*
 * Plays sound through SoundQueue to a PulseAudio server that the tests start themselves. The
 * server writes into a named pipe, and a thread empties it at the pace of a real loudspeaker and
 * notes whether anything but silence came. The pipe, its reader and the environment must be there
 * before the server starts, and the queue is opened only when the server answers. One test
 * compares the delay with what the pipe holds; the other stops the server for a while.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <spawn.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <thread>

#include "platform/audio/sound_queue.h"
#include "platform/audio/sound_volume.h"

namespace {

using namespace std::chrono_literals;
constexpr int kRate = 48000;
// 65536 bytes at 4 for each stereo frame are 16384 frames, about 0.34 seconds.
constexpr double kHolds = 65536.0 / 4 / kRate;  // seconds, by the pipe between the server and the loudspeaker

bool waitFor(const auto& question) {
    // Gives up after some 30 seconds. The question is asked again for the result, so it must bear
    // being asked twice and stay true.
    for (int wait = 0; wait < 3000 && !question(); wait++) std::this_thread::sleep_for(10ms);
    return question();
}

// A sound server of our own, with a loudspeaker behind a long pipe.
class ServerDeviceTest : public testing::Test {
  protected:
    void SetUp() override {
        // Skipping leaves server_ at 0, by which TearDown() knows that there is nothing to stop.
        if (std::system("command -v pulseaudio pactl >/dev/null") != 0) GTEST_SKIP() << "there is no PulseAudio here";
        std::filesystem::create_directory(folder_);
        mkfifo(pipe_.c_str(), 0600);
        // Without O_NONBLOCK this would wait for a writer, and the server that will write hasn't
        // been started.
        const int pipe = open(pipe_.c_str(), O_RDONLY | O_NONBLOCK);
        // kHolds counts on this size.
        fcntl(pipe, F_SETPIPE_SZ, 65536);
        loudspeaker_ = std::jthread([this, pipe](const std::stop_token& end) {
            std::vector<int16_t> block(2 * kRate / 50);
            // The times are counted from the start and not from the last read, so small delays
            // don't add up and slow the loudspeaker. A block is 20 ms, 1920 samples.
            for (auto next = std::chrono::steady_clock::now(); !end.stop_requested(); next += 20ms) {
                std::this_thread::sleep_until(next);
                const ssize_t size = read(pipe, block.data(), block.size() * 2);
                // A read that finds nothing gives 0 or -1, and -1 / 2 is 0, so the loop is
                // skipped.
                for (ssize_t i = 0; i < size / 2; i++)
                    if (block[i]) isHeard = true;
            }
            close(pipe);
        });
        unsetenv("SDL_AUDIODRIVER");
        // The folder of our own keeps the tests away from the user's server and settings.
        setenv("PULSE_SERVER", ("unix:" + folder_ + "/socket").c_str(), 1);
        setenv("XDG_RUNTIME_DIR", folder_.c_str(), 1);
        setenv("XDG_CONFIG_HOME", folder_.c_str(), 1);
        const std::string sink = "module-pipe-sink format=s16le rate=48000 channels=2 file=" + pipe_;
        const std::string door = "module-native-protocol-unix auth-anonymous=1 socket=" + folder_ + "/socket";
        // "-n" leaves out the default script, so only the two modules named here are loaded.
        const char* command[] = {"pulseaudio",
                                 "-n",
                                 "--exit-idle-time=-1",
                                 "--use-pid-file=no",
                                 "--daemonize=no",
                                 "--log-level=error",
                                 "-L",
                                 sink.c_str(),
                                 "-L",
                                 door.c_str(),
                                 nullptr};
        ASSERT_EQ(posix_spawnp(&server_, command[0], nullptr, nullptr, const_cast<char**>(command), environ), 0);
        ASSERT_TRUE(waitFor([] { return std::system("pactl info >/dev/null 2>&1") == 0; }));
    }
    void TearDown() override {
        if (!server_) return;
        // SIGKILL also ends a server that is still stopped by SIGSTOP, as after a failed test.
        kill(server_, SIGKILL);
        waitpid(server_, nullptr, 0);
        setenv("SDL_AUDIODRIVER", "dummy", 1);
        // Assigning an empty thread asks the old one to stop and waits for it, so the pipe is
        // closed before its folder goes.
        loudspeaker_ = {};
        std::filesystem::remove_all(folder_);
    }

    const std::string folder_ = std::filesystem::temp_directory_path() / ("sound_server_" + std::to_string(getpid()));
    const std::string pipe_ = folder_ + "/pipe";
    pid_t server_ = 0;
    std::atomic<bool> isHeard = false;
    // Declared last and so destroyed first: the thread uses isHeard, which has to outlive it.
    std::jthread loudspeaker_;
};

TEST_F(ServerDeviceTest, IsAsLateAsTheServerTellsAndSaysWhatPlays) {
    for (const char* role : {"music", "video"}) {
        SCOPED_TRACE(role);
        setSoundIsMusic(role == std::string("music"));
        SoundQueue queue(kRate, 2, kRate);
        const std::vector<int16_t> sound(2 * kRate, 1000);
        EXPECT_TRUE(waitFor([&] {
            queue.write(sound.data(), queue.room());
            const double queued = double(queue.queued()) / kRate;
            // What the delay has beyond the queue's own sound lies in the server and the pipe. It
            // must come to at least nine tenths of what the pipe holds, about 0.31 seconds.
            return queue.delay() - queued > 0.9 * kHolds;
        }));
        // Asked while the queue still exists, because the server lists a stream only as long as it
        // is open.
        const std::string asks = "pactl list sink-inputs | grep -q 'media.role = \"" + std::string(role) + "\"'";
        EXPECT_EQ(std::system(asks.c_str()), 0);
    }
    EXPECT_TRUE(isHeard);
}

TEST_F(ServerDeviceTest, PlaysOnInSilenceWhileTheServerHangs) {
    kill(server_, SIGSTOP);
    // WUNTRACED waits until the server has really stopped, so the queue meets one that is hanging
    // already.
    waitpid(server_, nullptr, WUNTRACED);
    SoundQueue queue(kRate, 2, kRate);
    const std::vector<int16_t> sound(2 * kRate, 1000);
    queue.write(sound.data(), kRate / 2);
    // Half a second was written, and it has to run out although the server takes nothing.
    EXPECT_TRUE(waitFor([&] { return queue.delay() == 0; }));
    EXPECT_FALSE(isHeard);
    kill(server_, SIGCONT);
    // Once the server goes on, newly written sound must reach the loudspeaker through the same
    // queue.
    EXPECT_TRUE(waitFor([&] {
        queue.write(sound.data(), queue.room());
        return isHeard.load();
    }));
}

}  // namespace
