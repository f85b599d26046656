// Elementary video streams, cut into frames.
#include <gtest/gtest.h>

#include <fstream>

#include "engine/base/demuxer_type.h"
#include "engine/demux/headers/audio_headers.h"
#include "engine/demux/headers/video_headers.h"
#include "tests/engine/demux/fake_reader.h"
#include "tests/support/probe.h"

namespace {

std::string content(const std::string& path) {
    std::ifstream input(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(input), {}};
}

// In packets that have nothing to do with frames, as in a transport stream.
std::deque<fake_packet> in_pieces(const std::string& bytes, size_t size) {
    std::deque<fake_packet> packets;
    for (size_t at = 0; at < bytes.size(); at += size) packets.push_back({'v', bytes.substr(at, size)});
    return packets;
}

std::string unit(int code, std::initializer_list<int> bytes) {
    std::string result{0, 0, 1, char(code)};
    for (int byte : bytes) result += char(byte);
    return result;
}

// MPEG-2 at 30000/1001 frames a second; each picture is shown for that many fields.
std::string film_of_fields(const std::vector<int>& fields) {
    std::string result;
    for (int shown : fields) {
        int repeated = shown > 2 ? 0x02 : 0;
        result += unit(0xB3, {0x14, 0x00, 0xF0, 0x14, 0xFF, 0xFF, 0xE0, 0x18}) +  // 320x240
                  unit(0xB5, {0x14, 0x82, 0x00, 0x01, 0x00, 0x00}) + unit(0x00, {0x00, 0x08, 0xFF, 0xF8}) +
                  unit(0xB5, {0x8F, 0xFF, 0xF3, repeated, 0x80}) + unit(0x01, {0x12, 0x34, 0x56});
    }
    return result;
}

}  // namespace

TEST(VideoFrames, AreThoseThatFfprobeCounts) {
    const struct {
        const char* file;
        int file_format;
        uint32_t format;
    } streams[] = {{"film.m2v", DEMUXER_TYPE_MPEG_ES, 0x10000002},
                   {"film.m4e", DEMUXER_TYPE_MPEG4_ES, 0x10000004},
                   {"film.h264", DEMUXER_TYPE_H264_ES, 0x10000005}};
    for (const auto& stream : streams) {
        SCOPED_TRACE(stream.file);
        std::string path = VESMIRA_MEDIA "/containers/" + std::string(stream.file);
        std::vector<probed_packet> wanted = ffprobe(path).at(0).packets;
        for (const auto& [piece, forced_fps] : {std::pair(333, 0), {100'000, 0}, {100'000, 50}}) {
            fake_file file(in_pieces(content(path), size_t(piece)), stream.file_format);
            sh_video_t* sh = new_sh_video_vid(file, 0, 0);
            ASSERT_TRUE(video_read_properties(sh));
            EXPECT_EQ(sh->format, stream.format);
            EXPECT_EQ(sh->disp_w, 320);
            EXPECT_FLOAT_EQ(sh->fps, 25);
            if (forced_fps) sh->frametime = 1 / (sh->fps = float(forced_fps));
            size_t frames = 0;
            int size;
            float seconds = 0, frame_time;
            uint8_t* start;
            while ((size = video_read_frame(sh, &frame_time, &start, forced_fps)) >= 0) {
                ASSERT_LT(frames, wanted.size());
                // What stands before the headers is skipped, and zeros between frames may belong to either.
                if (frames && frames + 1 < wanted.size()) {
                    EXPECT_EQ(size, wanted[frames].size) << "frame " << frames;
                }
                frames++;
                seconds += frame_time;
            }
            EXPECT_EQ(frames, wanted.size());
            EXPECT_NEAR(seconds, wanted.size() / (forced_fps ? forced_fps : 25.0), 0.001);
        }
    }
}

TEST(VideoFrames, FilmsOnNtscDiscsPlayAtTheirOwnRate) {
    std::vector<int> fields;
    for (int i = 0; i < 20; i++) fields.insert(fields.end(), {3, 2});
    fields.insert(fields.end(), 30, 2);
    for (bool forced : {false, true}) {
        fake_file file(in_pieces(film_of_fields(fields), 1000), DEMUXER_TYPE_MPEG_ES);
        sh_video_t* sh = new_sh_video_vid(file, 0, 0);
        ASSERT_TRUE(video_read_properties(sh));
        EXPECT_NEAR(sh->fps, 29.97, 0.001);
        uint8_t* start;
        for (int i = 0; i < 40; i++) video_read_frame(sh, nullptr, &start, forced);
        EXPECT_NEAR(sh->fps, forced ? 29.97 : 23.976, 0.001);
        while (video_read_frame(sh, nullptr, &start, forced) >= 0) continue;
        EXPECT_NEAR(sh->fps, 29.97, 0.001);
    }
}

TEST(VideoFrames, RateComesFromTheTimesWhenNothingTellsIt) {
    // A parameter set without timing, and slices of the first macroblock, each in a packet with its time.
    std::deque<fake_packet> packets;
    for (double pts : {1.0, 1.15, 1.05, 1.1, 1.3, 1.2})
        packets.push_back({'v',
                           unit(0x67, {0x42, 0x00, 0x1E, 0xF4, 0x0A, 0x0F, 0xC8}) + unit(0x68, {0xCE, 0x38, 0x80}) +
                               unit(0x65, {0x88, 0x84}),
                           pts});
    fake_file file(std::move(packets), DEMUXER_TYPE_H264_ES);
    sh_video_t* sh = new_sh_video_vid(file, 0, 0);
    ASSERT_TRUE(video_read_properties(sh));
    EXPECT_EQ(sh->fps, 0);
    uint8_t* start;
    ASSERT_GE(video_read_frame(sh, nullptr, &start, 0), 0);
    EXPECT_EQ(sh->fps, 25);
    EXPECT_EQ(sh->pts, 1);
    while (video_read_frame(sh, nullptr, &start, 0) >= 0) continue;
    EXPECT_NEAR(sh->fps, 20, 0.01);
}

TEST(VideoFrames, ContainersKnowHowLongTheyLast) {
    const struct {
        int file_format;
        float fps;
        double second, third;  // times of the packets behind the first, which is at 1
        float lasts;
    } cases[] = {{DEMUXER_TYPE_MATROSKA, 50, 1.04, 1.08, 0.04f}, {DEMUXER_TYPE_ASF, 25, 1.1, 1.3, 0.2f},
                 {DEMUXER_TYPE_ASF, 25, 1.1, 1.05, 0.04f},       {DEMUXER_TYPE_REAL, 25, 1.1, 1.15, 0.05f},
                 {DEMUXER_TYPE_LAVF, 1000, 1.1, 1.4, 0.3f},      {DEMUXER_TYPE_LAVF, 25, 1.1, 1.4, 0.04f}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.file_format << " " << c.third);
        fake_file file({{'v', "a", 1}, {'v', "b", c.second}, {'v', "c", c.third}}, c.file_format);
        sh_video_t* sh = new_sh_video_vid(file, 0, 0);
        sh->fps = c.fps;
        sh->frametime = 1 / c.fps;
        uint8_t* start;
        float frame_time = 0;
        video_read_frame(sh, &frame_time, &start, 0);
        if (c.file_format == DEMUXER_TYPE_ASF) {
            sh->fps = c.fps;
            sh->frametime = 1 / c.fps;
        }
        EXPECT_EQ(video_read_frame(sh, &frame_time, &start, 0), 1);
        EXPECT_NEAR(frame_time, c.lasts, 1e-5);
        EXPECT_EQ(sh->pts, c.second);
    }
}

TEST(VideoHeaders, DamagedOnesEnd) {
    // Exp-Golomb codes of 32 bits everywhere: counts of billions.
    for (int fill : {0x00, 0xFF, 0x01, 0x80}) {
        std::vector<uint8_t> bytes(64, uint8_t(fill));
        for (int profile : {66, 100}) {
            bytes[0] = uint8_t(profile);
            mp_mpeg_header_t picture;
            for (size_t size : {0, 1, 10, 64}) {
                h264_parse_sps(picture, {bytes.data(), size});
                EXPECT_LE(picture.display_picture_width, 65536);
                mp4_header_process_vol(picture, {bytes.data(), size});
                mp4_header_process_vop(picture, {bytes.data(), size});
                mp_vc1_decode_sequence_header(picture, {bytes.data(), size});
                mp_header_process_sequence_header(picture, {bytes.data(), size});
                mp_header_process_extension(picture, {bytes.data(), size});
            }
        }
    }
}

TEST(AudioHeaders, TellTheLengthOfAFrame) {
    const struct {
        uint8_t bytes[4];
        int length;
        mp3_header header;
    } mpeg[] = {{{0xFF, 0xFD, 0x80, 0x00}, 417, {2, 44100, 1152, 2, 128}},
                {{0xFF, 0xF3, 0x80, 0x00}, 208, {2, 22050, 576, 3, 64}},
                {{0xFF, 0xFB, 0x92, 0xC0}, 418, {1, 44100, 1152, 3, 128}},
                {{0xFF, 0xFF, 0x10, 0x00}, 32, {2, 44100, 384, 1, 32}},
                {{0xFF, 0xFB, 0x00, 0x00}, -1, {}},
                {{0xFF, 0xFB, 0x9C, 0x00}, -1, {}},
                {{0xFF, 0x1B, 0x90, 0x00}, -1, {}}};
    for (const auto& c : mpeg) {
        mp3_header header{};
        EXPECT_EQ(mp_get_mp3_header(c.bytes, &header), c.length);
        EXPECT_EQ(memcmp(&header, &c.header, offsetof(mp3_header, rate_index)), 0) << c.length;
    }
    const struct {
        uint8_t code, id;
        int length, samplerate;
    } ac3[] = {{30, 8 << 3, 1792, 48000},
               {0x40 | 31, 8 << 3, 1952, 44100},
               {30, 10 << 3, 1792, 12000},
               {28, 16 << 3, 0, 0},
               {38, 8 << 3, 0, 0}};
    for (const auto& c : ac3) {
        uint8_t bytes[6] = {0x0B, 0x77, 0, 0, c.code, c.id};
        int samplerate = 0;
        EXPECT_EQ(mp_a52_framesize(bytes, &samplerate), c.length);
        EXPECT_EQ(samplerate, c.samplerate);
    }
}
