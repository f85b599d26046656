// Files with the oddities of real ones, played from end to end without a clock.
#include <gtest/gtest.h>
#include <ogg/ogg.h>

#include <cstring>
#include <filesystem>
#include <fstream>

#include "engine/base/globals.h"
#include "engine/base/load_record.h"
#include "engine/codecs/dec_audio.h"
#include "engine/codecs/dec_video.h"
#include "engine/control/engine.h"
#include "engine/control/player.h"
#include "tests/support/engine_bridge.h"

namespace {

const std::string media = VESMIRA_MEDIA "/";

struct outcome {
    int pictures = 0;
    double sound = 0, length = 0;  // seconds
};

outcome play(const std::string& file, double from = 0, int exit_code = 0) {
    outcome result;
    reset_bridge();
    fast_mode = true;
    default_load.start = from;
    sound_listener = [&](const void*, int length) { result.sound += double(length) / ao_data.bps; };
    EXPECT_EQ(tovarin_main({"-quiet", file}), exit_code);
    sound_listener = nullptr;
    result.pictures = with_bridge([](engine_bridge& bridge) { return bridge.pictures_shown; });
    result.length = engine_length;
    return result;
}

std::string bytes_of(const std::string& sample) {
    std::ifstream file(media + sample, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

outcome play_bytes(const std::string& bytes, double from = 0, int exit_code = 0) {
    const std::string file = testing::TempDir() + "/odd_file_" + std::to_string(getpid());
    std::ofstream(file, std::ios::binary) << bytes;
    const outcome result = play(file, from, exit_code);
    std::filesystem::remove(file);
    return result;
}

outcome play_piped(const std::string& sample) {
    FILE* pipe = popen(("cat '" + media + sample + "'").c_str(), "r");
    const outcome result = play("/dev/fd/" + std::to_string(fileno(pipe)));
    pclose(pipe);
    return result;
}

}  // namespace

TEST(OddFiles, PlayWhatTheyHold) {
    const struct {
        const char* file;
        double from;
        int pictures;
        double sound;
    } cases[] = {
        {"empty_tracks.ts", 0, 100, 4}, {"empty_sound.mkv", 0, 100, 4},
        {"late_sound.mkv", 0, 100, 1},  // late isn't empty: the other track may be another language
        {"wrong_times.mka", 0, 0, 4},   {"recorded.webm", 9, 75, 3},
        {"recorded.flac", 9, 0, 3},
    };
    for (const auto& wanted : cases) {
        SCOPED_TRACE(wanted.file);
        const outcome got = play(media + wanted.file, wanted.from);
        EXPECT_NEAR(got.pictures, wanted.pictures, 1);
        EXPECT_NEAR(got.sound, wanted.sound, 0.1);
    }
}

TEST(OddFiles, PicturesGoOnThroughALongGapInTheSound) {
    const std::string file = testing::TempDir() + "/silent_middle.mkv";
    for (const auto& [rate, sound] : {std::pair{25, 50}, {200, 10}}) {  // so many packets that nobody reads to its end
        const std::string size = "testsrc=s=32x32:d=50:r=" + std::to_string(rate);
        const std::string make = "ffmpeg -nostdin -v error -y -f lavfi -i " + size +
                                 " -f lavfi -i \"sine=d=50,aselect='lt(t,2)+gt(t,42)'\" -c:v mpeg4 -c:a flac " + file;
        ASSERT_EQ(std::system(make.c_str()), 0);
        const outcome got = play(file);
        EXPECT_EQ(got.pictures, 50 * rate);
        EXPECT_NEAR(got.sound, sound, 0.2);
    }
    std::filesystem::remove(file);
}

TEST(OddFiles, ARecordingGoesOnWhereTheSignalWasGone) {
    const std::string file = testing::TempDir() + "/hole.ts";
    // A slide without sound stands for its time.
    for (const auto& [pictures, sound] : {std::pair{"lt(t,4)+gt(t,24)", 8}, {"not(mod(t,2))*(lt(t,5)+gt(t,23))", 28}}) {
        const std::string make = "ffmpeg -nostdin -v error -y -f lavfi -i \"testsrc=s=32x32:d=28,select='" +
                                 std::string(pictures) + "'\" -f lavfi -i \"sine=d=28,aselect='lt(t,4)+gt(t,24)'\" " +
                                 "-vsync passthrough -c:v mpeg2video -c:a mp2 " + file;
        ASSERT_EQ(std::system(make.c_str()), 0);
        EXPECT_NEAR(play(file).sound, sound, 0.2) << pictures;
    }
    std::filesystem::remove(file);
}

TEST(OddFiles, APipeLosesNothingToAnEmptyTrack) {
    for (const char* sample : {"empty_tracks.ts", "empty_sound.mkv", "empty_tracks.avi"}) {
        const outcome got = play_piped(sample);
        EXPECT_NEAR(got.pictures, 100, 1) << sample;
        EXPECT_NEAR(got.sound, 4, 0.1) << sample;
    }
}

TEST(OddFiles, IdsThatNameNoTrackAreLikeNone) {
    video_id = audio_id = 77;
    for (const auto& [sample, reader] : {std::pair{"empty_tracks.ts", ""},
                                         {"empty_sound.mkv", ""},
                                         {"empty_sound.mkv", "mkv"},
                                         {"empty_tracks.avi", ""}}) {
        default_load.demuxer_name = reader;
        const outcome got = play(media + sample);
        EXPECT_NEAR(got.pictures, 100, 1) << sample << ' ' << reader;
        EXPECT_NEAR(got.sound, 4, 0.1) << sample << ' ' << reader;
    }
    video_id = audio_id = -1;
    default_load.demuxer_name.clear();
}

// More packets of each kind than a queue holds.
TEST(OddFiles, ATrackWithoutADecoderDoesNotEndTheOther) {
    audio_codec_list = {"none"};
    EXPECT_EQ(play(media + "long.mkv").pictures, 5000);
    audio_codec_list.clear();
    video_codec_list = {"none"};
    EXPECT_NEAR(play(media + "long.mkv").sound, 200, 0.2);
    video_codec_list.clear();
}

TEST(OddFiles, LargeRecordingsHaveALengthToo) {
    const std::string file = testing::TempDir() + "/large_" + std::to_string(getpid());
    // 40 MB, in a container whose packets can't be found from the middle.
    const std::string make = "ffmpeg -v error -f lavfi -i color=s=640x420:r=10 -t 10 -c:v rawvideo -f avi - > " + file;
    ASSERT_EQ(system(make.c_str()), 0);
    default_load.demuxer_name = "lavf";
    EXPECT_NEAR(play(file, 9).length, 10, 0.3);
    default_load.demuxer_name.clear();
    std::filesystem::remove(file);
}

TEST(OddFiles, JoinedRecordingsMayChangeTheirCodecs) {
    const std::string h264_mp2 = bytes_of("mpeg/h264.ts"), dirac_302m = bytes_of("mpeg/dirac.ts");
    for (const auto& joined : {h264_mp2 + dirac_302m, dirac_302m + h264_mp2}) {
        const outcome whole = play_bytes(joined);
        EXPECT_NEAR(whole.pictures, 200, 1);
        EXPECT_NEAR(whole.sound, 8, 0.1);
    }
    const outcome second = play_bytes(h264_mp2 + dirac_302m, 7);  // places in such files are guessed
    EXPECT_GT(second.pictures, 0);
    EXPECT_NEAR(second.sound, second.pictures / 25.0, 0.1);
}

TEST(OddFiles, AChosenTrackStaysEvenWhenEmpty) {
    video_id = 0;
    const outcome got = play(media + "empty_tracks.ts");
    video_id = -1;
    EXPECT_EQ(got.pictures, 0);
    EXPECT_NEAR(got.sound, 4, 0.1);
}

TEST(OddFiles, RecordingsHaveTheLengthOfTheirTimeStamps) {
    for (const char* file : {"recorded.webm", "recorded.flac"}) EXPECT_NEAR(play(media + file).length, 12, 0.1) << file;

    for (const char* file : {"containers/film.swf", "containers/film.mjpg"}) {  // no seeking in these, but an end
        const outcome got = play(media + file);
        EXPECT_NEAR(got.length, got.pictures / 25.0, 0.1) << file;
    }

    const std::string whole = bytes_of("recorded.webm");
    const outcome broken_off = play_bytes(whole.substr(0, whole.size() * 3 / 5));
    EXPECT_NEAR(broken_off.length, broken_off.pictures / 25.0, 0.1);
    // What only looks like a cluster, and more rubbish than the first look takes in.
    EXPECT_NEAR(play_bytes(whole + "\x1F\x43\xB6\x75\x85\xA3\x83xyz" + std::string(300'000, 0)).length, 12, 0.1);
}

// FFmpeg can't seek in the oldest RealAudio files, and loses its place when it tries.
TEST(OddFiles, AFailedSeekReadsForward) {
    constexpr char header[] = ".ra\xFD\0\x03\0\x12\0\0\0\0\0\0\0\0\xEA\x60\0\0\0\0\0\0\0\0";
    const std::string ten_seconds = std::string(header, sizeof header - 1) + std::string(10'000, 0);
    default_load.demuxer_name = "lavf";
    for (const double from : {0.1, 5.0, 8.5}) EXPECT_NEAR(play_bytes(ten_seconds, from).sound, 10 - from, 0.1) << from;
    default_load.demuxer_name.clear();
}

TEST(OddFiles, SoundThatAnEditListCutsOutIsNotHeard) {
    for (const char* sample : {"coded_sound.mov", "plain_sound.mov"}) {
        std::string bytes = bytes_of(sample);
        const size_t list = bytes.rfind("elst");
        ASSERT_NE(list, std::string::npos);
        bytes.replace(list + 12, 4, std::string("\0\0\x03\xE8", 4));  // the only edit lasts 1000 ms
        EXPECT_NEAR(play_bytes(bytes).sound, 1, 0.03) << sample;
    }
}

TEST(OddFiles, WmaMayHaveBlocksOfOneByte) {
    constexpr char header[] =
        "RIFF\xFF\xFF\xFF\xFFWAVEfmt \x1C\0\0\0"
        "\x61\x01\x01\0\x40\x1F\0\0\x10\0\0\0\x01\0\x10\0\x0A\0"  // WMA 2, mono, 8000 Hz, block align 1
        "\0\0\0\0\0\0\0\0\0\0"
        "data\x7D\0\0\0";
    const std::string silent_frames(125, 0);  // of 512 samples each
    EXPECT_NEAR(play_bytes(std::string(header, sizeof header - 1) + silent_frames).sound, 8, 0.2);
}

std::string with_comments_twice(const std::string& song) {
    ogg_sync_state file;
    ogg_sync_init(&file);
    memcpy(ogg_sync_buffer(&file, long(song.size())), song.data(), song.size());
    ogg_sync_wrote(&file, long(song.size()));
    ogg_stream_state in, out;
    ogg_page page;
    ogg_packet packet;
    std::string result;
    const auto write = [&](bool all) {
        while (all ? ogg_stream_flush(&out, &page) : ogg_stream_pageout(&out, &page))
            result.append(reinterpret_cast<char*>(page.header), size_t(page.header_len))
                .append(reinterpret_cast<char*>(page.body), size_t(page.body_len));
    };
    while (ogg_sync_pageout(&file, &page) == 1) {
        if (ogg_page_bos(&page)) {
            ogg_stream_init(&in, ogg_page_serialno(&page));
            ogg_stream_init(&out, ogg_page_serialno(&page));
        }
        ogg_stream_pagein(&in, &page);
        while (ogg_stream_packetout(&in, &packet) == 1) {
            ogg_stream_packetin(&out, &packet);
            if (packet.packetno == 1) ogg_stream_packetin(&out, &packet);
            write(packet.packetno == 0 || packet.packetno == 2);
        }
    }
    write(true);
    ogg_stream_clear(&in);
    ogg_stream_clear(&out);
    ogg_sync_clear(&file);
    return result;
}

// Each takes minutes or gigabytes when a loop in a loop, or a size, is left to the file.
TEST(OddFiles, FilesMadeToHurtOnlyEnd) {
    const auto big_endian = [](uint64_t value, int size) {
        std::string bytes;
        while (size--) bytes += char(value >> 8 * size);
        return bytes;
    };
    std::string huge = bytes_of("mpeg/bare.m2v");
    for (size_t at = 0; (at = huge.find(std::string("\0\0\1\xB3", 4), at)) != huge.npos; at += 4) {
        huge.replace(at + 4, 3, "\xFF\xFF\xFF");  // 4095 x 4095, and two bits more of each in the extension
        const size_t extension = huge.find(std::string("\0\0\1\xB5", 4), at);
        huge[extension + 5] |= 1;
        huge[extension + 6] |= char(0xE0);
    }

    std::string tagged;
    for (int tag = 0; tag < 30; tag++) {
        std::string texts, size;
        for (int i = 0; i < 4096; i++) {
            const std::string text = '\0' + std::to_string(tag * 4096 + i) + std::string("\0text", 5);
            texts += "TXXX" + big_endian(text.size(), 4) + std::string(2, '\0') + text;
        }
        for (int shift = 21; shift >= 0; shift -= 7) size += char(texts.size() >> shift & 0x7F);
        tagged += std::string("ID3\3\0\0", 6) + size + texts;
    }

    std::string sought = bytes_of("containers/song.flac");
    std::string points;
    for (int i = 300'000; i; i--) points += big_endian(uint64_t(i), 8) + big_endian(uint64_t(i), 8) + big_endian(1, 2);
    sought.insert(4 + 4 + 34, "\3" + big_endian(points.size(), 3) + points);

    const struct {
        const char* what;
        std::string bytes;
        double sound;
    } cases[] = {
        {"a picture of a gigabyte", huge, 0},
        {"a hundred thousand texts", tagged + bytes_of("containers/song.mp3"), 3},
        {"a falling table of places", sought, 3},
        {"comments that come twice", with_comments_twice(bytes_of("containers/song.ogg")), 3},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const outcome got = play_bytes(c.bytes, c.sound ? 1 : 0, c.sound ? 0 : 1);
        EXPECT_EQ(got.pictures, 0);
        EXPECT_NEAR(got.sound, c.sound ? c.sound - 1 : 0, 0.1);
    }
}
