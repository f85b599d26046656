// The drivers that stand behind FFmpeg's, and those of rare formats.
#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "engine/audio/af_format.h"
#include "engine/base/bit_reader.h"
#include "engine/base/load_record.h"
#include "engine/codecs/audio/dts_frame.h"
#include "engine/codecs/audio/replay_gain.h"
#include "engine/codecs/codec_cfg.h"
#include "engine/codecs/dec_audio.h"
#include "engine/video/mp_image.h"
#include "tests/engine/codecs/film.h"

namespace {

// The process number keeps test programs that run at the same time out of each other's files.
const std::string folder = testing::TempDir() + "spare_drivers_" + std::to_string(getpid()) + "/";

// Gives a test the codec table and a folder of its own. The codec list is global to the program,
// so it is cleared afterwards, or the next test would inherit the driver chosen here.
class SpareDrivers : public testing::Test {
  protected:
    void SetUp() override {
        parse_codec_cfg(nullptr);
        std::filesystem::create_directories(folder);
    }
    void TearDown() override {
        video_codec_list.clear();
        std::filesystem::remove_all(folder);
    }
};

// What ffmpeg writes into a file of this name.
std::string make(const std::string& name, const std::string& arguments) {
    const std::string command = "ffmpeg -nostdin -v error -y " + arguments + " " + folder + name;
    // A failed command is recorded but doesn't end the test; the caller goes on with whatever the
    // file holds.
    EXPECT_EQ(std::system(command.c_str()), 0) << command;
    std::stringstream bytes;
    bytes << std::ifstream(folder + name, std::ios::binary).rdbuf();
    return bytes.str();
}

// An AVI file of 32 by 32 pixels with one packet.
std::string wrap(const std::string& packet, const char* tag) {
    std::ofstream(folder + "packet", std::ios::binary) << packet;
    // The packet passes for a grey picture one row high, at one byte per pixel: 3072 bytes become
    // 3072x1. That lets ffmpeg wrap data of a format it could not write into an AVI file.
    const std::string size = std::to_string(packet.size()) + "x1";
    std::string avi = make("one.avi", "-f rawvideo -pix_fmt gray -s " + size + " -i " + folder + "packet -c copy");
    // Replaces the format of the pretended grey picture by 32 by 32 pixels of 24 bits, under the
    // tag that the driver is looked up by.
    BITMAPINFOHEADER format{40, 32, 32, 1, 24, 0, 32 * 32 * 3};
    memcpy(&format.biCompression, tag, 4);
    // The 8 bytes skipped are the name and the length of the chunk. The record is overwritten in
    // place, so the sizes in the file still hold.
    memcpy(avi.data() + avi.find("strf") + 8, &format, sizeof format);
    std::ofstream(folder + "one.avi", std::ios::binary) << avi;
    return folder + "one.avi";
}

const std::string pattern = "-f lavfi -i testsrc=s=32x32 -frames:v 1 ";

TEST_F(SpareDrivers, Libmpeg2GivesThePicturesOfFfmpeg) {
    // Naming this one row makes sure that no other driver answers in its place.
    video_codec_list = {"mpeg12"};
    for (const auto& [options, format] : {std::pair{"mpeg1video", "yuv420p"},
                                          {"mpeg2video -flags +ilme+ildct", "yuv420p"},
                                          {"mpeg2video", "yuv422p"}}) {
        SCOPED_TRACE(options);
        const std::string pixels = std::string(" -pix_fmt ") + format;
        // With B-frames the pictures are stored in another order than they are shown, and the last
        // one comes out only when the decoder is drained.
        make("film.mpg", "-f lavfi -i testsrc=s=170x100:d=1 -bf 2 -c:v " + std::string(options) + pixels);
        film film(folder + "film.mpg");
        ASSERT_TRUE(film);
        const shown_pictures& shown = film.all();
        // One second of testsrc at its usual 25 pictures.
        ASSERT_EQ(shown.size(), 25u);
        const auto expected = reference_pictures(folder + "film.mpg", *shown[0], pixels);
        // 50 dB allows a mean squared error of about 0.65, which leaves room for different
        // rounding in the two decoders.
        for (size_t i = 0; i < shown.size(); i++) EXPECT_GE(psnr(raw_planes(*shown[i]), expected.at(i)), 50) << i;
    }
}

TEST_F(SpareDrivers, ImagesAreShownWholeOrNotAtAll) {
    const auto plain = [](const char* format) { return make("plain", pattern + "-f rawvideo -pix_fmt " + format); };
    const auto image = [](const char* name, const char* options) { return make(name, pattern + options); };
    // Writes an LZO stream without any compression. A run this long begins with a zero byte,
    // stands for 18 bytes and 255 more per further zero, and ends its length with a byte that must
    // not be zero. For 3072 bytes the length is 3054 = 11 * 255 + 249: twelve zeros, then 249. The
    // three bytes at the end mark the end of the stream.
    const auto lzo = [](const std::string& bytes) {  // one run of literals
        const size_t length = bytes.size() - 18;
        return std::string(1 + length / 255, 0) + char(length % 255) + bytes + std::string("\x11\0\0", 3);
    };
    const std::string rows = plain("nv12"), planes = plain("yuv420p");
    std::string tiles;
    // Cuts the 48 rows of the NV12 picture, 32 of luma and 16 of chroma, into six tiles of 16 by
    // 16 bytes, two side by side. Tile 3 begins at row 16, column 16, which is byte 528.
    for (size_t tile = 0; tile < 6; tile++)
        for (size_t y = 0; y < 16; y++) tiles += rows.substr((tile / 2 * 16 + y) * 32 + tile % 2 * 16, 16);
    const std::string colours =
        image("colours", "-vf format=rgb24,scale=out_range=pc:flags=accurate_rnd -pix_fmt yuv444p -f rawvideo");
    const std::string grey = plain("gray");
    // Grey images are expected with two chroma planes full of 0x80, the neutral value. The bgr24
    // picture for LZO is flipped first, because a positive height in the format record means that
    // the bottom row is stored first. The last row stores the second chroma plane, from byte 1280,
    // before the first one, from byte 1024, and has to come out in the usual order.
    const struct {
        const char *row, *tag;
        std::string packet, expected;
    } cases[] = {
        {"mtga", "MTGA", image("a.tga", "-pix_fmt bgr24 -rle 0"), colours},
        {"mtga", "MTGA", image("a.tga", "-pix_fmt bgra -rle 1"), colours},
        {"sgi", "SGI1", image("a.sgi", "-pix_fmt rgb24 -rle 0"), colours},
        {"sgi", "SGI1", image("a.sgi", "-pix_fmt rgba -rle 1"), colours},
        {"sgi", "SGI1", image("a.sgi", "-pix_fmt gray -rle 1"), grey + std::string(2 * grey.size(), '\x80')},
        {"rawhm12", "HM12", tiles, planes},
        {"+rawhm12", "NV12", rows, planes},
        {"+rawhm12", "NV21", plain("nv21"), planes},
        {"lzo", "LZO1", lzo(image("upside_down", "-vf vflip -pix_fmt bgr24 -f rawvideo")), colours},
        {"lzo", "LZO1", lzo(planes.substr(0, 1024) + planes.substr(1280) + planes.substr(1024, 256)), planes},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.row);
        video_codec_list = {c.row};
        {
            film whole(wrap(c.packet, c.tag));
            ASSERT_TRUE(whole);
            ASSERT_EQ(whole.all().size(), 1u);
            // Some cases go from RGB to YUV, so the pictures need only be close: 45 dB is a mean
            // squared error of about 2.
            EXPECT_GE(psnr(raw_planes(*whole.shown[0]), c.expected), 45);
        }
        // The first film is closed by the end of its scope before wrap writes the same file again.
        // Half a packet still opens, as the format record is whole, but it must not bring up a
        // damaged picture.
        film cut(wrap(c.packet.substr(0, c.packet.size() / 2), c.tag));
        ASSERT_TRUE(cut);
        EXPECT_TRUE(cut.all().empty());
    }
}

TEST_F(SpareDrivers, RawPicturesAreKnownByTheirOtherTags) {
    // The tag is forced on the file, while the row names the driver that has to accept it. The
    // last column is the planar format in which the picture arrives, also when it was packed in
    // the file.
    const struct {
        const char *row, *options, *shown_as;
    } cases[] = {{"rawuyvy", "uyvy422 -tag:v HDYC", "yuv422p"},
                 {"raw422P", "yuv422p -tag:v Y42B", "yuv422p"},
                 {"raw444P", "yuv444p -tag:v YV24", "yuv444p"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.row);
        video_codec_list = {c.row};
        make("raw.avi", pattern + "-c:v rawvideo -pix_fmt " + c.options);
        film film(folder + "raw.avi");
        ASSERT_TRUE(film);
        const shown_picture& shown = *film.all().at(0);
        // Nothing is lost on the way, so the bytes must be equal. The comparison stays inside
        // EXPECT_TRUE to keep raw pixels out of the failure message.
        EXPECT_TRUE(raw_planes(shown) ==
                    reference_pictures(folder + "raw.avi", shown, std::string("-pix_fmt ") + c.shown_as).at(0));
    }
}

// Rows of bitmaps in AVI files fill whole groups of 4 bytes. At 34 pixels a pal8 row has 34 bytes
// and is padded to 36; a monow row needs 5 bytes and is padded to 8.
TEST_F(SpareDrivers, BitmapsWithFewColoursMayHavePaddedRows) {
    for (const std::string format : {"pal8", "monow"}) {
        make("raw.avi", "-f lavfi -i testsrc=s=34x32 -frames:v 1 -v fatal -c:v rawvideo -pix_fmt " + format);
        for (const char* reader : {"", "avi"}) {
            // A global setting that matters while the film is opened. It is cleared before the
            // first assertion, which could otherwise leave the test and hand the setting on to the
            // next.
            default_load.demuxer_name = reader;
            film film(folder + "raw.avi");
            default_load.demuxer_name.clear();
            ASSERT_TRUE(film);
            const shown_picture& shown = *film.all().at(0);
            const auto expected =
                reference_pictures(folder + "raw.avi", shown, "-vf scale=out_range=pc -pix_fmt yuv444p");
            EXPECT_GE(psnr(raw_planes(shown), expected.at(0)), 45) << format << " by " << reader;
        }
    }
}

TEST_F(SpareDrivers, PicturesTakeTheFieldOrderOfTheContainer) {
    // Bottom first has no flag of its own: it is an ordered, interlaced picture without the flag
    // for top first. The last case, with no flags at all, shows that nothing is made up for a file
    // that says nothing.
    constexpr int bottom = MP_IMGFIELD_ORDERED | MP_IMGFIELD_INTERLACED, top = bottom | MP_IMGFIELD_TOP_FIRST;
    const struct {
        const char *name, *options;
        int fields;
    } cases[] = {{"a.mkv", "-c:v ffv1 -field_order tt -vf setfield=tff", top},
                 {"a.mov", "-c:v png -field_order bb -vf setfield=bff", bottom},
                 {"a.y4m", "-pix_fmt yuv420p -vf setfield=tff", top},
                 {"a.mkv", "-c:v ffv1", 0}};
    for (const auto& c : cases) {
        make(c.name, pattern + c.options);
        film film(folder + c.name);
        ASSERT_TRUE(film);
        film.all();
        // The value comes from the decoded picture, before the filters, and the draining call that
        // gives no picture leaves it alone.
        EXPECT_EQ(film.fields, c.fields) << c.options;
    }
}

// All that the driver of this row gives.
std::string listen(const std::string& name, const char* row) {
    const stream_ptr stream(open_stream(folder + name));
    demuxer_t* const demuxer = demux_open(stream.get(), 0, -1, -1, -1, folder + name);
    if (!demuxer) return {};
    auto* const sh = static_cast<sh_audio_t*>(demuxer->audio->sh);
    std::string heard;
    // The row is the only choice offered. If it doesn't open, the result stays empty and the
    // comparison in the caller fails.
    if (init_best_audio_codec(sh, {row}, {})) {
        EXPECT_EQ(af_fmt2bits(sh->sample_format), 8 * sh->samplesize) << "the output would keep another time";
        uint8_t* const buffer = sh->a_buffer.data();
        // Asking for a single byte gets what the driver gives at the least in one call; zero or a
        // negative result ends the sound.
        for (int length; (length = sh->ad_driver->decode_audio(*sh, buffer, 1, int(sh->a_buffer.size()))) > 0;)
            heard.append(buffer, buffer + length);
        uninit_audio(sh);
    }
    free_demuxer(demuxer);
    return heard;
}

// Half a second in stereo with a different tone on either side, so that swapped channels would
// show.
const std::string tones = "-f lavfi -i 'aevalsrc=0.5*sin(2500*t)|0.4*sin(900*t):s=48000:d=0.5' ";

// The drivers must give the same bursts as the spdif muxer of ffmpeg. The file sound.mka is
// written anew for each codec, so the comparison has to come before the next make.
TEST_F(SpareDrivers, FramesPassThroughUnchanged) {
    const std::string copy = "-i " + folder + "sound.mka -c copy ";
    make("sound.mka", tones + "-c:a ac3");
    EXPECT_TRUE(listen("sound.mka", "hwac3") == make("bursts", copy + "-spdif_flags be -f spdif"));
    make("sound.mka", tones + "-strict -2 -c:a dca");
    EXPECT_TRUE(listen("sound.mka", "hwdts") == make("bursts", copy + "-f spdif"));
    make("sound.mka", tones + "-c:a aac");
    // The way through an .aac file puts ADTS headers before the frames, which the spdif muxer
    // expects.
    make("sound.aac", copy);
    EXPECT_TRUE(listen("sound.mka", "spdifaac") == make("bursts", "-i " + folder + "sound.aac -c copy -f spdif"));

    make("sound.mka", tones + "-c:a mp2 -b:a 128k");
    const std::string frames = make("frames", copy + "-f mp2");
    std::string padded;
    // At 128 kbit/s and 48000 Hz a frame of 1152 samples takes 384 bytes. Played as 16-bit stereo
    // the same time takes 1152 * 4 = 4608 bytes, so zeros fill up the rest.
    for (size_t at = 0; at < frames.size(); at += 384) padded += frames.substr(at, 384) + std::string(4608 - 384, 0);
    EXPECT_TRUE(listen("sound.mka", "hwmpa") == padded);
}

TEST_F(SpareDrivers, DtsOnCompactDiscsIsUnderstood) {
    // The start of a frame in words of 14 bits, low byte first. It fills the room of the sound it
    // replaces: 1024 samples of 4 bytes are 4096 bytes, and at 44100 Hz that makes 1411200 bits
    // per second.
    const uint8_t bytes[] = {0xFF, 0x1F, 0x00, 0xE8, 0xF1, 0x07, 0xDF, 0xFC, 0x98, 0xFC, 0x01, 0xEC};
    dts_header header;
    EXPECT_EQ(dts_decode_header(bytes, header), 4096);
    EXPECT_EQ(header.samples, 1024);
    EXPECT_EQ(header.samplerate, 44100);
    EXPECT_EQ(header.bitrate, 1411200);
}

TEST_F(SpareDrivers, DtsInNarrowWordsIsPackedToFitItsBurst) {
    // 1792 bytes are 14336 bits, or 1024 words of 14 bits. Stored in 16 bits each they take 2048
    // bytes, just as much as 512 stereo samples, which leaves no room for a burst header unless
    // the driver packs them again.
    constexpr size_t frame_size = 1792;  // in words of 14 bits it fills all of its 512 samples
    std::string frame = make("one.dts", tones + "-frames:a 1 -strict -2 -c:a dca -b:a 1344k");
    ASSERT_GE(frame.size(), frame_size);  // some releases of FFmpeg write a second one
    frame.resize(frame_size);
    std::string narrow;
    bit_reader bits({reinterpret_cast<const uint8_t*>(frame.data()), frame.size()});
    while (narrow.size() < 2048) {
        // Shifting up and down again spreads the sign over the two spare bits: 0x2800 becomes
        // 0xE800 and is written as 00 E8.
        const int word = int16_t(bits.get(14) << 2) >> 2;
        narrow += {char(word), char(word >> 8)};
    }
    std::string wave = make("cd.wav", "-f lavfi -i anullsrc=r=48000,atrim=end_sample=4096");
    // Behind the name and the length of the chunk lie 4096 samples of 4 bytes, so eight copies
    // fill the silence exactly and the file keeps its size.
    for (size_t at = wave.find("data") + 8; at < wave.size(); at += narrow.size())
        wave.replace(at, narrow.size(), narrow);
    std::ofstream(folder + "cd.wav", std::ios::binary) << wave;
    const std::string burst = make("burst", "-f dts -i " + folder + "one.dts -c copy -f spdif");
    // Only the first burst is compared, as one.dts may hold a second frame that differs.
    EXPECT_TRUE(listen("cd.wav", "hwdts").substr(0, 2048) == burst.substr(0, 2048));
}

TEST_F(SpareDrivers, TremorDecodesAndFollowsReplayGain) {
    std::string file = make("sound.mka", tones + "-c:a libvorbis");
    // Both strings have 16 characters, so the length stored before the comment stays right. This
    // covers the older name of the tag, the .ogg file the newer one.
    std::ofstream(folder + "sound.mka", std::ios::binary)
        << file.replace(file.find("encoder=L"), 16, "RG_RADIO=-6.0 dB");
    make("sound.ogg", tones + "-c:a libvorbis -metadata REPLAYGAIN_TRACK_GAIN=-6.0");
    const auto sample = [](const std::string& bytes, size_t at) {
        // The low byte must lose its sign first, or a value from 0x80 on would overwrite the high
        // byte with ones.
        return int16_t(uint8_t(bytes[at]) | bytes[at + 1] << 8);
    };
    for (const char* name : {"sound.mka", "sound.ogg"}) {
        SCOPED_TRACE(name);
        // A gain of -6 dB is about one half, which is the volume given to ffmpeg here; a
        // difference of 3 steps is allowed for rounding.
        const std::string expected = make("samples", "-i " + folder + name + " -af volume=0.5 -f s16le");
        const std::string heard = listen(name, "tremor");
        ASSERT_GE(heard.size(), expected.size());
        for (size_t at = 0; at < expected.size(); at += 2)
            ASSERT_NEAR(sample(heard, at), sample(expected, at), 3) << at;
    }

    replay_gain loud;
    for (const char* comment : {"replaygain_album_gain=+6.0 dB", "replaygain_track_gain=-9", "rg_peak=1.5"})
        loud.read(comment);
    // The album gain wins although the track gain is read after it. +6 dB is about 2, and with a
    // peak of 1.5 that would reach 3, so the scale is held at 1 / 1.5, where the peak just fits.
    EXPECT_FLOAT_EQ(loud.scale(), 1 / 1.5f);
}

}  // namespace
