// Transport, program and bare streams.
#include <algorithm>
#include <cstdlib>
#include <filesystem>

#include "engine/base/demuxer_type.h"
#include "engine/demux/mpeg/mp4_systems.h"
#include "engine/demux/mpeg/options.h"
#include "tests/support/reader_checks.h"

namespace {

// Sound stays in the packets of the container, and bare streams have no times to compare.
reader_case row(const char* file, const char* reader, packets_are video = packets_are::same,
                packets_are audio = packets_are::same_bytes) {
    return {.file = file, .reader = reader, .chosen = true, .video = video, .audio = audio};
}

std::string media(const std::string& name) {
    return VESMIRA_MEDIA "/" + name;
}

std::vector<double> picture_times(demuxer_t* demuxer) {
    std::vector<double> times;
    for (const probed_packet& packet : read_all(demuxer->video)) times.push_back(packet.pts);
    return times;
}

void expect_even_steps(std::vector<double> times, size_t count) {
    ASSERT_EQ(times.size(), count);
    std::ranges::sort(times);
    for (size_t i = 1; i < count; i++) ASSERT_NEAR(times[i] - times[i - 1], 0.04, 0.001) << i;
}

double picture_after_seek(demuxer_t* demuxer, float x, int flags = SEEK_ABSOLUTE | SEEK_BACKWARD) {
    demux_seek(demuxer, x, 0, flags);
    EXPECT_TRUE(ds_fill_buffer(demuxer->video) && demuxer->video->flags & DP_FLAG_KEY);
    return demuxer->video->pts - demuxer->start_time;
}

// The packets of a transport stream, each as `change` leaves it.
template <class Change>
byte_composer repacked(const std::string& name, Change change) {
    const byte_composer whole = file_bytes(media(name));
    byte_composer result;
    for (auto at = whole.begin(); at != whole.end(); at += 188) {
        byte_composer packet(at, at + 188);
        change(packet, (packet[1] & 0x1F) << 8 | packet[2]);
        result.add(packet);
    }
    return result;
}

byte_composer descriptor(int tag, const byte_composer& body) {
    return bytes().u8(tag).u8(0x80 | body.size() >> 7).u8(body.size() & 0x7F).add(body);
}

}  // namespace

INSTANTIATE_TEST_SUITE_P(Mpeg, Reader,
                         testing::Values(row("containers/film.ts", "mpegts"), row("containers/film.m2ts", "mpegts"),
                                         row("mpeg/h264.ts", "mpegts"), row("mpeg/latm.ts", "mpegts"),
                                         row("mpeg/sound.ts", "mpegts"), row("mpeg/truehd.ts", "mpegts"),
                                         row("mpeg/dirac.ts", "mpegts"),
                                         row("containers/film.mpg", "mpegps", packets_are::same_sizes),
                                         row("mpeg/mpeg2.vob", "mpegps", packets_are::same_sizes),
                                         row("mpeg/ac3.mpg", "mpegps", packets_are::same_sizes),
                                         row("mpeg/lpcm.vob", "mpegps", packets_are::same_sizes, packets_are::present)),
                         reader_case_name);

TEST(Mpeg, AMisleadingNameDoesNotHideWhatAFileIs) {
    const std::string path = testing::TempDir() + "misnamed" + std::to_string(getpid()) + ".264";
    for (const auto& [file, reader] : {std::pair("older/film.viv", "vivo"), {"mpeg/bare.h264", "h264es"}}) {
        std::filesystem::remove(path);
        std::filesystem::create_symlink(media(file), path);
        const opened_file opened(path);
        ASSERT_TRUE(opened) << file;
        EXPECT_STREQ(opened->desc->name, reader) << file;
    }
    std::filesystem::remove(path);
}

TEST(Mpeg, FilesGoToWhoPlaysThemBest) {
    for (const auto& [file, reader] : {std::pair("mpeg/opus.ts", "lavf"),
                                       {"containers/film.wtv", "lavf"},
                                       {"containers/song.dts", "lavf"},
                                       {"containers/song.aiff", "lavf"},
                                       {"containers/film.m4e", "mpeg4es"},
                                       {"mpeg/bare.h264", "h264es"},
                                       {"mpeg/bare.m2v", "mpeges"}}) {
        const opened_file opened(media(file));
        ASSERT_TRUE(opened) << file;
        EXPECT_STREQ(opened->desc->name, reader) << file;
    }
    const opened_file forced(open_stream(media("mpeg/opus.ts")), "mpegts");
    ASSERT_TRUE(forced);
    EXPECT_EQ(forced->type, DEMUXER_TYPE_MPEG_TS);
    EXPECT_EQ(read_all(forced->video).size(), 150u);
}

TEST(Mpeg, EveryPictureHasItsTimeAndCanBeSought) {
    for (const char* name : {"wrap.ts", "unmapped_h264.mpg", "mpeg2.vob", "bare.h264", "bare.m2v"}) {
        SCOPED_TRACE(name);
        const opened_file file(media("mpeg/") + name, -2);
        ASSERT_TRUE(file);
        EXPECT_NEAR(file->duration, 6, 0.25);
        const double reached = picture_after_seek(file, 5);
        EXPECT_NEAR(reached, 4.8, 0.25);
        const int size = file->video->buffer_size;
        demux_seek(file, 0, 0, SEEK_ABSOLUTE);
        const auto packets = read_all(file->video);
        EXPECT_TRUE(std::ranges::any_of(packets, [&](const probed_packet& packet) {
            return packet.size == size && std::abs(packet.pts - file->start_time - reached) < 0.001;
        }));
        demux_seek(file, 0, 0, SEEK_ABSOLUTE);
        expect_even_steps(picture_times(file), 150);
    }
}

TEST(Mpeg, AShortStepForwardNeverGoesBack) {
    const opened_file file(media("mpeg/h264.ts"));
    const double before = picture_after_seek(file, 2.5);
    EXPECT_GT(picture_after_seek(file, 0.2f, 0), before);
}

TEST(Mpeg, RecordingsThatWerePutTogetherPlayAsOne) {
    const byte_composer once = file_bytes(media("mpeg/h264.ts"));
    const byte_composer hours_later = repacked("mpeg/h264.ts", [](byte_composer& packet, int pid) {
        if (!(packet[1] & 0x40) || pid < 0x100 || pid > 0x101) return;
        uint8_t* const header = &packet[4 + (packet[3] & 0x20 ? 1 + packet[4] : 0)];
        header[9] |= 2;
        if (header[7] & 0x40) header[14] |= 2;
    });
    for (const byte_composer& second : {once, hours_later, file_bytes(media("mpeg/wrap.ts"))}) {
        const opened_file file(bytes().add(once).add(second).stream());
        ASSERT_TRUE(file);
        EXPECT_NEAR(file->duration, 12, 0.05);
        const auto times = picture_times(file);
        EXPECT_NEAR(std::ranges::max(times) - times[0], 12, 0.1);
        EXPECT_NEAR(picture_after_seek(file, 9), 8.4, 0.05);
    }
    const byte_composer seven_empty_packets = [] {
        byte_composer result;
        for (int i = 0; i < 7; i++) result.be32(0x471FFF10).fill(184);
        return result;
    }();
    const byte_composer larger =
        repacked("mpeg/h264.ts", [&](byte_composer& packet, int) { packet.add(seven_empty_packets); });
    EXPECT_NEAR(opened_file(bytes().add(larger).add(once).stream())->duration, 12, 1);
    EXPECT_NEAR(opened_file(bytes().add(once).add(larger).stream())->duration, 12, 1);
}

TEST(TransportStream, FindsItsWayInOtherForms) {
    const struct {
        const char* what;
        byte_composer data;
    } forms[] = {
        {"error correction", repacked("mpeg/h264.ts", [](byte_composer& packet, int) { packet.fill(16, 0x47); })},
        {"no tables", repacked("mpeg/h264.ts",
                               [](byte_composer& packet, int pid) {
                                   if (pid != 0x100 && pid != 0x101) packet.clear();
                               })},
        {"rubbish in front", bytes().counting(60'000).add(file_bytes(media("mpeg/h264.ts")))},
    };
    for (const auto& form : forms) {
        SCOPED_TRACE(form.what);
        const opened_file file(form.data.stream());
        ASSERT_TRUE(file && file->audio->sh);
        EXPECT_EQ(file->type, DEMUXER_TYPE_MPEG_TS);
        EXPECT_EQ(file->audio->sh->format, 0x50u);
        expect_even_steps(picture_times(file), 150);
    }
}

TEST(TransportStream, TrueHdIsCutIntoAllItsFrames) {
    const opened_file file(media("mpeg/truehd.m2ts"));
    ASSERT_TRUE(file);
    size_t frames = 0;
    uint8_t* start;
    for (int taken; (taken = ds_get_packet(file->audio, &start)) > 0;) {
        int length = taken;
        file->audio->buffer_pos -= taken - ds_parse(file->audio, &start, &length, 0, 0);
        if (!length && file->audio->buffer_pos < file->audio->buffer_size) FAIL() << "the parser took nothing";
        frames += length > 0;
    }
    EXPECT_EQ(frames, ffprobe(media("mpeg/truehd.m2ts")).at(1).packets.size());
}

TEST(TransportStream, HevcKeepsItsRateWhereTimesWereRounded) {  // to milliseconds, in Matroska
    const std::string path = testing::TempDir() + "rounded" + std::to_string(getpid()), make = "ffmpeg -v error -y ";
    const std::string film =
        "-f lavfi -i testsrc2=s=176x144:r=24000/1001 -t 1 -c:v libx265 -x265-params log-level=none";
    for (const char* tells_rate : {"", ":vui-timing-info=0"}) {
        ASSERT_EQ(std::system((make + film + tells_rate + " " + path + ".mkv").c_str()), 0);
        ASSERT_EQ(std::system((make + "-i " + path + ".mkv -c copy " + path + ".ts").c_str()), 0);
        const opened_file file(path + ".ts");
        ASSERT_TRUE(file);
        EXPECT_STREQ(file->desc->name, "mpegts");
        EXPECT_FLOAT_EQ(static_cast<sh_video_t*>(file->video->sh)->fps, 24000 / 1001.f);
    }
}

TEST(TransportStream, ProgramsAreChosenAndSwitched) {
    ts_prog = 9;
    const opened_file file(media("mpeg/programs.ts")), by_ffmpeg(open_stream(media("mpeg/programs.ts")), "lavf");
    ts_prog = 0;
    ASSERT_TRUE(file && by_ffmpeg);
    EXPECT_EQ(std::pair(by_ffmpeg->video->id, by_ffmpeg->audio->id), std::pair(2, 3));
    EXPECT_EQ(static_cast<sh_video_t*>(file->video->sh)->vid, 0x102);
    EXPECT_EQ(static_cast<sh_audio_t*>(file->audio->sh)->aid, 0x103);
    demux_program_t next{-1};
    ASSERT_EQ(demux_control(file, DEMUXER_CTRL_IDENTIFY_PROGRAM, &next), DEMUXER_CTRL_OK);
    EXPECT_EQ(std::tuple(next.progid, next.vid, next.aid), std::tuple(7, 0x100, 0x101));
    demuxer_switch_video(file, next.vid);
    demuxer_switch_audio(file, -1);
    EXPECT_EQ(static_cast<sh_audio_t*>(file->audio->sh)->aid, 0x101);
    EXPECT_EQ(static_cast<sh_video_t*>(file->video->sh)->disp_w, 176);
    EXPECT_NEAR(picture_after_seek(file, 3), 2.4, 0.1);
    EXPECT_TRUE(ds_fill_buffer(file->audio));
}

TEST(ProgramStream, PlaysWithoutPacksAndJoinsSubtitles) {
    const byte_composer whole = file_bytes(media("mpeg/mpeg2.vob"));
    byte_composer data;
    for (auto at = whole.begin(); at != whole.end(); at += 2048)
        if (at[17] != 0xBB) data.add({at + 14, at + 2048});
    data.be32(0x1BD).be16(15).be16(0x8080).u8(5).be(0x2100210001, 5).u8(0x23).be16(10).fill(4);
    data.be32(0x1BD).be16(8).be16(0x8000).u8(0).u8(0x23).fill(4);
    const opened_file file(data.stream(), -2, -1, 3);
    ASSERT_TRUE(file);
    EXPECT_EQ(file->type, DEMUXER_TYPE_MPEG_PES);
    EXPECT_EQ(read_all(file->video).size(), 150u);
    const auto subtitles = read_all(file->sub);
    ASSERT_EQ(subtitles.size(), 1u);
    EXPECT_EQ(subtitles[0].size, 10);
}

TEST(Mp4Systems, DescribeAStreamAndItsPackets) {
    const auto decoder = descriptor(4, bytes().u8(0x40).u8(5 << 2).fill(11).add(descriptor(5, bytes().be16(0x1190))));
    const auto sl = descriptor(6, bytes().u8(0).u8(0x84).be32(1000).be32(0).u8(33).fill(5));
    const auto stream = descriptor(3, bytes().be16(101).u8(0x40).u8(3).text("url").add(decoder).add(sl));
    mpeg::mp4_streams streams;
    mpeg::parse_mp4_descriptors(byte_reader(descriptor(2, bytes().fill(7).add(stream))), streams);
    ASSERT_EQ(streams[101].object_type, mpeg::ES_AAC);
    EXPECT_EQ(streams[101].setup, bytes().be16(0x1190));

    const auto packet = bytes().be(uint64_t(0b101) << 37 | 2500 << 4, 5).fill(4);  // a start, with a time of showing
    const auto header = mpeg::mp4_parse_sl_packet(streams[101].sl, packet);
    ASSERT_TRUE(header);
    EXPECT_EQ(header->size, 5u);
    EXPECT_EQ(header->pts, 2.5);
    streams[101].sl.ts_resolution = 0;
    EXPECT_FALSE(mpeg::mp4_parse_sl_packet(streams[101].sl, packet)->pts);

    byte_composer nested = stream;
    for (int depth = 0; depth < 700; depth++) nested = descriptor(3, bytes().fill(3).add(nested));
    streams.clear();
    mpeg::parse_mp4_descriptors(byte_reader(nested), streams);
    EXPECT_TRUE(streams.empty());
}

TEST(Gxf, GivesItsPicturesByName) {
    const opened_file file(open_stream(media("containers/film.gxf")), "mpeggxf");
    ASSERT_TRUE(file);
    size_t frames = 0;
    uint8_t* start;
    while (video_read_frame(static_cast<sh_video_t*>(file->video->sh), nullptr, &start, 0) >= 0) frames++;
    EXPECT_EQ(frames, ffprobe(media("containers/film.gxf")).at(0).packets.size());
}
