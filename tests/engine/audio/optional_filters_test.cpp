// The filters that only a text puts into the chain, measured on tones.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "tests/engine/audio/sound_chain.h"

namespace {

// The tones last one second, so this is their number of frames as well as their rate.
constexpr int rate = 48000;

// A tone at these levels in the channels that come in; 16-bit samples with `out_channels` come out.
std::vector<int16_t> filtered(const std::string& text, double frequency, const std::vector<double>& levels,
                              int out_channels) {
    const int channels = int(levels.size());
    // The second rate is the count of frames. At level 1 the peak is 32767, and the next line
    // scales every channel to its own share.
    std::vector<int16_t> samples = sine(frequency, rate, rate, channels, 1);
    for (size_t i = 0; i < samples.size(); i++) samples[i] = int16_t(samples[i] * levels[i % levels.size()]);
    // This global is changed just for the build and put back to 2 before the tone is played, so
    // that a later test finds the usual value.
    audio_output_channels = AF_NCH;
    chain c(rate, channels, AF_FORMAT_S16_LE);
    c.cfg.list = {text};
    const bool built = c.build(rate, out_channels, AF_FORMAT_S16_LE);
    audio_output_channels = 2;
    // A chain that can't be built gives no samples, which the callers notice by the size, by at()
    // or by a level that is missing.
    return built ? c.play<int16_t>(samples) : std::vector<int16_t>();
}

}  // namespace

// The expected levels follow from the inputs. For extrastereo the mean of 0.3 and 0.1 is 0.2, and
// the distance 0.1 times 2.5 gives 0.45 and -0.05, which tone() measures as 0.05 because it drops
// the sign. For karaoke (0.5 - 0.3) * 0.7 is 0.14 on both sides, while the third channel stays.
// For sub the new channel gets the mean 0.3, and a sixteenth of it one octave above the limit.
TEST(OptionalFilters, GiveEachChannelItsLevel) {
    const struct {
        const char* text;
        double frequency;
        // The length of out is also the number of channels that the chain is asked for, so a
        // filter that adds channels needs their levels here, silent ones included.
        std::vector<double> in, out;
    } cases[] = {
        {"equalizer", 1000, {0.2, 0.1}, {0.2, 0.1}},
        {"equalizer=0:0:0:0:0:12", 1000, {0.1}, {0.1 * 3.98 * 1.1}},
        {"equalizer=0:0:0:0:0:-99", 1000, {0.4}, {0.1}},
        {"equalizer=0:0:0:0:0:-12", 20, {0.4}, {0.4}},
        {"comp=1", 1000, {0.9}, {0.9}},
        {"gate", 1000, {0.02}, {0.02}},
        {"extrastereo", 1000, {0.3, 0.1}, {0.45, 0.05}},
        {"extrastereo=0", 1000, {0.3, 0.1}, {0.2, 0.2}},
        {"karaoke", 1000, {0.5, 0.3, 0.1}, {0.14, 0.14, 0.1}},
        {"karaoke", 1000, {0.5}, {0.5}},
        {"sinesuppress", 50, {0.5}, {0}},
        {"sinesuppress=60", 1000, {0.5}, {0.5}},
        {"stats", 1000, {0.5, 0.2}, {0.5, 0.2}},
        {"sweep", 1000, {0.5}, {0}},
        {"center=4", 1000, {0.5, 0.1}, {0.5, 0.1, 0, 0, 0.3}},
        {"sub=100:2", 20, {0.5, 0.1}, {0.5, 0.1, 0.3}},
        {"sub=100:2", 200, {0.5, 0.1}, {0.5, 0.1, 0.3 / 16}},
        {"sub=:2:9", 20, {0.5, 0.1}, {0.5, 0.1, 0.3}},
        {"center=4th", 1000, {0.5, 0.1}, {0.5, 0.1, 0, 0, 0.3}},
        {"surround", 500, {0.5, 0}, {0.354, 0, 0.196, 0.294}},
        {"surround", 15000, {0.5, 0}, {0.354, 0, 0, 0}},
        {"surround", 500, {0.5}, {0.5}},
        {"hrtf", 40, {0, 0, 0, 0, 0, 0.5}, {0.158, 0.158}},
    };
    for (const auto& [text, frequency, in, out] : cases) {
        const int channels = int(out.size());
        const std::vector<int16_t> samples = filtered(text, frequency, in, channels);
        // No filter here may swallow or add frames, and the loop below would measure nonsense in
        // samples of another length.
        ASSERT_EQ(samples.size(), size_t(rate * channels)) << text;
        for (int channel = 0; channel < channels; channel++)
            EXPECT_NEAR(tone(samples, channels, channel, rate, frequency), out[size_t(channel)], 0.01)
                << text << " " << channel;
    }
}

TEST(OptionalFilters, RefuseWhatIsOutOfRange) {
    // The chain has to be built before af_add can try a filter in it. One chain serves for all the
    // texts, since none of them may get in.
    chain c(rate, 2, AF_FORMAT_S16_LE);
    ASSERT_TRUE(c.build(rate, 2, AF_FORMAT_S16_LE));
    for (const char* text : {"center=8", "sub=15", "sub=60:-1", "surround=1001", "hrtf=x"})
        EXPECT_FALSE(af_add(&c, text)) << text;
}

TEST(OptionalFilters, DelayEachChannelByItsTime) {
    const auto onset = [](const std::vector<int16_t>& samples, size_t channels, size_t channel) {
        // A channel that stays silent ends the search with an exception from at(), not with an
        // endless loop.
        size_t frame = 0;
        while (!samples.at(frame * channels + channel)) frame++;
        return frame - 1;  // the tone begins with 0
    };
    // At 48 frames in a millisecond, 10 and 20 ms are 480 and 960 frames. The third channel has no
    // time in the text and must not be delayed.
    const std::vector<int16_t> delayed = filtered("delay=10:20", 1000, {0.5, 0.5, 0.5}, 3);
    EXPECT_EQ(onset(delayed, 3, 0), 480u);
    EXPECT_EQ(onset(delayed, 3, 1), 960u);
    EXPECT_EQ(onset(delayed, 3, 2), 0u);
    // 50 ms are 2400 frames, and up to four more are allowed for the rear channel.
    EXPECT_NEAR(double(onset(filtered("surround=50", 1000, {0.5, 0}, 4), 4, 3)), 2402, 2);
}

TEST(OptionalFilters, SweepRisesAtItsSpeed) {
    const std::vector<int16_t> samples = filtered("sweep=0.01", 1000, {0.5, 0.5}, 2);
    // The phase is the square of 0.01 * frame, so the pitch rises evenly: frame 100 has phase 1
    // and the value 32000 * sin(1), about 26927. The input tone must be gone, and the second
    // channel is read to show that it gets the sweep too.
    for (const int frame : {100, 1234, 15000})
        EXPECT_NEAR(samples.at(size_t(2 * frame + 1)), 32000 * std::sin(std::pow(0.01 * frame, 2)), 2);
}

TEST(OptionalFilters, StatsTellTheLevels) {
    testing::internal::CaptureStdout();
    // The chain is gone when this returns, so the report has to be printed by then. A sine with
    // peak 0.5 has a mean square of 1/8, which is -9 dB, and its peak is -6 dB.
    filtered("stats", 1000, {0.5}, 1);
    const std::string told = testing::internal::GetCapturedStdout();
    for (const char* line : {"n_samples: 48000\n", "mean_volume: -9 dB\n", "max_volume: -6 dB\n", "histogram_6db: "})
        EXPECT_NE(told.find(line), told.npos) << told;
}

TEST(OptionalFilters, HeadphonesHearEachSourceOnItsSide) {
    const struct {
        const char* text;
        std::vector<double> in;
        bool left;  // else in the middle
    } cases[] = {{"hrtf", {0.5, 0}, true},           {"hrtf=s", {0.5, 0}, true},
                 {"hrtf=s", {0.5, 0.5}, false},      {"hrtf", {0, 0, 0.5, 0}, true},
                 {"hrtf", {0, 0, 0, 0, 0.5}, false}, {"hrtf=m", {0, 0, 0.5, 0.5, 0}, false}};
    for (const auto& [text, in, left] : cases) {
        const std::vector<int16_t> ears = filtered(text, 3000, in, 2);
        const double own = tone(ears, 2, 0, rate, 3000), other = tone(ears, 2, 1, rate, 3000);
        EXPECT_GT(own, 0.05) << text;
        // A source on the left must be more than twice as strong in the left ear, while one in the
        // middle must reach both ears alike.
        EXPECT_TRUE(left ? own > 2 * other : std::abs(own - other) < 0.001) << text << ": " << own << " " << other;
    }
    // Six channels at full scale add up to more than 16 bits hold, so the sum must stop at the
    // limit. Neighbouring samples of one ear are two apart, and at 60 Hz they differ little unless
    // the value wraps.
    const std::vector<int16_t> loud = filtered("hrtf", 60, std::vector<double>(6, 1), 2);
    EXPECT_EQ(std::ranges::max(loud), INT16_MAX);
    for (size_t i = 2; i < loud.size(); i++) ASSERT_LT(std::abs(loud[i] - loud[i - 2]), 20000) << "it wraps at " << i;
}

TEST(OptionalFilters, ExportPublishesWholeBuffers) {
    const std::string path = testing::TempDir() + "export-" + std::to_string(getpid());
    const std::vector<int16_t> played = filtered("export=" + path + ":256", 1000, {0.5, 0.25}, 2);
    // This has to match the layout of the file byte for byte: 16 bytes of header, then 256 samples
    // of one channel behind those of the other. The size counts the samples in bytes, 2 * 256 * 2
    // = 1024.
    struct {
        int32_t channels, size;
        uint64_t counter;
        int16_t samples[2][256];
    } shared{};
    ASSERT_TRUE(std::ifstream(path).read(reinterpret_cast<char*>(&shared), sizeof shared));
    remove(path.c_str());
    EXPECT_EQ(shared.channels, 2);
    EXPECT_EQ(shared.size, 1024);
    EXPECT_EQ(shared.counter, 48u);  // one for each block
    // play() hands over 1001 frames at a time, so 48000 frames make 47 full blocks and one of 953.
    // The file holds the first 256 frames of that last block, which begins at sample 47 * 2002 of
    // the interleaved sound.
    for (size_t i = 0; i < 512; i++) ASSERT_EQ(shared.samples[i % 2][i / 2], played[47 * 2002 + i]);
    // A file that can't be opened must not cost the sound: the same samples come out.
    EXPECT_EQ(filtered("export=/nowhere/file:-5", 1000, {0.5, 0.25}, 2), played);

    // The second of two with one file has to leave it alone, or the first would write behind its end.
    chain both(rate, 2, AF_FORMAT_S16_LE);
    both.cfg.list = {"export=" + path + ":2048", "export=" + path + ":16"};
    ASSERT_TRUE(both.build(rate, 2, AF_FORMAT_S16_LE));
    EXPECT_EQ(both.play<int16_t>(played), played);
    // The larger buffer keeps its length of 2048 frames with 4 bytes each behind the header. The
    // second filter must not cut it down to 16.
    EXPECT_EQ(std::filesystem::file_size(path), 16 + 2048u * 4);
    remove(path.c_str());

    const std::string folder = path + "-folder";
    setenv("TOVARIN_HOME", folder.c_str(), 1);
    filtered("export", 1000, {0.5, 0.25}, 2);
    unsetenv("TOVARIN_HOME");
    // Without a path in the text the file goes into this folder, which the test itself doesn't
    // create. remove() tells true just when there was a file.
    EXPECT_TRUE(std::filesystem::remove(folder + "/tovarin-af_export"));
    std::filesystem::remove(folder);
}
