// The filter chain: what it's built of, and what its filters do to sound.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>
#include <numeric>

#include "engine/audio/af.h"
#include "engine/audio/audio_out.h"
#include "engine/audio/filter_design.h"
#include "engine/audio/mixer.h"
#include "engine/audio/reorder_ch.h"
#include "tests/engine/audio/sound_chain.h"

// The names are in the order in which sound passes through. Zeros and AF_FORMAT_NOT_SET leave the
// output open, so nothing is converted after the mixing. pan works on floats, which is why 16 bit
// sound needs a format filter on either side of it.
TEST(FilterChain, HoldsWhatTheSoundNeeds) {
    const struct {
        int rate, nch, format, out_rate, out_nch, out_format;
        const char* names;
    } cases[] = {
        {44100, 2, AF_FORMAT_S16_LE, 44100, 2, AF_FORMAT_S16_LE, "dummy"},
        {48000, 2, AF_FORMAT_FLOAT_LE, 48000, 2, AF_FORMAT_S16_LE, "dummy format"},
        {48000, 6, AF_FORMAT_FLOAT_LE, 0, 0, AF_FORMAT_NOT_SET, "pan"},
        {48000, 6, AF_FORMAT_FLOAT_LE, 48000, 2, AF_FORMAT_S16_LE, "pan format"},
        {48000, 8, AF_FORMAT_S16_LE, 48000, 2, AF_FORMAT_S16_LE, "format pan format"},
        {44100, 1, AF_FORMAT_S16_LE, 44100, 2, AF_FORMAT_S16_LE, "dummy channels"},
        {96000, 2, AF_FORMAT_S16_LE, 48000, 2, AF_FORMAT_S16_LE, "lavcresample dummy"},
    };
    for (const auto& c : cases) {
        chain chain(c.rate, c.nch, c.format);
        EXPECT_TRUE(chain.build(c.out_rate, c.out_nch, c.out_format));
        EXPECT_EQ(chain.names(), c.names);
    }
}

// One chain is used for all the cases, as when the sound changes its channels during a film. Six
// channels come a second time to show that nothing is left of the levels for eight or one.
TEST(FilterChain, FollowsTheChannelsOfItsInput) {
    chain chain(48000, 2, AF_FORMAT_FLOAT_LE);
    ASSERT_TRUE(chain.build(48000, 2, AF_FORMAT_FLOAT_LE));
    const std::pair<int, std::vector<float>> cases[] = {
        {6, {0.7f, 0.7f}}, {8, {0.65f, 0.65f}}, {1, {1, 1}}, {6, {0.7f, 0.7f}}, {2, {1, 0.5f}}};
    for (const auto& [channels, expected] : cases) {
        SCOPED_TRACE(channels);
        chain.set(chain.input, 48000, channels, AF_FORMAT_FLOAT_LE);
        ASSERT_TRUE(chain.build(48000, 2, AF_FORMAT_FLOAT_LE));
        std::vector<float> frame(size_t(channels), 0);
        frame[0] = 1;
        // Stereo gets unequal sides, so that swapped or mixed channels would show.
        if (channels > 1) frame[1] = channels == 2 ? 0.5f : 1;
        if (channels > 4) frame[4] = 1;  // the middle
        const auto out = chain.play<float>(frame);
        ASSERT_EQ(out.size(), 2u);
        EXPECT_NEAR(out[0], expected[0], 1e-5);
        EXPECT_NEAR(out[1], expected[1], 1e-5);
    }
}

TEST(FilterChain, MixesForAsManyLoudspeakersAsThereAre) {
    // What each of them gets of a channel, in the engine's order: in front, behind, centre, bass.
    const std::pair<int, std::vector<std::vector<float>>> cases[] = {
        {1, {{0.2f}, {0.2f}, {0.1f}, {0.1f}, {0.3f}, {0.1f}}},
        {4,
         {{0.5f, 0, 0, 0},
          {0, 0.5f, 0, 0},
          {0, 0, 0.5f, 0},
          {0, 0, 0, 0.5f},
          {0.375f, 0.375f, 0, 0},
          {0.125f, 0.125f, 0, 0}}},
    };
    for (const auto& [speakers, expected] : cases) {
        // build reads this global when the number of output channels is left open. It is set back
        // right after, before an assertion can leave the test and pass the wrong number on to the
        // next.
        audio_output_channels = speakers;
        chain chain(48000, 6, AF_FORMAT_FLOAT_LE);
        EXPECT_TRUE(chain.build(0, 0, AF_FORMAT_NOT_SET));
        audio_output_channels = 2;
        EXPECT_EQ(chain.output.nch, speakers);
        for (size_t channel = 0; channel < 6; channel++) {
            std::vector<float> frame(6, 0);
            // With a single channel at full level, the output is that channel's row of the table.
            frame[channel] = 1;
            const std::vector<float> out = chain.play<float>(frame);
            ASSERT_EQ(out.size(), expected[channel].size());
            for (size_t i = 0; i < out.size(); i++) EXPECT_NEAR(out[i], expected[channel][i], 1e-5) << channel;
        }
    }
}

// The first build leaves the output open and gets the six channels that are wanted. The second is
// told what the device really has, and must now mix: the centre, at index 4, goes to both sides at
// 0.3. When the input becomes stereo too, the samples have to come out untouched.
TEST(FilterChain, MixesForADeviceThatWasOpenedWithFewerChannels) {
    audio_output_channels = 6;
    chain chain(48000, 6, AF_FORMAT_FLOAT_LE);
    EXPECT_TRUE(chain.build(0, 0, AF_FORMAT_NOT_SET));
    EXPECT_EQ(chain.output.nch, 6);
    EXPECT_TRUE(chain.build(48000, 2, AF_FORMAT_FLOAT_LE));
    const std::vector<float> dialogue = {0, 0, 0, 0, 1, 0}, stereo = {0.5f, 0.25f};
    EXPECT_EQ(chain.play<float>(dialogue), (std::vector<float>{0.3f, 0.3f}));
    chain.set(chain.input, 48000, 2, AF_FORMAT_FLOAT_LE);
    EXPECT_TRUE(chain.build(48000, 2, AF_FORMAT_FLOAT_LE));
    EXPECT_EQ(chain.play<float>(stereo), stereo);
    audio_output_channels = 2;
}

// A filter that is unknown or can't run is left out and the build still succeeds, so a wrong
// setting costs an effect and not the sound. If none remains, "dummy" stands in the chain.
TEST(FilterChain, LeavesOutWhatCannotWork) {
    const std::pair<std::vector<std::string>, const char*> cases[] = {
        {{"volmorm", "volume"}, "volume"},              // a slip
        {{"volume", "hrtf", "delay"}, "volume delay"},  // not at this rate
        {{"volume=x=y", "hrtf=x"}, "volume"},
        {{"lavcac3enc"}, "dummy"},  // a device that takes samples
    };
    for (const auto& [filters, names] : cases) {
        chain chain(44100, 2, AF_FORMAT_S16_LE);
        chain.cfg.list = filters;
        EXPECT_TRUE(chain.build(44100, 2, AF_FORMAT_S16_LE));
        EXPECT_EQ(chain.names(), names);
    }
}

// A new filter goes before those that are there, but behind a format filter at the head. The
// format filter at the end comes by itself, to turn floats back into the 16 bit samples of the
// output.
TEST(FilterChain, TakesFiltersInAndOut) {
    chain chain(48000, 2, AF_FORMAT_S16_LE);
    ASSERT_TRUE(chain.build(48000, 2, AF_FORMAT_S16_LE));
    EXPECT_TRUE(af_add(&chain, "volume"));
    EXPECT_EQ(chain.names(), "volume dummy");
    EXPECT_FALSE(af_add(&chain, "volume"));        // one is enough
    EXPECT_FALSE(af_add(&chain, "nothing"));       // there is no such filter
    EXPECT_FALSE(af_add(&chain, "volnorm=3"));     // nor such a method
    EXPECT_FALSE(af_add(&chain, "format=s16le"));  // has nothing to do and leaves at once
    // An attempt that failed leaves the chain as it was.
    EXPECT_EQ(chain.names(), "volume dummy");
    EXPECT_TRUE(af_add(&chain, "format=floatle"));
    EXPECT_TRUE(af_add(&chain, "scaletempo"));
    EXPECT_EQ(chain.names(), "format scaletempo volume dummy format");

    af_remove(&chain, af_get(&chain, "volume"));
    af_remove(&chain, af_get(&chain, "format"));
    // The build also drops the format filter at the end, since the samples are 16 bit all the way
    // again.
    EXPECT_TRUE(chain.build(48000, 2, AF_FORMAT_S16_LE));
    EXPECT_EQ(chain.names(), "scaletempo dummy");
}

// A coded stream isn't made of samples, and changing its values would destroy it. So a volume
// filter is refused and the data passes bit by bit.
TEST(FilterChain, LeavesCodedSoundAlone) {
    chain chain(48000, 2, AF_FORMAT_IEC61937_LE);
    ASSERT_TRUE(chain.build(48000, 2, AF_FORMAT_IEC61937_LE));
    EXPECT_FALSE(af_add(&chain, "volume"));
    const std::vector<int16_t> burst = {1, 2, 3, 4};
    EXPECT_EQ(chain.play<int16_t>(burst), burst);
}

// Bytes are compared, so that the byte order is checked too. Unsigned 8 bit sound has its zero at
// 0x80: 0xFF is 127 above it, and 127 * 256 = 0x7F00, stored as 0, 0x7F. Floats reach from -1 to
// 1, and what lies beyond is clipped: 2.0 gives 0x7FFF just as 1.0 does. Going from 24 to 16 bits
// drops the lowest byte.
TEST(Format, ConvertsSamples) {
    using bytes = std::vector<uint8_t>;
    const struct {
        const char *from, *to;
        bytes in, out;
    } cases[] = {
        {"s16le", "s16be", {1, 2, 3, 4}, {2, 1, 4, 3}},
        {"u8", "s16le", {0x80, 0xFF, 0}, {0, 0, 0, 0x7F, 0, 0x80}},
        {"s24be", "s16le", {0x12, 0x34, 0x56}, {0x34, 0x12}},
        {"s16le", "s32le", {0x34, 0x12}, {0, 0, 0x34, 0x12}},
        {"s32le", "u8", {0, 0, 0, 0x80}, {0}},
        {"floatle", "s16le", {0, 0, 0x80, 0x3F, 0, 0, 0x80, 0xBF, 0, 0, 0, 0x40}, {0xFF, 0x7F, 0, 0x80, 0xFF, 0x7F}},
        {"floatle", "s32le", {0, 0, 0x80, 0x3F, 0, 0, 0x80, 0xBF}, {0xFF, 0xFF, 0xFF, 0x7F, 0, 0, 0, 0x80}},
        {"floatbe", "s24le", {0xBF, 0, 0, 0}, {0, 0, 0xC0}},
        {"s16le", "floatle", {0, 0xC0}, {0, 0, 0, 0xBF}},
        {"s16be", "floatbe", {0xC0, 0}, {0xBF, 0, 0, 0}},
        {"mulaw", "s16le", {0, 0x80, 0xFF}, {0x84, 0x82, 0x7C, 0x7D, 0, 0}},
        {"alaw", "s16le", {0xD5, 0x2A}, {8, 0, 0, 0x82}},
        {"s16le", "mulaw", {0x84, 0x82, 0x7C, 0x7D, 0, 0}, {0, 0x80, 0xFF}},
        {"s16le", "alaw", {8, 0, 0, 0x82}, {0xD5, 0x2A}},
    };
    for (const auto& c : cases) {
        chain chain(48000, 1, af_str2fmt_short(c.from));
        ASSERT_TRUE(chain.build(48000, 1, af_str2fmt_short(c.to)));
        EXPECT_EQ((chain.play<uint8_t, uint8_t>(c.in)), c.out) << c.from << " to " << c.to;
    }
}

TEST(Channels, RoutesThem) {
    chain chain(48000, 2, AF_FORMAT_S16_LE);
    ASSERT_TRUE(chain.build(48000, 2, AF_FORMAT_S16_LE));
    // Two channels out and two routes, 0 to 1 and 1 to 0, which swaps the sides.
    ASSERT_TRUE(af_add(&chain, "channels=2:2:0:1:1:0"));
    EXPECT_EQ((chain.play<int16_t, int16_t>({1, 2, 3, 4})), (std::vector<int16_t>{2, 1, 4, 3}));
    // The route leads to channel 5, and there are only two.
    EXPECT_FALSE(af_add(&chain, "channels=2:1:0:5"));

    // The variable above hides the type of the same name, hence the "struct".
    struct chain front(48000, 3, AF_FORMAT_S16_LE);
    const int wanted = std::exchange(audio_output_channels, 6);
    ASSERT_TRUE(front.build(48000, 6, AF_FORMAT_S16_LE));
    audio_output_channels = wanted;
    // The third channel is the centre, which has index 4 in the engine's order. Those behind and
    // the bass stay silent.
    EXPECT_EQ((front.play<int16_t, int16_t>({1, 2, 3})), (std::vector<int16_t>{1, 2, 0, 0, 3, 0}));
}

// Two seconds of a tone have to remain two seconds at the new rate, with the same pitch and level.
// From 44100 to 8000, for example, 88,200 frames become about 16,000. `loss` is how far the level
// may be from 0.5, and the last method is allowed more.
TEST(Resampling, KeepsToneAndLevel) {
    const struct {
        const char* filter;
        int from, to;
        double loss;
    } cases[] = {{"lavcresample=48000", 44100, 48000, 0.01},
                 {"lavcresample=8000", 44100, 8000, 0.01},
                 {"resample=48000:0:1", 44100, 48000, 0.01},
                 {"resample=22050:0:2", 96000, 22050, 0.01},
                 {"resample=44100:0:0", 48000, 44100, 0.05}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.filter);
        chain chain(c.from, 2, AF_FORMAT_S16_LE);
        chain.cfg.list = {c.filter};
        ASSERT_TRUE(chain.build(c.to, 2, AF_FORMAT_S16_LE));
        const auto out = chain.play<int16_t>(sine(1000, c.from, c.from * 2, 2));
        EXPECT_NEAR(double(out.size()) / 2 / c.to, 2, 0.01);
        for (int channel : {0, 1}) EXPECT_NEAR(tone(out, 2, channel, c.to, 1000), 0.5, c.loss);
    }
}

// Four seconds of sound take 4 / speed afterwards, about 2.67 at a speed of 1.5. The tone is still
// looked for at 440 Hz, where it would be missing if the sound were merely played faster.
TEST(Scaletempo, ChangesTheTempoAndKeepsThePitch) {
    for (int format : {AF_FORMAT_S16_LE, AF_FORMAT_FLOAT_LE}) {
        for (float speed : {0.5f, 1.0f, 1.5f, 2.0f}) {
            SCOPED_TRACE(speed);
            chain chain(48000, 2, format);
            ASSERT_TRUE(chain.build(48000, 2, AF_FORMAT_S16_LE));
            ASSERT_TRUE(af_add(&chain, "scaletempo"));
            // True means that a filter in the chain has taken the speed upon itself.
            EXPECT_TRUE(af_control_any_rev(&chain, AF_CONTROL_PLAYBACK_SPEED, &speed));
            // The chain is built anew after the change of speed, before sound goes through it.
            ASSERT_TRUE(chain.build(48000, 2, AF_FORMAT_S16_LE));
            const auto in = sine(440, 48000, 48000 * 4, 2);
            std::vector<float> floats(in.begin(), in.end());
            // Floats have their full level at 1, 16 bit samples at 32768.
            for (float& sample : floats) sample /= 32768;
            const auto out = format == AF_FORMAT_S16_LE ? chain.play<int16_t>(in) : chain.play<int16_t>(floats);
            EXPECT_NEAR(double(out.size()) / 2 / 48000, 4 / speed, 0.2);
            EXPECT_NEAR(tone(out, 2, 1, 48000, 440), 0.5, 0.03);
        }
    }
    chain chain(48000, 2, AF_FORMAT_S16_LE);
    ASSERT_TRUE(chain.build(48000, 2, AF_FORMAT_S16_LE));
    float speed = 2;
    ASSERT_TRUE(af_add(&chain, "scaletempo=speed=pitch"));
    EXPECT_FALSE(af_control_any_rev(&chain, AF_CONTROL_PLAYBACK_SPEED, &speed));  // resample, too
    // An unknown word is refused, and so is an overlap of 2.
    EXPECT_FALSE(af_add(&chain, "scaletempo=speed=fast"));
    EXPECT_FALSE(af_add(&chain, "scaletempo=overlap=2"));
}

// Four seconds at a level of 0.1 must come out clearly louder, above 0.17 on the whole. The format
// filter in front makes both methods work on 16 bit samples and on floats.
TEST(Volnorm, BringsSoundToOneLevel) {
    for (const char* method : {"volnorm=1:0.25", "volnorm=2:0.25"}) {
        for (int format : {AF_FORMAT_S16_LE, AF_FORMAT_FLOAT_LE}) {
            SCOPED_TRACE(method);
            chain chain(48000, 1, AF_FORMAT_S16_LE);
            chain.cfg.list = {std::string("format=") + af_fmt2str_short(format), method};
            ASSERT_TRUE(chain.build(48000, 1, AF_FORMAT_S16_LE));
            const double quiet = tone(chain.play<int16_t>(sine(440, 48000, 96000 * 2, 1, 0.1)), 1, 0, 48000, 440);
            EXPECT_GT(quiet, 0.17);
            EXPECT_LE(quiet, 0.5);
            // Silence has to stay exact zeros, however much the sound before it was amplified.
            EXPECT_EQ(chain.play<int16_t>(std::vector<int16_t>(5000)), std::vector<int16_t>(5000));
        }
    }
}

// The output has two channels throughout, while the sound comes with one, two or six.
TEST(Mixer, SetsVolumeAndBalanceByFilters) {
    const ao_functions_t* output = init_best_audio_out({"null"}, 48000, 2, AF_FORMAT_S16_LE, 0);
    ASSERT_TRUE(output);
    for (int nch : {1, 2, 6}) {
        SCOPED_TRACE(nch);
        chain chain(48000, nch, AF_FORMAT_S16_LE);
        ASSERT_TRUE(chain.build(48000, 2, AF_FORMAT_S16_LE));
        mixer_t mixer{.audio_out = output, .afilter = &chain};
        float l, r, balance;
        mixer_getvolume(&mixer, &l, &r);
        // 100 stands for a gain of 1.1, so untouched sound is at 100 / 1.1 = 90.9.
        EXPECT_NEAR(l, 90.9, 0.1);
        mixer_setvolume(&mixer, 50, 99);
        // A step is 3: 50 becomes 53, and 99 stops at 100.
        mixer_incvolume(&mixer);
        mixer_getvolume(&mixer, &l, &r);
        EXPECT_NEAR(l, 53, 0.01);
        EXPECT_NEAR(r, 100, 0.01);
        mixer_mute(&mixer);
        mixer_getbothvolume(&mixer, &l);
        EXPECT_EQ(l, 0);
        EXPECT_TRUE(mixer.muted);
        // The second call ends the muting and brings the old volume back.
        mixer_mute(&mixer);
        mixer_getvolume(&mixer, &l, &r);
        EXPECT_NEAR(l, 53, 0.01);

        // This is a gain of 1, so the level measured next is that of the sound itself.
        mixer_setvolume(&mixer, 100 / 1.1f, 100 / 1.1f);
        const double before = tone(chain.play<int16_t>(sine(440, 48000, 48000, nch)), 2, 0, 48000, 440);
        mixer_setbalance(&mixer, -1);
        mixer_getbalance(&mixer, &balance);
        EXPECT_EQ(balance, -1);
        std::vector<int16_t> left = sine(440, 48000, 48000, nch);
        // Silences the second channel. Mono has none, as i % 1 is 0, and stays whole.
        for (size_t i = 0; i < left.size(); i++) left[i] *= i % nch != 1;
        const auto out = chain.play<int16_t>(left);
        EXPECT_GT(before, 0.4);
        EXPECT_GT(tone(out, 2, 0, 48000, 440), 0.2);
        // With the balance at -1 both loudspeakers play the left channel; the right one doesn't
        // fall silent.
        EXPECT_NEAR(tone(out, 2, 0, 48000, 440), tone(out, 2, 1, 48000, 440), 0.01);
    }
    output->uninit(1);
}

// Equal halves delay all frequencies alike, and a sum of 1 keeps a constant signal at its level.
TEST(FilterDesign, MakesSymmetricFiltersOfUnitGain) {
    const struct {
        unsigned length, flags;
        float fc;
    } cases[] = {{32, unsigned(AF_FILTER_LP) | AF_WINDOW_HAMMING, 14000 / 48000.0f},
                 {193, unsigned(AF_FILTER_LP) | AF_WINDOW_KAISER, 0.0075f}};
    for (const auto& c : cases) {
        std::vector<float> w(c.length);
        ASSERT_EQ(af_filter_design_fir(c.length, w.data(), &c.fc, c.flags, 4 * std::numbers::pi_v<float>), 0);
        EXPECT_TRUE(std::equal(w.begin(), w.end(), w.rbegin()));
        // max_element gives the first of equal values. A length of 32 has its two middle ones at
        // 15 and 16, so 15 is expected; 193 has a single one at 96.
        EXPECT_EQ(std::max_element(w.begin(), w.end()) - w.begin(), (c.length - 1) / 2);
        EXPECT_NEAR(std::accumulate(w.begin(), w.end(), 0.0), 1, 1e-5);
    }
    float w[4], fc = 0.5;
    // A symmetric filter of even length lets nothing through at half the sampling rate, so it
    // can't be a high pass.
    EXPECT_EQ(af_filter_design_fir(4, w, &fc, unsigned(AF_FILTER_HP) | AF_WINDOW_TRIANG, 0), -1);
    af_window_triang(4, w);
    EXPECT_EQ(std::vector(w, w + 4), (std::vector<float>{0.25, 0.75, 0.75, 0.25}));
}

// Sound is moved from layout 0 to another and back, which has to restore it byte by byte.
TEST(ReorderChannels, IsItsOwnOpposite) {
    for (int channels : {5, 6, 8}) {
        for (int layout = 1; layout < 5; layout++) {
            if (channels == 8 && layout != AF_CHANNEL_LAYOUT_WAVE) continue;  // those only come in
            // Two frames of 3 byte samples. At most 48 bytes are needed, so all of them differ and
            // a misplaced one shows.
            std::vector<uint8_t> samples(size_t(channels) * 2 * 3);
            std::iota(samples.begin(), samples.end(), 0);
            auto moved = samples;
            reorder_channel_nch(moved.data(), 0, layout, channels, channels * 2, 3);
            // Otherwise a function that does nothing would pass.
            EXPECT_NE(moved, samples);
            reorder_channel_nch(moved.data(), layout, 0, channels, channels * 2, 3);
            EXPECT_EQ(moved, samples);
        }
    }
    std::vector<int16_t> six{0, 1, 2, 3, 4, 5};
    // Centre and bass, 2 and 3, move behind the rear channels, 4 and 5.
    reorder_channel_nch(six.data(), AF_CHANNEL_LAYOUT_LAVC, AF_CHANNEL_LAYOUT_ENGINE, 6, 6, 2);
    EXPECT_EQ(six, (std::vector<int16_t>{0, 1, 4, 5, 2, 3}));
}
