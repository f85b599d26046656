// Sound from the file to what the device gets, compared with what ffmpeg decodes.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <complex>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <numbers>

#include "engine/audio/af.h"
#include "engine/codecs/codec_cfg.h"
#include "engine/codecs/dec_audio.h"
#include "engine/demux/demuxer.h"

namespace {

using samples = std::vector<int16_t>;

// The process number keeps test programs that run side by side apart. The empty last part leaves a
// slash at the end, so names can simply be appended.
const std::string folder = std::filesystem::temp_directory_path() / ("audio_decoding_" + std::to_string(getpid())) / "";

class AudioDecoding : public testing::Test {
  protected:
    // A null path loads the built-in rows. They are needed before any decoder can be looked for,
    // and once is enough for all the tests here.
    static void SetUpTestSuite() { parse_codec_cfg(nullptr); }
    void SetUp() override { std::filesystem::create_directories(folder); }
    void TearDown() override { std::filesystem::remove_all(folder); }
};

void ffmpeg(const std::string& arguments) {
    const std::string command = "ffmpeg -v error -y -bitexact " + arguments;
    // A failed assertion leaves just this function. The test is marked as failed, but its caller
    // goes on.
    ASSERT_EQ(std::system(command.c_str()), 0) << command;
}

samples reference(const std::string& file) {
    ffmpeg("-i " + file + " -f s16le " + file + ".raw");
    // The file is counted in bytes and a sample has two. The channels stay interleaved, as they
    // are in what the engine delivers.
    samples result(std::filesystem::file_size(file + ".raw") / 2);
    std::ifstream(file + ".raw", std::ios::binary).read(reinterpret_cast<char*>(result.data()), result.size() * 2);
    return result;
}

// A file on its way through decoder and filters to a device that takes 16 bits.
struct open_file {
    // The stream is a member and so outlives the body of the destructor, in which the demuxer that
    // reads from it is freed.
    stream_ptr stream;
    demuxer_t* demuxer = nullptr;
    sh_audio_t* sh = nullptr;
    int rate = 0, channels = 0, format = AF_FORMAT_NOT_SET;

    explicit open_file(const std::string& file, const std::vector<std::string>& codecs = {})
        : stream(open_stream(file)) {
        demuxer = stream ? demux_open(stream.get(), 0, -1, -1, -1, file) : nullptr;
        sh = demuxer ? static_cast<sh_audio_t*>(demuxer->audio->sh) : nullptr;
        // The filters are built twice. The first time nothing is asked for, which fills in rate,
        // channels and format from the sound. The second time the format is 16 bits, while rate
        // and channels stay what was found.
        if (!sh || !init_best_audio_codec(sh, codecs, {}) || !build() || (format = AF_FORMAT_S16_LE, !build())) {
            throw std::runtime_error("can't open " + file);
        }
    }
    ~open_file() {
        // The decoder goes first, because sh was taken from the demuxer and can't be used after
        // that is freed.
        if (sh) uninit_audio(sh);
        if (demuxer) free_demuxer(demuxer);
    }
    bool build() { return init_audio_filters(sh, sh->samplerate, &rate, &channels, &format); }
    samples take() {
        const auto* out = reinterpret_cast<const int16_t*>(sh->a_out_buffer.data());
        // The length is set to 0 while the samples are copied, so the next call to the decoder
        // starts with an empty buffer and nothing is heard twice. It counts bytes, hence the half.
        return {out, out + std::exchange(sh->a_out_buffer_len, 0) / 2};
    }
};

struct sound {
    samples heard;
    // These are the rate and channels that the device was opened with. changes counts how often
    // the filters had to be built anew.
    int rate = 0, channels = 0, changes = 0;
};

sound decode(const std::string& name, const std::vector<std::string>& codecs = {}) {
    open_file file(name, codecs);
    sound result{.rate = file.rate, .channels = file.channels};
    // An answer of -1 ends the loop just when the stream is at its end as well.
    for (int answer = 0; answer != -1 || !file.sh->ds->eof;) {  // the stream goes on behind a damaged stretch
        answer = mp_decode_audio(file.sh, 20000);
        const samples next = file.take();
        result.heard.insert(result.heard.end(), next.begin(), next.end());
        // The sound has another format from here on. build() now passes the rate and channels
        // found at the beginning, so the device keeps its settings and the filters convert. What
        // was decoded up to here was taken before that.
        if (answer == -2) {
            result.changes++;
            EXPECT_TRUE(file.build());
        }
    }
    return result;
}

// How strong a tone is, as a part of full scale.
double tone(const samples& heard, int channels, int channel, int rate, double frequency) {
    std::complex<double> sum;
    // One second holds whole periods of any frequency in whole Hz, so other such tones cancel out
    // and no window is needed. It begins after a quarter of the sound, which therefore has to last
    // at least 4/3 seconds.
    const size_t frames = heard.size() / channels, first = frames / 4, count = size_t(rate);  // whole periods
    for (size_t i = 0; i < count; i++) {
        sum +=
            std::polar(double(heard[(first + i) * channels + channel]), -2 * std::numbers::pi * frequency * i / rate);
    }
    return 2 * std::abs(sum) / count / 32768;
}

TEST_F(AudioDecoding, StereoEqualsWhatFfmpegDecodes) {
    for (const char* codec :
         {"aac -f mp4", "aac -f adts", "ac3 -f ac3", "eac3 -f matroska", "flac -f flac",
          "flac -sample_fmt s32 -f matroska", "libvorbis -f ogg", "alac -f mov", "pcm_s16le -f wav", "pcm_s24le -f wav",
          "pcm_f32le -f wav", "pcm_u8 -f wav", "pcm_s16be -f mov", "pcm_s24be -f mov"}) {
        SCOPED_TRACE(codec);
        const std::string file = folder + "stereo";
        // The pitch of both channels keeps moving and differs between them, so a shifted, swapped
        // or missing piece can't go unnoticed. The container is named with -f because the file has
        // no extension.
        ffmpeg("-f lavfi -i 'aevalsrc=0.5*sin(2500*t+9*sin(7*t))|0.4*sin(900*t*t):s=48000:d=1' -c:a " +
               std::string(codec) + " " + file);
        const sound got = decode(file);
        EXPECT_EQ(got.rate, 48000);
        EXPECT_EQ(got.channels, 2);
        // A plain comparison in EXPECT_TRUE keeps a failure from printing tens of thousands of
        // samples.
        EXPECT_TRUE(got.heard == reference(file));
    }
}

TEST_F(AudioDecoding, OpusComesAtItsOwnRateWhateverWasRecorded) {
    const std::string file = folder + "song.webm";
    // The length is no multiple of an Opus frame of 20 ms, so the equal sizes also show that the
    // padding at the end is treated as ffmpeg treats it.
    ffmpeg("-f lavfi -i sine=500:d=1.001:sample_rate=8000 -c:a libopus " + file);
    const sound got = decode(file);
    EXPECT_EQ(got.rate, 48000);
    EXPECT_EQ(got.heard.size(), reference(file).size());
}

// With an extension such sound has twice the rate, and the headers may take it for there, or for missing.
TEST_F(AudioDecoding, AacAndDtsHaveTheRateThatTheirFramesTell) {
    const std::string file = folder + "film.mkv";
    for (const auto& [codec, rate, told] : {std::tuple("aac", 24000, '\xE7'), {"dca -strict -2", 48000, '\xD7'}}) {
        ffmpeg("-f lavfi -i sine=500:d=1:sample_rate=" + std::to_string(rate) + " -ac 2 -c:a " + codec + " " + file);
        std::fstream bytes(file, std::ios::in | std::ios::out | std::ios::binary);
        const std::string whole{std::istreambuf_iterator<char>(bytes), {}};
        // One byte of the header is overwritten in place, so that the file tells another rate than
        // its frames do. The rate that was encoded has to win.
        bytes.seekp(std::streamoff(whole.find("\xB5\x88\x40") + 3)).put(told).flush();
        const sound got = decode(file);
        EXPECT_EQ(got.rate, rate) << codec;
        // The duration is checked too: a right rate with twice or half the samples would play at
        // the wrong speed.
        EXPECT_NEAR(double(got.heard.size()) / 2 / rate, 1, 0.1) << codec;
    }
}

TEST_F(AudioDecoding, SimpleCodecsNeedNoFfmpeg) {
    // The first name is ffmpeg's encoder, the second the row of our configuration that has to
    // decode its output.
    const std::pair<const char*, const char*> cases[] = {{"pcm_alaw", "alaw"},
                                                         {"pcm_mulaw", "ulaw"},
                                                         {"adpcm_ms", "msadpcm"},
                                                         {"adpcm_ima_wav", "imaadpcm"},
                                                         {"pcm_s32le", "pcm"}};
    for (const auto& [codec, ours] : cases) {
        SCOPED_TRACE(codec);
        const std::string file = folder + "simple";
        ffmpeg("-f lavfi -i 'aevalsrc=0.5*sin(2500*t+9*sin(7*t))|0.4*sin(900*t*t):s=44100:d=1' -f wav -c:a " +
               std::string(codec) + " " + file);
        EXPECT_TRUE(decode(file, {ours}).heard == reference(file));
    }
}

TEST_F(AudioDecoding, LeavesRareSamplesToFfmpeg) {
    for (const char* format :
         {"pcm_f64le -f wav", "pcm_f64be -f au", "pcm_f64le -f caf"}) {  // tags that mean others elsewhere
        SCOPED_TRACE(format);
        const std::string file = folder + "rare";
        ffmpeg("-f lavfi -i 'sine=500:d=1:sample_rate=48000' -ac 2 -c:a " + std::string(format) + " " + file);
        EXPECT_EQ(decode(file).heard.size(), reference(file).size());
        // o_bps counts the bytes of a second as they leave the decoder: 48000 frames * 2 channels
        // * 4 bytes. The samples of 64 bits have become 32 there.
        EXPECT_EQ(open_file(file).sh->o_bps, 48000 * 2 * 4);
    }
}

TEST_F(AudioDecoding, PutsFramesTogetherFromPieces) {
    // It reports the end at once, so the decoder gets nothing but the packets that the test has
    // queued by hand.
    static const demuxer_desc_t no_more = {.fill_buffer = [](demuxer_t&, demux_stream_t&) { return 0; }};
    const std::pair<const char*, uint32_t> cases[] = {{"ac3", 0x2000}, {"mp2", 0x50}, {"adts", 0x1600}, {"amr", 0x57}};
    for (const auto& [format, tag] : cases) {
        SCOPED_TRACE(format);
        const std::string file = folder + format;
        std::vector<char> bytes;
        if (tag == 0x57) {  // a second of speech, for which there is no encoder
            for (int frame = 0; frame < 50; frame++)
                bytes.insert(bytes.end(), {4, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12});
            // Every frame has 13 bytes and lasts 20 ms, so 50 of them make a second. The line in
            // front is for ffmpeg, which reads the file; the packets below are cut from the bytes
            // without it.
            std::ofstream(file, std::ios::binary) << "#!AMR\n" << std::string(bytes.begin(), bytes.end());
        } else {
            ffmpeg("-f lavfi -i sine=500:d=1:sample_rate=48000 -ac 2 -f " + std::string(format) + " " + file);
            bytes.resize(std::filesystem::file_size(file));
            std::ifstream(file, std::ios::binary).read(bytes.data(), std::streamsize(bytes.size()));
        }

        demuxer_t demuxer;
        demux_stream_t ds;
        sh_audio_t sh;
        demuxer.desc = &no_more;
        demuxer.audio = demuxer.video = demuxer.sub = &ds;
        ds.demuxer = &demuxer;
        ds.sh = &sh;
        sh.ds = &ds;
        sh.format = tag;
        // The packets are cut without regard to frames, so a frame may begin in one and end in the
        // next. The parser has to join them before they are decoded.
        sh.needs_parsing = 1;
        constexpr size_t piece = 1000;
        for (size_t i = 0; i < bytes.size(); i += piece) {
            auto packet = new_demux_packet(int(std::min(piece, bytes.size() - i)));
            std::copy_n(&bytes[i], packet->len, packet->buffer);
            // Just every fifth packet has a time, so the times between must come from the amount
            // of sound. The file lasts a second, so its byte position as a share of the size gives
            // the seconds after 100.
            if (i % 5000 == 0) packet->pts = 100 + double(i) / double(bytes.size());
            ds_add_packet(&ds, std::move(packet));
        }
        ASSERT_TRUE(init_best_audio_codec(&sh, {"-mp3", ""}, {}));
        int rate = 0, channels = 0, wanted = AF_FORMAT_NOT_SET;
        ASSERT_TRUE(init_audio_filters(&sh, sh.samplerate, &rate, &channels, &wanted));
        wanted = AF_FORMAT_S16_LE;
        ASSERT_TRUE(init_audio_filters(&sh, sh.samplerate, &rate, &channels, &wanted));
        // The wanted length grows with what is already there and nothing is taken out, so at the
        // end the buffer holds the whole sound.
        while (mp_decode_audio(&sh, sh.a_out_buffer_len + 10000) == 0) {
        }
        const size_t expected = reference(file).size() * 2;
        EXPECT_EQ(size_t(sh.a_out_buffer_len), expected);
        // The last known time plus the sound decoded since, in seconds, must be the end: 100 and
        // one second.
        EXPECT_NEAR(sh.pts + double(sh.pts_bytes) / sh.o_bps, 101, 0.05);
        uninit_audio(&sh);
        // No demuxer is freed here, as the stream lives on the stack, so the parser has to be
        // cleared by hand.
        ds_clear_parser(&sh);
    }
}

TEST_F(AudioDecoding, FillsGapsWithSilence) {
    for (const char* codec : {"pcm_s16le", "flac"}) {
        SCOPED_TRACE(codec);
        const std::string file = folder + "gap";
        // The seconds from 1 to 3 are cut out while the times of the rest stay, so just the
        // timestamps tell of the gap.
        ffmpeg("-f lavfi -i sine=500:d=4 -af \"aselect='not(between(t,1,3))'\" -f matroska -c:a " + std::string(codec) +
               " " + file);
        const samples heard = decode(file).heard;
        EXPECT_NEAR(double(heard.size()) / 44100, 4, 0.1);
        const auto silent = [](int16_t sample) { return sample == 0; };
        // At 44100 samples a second this stretch runs from 1.13 to 2.95 seconds, well inside the
        // gap.
        EXPECT_TRUE(std::all_of(heard.begin() + 50000, heard.begin() + 130000, silent));
        // From 3.17 seconds on the tone must be back without holes: no ten samples in a row may be
        // 0. The search stops ten before the end so that it doesn't read beyond it, and takes
        // references because it needs the address.
        EXPECT_FALSE(std::any_of(heard.begin() + 140000, heard.end() - 10,
                                 [&](const int16_t& sample) { return std::all_of(&sample, &sample + 10, silent); }));
    }
}

TEST_F(AudioDecoding, EachChannelIsHeardWhereItBelongs) {
    struct speaker {
        // Each speaker plays a tone of its own, and left and right tell what part of it arrives on
        // either side. Its place in the list is its channel in the file. The parts of one side add
        // up to 1 at most, as in 0.4 + 0.3 + 0.1 + 0.2 for five, so the mix can't overflow.
        double frequency, left, right;
    };
    const std::vector<speaker> five{{400, 0.4, 0},  {500, 0, 0.4}, {600, 0.3, 0.3},
                                    {90, 0.1, 0.1}, {700, 0.2, 0}, {800, 0, 0.2}};
    const std::vector<speaker> seven{{400, 0.4, 0},  {500, 0, 0.4},  {600, 0.25, 0.25}, {90, 0.1, 0.1},
                                     {700, 0.15, 0}, {800, 0, 0.15}, {900, 0.1, 0},     {1000, 0, 0.1}};
    // One speaker behind the listener counts for both sides.
    const std::vector<speaker> cross{{400, 0.5, 0}, {500, 0, 0.5}, {600, 0.3, 0.3}, {700, 0.14, 0.14}};
    const std::vector<speaker> six_and_one{{400, 0.4, 0},   {500, 0, 0.4}, {600, 0.25, 0.25}, {90, 0.1, 0.1},
                                           {700, 0.1, 0.1}, {800, 0.1, 0}, {900, 0, 0.1}};
    const auto listen = [](const std::string& codec, const std::vector<speaker>& speakers, const std::string& layout,
                           const std::string& row = "") {
        SCOPED_TRACE(codec);
        std::string tones;
        for (const speaker& speaker : speakers) {
            tones += (tones.empty() ? "" : "|") + ("0.5*sin(2*PI*t*" + std::to_string(speaker.frequency) + ")");
        }
        const std::string file = folder + "surround";
        // An empty layout leaves the choice to ffmpeg. Three seconds are more than tone() needs.
        ffmpeg("-f lavfi -i 'aevalsrc=" + tones + (layout.empty() ? "" : ":c=" + layout) + ":s=48000:d=3' -c:a " +
               codec + " " + file);
        const sound got = decode(file, {row});
        ASSERT_EQ(got.channels, 2);
        for (const speaker& speaker : speakers) {
            SCOPED_TRACE(speaker.frequency);
            // The tones have half of full scale, so the parts are halved as well. A channel in the
            // wrong place shows up as a tone that is too strong on one side or missing.
            EXPECT_NEAR(tone(got.heard, 2, 0, got.rate, speaker.frequency), speaker.left / 2, 0.015);
            EXPECT_NEAR(tone(got.heard, 2, 1, got.rate, speaker.frequency), speaker.right / 2, 0.015);
        }
    };
    for (const char* codec : {"aac -b:a 500k -f mp4", "ac3 -b:a 640k -f ac3", "eac3 -b:a 900k -f matroska",
                              "flac -f flac", "libvorbis -q:a 9 -f ogg", "pcm_s16le -f wav", "pcm_s24le -f wav"}) {
        listen(codec, five, "5.1");
    }
    for (const char* codec : {"flac -f flac", "libvorbis -q:a 9 -f ogg", "pcm_s16le -f wav"})
        listen(codec, seven, "7.1");
    for (const auto& [speakers, layout] : {std::pair{&five, "5.1"}, {&six_and_one, "6.1"}, {&seven, "7.1"}})
        listen("libvorbis -q:a 9 -f ogg", *speakers, layout, "tremor");
    listen("ac3 -b:a 500k -f ac3", cross, "4.0");
    for (const char* codec : {"pcm_s16le -f wav", "pcm_s16be -f mov", "pcm_s16be -f caf"}) listen(codec, cross, "4.0");
    for (const char* codec : {"flac -f flac", "pcm_s16le -f wav", "pcm_s16be -f mov"})
        listen(codec, six_and_one, "6.1");

    std::vector<speaker> microphones;  // behind a stereo mix
    // Eleven channels have tones from 300 to 800 Hz. The first two must come through unchanged,
    // left and right, and the other nine must not be heard at all.
    for (int i = 0; i < 11; i++) microphones.push_back({300 + i * 50.0, double(i == 0), double(i == 1)});
    listen("pcm_s16le -f wav", microphones, "");
}

TEST_F(AudioDecoding, WrapsCompressedSoundForReceivers) {
    for (const std::string codec : {"ac3", "eac3", "dca"}) {
        SCOPED_TRACE(codec);
        const std::string file = folder + codec;
        ffmpeg("-f lavfi -i sine=500:d=1:sample_rate=48000 -ac 2 -strict -2 -f matroska -c:a " + codec + " " + file);
        // The sound is copied and not encoded again, so ffmpeg wraps the very same frames and the
        // result can be compared byte for byte.
        ffmpeg("-i " + file + " -c copy -f spdif " + (codec == "dca" ? "-dtshd_rate 768000 " : "") + file + ".raw");
        stream_ptr stream(open_stream(file));
        demuxer_t* demuxer = demux_open(stream.get(), 0, -1, -1, -1, file);
        auto* sh = static_cast<sh_audio_t*>(demuxer->audio->sh);
        ASSERT_TRUE(init_best_audio_codec(sh, {}, {"spdif"}));
        ASSERT_STREQ(sh->ad_driver->info->short_name, "spdif");
        // Of these codecs just ac3 goes out at the rate of the sound; the other two need a carrier
        // that is four times as fast.
        EXPECT_EQ(sh->samplerate, codec == "ac3" ? 48000 : 192000);
        std::vector<char> bursts, part(200000);
        // The driver is called directly, without filters, which would change the bursts. It
        // returns the bytes written, at most the 200000 that part can hold, and 0 at the end.
        while (int length = sh->ad_driver->decode_audio(*sh, reinterpret_cast<uint8_t*>(part.data()), 100, 200000)) {
            bursts.insert(bursts.end(), part.begin(), part.begin() + length);
        }
        std::vector<char> expected(std::filesystem::file_size(file + ".raw"));
        std::ifstream(file + ".raw", std::ios::binary).read(expected.data(), std::streamsize(expected.size()));
        EXPECT_TRUE(bursts == expected);
        uninit_audio(sh);
        free_demuxer(demuxer);
    }
}

TEST_F(AudioDecoding, FollowsAStreamThatChangesItsRate) {
    ffmpeg("-f lavfi -i sine=500:d=1:sample_rate=44100 -ac 2 -c:a aac -f adts " + folder + "a");
    ffmpeg("-f lavfi -i sine=500:d=1:sample_rate=22050 -ac 1 -c:a aac -f adts " + folder + "b");
    // ADTS has no header for the whole file, so two streams that are joined make a valid one that
    // changes its rate and channels in the middle.
    ASSERT_EQ(std::system(("cat " + folder + "a " + folder + "b > " + folder + "ab").c_str()), 0);
    const sound got = decode(folder + "ab");
    EXPECT_EQ(got.changes, 1);
    EXPECT_EQ(got.rate, 44100);
    // The second half comes with half the rate and one channel but must be counted in the format
    // of the first. AAC comes in whole frames of 1024 samples, which makes both parts a little
    // longer than a second.
    EXPECT_NEAR(double(got.heard.size()) / 2 / 44100, 2.1, 0.05);
}

TEST_F(AudioDecoding, ADamagedBeginningCostsNoMoreThanItself) {
    const std::string file = folder + "damaged";
    ffmpeg("-f lavfi -i sine=500:d=12 -c:a aac -bsf:a \"noise=amount='lt(n,350)'\" -f matroska " + file);
    const samples heard = decode(file).heard;
    // The first 350 packets are damaged, with 1024 samples each. 529200 - 358400 - 4410 leaves
    // 166390 samples that have to be there, with a tenth of a second to spare.
    const size_t undamaged = 12 * 44100 - 350 * 1024 - 4410;
    ASSERT_GE(heard.size(), undamaged);
    // Just the end is measured, since the beginning may hold anything. The sine source of ffmpeg
    // has a peak of 1/8.
    EXPECT_NEAR(tone({heard.end() - undamaged, heard.end()}, 1, 0, 44100, 500), 0.125, 0.01);
}

TEST_F(AudioDecoding, FiltersSoundAgain) {
    ffmpeg("-f lavfi -i sine=500:d=2 -c:a flac -f flac " + folder + "sine");
    open_file file(folder + "sine");
    // Nothing has been played yet, so there is nothing to go back to.
    EXPECT_FALSE(rewind_audio(file.sh, 0.1));
    samples first, second;
    // Going back half a second needs 22050 samples, so more than that are played first.
    while (first.size() < 30000) {
        ASSERT_EQ(mp_decode_audio(file.sh, 5000), 0);
        const samples next = file.take();
        first.insert(first.end(), next.begin(), next.end());
    }
    ASSERT_TRUE(rewind_audio(file.sh, 0.5));
    ASSERT_EQ(mp_decode_audio(file.sh, 44100), 0);
    second = file.take();
    // 44100 bytes are the same 22050 samples, so the last half second must come out once more
    // without any difference.
    EXPECT_TRUE(std::equal(first.end() - 22050, first.end(), second.begin()));
    resync_audio_stream(file.sh);
    // After a resync the old sound no longer belongs to what comes next and must not be available.
    EXPECT_FALSE(rewind_audio(file.sh, 0.1));
}

TEST_F(AudioDecoding, FiltersGiveTheLastSampleToo) {
    ffmpeg("-f lavfi -i sine=500:d=2 -c:a flac -f flac " + folder + "sine");
    for (float speed : {0.5f, 1.5f}) {
        SCOPED_TRACE(speed);
        open_file file(folder + "sine");
        ASSERT_TRUE(af_add(file.sh->afilter.get(), "scaletempo"));
        ASSERT_TRUE(af_control_any_rev(file.sh->afilter.get(), AF_CONTROL_PLAYBACK_SPEED, &speed));
        // The filter and its speed were added to a chain that was already built, so the chain has
        // to be built again before it is used.
        ASSERT_TRUE(file.build());
        // The first answer that isn't 0 doesn't end this loop. It asks until there is a second
        // one, so that what the filters still held is collected too.
        for (int ends = 0; ends < 2;) ends += mp_decode_audio(file.sh, file.sh->a_out_buffer_len + 20000) != 0;
        const samples heard = file.take();
        EXPECT_NEAR(double(heard.size()) / 44100, 2 / speed, 0.05);
        // The last 441 samples are 10 ms, five periods of the tone. If the end were lost or
        // silent, no value there would exceed 1000, while the tone peaks near 4096.
        EXPECT_GT(*std::max_element(heard.end() - 441, heard.end()), 1000);
    }
}

// At double speed a filter is ahead of the sound for a moment, behind each of its pieces.
TEST_F(AudioDecoding, NothingIsLeftWhereFiltersAreAheadAtTheEnd) {
    ffmpeg("-f lavfi -i sine=500:sample_rate=96000,atrim=end_sample=20476 -c:a flac -f flac " + folder + "sine");
    open_file file(folder + "sine");
    float speed = 2;
    ASSERT_TRUE(af_add(file.sh->afilter.get(), "scaletempo"));
    ASSERT_TRUE(af_control_any_rev(file.sh->afilter.get(), AF_CONTROL_PLAYBACK_SPEED, &speed));
    ASSERT_TRUE(file.build());
    while (mp_decode_audio(file.sh, 1) == 0) file.take();
    // The buffer was emptied after each success, so whatever is in it now would have come along
    // with the answer that tells the end.
    EXPECT_EQ(file.sh->a_out_buffer_len, 0);
}

}  // namespace
