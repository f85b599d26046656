#include <zlib.h>

#include <cmath>

#include "engine/base/demuxer_type.h"
#include "engine/base/ffmpeg.h"
#include "engine/control/play_tree.h"
#include "engine/demux/mov/palette.h"
#include "tests/support/reader_checks.h"

INSTANTIATE_TEST_SUITE_P(
    Mov, Reader,
    testing::Values(reader_case{.file = "containers/film.mp4", .reader = "mov"},
                    reader_case{.file = "containers/film.mov", .reader = "mov"},
                    reader_case{.file = "containers/song.m4a", .reader = "mov"},
                    reader_case{.file = "h264.mp4", .reader = "mov"},
                    reader_case{.file = "cut.mp4", .reader = "mov", .time_tolerance = 0.002, .seeks = false},
                    reader_case{.file = "mov/simple.mp4", .reader = "mov", .video = packets_are::present},
                    reader_case{.file = "mov/old.mov", .reader = "mov", .audio = packets_are::same_bytes},
                    reader_case{.file = "mov/lossless.mov", .reader = "mov"},
                    reader_case{.file = "mov/wide.mov", .reader = "mov", .audio = packets_are::same_bytes}),
    reader_case_name);

namespace {

byte_composer atom(std::string_view name, const std::vector<uint8_t>& body) {
    return bytes().atom(name, body);
}
byte_composer words(std::initializer_list<uint32_t> values) {
    byte_composer result;
    for (const uint32_t value : values) result.be32(value);
    return result;
}

// One track at ten samples a second. Its data begins at byte 16 of the file, behind a header of 64 bits.
struct composed_track {
    std::string header = "vmhd", codec = "jpeg";
    byte_composer description = bytes().fill(24).be16(16).be16(16).fill(46).be16(24).be16(0xFFFF);
    byte_composer sizes = words({0, 4, 10}), durations = words({0, 1, 10, 1}), map = words({0, 1, 1, 10, 1});
    byte_composer more = atom("stss", words({0, 3, 1, 4, 8}));

    byte_composer atoms() const {
        return atom("trak", atom("mdhd", words({0, 0, 0, 10, 10, 0}))
                                .atom(header, {})
                                .atom("stsd", words({0, 1}).atom(codec, description))
                                .atom("stsz", sizes)
                                .atom("stts", durations)
                                .atom("stsc", map)
                                .atom("co64", words({0, 1, 0, 16}))
                                .add(more));
    }
};
byte_composer movie_clock(uint32_t timescale = 100) {
    return atom("mvhd", words({0, 0, 0, timescale, 0}));
}
byte_composer file_of(const byte_composer& header, const byte_composer& data = bytes().counting(40)) {
    return bytes().be32(1).text("mdat").be(16 + data.size(), 8).add(data).atom("moov", header);
}

// Each as "sample@tenths of a second", in brackets when it isn't shown.
std::string pictures(demux_stream_t* ds) {
    std::string all;
    while (ds_fill_buffer(ds)) {
        const std::string one = std::to_string(ds->buffer[0] / 4) + "@" + std::to_string(std::lround(ds->pts * 10));
        all += (all.empty() ? "" : " ") + (ds->flags & DP_FLAG_HIDDEN ? "(" + one + ")" : one);
    }
    return all;
}

TEST(Mov, PlaysAndSeeksByEditLists) {
    const struct {
        byte_composer edits;
        float seek;
        std::string wanted;
        uint32_t timescale = 100;
    } cases[] = {
        {words({0, 1, 20, 4, 1 << 16}), 0, "(3@-1) 4@0 5@1"},
        {words({1 << 24, 1, 0, 20, 0, 4, 1 << 16}), 0, "(3@-1) 4@0 5@1"},
        {words({0, 2, 50, ~0u, 1 << 16, 20, 0, 1 << 16}), 0, "0@5 1@6"},
        {words({0, 2, 20, 7, 1 << 16, 50, 0, 1 << 16}), 0, "7@0 8@1 0@2 1@3 2@4 3@5 4@6"},
        {words({0, 2, 20, 7, 1 << 16, 50, 0, 1 << 16}), 0.6f, "3@5 4@6"},
        {words({0, 0}), 5, "7@7 8@8 9@9"},
        {words({0, ~0u, 20, 4, 1 << 16}), 0.8f, "7@7 8@8 9@9", 0},
    };
    for (const auto& row : cases) {
        composed_track track;
        track.more.atom("edts", atom("elst", row.edits));
        const auto data = file_of(movie_clock(row.timescale).add(track.atoms()));
        const opened_file file(data.stream(), "mov");
        ASSERT_TRUE(file);
        if (row.seek) demux_seek(file, row.seek, 0, SEEK_ABSOLUTE);
        EXPECT_EQ(pictures(file->video), row.wanted);
        expect_damage_ends(data, "mov");
    }
}

TEST(Mov, StepsToTheNearerKeyFrameButNeverTheWrongWay) {
    const opened_file file(file_of(movie_clock().add(composed_track().atoms())).stream(), "mov");
    ASSERT_TRUE(file);
    for (const auto& [step, lands] : {std::pair{0.1f, 0.3}, {0.3f, 0.7}, {-0.1f, 0.3}, {-9, 0}, {0.4f, 0.3}}) {
        demux_seek(file, step, 0, 0);
        EXPECT_DOUBLE_EQ(ds_get_next_pts(file->video), lands);
    }
}

TEST(Mov, BelievesNoCountBeyondItsAtom) {
    composed_track track;
    track.sizes = words({0, 0, ~0u, 4, 4});
    track.durations = words({0, ~0u, ~0u, 1});
    track.map = words({0, ~0u, 1, ~0u, 1});
    byte_composer nested;
    for (uint32_t left = 100'000; left; left--) nested.be32(8 * left).text("moov");
    const opened_file file(file_of(movie_clock().add(track.atoms()).add(nested)).stream(), "mov");
    ASSERT_TRUE(file);
    EXPECT_EQ(pictures(file->video), "0@0 1@1");
}

TEST(Mov, InflatesACompressedHeader) {
    const auto title = atom("udta", atom("\251nam", bytes().be16(4).be16(0).text("Film")));
    const auto plain = atom("moov", movie_clock().add(composed_track().atoms()).add(title));
    byte_composer packed(compressBound(plain.size()));
    uLongf size = packed.size();
    compress(packed.data(), &size, plain.data(), plain.size());
    const auto data = file_of(atom("cmov", atom("cmvd", {1}).atom("cmvd", bytes().be32(plain.size()).add(packed))));
    const opened_file file(data.stream(), "mov");
    ASSERT_TRUE(file);
    EXPECT_EQ(read_all(file->video).size(), 10u);
    EXPECT_EQ(file->info.at(0).second, "Film");
    expect_damage_ends(data, "mov");
}

TEST(Mov, SendsTheSetupOfMpeg4AgainAfterASeek) {
    const opened_file file(open_stream(VESMIRA_MEDIA "/mov/simple.mp4"), "mov");
    ASSERT_TRUE(file);
    const auto has_setup = [&] { return ds_fill_buffer(file->video) && file->video->buffer[3] == 0xB0; };
    for (const float place : {2.f, 0.f}) {
        demux_seek(file, place, 0, SEEK_ABSOLUTE);
        EXPECT_TRUE(has_setup());
        EXPECT_FALSE(has_setup());
    }
}

TEST(Mov, HandsOnRotationPrimingAndTheKindOfSamples) {
    const opened_file turned(open_stream(VESMIRA_MEDIA "/portrait.mp4"), "mov");
    EXPECT_EQ(turned->v_streams[0]->rotation, 90);
    const opened_file coded(open_stream(VESMIRA_MEDIA "/coded_sound.mov"), "mov");
    ASSERT_TRUE(ds_fill_buffer(coded->audio));
    EXPECT_EQ(coded->audio->skip_start, 1024);
    EXPECT_FALSE(coded->a_streams[0]->codecdata.empty());
    const opened_file wide(open_stream(VESMIRA_MEDIA "/mov/wide.mov"), "mov");
    const sh_audio_t& sh = *wide->a_streams[0];
    EXPECT_EQ(std::tuple(sh.av_codec, sh.samplerate, sh.channels), std::tuple(int(AV_CODEC_ID_PCM_S24LE), 96000, 6));
}

TEST(Mov, KnowsPalettes) {
    const auto standard = bytes().be16(0xFFFF);
    const auto own = bytes().be16(0).be32(255).be16(0x8000).be16(256).add(words({0x1100, 0x22003300, 0, 0}));
    const struct {
        byte_composer table;
        int depth;
        bool grey;
        size_t index;
        uint32_t colour;
    } cases[] = {{standard, 8, false, 8, 0xFFCC99},
                 {standard, 8, false, 226, 0x00DD00},
                 {standard, 8, false, 255, 0},
                 {standard, 4, true, 1, 0xEEEEEE},
                 {own, 8, false, 255, 0x112233}};
    for (const auto& row : cases) {
        const auto palette = mov::read_palette(byte_reader(row.table), row.depth, row.grey, 0);
        EXPECT_EQ(byte_reader(std::span(palette).subspan(4 * row.index)).le24(), row.colour);
    }
}

TEST(Mov, DeclinesFragmentsAndEncryption) {
    for (const auto& header : {composed_track().atoms().atom("mvex", {}), composed_track{.codec = "encv"}.atoms()}) {
        const stream_ptr stream(file_of(header).stream());
        demuxer_t* unasked = new_demuxer(stream.get(), DEMUXER_TYPE_MOV, -1, -1, -1, "");
        ASSERT_EQ(unasked->desc->check_file(*unasked), DEMUXER_TYPE_MOV);
        EXPECT_FALSE(unasked->desc->open(*unasked));
        EXPECT_TRUE(unasked->declined && !unasked->v_streams[0]);
        free_demuxer(unasked);
    }
}

TEST(Mov, PlaysAWrappedSystemStream) {
    const std::string path = VESMIRA_MEDIA "/containers/film.mpg";
    const auto inner = file_bytes(path);
    const composed_track track{.header = "gmhd",
                               .codec = "MPEG",
                               .sizes = words({0, 0, 1, uint32_t(inner.size())}),
                               .more = atom("hdlr", bytes().be32(0).text("mhlrMPEG"))};
    const byte_composer movie = file_of(movie_clock().add(track.atoms()), inner);
    EXPECT_STREQ(opened_file(movie.stream())->desc->name, "mpegps");  // FFmpeg takes the sound for pictures, too
    const opened_file file(movie.stream(), "mov"), bare(path);
    ASSERT_TRUE(file);
    ASSERT_TRUE(file->video->sh && file->audio->sh);
    EXPECT_EQ(read_all(file->video).size(), read_all(bare->video).size());
}

TEST(Mov, ReferencesBecomeAPlaylistWithoutLocalFilesForServers) {
    const std::vector<std::string> names = {"small.mov", "file:///etc/passwd", "/a.mov", "ffmpeg://file:x",
                                            "rtsp://b/c"};
    byte_composer entries;
    for (const std::string& name : names)
        entries.atom("rmda",
                     atom("rmqu", words({1})).atom("rdrf", bytes().be32(0).text("url ").be32(~0u).text(name).u8(0)));
    const opened_file file(atom("moov", atom("rmra", entries)).stream());
    ASSERT_TRUE(file);
    ASSERT_EQ(file->type, DEMUXER_TYPE_PLAYLIST);
    EXPECT_EQ(file->video->packs, 5);
    const auto places = [&](const std::string& address) {
        std::string all;
        for (const play_tree_entry& entry : referenced_entries(names, address)) all += entry.places.at(0) + " ";
        return all;
    };
    EXPECT_EQ(places("http://a/films/x.mov"), "http://a/films/small.mov http://a/a.mov rtsp://b/c ");
    EXPECT_TRUE(places("/films/x.mov").starts_with("/films/small.mov file:///etc/passwd /a.mov "));
}

}  // namespace
