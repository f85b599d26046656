// The engine's MPEG audio decoder, compared with FFmpeg's.
#include "engine/mpegaudio/decoder.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <random>

#include "engine/base/ffmpeg.h"
#include "engine/codecs/codec_cfg.h"
#include "engine/codecs/dec_audio.h"
#include "engine/demux/demuxer.h"

namespace {

using samples = std::vector<int16_t>;

const std::string file = std::filesystem::temp_directory_path() / ("mpegaudio_" + std::to_string(getpid()));

std::string ffmpeg(const std::string& arguments) {
    EXPECT_EQ(std::system(("ffmpeg -v error -y " + arguments + " " + file + ".out").c_str()), 0) << arguments;
    std::ifstream out(file + ".out", std::ios::binary);
    return {std::istreambuf_iterator<char>(out), {}};
}

// Tones with bursts of noise, which call for short blocks.
std::string encode(const std::string& options) {
    return ffmpeg("-f lavfi -i 'aevalsrc=.3*sin(2500*t)+.6*random(0)*lt(mod(t\\,.2)\\,.02)|.3*sin(2500*t+9*t*t):d=1' " +
                  options);
}

void store(const std::string& bytes) {
    std::ofstream(file, std::ios::binary) << bytes;
}

samples reference(const std::string& bytes, bool mono = false, const std::string& input_options = "") {
    store(bytes);
    const std::string raw =
        ffmpeg(input_options + " -i " + file + (mono ? " -af 'pan=stereo|c0=c0|c1=c0'" : "") + " -f s16le");
    const auto* first = reinterpret_cast<const int16_t*>(raw.data());
    return {first, first + raw.size() / 2};
}

struct sound {
    samples heard;
    std::vector<int> rates;
};

sound decode(const std::string& bytes) {
    store(bytes);
    sound result;
    const stream_ptr stream(open_stream(file));
    demuxer_t* demuxer = demux_open(stream.get(), 0, -1, -1, -1, file);
    auto* sh = demuxer ? static_cast<sh_audio_t*>(demuxer->audio->sh) : nullptr;
    if (sh && init_best_audio_codec(sh, {"mp3"}, {})) {
        uint8_t* buffer = sh->a_buffer.data();
        result.rates = {sh->samplerate};
        for (int length = sh->a_buffer_len; length >= 0;) {
            const auto* first = reinterpret_cast<const int16_t*>(buffer);
            result.heard.insert(result.heard.end(), first, first + length / 2);
            length = trim_padding(*sh, buffer, sh->ad_driver->decode_audio(*sh, buffer, 1, sh->audio_out_minsize));
            if (sh->samplerate != result.rates.back()) result.rates.push_back(sh->samplerate);
        }
        uninit_audio(sh);
    }
    if (demuxer) free_demuxer(demuxer);
    return result;
}

void expect_close(const samples& got, const samples& wanted, int tolerance = 2) {
    ASSERT_FALSE(wanted.empty());
    ASSERT_EQ(got.size(), wanted.size());
    for (size_t i = 0; i < got.size(); i++) ASSERT_NEAR(got[i], wanted[i], tolerance) << "sample " << i;
}

class MpegAudio : public testing::Test {
  protected:
    static void SetUpTestSuite() { parse_codec_cfg(nullptr); }
    void TearDown() override {
        heard_channel = 0;
        for (const char* ending : {"", ".out"}) std::filesystem::remove(file + ending);
    }
};

const std::string bare_mp3 = "-write_xing 0 -id3v2_version 0 -f mp3";

TEST_F(MpegAudio, EqualsWhatFfmpegDecodes) {
    for (const std::string options :
         {"-ar 8000 -f mp3", "-ar 11025 -ac 1 -f mp3", "-ar 12000 -f mp3", "-ar 16000 -q:a 2 -f mp3",
          "-ar 22050 -f mp3", "-ar 24000 -f mp3", "-ar 32000 -b:a 320k -f mp3", "-ar 44100 -q:a 0 -f mp3",
          "-ar 48000 -b:a 32k -ac 1 -f mp3", "-c:a libmp3lame -f matroska", "-ar 32000 -b:a 384k -f mp2",
          "-ar 32000 -b:a 64k -f mp2", "-ar 44100 -b:a 48k -ac 1 -f mp2", "-ar 24000 -b:a 96k -f mp2",
          "-ar 48000 -c:a mp2 -f mpeg"}) {
        SCOPED_TRACE(options);
        const std::string bytes = encode(options);
        const bool layer2 = options.find("mp2") != options.npos, mono = options.find("-ac 1") != options.npos;
        // Older releases of FFmpeg have a border between two bands at the wrong line there.
        const bool differs = LIBAVCODEC_VERSION_MAJOR < 61 && options == "-ar 24000 -f mp3";
        expect_close(decode(bytes).heard, reference(bytes, mono, layer2 ? "-c:a mp2float" : ""), differs ? 300 : 2);
    }
}

TEST_F(MpegAudio, PlaysALastFrameThatIsCut) {
    std::string bytes = encode("-b:a 320k " + bare_mp3);
    bytes.resize(bytes.size() - 5);
    expect_close(decode(bytes).heard, reference(bytes));
}

// No encoder at hand writes it. Joint stereo from subband 4, three bits a sample, and chance for the rest.
TEST_F(MpegAudio, DecodesLayer1) {
    std::mt19937 random;
    std::string bytes;
    for (int frame = 0; frame < 20; frame++) {
        bytes += "\xFF\xFF\xC4\x40" + std::string(18, '\x22');
        for (int i = 0; i < 48; i++) bytes += "\x51\x45\x14"[i % 3];  // scale factors of 20
        for (int i = 70; i < 384; i++) bytes += char(random() & 0xDB);
    }
    expect_close(decode(bytes).heard, reference(bytes, false, "-f mp3"));
}

TEST_F(MpegAudio, DecodesIntensityStereo) {
    for (const char* rate : {"-ar 44100", "-ar 22050"}) {
        SCOPED_TRACE(rate);
        std::string bytes = encode(rate + (" -b:a 64k " + bare_mp3));
        for (size_t at = 0; at < bytes.size(); at += mp_get_mp3_header(reinterpret_cast<uint8_t*>(&bytes[at]), nullptr))
            bytes[at + 3] |= 0x10;
        expect_close(decode(bytes).heard, reference(bytes));
    }
}

TEST_F(MpegAudio, FollowsChangesOfRateAndChannelsOverJunk) {
    const std::string first = encode("-ar 44100 " + bare_mp3), second = encode("-ar 16000 -ac 1 " + bare_mp3);
    const sound got = decode(first + std::string(700, 'j') + second);
    EXPECT_EQ(got.rates, (std::vector{44100, 16000}));
    EXPECT_EQ(got.heard.size(), reference(first).size() + reference(second, true).size());
}

TEST_F(MpegAudio, PlaysOneChannelOnBoth) {
    const std::string bytes = encode("-f mp3");
    samples wanted = reference(bytes);
    for (size_t i = 0; i < wanted.size(); i += 2) wanted[i] = wanted[i + 1];
    heard_channel = 2;
    expect_close(decode(bytes).heard, wanted);
}

TEST_F(MpegAudio, DamagedFramesKeepTheirLength) {
    std::mt19937 random;
    mpegaudio::decoder decoder;
    for (int round = 0; round < 4000; round++) {
        std::vector<uint8_t> frame(4 + random() % 1500);
        for (uint8_t& byte : frame) byte = uint8_t(random());
        frame[0] = 0xFF;
        frame[1] |= 0xE0;
        mp3_header header;
        if (mp_get_mp3_header(frame.data(), &header) < 0) continue;
        samples out(size_t(header.samples_per_frame) * 2, 12345);
        decoder.decode(header, frame, mpegaudio::heard_channels::both, out.data());
        ASSERT_FALSE(out.back() == 12345 && out[out.size() - 2] == 12345);
    }
}

TEST_F(MpegAudio, LeavesFreeFormatUnread) {
    std::string bytes = encode("-c:a libmp3lame -ar 48000 -b:a 128k -f wav");
    for (size_t at = bytes.find("data") + 8; at < bytes.size(); at += 384) bytes[at + 2] &= 0x0F;
    store(bytes);
    const stream_ptr stream(open_stream(file));
    demuxer_t* demuxer = demux_open(stream.get(), 0, -1, -1, -1, file);
    ASSERT_TRUE(demuxer);
    EXPECT_FALSE(init_best_audio_codec(static_cast<sh_audio_t*>(demuxer->audio->sh), {"mp3"}, {}));
    EXPECT_EQ(demux_read_data(demuxer->audio, nullptr, 1 << 20), int(bytes.size() - bytes.find("data") - 8));
    free_demuxer(demuxer);
}

}  // namespace
