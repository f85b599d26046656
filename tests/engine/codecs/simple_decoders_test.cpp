// Decoders of blocks for which there is no encoder, fed by hand.
#include <gtest/gtest.h>

#include <cstring>

#include "engine/audio/af_format.h"
#include "engine/codecs/dec_audio.h"
#include "engine/demux/demuxer.h"

namespace {

// Ends the stream at once, so that a driver sees no data but the packets that decode has queued.
const demuxer_desc_t nothing_more = {.fill_buffer = [](demuxer_t&, demux_stream_t&) { return 0; }};

// Wires a demuxer, a stream and a sound header together by hand around one driver. The parts hold
// pointers to one another, so an object has to stay where it was built. Call open before decode,
// which takes its buffer size from what the driver set there.
struct stream_of_blocks {
    demuxer_t demuxer;
    demux_stream_t ds;
    sh_audio_t sh;
    const ad_functions_t* driver = nullptr;

    stream_of_blocks(const char* driver_name, uint32_t format, int channels, int block) {
        demuxer.desc = &nothing_more;
        demuxer.audio = demuxer.video = demuxer.sub = &ds;
        ds.demuxer = &demuxer;
        ds.sh = &sh;
        sh.ds = &ds;
        sh.format = format;
        WAVEFORMATEX& wf = sh.wf.make();
        wf.nChannels = uint16_t(channels);
        wf.nSamplesPerSec = 8000;
        wf.nBlockAlign = uint16_t(block);
        // The name has to be one of the table, since open calls the driver found here.
        for (auto each = mpcodecs_ad_drivers; *each; each++) {
            if (!strcmp((*each)->info->short_name, driver_name)) driver = *each;
        }
    }
    bool open() {
        if (!driver->preinit(sh)) return false;
        // The driver names its smallest input in preinit, and init may already read into that
        // buffer.
        sh.a_in_buffer.resize(size_t(sh.audio_in_minsize));
        return driver->init(sh);
    }
    // The bytes that come of a block.
    std::vector<uint8_t> decode(const std::vector<uint8_t>& block, int wanted = 1) {
        auto packet = new_demux_packet(int(block.size()));
        std::copy(block.begin(), block.end(), packet->buffer);
        ds_add_packet(&ds, std::move(packet));
        std::vector<uint8_t> out(size_t(sh.audio_out_minsize) + 131072);
        // A negative result means failure and becomes an empty vector, the same as no sound.
        out.resize(size_t(std::max(0, driver->decode_audio(sh, out.data(), wanted, int(out.size())))));
        return out;
    }
    std::vector<int16_t> decode16(const std::vector<uint8_t>& block) {
        const auto bytes = decode(block);
        const auto* samples = reinterpret_cast<const int16_t*>(bytes.data());
        return {samples, samples + bytes.size() / 2};
    }
};

}  // namespace

// The counts follow from the block layout. Format 0x11 in mono has 4 header bytes that carry one
// sample, and 252 bytes of two codes: 1 + 504 = 505. The msadpcm row of 256 bytes has 7 header
// bytes with two samples: 2 + 2 * 249 = 500. For dk3adpcm 16 header bytes are followed by codes of
// which three make four samples: 1008 bytes are 2016 codes, thus 2688.
TEST(SimpleDecoders, CountAdpcmSamples) {
    const struct {
        const char* driver;
        uint32_t format;
        int channels, block;
        size_t samples;
    } cases[] = {
        {"imaadpcm", 0x11, 1, 256, 505},   {"imaadpcm", 0x11, 2, 1024, 2034},  {"imaadpcm", 0x61, 1, 256, 503},
        {"imaadpcm", 0x61, 2, 256, 494},   {"imaadpcm", 0x34616D69, 1, 1, 64}, {"imaadpcm", 0x34616D69, 2, 1, 128},
        {"msadpcm", 0x2, 1, 256, 500},     {"msadpcm", 0x2, 2, 65535, 131046}, {"dk3adpcm", 0x62, 2, 18, 4},
        {"dk3adpcm", 0x62, 2, 1024, 2688},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.driver) + " " + std::to_string(c.block));
        stream_of_blocks stream(c.driver, c.format, c.channels, c.block);
        ASSERT_TRUE(stream.open());
        // The size comes from ss_mul and not from the table, because the rows with block 1 leave
        // it to the driver.
        const std::vector<uint8_t> block(stream.ds.ss_mul, 0xFF);  // with a step index that doesn't exist
        EXPECT_EQ(stream.decode16(block).size(), c.samples);
        EXPECT_TRUE(stream.decode({1, 2, 3}).empty());  // cut short
    }
    for (const char* driver : {"imaadpcm", "msadpcm", "dk3adpcm"}) {
        // In stereo, 8 bytes are no more than the two IMA headers of 4 bytes, which leaves no room
        // for codes.
        EXPECT_FALSE(stream_of_blocks(driver, 0x11, 2, 8).open());
        EXPECT_FALSE(stream_of_blocks(driver, 0x11, 0, 256).open());
        stream_of_blocks without_header(driver, 0x11, 2, 256);
        without_header.sh.wf.reset();
        EXPECT_FALSE(without_header.open());
    }
}

// The header holds 1000, which is the first sample. Code 7 at step 7 adds 15 * 7 / 8 = 13; the
// step then grows to 16, and code F takes away 15 * 16 / 8 = 30. The last byte gives no sample.
TEST(SimpleDecoders, FollowThePredictor) {
    stream_of_blocks dk4("imaadpcm", 0x61, 1, 6);
    ASSERT_TRUE(dk4.open());
    EXPECT_EQ(dk4.decode16({0xE8, 0x03, 0, 0, 0x7F, 0x00}), (std::vector<int16_t>{1000, 1013, 983}));

    // Left is the sum plus the difference, 1100, and right is the sum minus the difference, 900.
    stream_of_blocks dk3("dk3adpcm", 0x62, 2, 18);
    ASSERT_TRUE(dk3.open());
    // The sum is 1000, the difference 100; the codes 0 hardly move them.
    EXPECT_EQ(dk3.decode16({0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xE8, 3, 100, 0, 0, 0, 0, 0}),
              (std::vector<int16_t>{1100, 900, 1100, 900}));
}

TEST(SimpleDecoders, UnpackTheSoundOfDvds) {
    // In the header byte the top two bits 0, 1 and 2 stand for 16, 20 and 24 bits, and the low
    // three for the channels less one. Wide samples come in groups: first the upper 16 bits of
    // each, then the low parts together. At 20 bits two low parts share a byte, so 0x9A becomes
    // 0x90 and 0xA0.
    const struct {
        uint8_t header;
        int rate, channels, format;
        std::vector<uint8_t> in, out;
    } cases[] = {
        {0x11, 96000, 2, AF_FORMAT_S16_BE, {1, 2, 3, 4}, {1, 2, 3, 4}},
        {0x81,
         48000,
         2,
         AF_FORMAT_S24_BE,
         {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12},
         {1, 2, 9, 3, 4, 10, 5, 6, 11, 7, 8, 12}},
        {0x80, 48000, 1, AF_FORMAT_S24_BE, {1, 2, 3, 4, 5, 6}, {1, 2, 5, 3, 4, 6}},
        {0x82,  // three channels: a frame may begin in one group and end in the next
         48000,
         3,
         AF_FORMAT_S24_BE,
         {1, 1, 2,  2,  3,  3,  4, 4, 11, 12, 13, 14, 5, 5, 6,  6,  7,  7,
          8, 8, 15, 16, 17, 18, 9, 9, 1,  1,  2,  2,  3, 3, 19, 21, 22, 23},
         {1, 1, 11, 2, 2, 12, 3, 3, 13, 4, 4, 14, 5, 5, 15, 6, 6, 16,
          7, 7, 17, 8, 8, 18, 9, 9, 19, 1, 1, 21, 2, 2, 22, 3, 3, 23}},
        {0x41,
         48000,
         2,
         AF_FORMAT_S24_BE,
         {1, 2, 3, 4, 5, 6, 7, 8, 0x9A, 0xBC},
         {1, 2, 0x90, 3, 4, 0xA0, 5, 6, 0xB0, 7, 8, 0xC0}},
    };
    for (const auto& c : cases) {
        // The wave header says 8000 Hz and two channels; rate and channels have to come from the
        // header byte instead.
        stream_of_blocks stream("dvdpcm", 0x10001, 2, 0);
        stream.sh.codecdata = {0, c.header, 0};
        ASSERT_TRUE(stream.open());
        EXPECT_EQ(stream.sh.samplerate, c.rate);
        EXPECT_EQ(stream.sh.channels, c.channels);
        EXPECT_EQ(stream.sh.sample_format, c.format);
        // Asking for the whole output makes the driver go on after its first group.
        EXPECT_EQ(stream.decode(c.in, int(c.out.size())), c.out);
    }
}
