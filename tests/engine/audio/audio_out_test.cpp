/*
 * Checks how an output is chosen by name, when its device is opened, and how it counts sound that
 * waits to be heard. init_best_audio_out returns the table of functions of the chosen driver, and
 * the tests then read what was agreed on from the globals ao_data and ao_subdevice. As these are
 * shared, an output is closed with uninit before the next one is opened. The argument of uninit
 * decides whether waiting sound is played to its end (0) or dropped (1).
 */
#include "engine/audio/audio_out.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <functional>

#include "engine/audio/af_format.h"

namespace {

double seconds_for(const std::function<void()>& what) {
    const auto start = std::chrono::steady_clock::now();
    what();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

}  // namespace

TEST(AudioOut, ChoosesADriverByTheBeginningOfItsName) {
    // Without an empty name at the end of the list there is no falling back to other drivers.
    EXPECT_EQ(init_best_audio_out({"alsa9", "nothing:at:all"}, 48000, 2, AF_FORMAT_S16_LE, 0), nullptr);
    // "nu" is enough for "null". Only the first colon separates, so the options keep theirs.
    const ao_functions_t* out = init_best_audio_out({"nothing", "nu:some:options"}, 48000, 2, AF_FORMAT_S16_LE, 0);
    ASSERT_TRUE(out);
    EXPECT_STREQ(out->info->short_name, "null");
    EXPECT_EQ(ao_subdevice, "some:options");
    out->uninit(1);
    out = init_best_audio_out({"nothing", ""}, 48000, 2, AF_FORMAT_S16_LE, 0);  // "then the usual ones"
    ASSERT_TRUE(out);
    EXPECT_STREQ(out->info->short_name, "null");
    out->uninit(1);
}

// The first picture of the next film needn't wait until the device of the last one is free.
TEST(AudioOut, OpensItsDeviceWhenThereIsSound) {
    const std::string recording = testing::TempDir() + "/device";
    // A file left by an earlier run would look like an open device.
    std::filesystem::remove(recording);
    setenv("SDL_AUDIODRIVER", "disk", 1);
    setenv("SDL_DISKAUDIOFILE", recording.c_str(), 1);
    const ao_functions_t* out = init_best_audio_out({}, 44100, 2, AF_FORMAT_S16_LE, 0);
    ASSERT_TRUE(out);
    EXPECT_FALSE(std::filesystem::exists(recording));
    // Asking for space is what opens the device.
    EXPECT_GT(out->get_space(), 0);
    EXPECT_TRUE(std::filesystem::exists(recording));
    out->uninit(1);
}

TEST(AudioOut, TakesWholeBurstsAndTellsWhatWaits) {
    const ao_functions_t* out = init_best_audio_out({}, 44100, 2, AF_FORMAT_FLOAT_LE, 0);
    ASSERT_TRUE(out);
    EXPECT_EQ(ao_data.format, AF_FORMAT_S16_LE);
    // bps counts bytes per second, so this is two seconds.
    const std::vector<uint8_t> silence(size_t(ao_data.bps) * 2);
    const int space = out->get_space();
    EXPECT_GT(space, ao_data.bps / 2);  // outlives half a busy second
    EXPECT_EQ(out->play(silence.data(), ao_data.outburst - 1, 0), 0);
    // The last chunk needn't fill a burst, but it is cut to whole frames of 4 bytes: 1003 gives
    // 1000.
    EXPECT_EQ(out->play(silence.data(), 1003, AOPLAY_FINAL_CHUNK), 1000);
    out->reset();
    EXPECT_EQ(out->get_delay(), 0);
    EXPECT_EQ(out->get_space(), space);

    // Nothing is played during a pause, so the numbers below are exact.
    out->pause();
    EXPECT_EQ(out->play(silence.data(), int(silence.size()), 0), space);
    EXPECT_EQ(out->get_space(), 0);
    EXPECT_EQ(out->play(silence.data(), ao_data.outburst, 0), 0);
    EXPECT_NEAR(out->get_delay(), float(space) / ao_data.bps, 0.001);
    float lead = 1.5;
    out->control(AOCONTROL_SET_LEAD, &lead);
    // What waits and what is free now add up to the lead of 1.5 seconds, though the buffer was
    // full before.
    EXPECT_NEAR(float(space + out->get_space()) / ao_data.bps, lead, 0.05);
    out->reset();
    out->resume();

    const auto play_to_the_end = [&] {
        // A quarter of a second, so closing has to take more than 0.2 seconds.
        out->play(silence.data(), ao_data.bps / 4, AOPLAY_FINAL_CHUNK);
        out->uninit(0);
    };
    EXPECT_GT(seconds_for(play_to_the_end), 0.2);  // it is heard
    init_best_audio_out({}, 44100, 2, AF_FORMAT_S16_LE, 0);
    const int played = out->play(silence.data(), int(silence.size()), 0);
    EXPECT_LT(seconds_for([&] { out->uninit(1); }), 0.9 * played / ao_data.bps);  // the end isn't
    EXPECT_EQ(out->get_delay(), 0);
}
