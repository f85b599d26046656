#include "engine/demux/matroska/matroska.h"

#include <zlib.h>

#include <bit>
#include <cmath>
#include <filesystem>
#include <fstream>

#include "engine/base/demuxer_type.h"
#include "tests/support/reader_checks.h"

using namespace mkv;

// Our times count from the first cluster, which in two of these is a little late.
INSTANTIATE_TEST_SUITE_P(
    Matroska, Reader,
    testing::Values(reader_case{.file = "containers/film.mkv", .reader = "mkv", .time_tolerance = 0.022},
                    reader_case{.file = "containers/song.mka", .reader = "mkv", .time_tolerance = 0.022},
                    reader_case{.file = "film_vtt.webm", .reader = "mkv", .time_tolerance = 0.041},
                    reader_case{.file = "containers/film.webm", .reader = "mkv", .time_tolerance = 0.002},
                    reader_case{.file = "recorded.webm", .reader = "mkv", .time_tolerance = 0.002},
                    reader_case{.file = "matroska/windows.mkv", .reader = "mkv"},
                    reader_case{.file = "matroska/lossless.mkv", .reader = "mkv"},
                    reader_case{.file = "matroska/xiph.mkv", .reader = "mkv"},
                    reader_case{.file = "matroska/wavpack.mka", .reader = "mkv"}),
    reader_case_name);

namespace {

byte_composer element(uint32_t id, const std::vector<uint8_t>& body) {
    return bytes().be(id, (std::bit_width(id) + 7) / 8).be32(0x10000000 | body.size()).add(body);
}
byte_composer number(uint32_t id, uint64_t value) {
    return element(id, bytes().be(value, 8));
}
byte_composer text(uint32_t id, std::string_view letters) {
    return element(id, bytes().text(letters));
}
byte_composer track(int slot, track_type type, std::string_view codec, const byte_composer& more = {}) {
    return element(
        ID_TRACK_ENTRY,
        number(ID_TRACK_NUMBER, slot).add(number(ID_TRACK_TYPE, type)).add(text(ID_CODEC_ID, codec)).add(more));
}
byte_composer block(int slot, int time, int flags, const byte_composer& data, uint32_t id = ID_SIMPLE_BLOCK) {
    return element(id, bytes().u8(0x80 | slot).be16(time).u8(flags).add(data));
}
byte_composer cluster(int time, const byte_composer& blocks) {
    return element(ID_CLUSTER, number(ID_TIMECODE, time).add(blocks));
}
byte_composer file_of(const byte_composer& tracks, const byte_composer& rest, const byte_composer& first = {}) {
    return element(ID_EBML_HEADER, text(ID_DOC_TYPE, "matroska"))
        .be32(ID_SEGMENT)
        .u8(0xFF)
        .add(first)
        .add(element(ID_TRACKS, tracks))
        .add(rest);
}
byte_composer encoded(int algorithm, const byte_composer& settings = {}, int type = 0) {
    const auto how = number(ID_CONTENT_COMP_ALGO, algorithm).add(element(ID_CONTENT_COMP_SETTINGS, settings));
    return element(
        ID_CONTENT_ENCODINGS,
        element(ID_CONTENT_ENCODING, number(ID_CONTENT_ENCODING_TYPE, type).add(element(ID_CONTENT_COMPRESSION, how))));
}
byte_composer deflated(const byte_composer& plain) {
    byte_composer packed(compressBound(plain.size()));
    uLongf size = packed.size();
    compress(packed.data(), &size, plain.data(), plain.size());
    packed.resize(size);
    return packed;
}

std::vector<byte_composer> payloads(demux_stream_t* ds) {
    std::vector<byte_composer> all;
    while (ds_fill_buffer(ds)) all.emplace_back(ds->buffer, ds->buffer + ds->buffer_size);
    return all;
}
std::vector<int> milliseconds(demux_stream_t* ds) {
    std::vector<int> times;
    for (const probed_packet& packet : read_all(ds))
        times.push_back(packet.pts == MP_NOPTS_VALUE ? -1 : int(std::lround(packet.pts * 1000)));
    return times;
}

const byte_composer sound = track(1, TRACK_AUDIO, "A_AC3/BSID9"), picture = track(1, TRACK_VIDEO, "V_VP8");
const byte_composer frame = bytes().counting(5);

TEST(Matroska, SplitsLacesAndDropsThoseThatDontFit) {
    const struct {
        int flags;
        byte_composer data;
        std::vector<int> sizes;
    } cases[] = {
        {0x82, byte_composer{2, 255, 10, 20}.fill(297), {265, 20, 12}},
        {0x86, byte_composer{2, 0x85, 0x5F, 0xFD}.fill(20), {5, 3, 12}},
        {0x84, byte_composer{2}.fill(10), {3, 3, 3}},
        {0x86, byte_composer{0}.fill(7), {7}},
        {0x82, byte_composer{1, 255, 255}, {}},
        {0x86, byte_composer{2, 0x81, 0x80}.fill(9), {}},  // a size below zero
        {0x86, byte_composer{1, 0x01}, {}},
        {0x82, {}, {}},
    };
    for (auto row : cases) {
        const auto blocks = block(1, 0, row.flags, row.data).add(block(1, 50, 0x80, frame));
        const opened_file file(file_of(sound, cluster(0, blocks)).stream(), "mkv");
        ASSERT_TRUE(file);
        std::vector<int> sizes;
        for (const probed_packet& packet : read_all(file->audio)) sizes.push_back(packet.size);
        row.sizes.push_back(5);
        EXPECT_EQ(sizes, row.sizes);
    }
}

TEST(Matroska, UndoesEncodingsAlsoOfSubtitles) {
    const byte_composer large = bytes().counting(50'000);
    const struct {
        byte_composer encoding, stored;
        std::vector<byte_composer> wanted;
    } cases[] = {
        {encoded(ZLIB), deflated(large), {large}},
        {encoded(ZLIB), frame, {}},
        {encoded(LZO), byte_composer{17 + 5}.add(frame).add({17, 0, 0}), {frame}},
        {encoded(STRIPPED_HEADER, {0, 1}), {2, 3, 4}, {frame}},
    };
    for (const auto& row : cases) {
        const auto group = block(1, 0, 0, row.stored, ID_BLOCK).add(number(ID_BLOCK_DURATION, 2000));
        const auto data =
            file_of(track(1, TRACK_SUBTITLE, "S_TEXT/UTF8", row.encoding), cluster(0, element(ID_BLOCK_GROUP, group)));
        const opened_file file(data.stream(), "mkv", -1, -1, 0);
        ASSERT_TRUE(file);
        EXPECT_EQ(payloads(file->sub), row.wanted);
        expect_damage_ends(data, "mkv");
    }
}

TEST(Matroska, GoesOnBehindWhateverStandsBetweenClusters) {
    const auto one = block(1, 10, 0x80, frame);
    auto endless = bytes().be32(ID_CLUSTER).u8(0xFF).add(number(ID_TIMECODE, 2000)).add(one);
    const auto clusters = cluster(1000, one)
                              .add(element(ID_VOID, frame))
                              .add(endless)
                              .add(cluster(3000, one))
                              .add(element(ID_TAGS, {}))
                              .add({0, 0x1F, 0x43, 0x1F})
                              .add(cluster(4000, one));
    const opened_file file(file_of(sound, clusters).stream(), "mkv");
    ASSERT_TRUE(file);
    EXPECT_EQ(milliseconds(file->audio), (std::vector{10, 1010, 2010, 3010}));
}

TEST(Matroska, DeclinesWhatItCantRead) {
    for (const auto& other :
         {track(2, TRACK_AUDIO, "A_FUTURE"), track(2, TRACK_AUDIO, "A_AC3", encoded(ZLIB, {}, 1))}) {
        const auto data = file_of(byte_composer(picture).add(other), cluster(0, block(1, 0, 0x80, frame)));
        const stream_ptr stream(data.stream());
        demuxer_t* unasked = new_demuxer(stream.get(), DEMUXER_TYPE_MATROSKA, -1, -1, -1, "");
        EXPECT_EQ(unasked->desc->check_file(*unasked), 0);
        EXPECT_TRUE(unasked->declined && !unasked->v_streams[1]);
        free_demuxer(unasked);
        const opened_file named(data.stream(), "mkv");
        ASSERT_TRUE(named);
        EXPECT_TRUE(named->video->sh && !named->audio->sh);
    }
}

TEST(Matroska, SeeksWithRightWrongAndMissingCues) {
    for (const int error : {0, 3, -1}) {
        SCOPED_TRACE(error);
        byte_composer clusters, points;
        const size_t header = element(ID_TRACKS, picture).size() + 42;  // with the seek head
        for (int second = 0; second < 40; second += 4) {
            const auto place = [&](int slot, size_t pos) {
                return element(ID_CUE_TRACK_POSITIONS,
                               number(ID_CUE_TRACK, slot).add(number(ID_CUE_CLUSTER_POSITION, pos)));
            };
            points.add(element(
                ID_CUE_POINT,
                number(ID_CUE_TIME, second * 1000).add(place(1, header + clusters.size() + error)).add(place(2, 0))));
            clusters.add(cluster(second * 1000, block(1, 0, 0x80, bytes().fill(9000)).add(block(1, 1000, 0, frame))));
            clusters.add(cluster(second * 1000 + 2000, block(1, 0, 0, frame)));
        }
        const auto head = element(
            ID_SEEK_HEAD,
            element(ID_SEEK, number(ID_SEEK_ID, ID_CUES).add(number(ID_SEEK_POSITION, header + clusters.size()))));
        if (error >= 0) clusters.add(element(ID_CUES, points));
        const opened_file file(file_of(picture, clusters, head).stream(), "mkv");
        ASSERT_TRUE(file);
        EXPECT_EQ(file->duration, 38);
        const struct {
            float x;
            int flags;
            double lands;
        } seeks[] = {{23, SEEK_ABSOLUTE, 20},
                     {1, 0, 24},
                     {-5, 0, 16},
                     {99, SEEK_ABSOLUTE, 36},
                     {5, 0, 36},
                     {0.25f, SEEK_ABSOLUTE | SEEK_FACTOR, 8},
                     {-50, 0, 0}};
        for (const auto& seek : seeks) {
            demux_seek(file, seek.x, 0, seek.flags);
            EXPECT_DOUBLE_EQ(ds_get_next_pts(file->video), seek.lands) << seek.x;
        }
        EXPECT_EQ(file->priv.get<mkv_priv_t>().tracks[0].found_keys.points().empty(), !error);
    }
}

TEST(Matroska, FollowsSeekHeadsOnceAndStopsAtTheLastChapter) {
    const auto entry = [](uint32_t id, size_t pos) {
        return element(ID_SEEK, number(ID_SEEK_ID, id).add(number(ID_SEEK_POSITION, pos)));
    };
    const auto chapter = [](uint64_t second) {
        return element(ID_CHAPTER_ATOM, number(ID_CHAPTER_TIME_START, second * 1'000'000'000));
    };
    auto rest =
        cluster(1000, block(1, 0, 0x80, frame).add(block(1, 2000, 0x80, frame)).add(block(1, 2001, 0x80, frame)));
    const size_t behind = 8 + 2 * entry(0, 0).size() + element(ID_TRACKS, sound).size() + rest.size();
    rest.add(element(ID_CHAPTERS, element(ID_EDITION_ENTRY, chapter(1).add(chapter(3)))));
    dvd_last_chapter = 1;
    const opened_file file(
        file_of(sound, rest, element(ID_SEEK_HEAD, entry(ID_SEEK_HEAD, 0).add(entry(ID_CHAPTERS, behind)))).stream(),
        "mkv");
    dvd_last_chapter = 0;
    ASSERT_TRUE(file);
    ASSERT_EQ(file->chapters.size(), 2u);
    EXPECT_EQ(file->chapters[1].start, 2000u);
    EXPECT_EQ(milliseconds(file->audio), (std::vector{0, 2000}));
}

TEST(Matroska, HandsOnWhatAFilmTellsAndSwitchesSound) {
    const opened_file file(open_stream(VESMIRA_MEDIA "/film.mkv"), "mkv");
    ASSERT_TRUE(file);
    ASSERT_EQ(file->attachments.size(), 1u);
    EXPECT_EQ(file->attachments[0].data, file_bytes(VESMIRA_MEDIA "/texts/english.srt"));
    EXPECT_EQ(file->chapters.at(1).name, "Second");
    ASSERT_TRUE(demux_info_get(file, "artist"));
    EXPECT_EQ(file->audio->sh->name, "Deutsch");  // the default one
    for (const auto& [asked, gets] : {std::pair{-1, 0}, {7, 0}, {-2, -2}, {1, 1}})
        EXPECT_EQ(demuxer_switch_audio(file, asked), gets);
    EXPECT_FALSE(read_all(file->audio).empty());
}

TEST(Matroska, MakesTheSetupOfOldAac) {
    const auto audio =
        element(ID_SAMPLING_FREQUENCY, bytes().be32(std::bit_cast<uint32_t>(24000.f))).add(number(ID_CHANNELS, 2));
    const opened_file file(file_of(track(1, TRACK_AUDIO, "A_AAC/MPEG4/LC/SBR", element(ID_AUDIO, audio)),
                                   cluster(0, block(1, 0, 0x84, {1, 7, 7})))
                               .stream(),
                           "mkv");
    ASSERT_TRUE(file);
    EXPECT_EQ(file->a_streams[1]->codecdata, (byte_composer{0x13, 0x10, 0x56, 0xE5, 0x98}));
    EXPECT_EQ(milliseconds(file->audio), (std::vector{0, 43}));
}

TEST(Matroska, PutsRealAudioInOrderAndRefusesEmptyRows) {
    for (const int height : {2, 0}) {
        const auto properties = bytes()
                                    .text(".ra\xFD")
                                    .be16(5)
                                    .fill(18)
                                    .be32(4)
                                    .fill(12)
                                    .be16(height)
                                    .be16(4)
                                    .be16(2)
                                    .fill(8)
                                    .be16(8000)
                                    .fill(2)
                                    .be16(16)
                                    .be16(1)
                                    .text("genrcook")
                                    .fill(8);
        const auto rows = block(1, 0, 0x80, {1, 1, 3, 3}).add(block(1, 100, 0, {2, 2, 4, 4}));
        const auto data =
            file_of(track(1, TRACK_AUDIO, "A_REAL/COOK", element(ID_CODEC_PRIVATE, properties)), cluster(0, rows));
        const opened_file file(data.stream(), "mkv");
        ASSERT_TRUE(file);
        ASSERT_EQ(file->audio->sh != nullptr, height > 0);
        if (!height) continue;
        EXPECT_EQ(payloads(file->audio), (std::vector<byte_composer>{{1, 1}, {2, 2}, {3, 3}, {4, 4}}));
        expect_damage_ends(data, "mkv");
    }
}

TEST(Matroska, KnowsTheRealCodecsOfTheFourthVersion) {
    auto properties = bytes().text(".ra\xFD").be16(4).fill(18).be32(2).fill(12).be16(4).be16(4).fill(4).be16(8000);
    properties.fill(2).be16(16).be16(1).u8(4).text("Int4").u8(4).text("28_8");
    const auto versions = bytes().be32(0).be32(0x10003001);
    const auto tracks =
        track(1, TRACK_AUDIO, "A_REAL/28_8", element(ID_CODEC_PRIVATE, properties))
            .add(track(2, TRACK_VIDEO, "V_REAL/RV10", element(ID_CODEC_PRIVATE, bytes().fill(26).add(versions))));
    const auto rows = block(1, 0, 0x84, {3, 1, 1, 5, 5, 2, 2, 6, 6, 3, 3, 7, 7, 4, 4, 8, 8});
    const auto data = file_of(tracks, cluster(0, block(2, 40, 0x80, frame).add(rows)));
    const opened_file file(data.stream(), "mkv");
    ASSERT_TRUE(file && file->audio->sh && file->video->sh);
    EXPECT_EQ(payloads(file->audio),
              (std::vector<byte_composer>{{1, 1}, {2, 2}, {3, 3}, {4, 4}, {5, 5}, {6, 6}, {7, 7}, {8, 8}}));
    const sh_video_t& film = *file->v_streams[2];
    EXPECT_EQ(film.format, fourcc("RV13"));
    EXPECT_EQ(byte_composer(film.bih.extra(), film.bih.extra() + film.bih.extra_size()), versions);
    EXPECT_EQ(milliseconds(file->video), std::vector{40});
    expect_damage_ends(data, "mkv");
}

TEST(Matroska, SortsTimesForAPlayerThatWantsThemRising) {
    byte_composer blocks;
    for (const int time : {0, 120, 40, 80, 200, 160}) blocks.add(block(1, time, 0, frame));
    user_correct_pts = 0;
    const opened_file file(file_of(picture, cluster(0, blocks)).stream(), "mkv");
    user_correct_pts = -1;
    ASSERT_TRUE(file);
    EXPECT_EQ(milliseconds(file->video), (std::vector{0, 40, 80, 120, 160, 200}));
}

}  // namespace

TEST(Matroska, FindsPlacesInAnUnfinishedRecording) {
    byte_composer clusters;
    for (int second = 0; second < 40; second++) clusters.add(cluster(second * 1000, block(1, 0, 0x80, frame)));
    for (const bool remote : {false, true}) {
        const stream_info_t source{.remote = remote};
        stream_t* stream = file_of(picture, clusters).stream();
        stream->info = &source;
        const opened_file file(stream);
        ASSERT_TRUE(file);
        EXPECT_STREQ(file->desc->name, "mkv");
        EXPECT_EQ(file->duration, 39);
        demux_seek(file, 30, 0, SEEK_ABSOLUTE);
        EXPECT_DOUBLE_EQ(ds_get_next_pts(file->video), 30);
    }

    const byte_composer whole = file_of(picture, clusters);
    const std::string path = testing::TempDir() + "/recording.mkv";
    std::ofstream recording(path, std::ios::binary);
    const auto write = [&](size_t from, size_t to) {
        recording.write(reinterpret_cast<const char*>(&whole[from]), std::streamsize(to - from)).flush();
    };
    write(0, whole.size() / 2);
    const opened_file file(path);
    ASSERT_TRUE(file);
    EXPECT_LT(file->duration, 30);
    write(whole.size() / 2, whole.size());
    demux_seek(file, 30, 0, SEEK_ABSOLUTE);
    EXPECT_DOUBLE_EQ(ds_get_next_pts(file->video), 30);
    EXPECT_EQ(file->duration, 39);
    std::filesystem::remove(path);
}

TEST(Matroska, BeginsWithItsFirstBlockAlsoBelowZero) {
    byte_composer blocks;
    for (int time = -2000; time < 2000; time += 500) blocks.add(block(1, time, 0x80, frame));
    const auto info = element(ID_INFO, element(ID_DURATION, bytes().be(std::bit_cast<uint64_t>(2000.0), 8)));
    const opened_file file(file_of(sound, cluster(0, blocks), info).stream());
    ASSERT_TRUE(file);
    EXPECT_STREQ(file->desc->name, "mkv");
    EXPECT_EQ(file->duration, 4);
    EXPECT_EQ(milliseconds(file->audio), (std::vector{0, 500, 1000, 1500, 2000, 2500, 3000, 3500}));
}

TEST(Matroska, TellsHowLongAFilmIsThatBeginsLate) {
    struct {
        int start;
        double stated, seconds;
    } const films[] = {
        {95'001'000, 95'041'000, 40},  // as cut out of a day's recording, with its times
        {95'001'000, 40'000, 40},
        {10'000, 600'000, 600},  // most of it hasn't arrived yet
    };
    for (const auto& film : films) {
        byte_composer clusters;
        for (int time = 0; time < 40'000; time += 1000)
            clusters.add(cluster(film.start + time, block(1, 0, 0x80, frame)));
        const auto info = element(ID_INFO, element(ID_DURATION, bytes().be(std::bit_cast<uint64_t>(film.stated), 8)));
        for (const char* reader : {"mkv", "lavf"}) {
            const opened_file file(file_of(sound, clusters, info).stream(), reader);
            ASSERT_TRUE(file);
            EXPECT_NEAR(demuxer_get_time_length(file), film.seconds, 0.001) << reader << " " << film.stated;
        }
    }
}
