/*
 * Holds a container reader against ffprobe: tracks, packets, length, start and the places where
 * seeks land must agree as closely as the reader_case row asks. The parameterised tests open the
 * row's file anew through opened_file, name the reader, and compare what its streams give with
 * ffprobe's lists. Track ids are gathered by draining the file once, then each track is read again
 * from several kinds of source. expect_damage_ends needs only bytes, a reader and a name, and
 * demands an end rather than right output.
 */
#include "tests/support/reader_checks.h"

#include <algorithm>
#include <fstream>
#include <map>
#include <random>

#include "engine/base/demuxer_type.h"

namespace {

// Stands for "never ends": drain gives up at this count, and its callers expect fewer.
constexpr int TOO_MANY_PACKETS = 100'000;

enum class source { whole, in_pieces, unknown_length };

stream_t* open_source(const std::string& path, source kind) {
    // fill_buffer takes a plain function, so the lambda below can't capture the original and finds
    // it here. The stream opened last sets it, so two streams with different fill functions
    // mustn't be read in turns.
    static int (*whole)(stream_t&, uint8_t*, int);
    stream_t* stream = open_stream(path);
    if (!stream || kind == source::whole) return stream;
    if (kind == source::unknown_length) stream->end_pos = 0;
    whole = stream->fill_buffer;  // as from a slow network
    stream->fill_buffer = [](stream_t& from, uint8_t* buffer, int size) {
        // A request for 2000 bytes gets 777 at most, so the reader has to ask again for the rest.
        // Sources of unknown length come in such pieces too.
        return whole(from, buffer, std::min(size, 777));
    };
    return stream;
}

std::string path_of(const reader_case& row) {
    return VESMIRA_MEDIA "/" + row.file;
}

// By kind, the ids that users select tracks with. Some readers meet their tracks only on the way.
std::map<std::string, std::vector<int>> track_ids(const reader_case& row) {
    std::map<std::string, std::vector<int>> ids;
    const opened_file file(open_stream(path_of(row)), row.reader);
    if (!file) return ids;
    drain(file);
    for (const sh_video_t* sh : file->v_streams)
        if (sh) ids["video"].push_back(sh->vid);
    for (const sh_audio_t* sh : file->a_streams)
        if (sh) ids["audio"].push_back(sh->aid);
    for (const sh_sub_t* sh : file->s_streams)
        if (sh) ids["subtitle"].push_back(sh->sid);
    return ids;
}

int64_t total_size(const std::vector<probed_packet>& packets) {
    int64_t total = 0;
    for (const probed_packet& packet : packets) total += packet.size;
    return total;
}

// The demands grow with `how`. For `present` it is enough that both sides have packets or neither
// has. For `same_bytes` the packets may be cut differently, as long as the sum of sizes and the
// first time agree. Otherwise each packet must match in size, and in time where both sides know
// it; `same` also compares the key flags and excuses no missing time.
void expect_alike(const std::vector<probed_packet>& got, const std::vector<probed_packet>& wanted, packets_are how,
                  double tolerance) {
    ASSERT_EQ(got.empty(), wanted.empty());
    if (how == packets_are::present || got.empty()) return;
    if (how == packets_are::same_bytes) {
        EXPECT_EQ(total_size(got), total_size(wanted));
        if (got[0].pts == MP_NOPTS_VALUE || wanted[0].pts == MP_NOPTS_VALUE) return;
        EXPECT_NEAR(got[0].pts, wanted[0].pts, tolerance);
        return;
    }
    ASSERT_EQ(got.size(), wanted.size());
    for (size_t i = 0; i < got.size(); i++) {
        SCOPED_TRACE("packet " + std::to_string(i));
        ASSERT_EQ(got[i].size, wanted[i].size);
        if (how == packets_are::same) {
            ASSERT_EQ(got[i].key, wanted[i].key);
        } else if (got[i].pts == MP_NOPTS_VALUE || wanted[i].pts == MP_NOPTS_VALUE) {
            continue;
        }
        ASSERT_NEAR(got[i].pts, wanted[i].pts, tolerance);
    }
}

void expect_track(const reader_case& row, source from, const probed_track& track, int id) {
    SCOPED_TRACE(track.kind + " " + std::to_string(id) + ", source " + std::to_string(int(from)));
    const bool audio = track.kind == "audio", video = track.kind == "video", sub = !audio && !video;
    const opened_file file(open_source(path_of(row), from), row.reader, audio ? id : -1, video ? id : -1,
                           sub ? id : -2);
    // Such a reader may refuse the file, which counts as 0 packets, but if it opens it must still
    // come to an end.
    if (from == source::unknown_length && !row.plays_without_length) {
        EXPECT_LT(file ? drain(file) : 0, TOO_MANY_PACKETS);
        return;
    }
    ASSERT_TRUE(file);
    demux_stream_t* ds = audio ? file->audio : video ? file->video : file->sub;
    if (sub) read_all(file->video);  // subtitles come along
    expect_alike(read_all(ds), track.packets,
                 audio   ? row.audio
                 : video ? row.video
                         : row.subtitles,
                 row.time_tolerance);
    ASSERT_TRUE(ds->sh);
    // "und" is the language code for undetermined, for which our readers leave the language empty.
    EXPECT_EQ(ds->sh->lang, track.language == "und" ? "" : track.language);
}

// The picture, or else the sound.
const probed_track& leading_track(const std::vector<probed_track>& tracks) {
    // Without any track at(0) throws, which fails the test instead of reading past the vector.
    const auto video = std::ranges::find(tracks, "video", &probed_track::kind);
    return video == tracks.end() ? tracks.at(0) : *video;
}

// Takes packets up to the first that has a time.
double next_time(demux_stream_t* ds) {
    // The packet found stays in ds->current, so the caller can still look at the flags that go
    // with it.
    while (ds_fill_buffer(ds))
        if (ds->current->pts != MP_NOPTS_VALUE) return ds->current->pts;
    return MP_NOPTS_VALUE;
}

}  // namespace

std::string reader_case_name(const testing::TestParamInfo<reader_case>& info) {
    // GoogleTest takes only letters, digits and underscores: "a/b-c.mkv" with the reader "mkv"
    // becomes "b_c_mkv_mkv". A path without a slash is kept whole, since npos + 1 is 0.
    std::string name = info.param.file.substr(info.param.file.rfind('/') + 1) + "_" + info.param.reader;
    std::ranges::replace_if(
        name, [](unsigned char letter) { return !isalnum(letter); }, '_');
    return name;
}

byte_composer file_bytes(const std::string& path) {
    std::ifstream input(path, std::ios::binary | std::ios::ate);
    // The file is opened at its end, so tellg gives the size. A file that can't be opened gives no
    // bytes, which expect_damage_ends rejects.
    byte_composer result(input ? size_t(input.tellg()) : 0);
    input.seekg(0).read(reinterpret_cast<char*>(result.data()), std::streamsize(result.size()));
    return result;
}

int drain(demuxer_t* demuxer) {
    int packets = 0;
    // Each round asks both streams, so one that has ended doesn't stop the other. Subtitle packets
    // aren't counted.
    for (bool more = true; more && packets < TOO_MANY_PACKETS;) {
        const int taken = ds_fill_buffer(demuxer->video) + ds_fill_buffer(demuxer->audio);
        packets += taken;
        more = taken;
    }
    return packets;
}

void expect_damage_ends(const byte_composer& whole, const std::string& reader, const std::string& name) {
    ASSERT_FALSE(whole.empty());
    // With a fixed seed every run makes the same damage, so a failure can be repeated.
    std::mt19937 random(1);
    const auto expect_end = [&](const byte_composer& damaged) {
        stream_t* stream = damaged.stream();
        // opened_file passes the url on to demux_open, so it has to be set before.
        stream->url = name;
        const opened_file file(stream, reader);
        // Refusing damaged bytes is a good end too.
        if (!file || file->type == DEMUXER_TYPE_PLAYLIST) return;
        EXPECT_LT(drain(file), TOO_MANY_PACKETS);
        if (!file->seekable) return;
        // The seek starts from the end of the file, where the first drain left it, and goes to 0.7
        // of the whole. Reading from there has to end as well.
        demux_seek(file, 0.7f, 0, SEEK_ABSOLUTE | SEEK_FACTOR);
        EXPECT_LT(drain(file), TOO_MANY_PACKETS);
    };
    const size_t size = std::min<size_t>(whole.size(), 400'000);
    // Of 100,000 bytes this keeps 60,000 and then 60; of 100 bytes, 60 and then 50.
    for (const size_t kept : {size * 6 / 10, std::min<size_t>(size / 2, 60)})
        expect_end({whole.begin(), whole.begin() + long(kept)});
    // Headers stand at the start, indexes at the end. Few flips get further into them than many.
    const struct {
        size_t from, range;
        int flips;
    } damages[] = {{0, std::min<size_t>(size, 1000), 40},
                   {0, std::min<size_t>(size, 300), 3},
                   {0, size, 40},
                   {size - size / 20 - 1, size / 20 + 1, 40}};
    for (const auto& damage : damages) {
        // Every range ends within the copy: with 1000 bytes the last one starts at 949 and spans
        // 51, so it reaches byte 999. Each flip turns a single bit, and each damage starts from a
        // fresh copy.
        byte_composer damaged(whole.begin(), whole.begin() + long(size));
        for (int flip = 0; flip < damage.flips; flip++)
            damaged[damage.from + random() % damage.range] ^= uint8_t(1 << random() % 8);
        expect_end(damaged);
    }
}

// GoogleTest otherwise reports a failure in a program that links these tests but has no rows for
// them.
GTEST_ALLOW_UNINSTANTIATED_PARAMETERIZED_TEST(Reader);

TEST_P(Reader, AgreesWithFfprobe) {
    const reader_case& row = GetParam();
    if (row.chosen) {
        // No reader is named here, so this checks which one the engine picks by itself.
        const opened_file file(path_of(row));
        ASSERT_TRUE(file);
        EXPECT_EQ(file->desc->name, row.reader);
    }
    auto ids = track_ids(row);
    ASSERT_FALSE(ids.empty());
    const std::vector<probed_track> tracks = ffprobe(path_of(row));
    ASSERT_FALSE(tracks.empty()) << "ffprobe can't judge this container: test it by composed files";
    for (const probed_track& track : tracks) {
        // Tracks are paired by their order within a kind: with audio ids 1 and 2, ffprobe's first
        // audio track is checked against 1 and its second against 2. A kind that the reader lacks
        // gives an empty list, and what is left at the end is a track that ffprobe doesn't have.
        std::vector<int>& left = ids[track.kind];
        ASSERT_FALSE(left.empty()) << "a track is missing: " << track.kind;
        for (const source from : {source::whole, source::in_pieces, source::unknown_length})
            expect_track(row, from, track, left[0]);
        left.erase(left.begin());
    }
    for (const auto& [kind, left] : ids) EXPECT_TRUE(left.empty()) << "a track too many: " << kind;
}

TEST_P(Reader, KnowsLengthAndStart) {
    const reader_case& row = GetParam();
    // A negative tolerance in the row switches this test off.
    if (row.length_tolerance < 0) return;
    const opened_file file(open_stream(path_of(row)), row.reader);
    ASSERT_TRUE(file);
    const probed_times wanted = ffprobe_times(path_of(row));
    double start = 0;
    EXPECT_EQ(demux_control(file, DEMUXER_CTRL_GET_START_TIME, &start), DEMUXER_CTRL_OK);
    EXPECT_NEAR(start, wanted.start, row.length_tolerance);
    // 0 means that ffprobe doesn't know the length either.
    if (!wanted.length) return;
    EXPECT_NEAR(demuxer_get_time_length(file), wanted.length, row.length_tolerance);
}

TEST_P(Reader, SeeksToAKeyFrameShortlyBefore) {
    const reader_case& row = GetParam();
    if (!row.seeks) return;
    const opened_file file(open_stream(path_of(row)), row.reader);
    ASSERT_TRUE(file);
    ASSERT_TRUE(file->seekable);
    const std::vector<probed_track> tracks = ffprobe(path_of(row));
    const probed_track& track = leading_track(tracks);
    const bool video = track.kind == "video";
    demux_stream_t* ds = video ? file->video : file->audio;
    const double start = next_time(ds);
    double length = 0;
    // The highest time counts, since reordered pictures may leave an earlier one in the last
    // packet.
    for (const probed_packet& packet : track.packets) length = std::max(length, packet.pts - start);
    // One open file makes all the jumps, back and forth, so each seek also has to undo the state
    // that the one before left.
    for (const double place : {0.8, 0.5, 0.3, 0.7, video ? 1.0 : 0.9, 0.0}) {
        SCOPED_TRACE(place);
        const double target = start + place * length;
        // With video key frames at 0, 2 and 4 and a length of 5, place 0.5 aims at 2.5 and best
        // becomes 2. The first time after the seek may then be as early as 1, but hardly later
        // than 2.
        double best = video ? start : target;  // sound may be cut anywhere
        for (const probed_packet& packet : track.packets)
            if (packet.key && packet.pts <= target + 0.001) best = std::max(best, packet.pts);
        // The seek counts from the start of the film, while packet times include `start`; hence
        // target adds it and this call doesn't.
        demux_seek(file, float(place * length), 0, SEEK_ABSOLUTE | SEEK_BACKWARD);
        const double pts = next_time(ds);
        EXPECT_LE(pts, best + std::max(row.time_tolerance, video ? 0.001 : 0.03));
        EXPECT_GE(pts, best - (video ? 1 : 1.5));
        // The key flag is demanded only of rows whose video must match ffprobe's flags anyway.
        EXPECT_TRUE(!video || row.video != packets_are::same || ds->flags & DP_FLAG_KEY);
    }
}

TEST_P(Reader, EndsWhenDamaged) {
    expect_damage_ends(file_bytes(path_of(GetParam())), GetParam().reader, path_of(GetParam()));
}
