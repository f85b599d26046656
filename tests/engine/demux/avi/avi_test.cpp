/*
 * Composes AVI files with a chosen index, order and codec, and checks how the reader opens, seeks
 * and measures them. composed_avi::file() lays out pictures and sound while it collects the rows
 * of both kinds of index, then writes the headers that point to them. The tests read the result
 * from memory and compare times, packet counts and the name of the reader, which changes to
 * "avini" or "avinini" when the tracks are read apart. Options are globals here, so the fixture
 * clears the ones it knows after each test.
 */
#include <algorithm>
#include <filesystem>
#include <utility>

#include "engine/base/ffmpeg.h"
#include "engine/base/load_record.h"
#include "tests/support/engine_bridge.h"
#include "tests/support/reader_checks.h"

namespace {

const std::string indexed = VESMIRA_MEDIA "/avi/indexed.avi";

// Relative offsets count from the word "movi", absolute ones from the start of the file, and
// misleading ones are 3 bytes off. The odml kind has an index chunk for each track inside the
// film, found through the headers.
enum class index_kind { relative, absolute, misleading, none, odml };

// Ten pictures a second of which every fifth is a key frame, and as many chunks of sound.
struct composed_avi {
    index_kind index = index_kind::relative;
    // For each track, so a file has twice as many chunks.
    int frames = 20;
    // At least 5, the start code and the byte with the picture type; less would wrap the fill
    // count in file().
    size_t frame_size = 9;
    bool sound_last = false;
    int sound_size = 100;
    std::string second_type = "auds";
    int sound_tag = 1, byte_rate = 1000;
    // A chunk of 100 bytes at 1000 one-byte ticks a second lasts 0.1 s, as long as a picture. With
    // tick_bytes 0 each chunk is one tick, so a tick_rate of 10 gives the same time.
    int tick_rate = 1000, tick_bytes = 1;  // of the sound
    std::string sound_setup;               // with its size
    bool claims_keys = false;              // for every picture
    std::string picture_tag = "XVID", picture_setup;
    int depth = 24;

    static byte_composer list(std::string_view type, const byte_composer& content) {
        return bytes().riff_chunk("LIST", bytes().text(type).add(content));
    }
    byte_composer stream_list(std::string_view type, int rate, int sample_size, const byte_composer& format,
                              uint64_t standard_index) const {
        auto header = bytes().text(type).fill(16).le32(1).le32(rate).le32(0).le32(frames).fill(8).le32(sample_size);
        auto content = bytes().riff_chunk("strh", header.fill(8)).riff_chunk("strf", format);
        // The place is 8 bytes wide whatever its value, so the headers have the same size with
        // zeros as with the real places. file() relies on this.
        if (index == index_kind::odml)
            content.riff_chunk("indx", bytes().le16(4).le16(0).le32(1).fill(16).le(standard_index, 8).fill(8));
        return list("strl", content);
    }
    byte_composer headers(uint64_t picture_index = 0, uint64_t sound_index = 0) const {
        const auto bitmap =
            bytes().le32(40).le32(16).le32(16).le16(1).le16(depth).text(picture_tag).fill(20).text(picture_setup);
        const auto wave = bytes().le16(sound_tag).le16(1).le32(1000).le32(byte_rate).le16(1).le16(8).text(sound_setup);
        return list("hdrl", stream_list("vids", 10, 0, bitmap, picture_index)
                                .add(stream_list(second_type, tick_rate, tick_bytes, wave, sound_index)));
    }
    byte_composer file() const {
        // Where the word "movi" lies in the file: after the 12 bytes of "RIFF", size and "AVI ",
        // the headers, and the 8 bytes of "LIST" and size. The places aren't known yet, but the
        // size of the headers doesn't depend on them.
        const size_t movi = 12 + headers().size() + 8;
        byte_composer film, rows, entries[2];
        for (int i = 0; i < 2 * frames; i++) {
            const bool sound = sound_last ? i >= frames : i % 2;
            // Sound is always key. When the tracks alternate, i / 2 is the number of the picture:
            // chunk 10 is picture 5 and so a key frame.
            const bool key = sound || (sound_last ? i : i / 2) % 5 == 0;
            // 0x1B6 is the MPEG-4 start code of a picture; the top two bits after it are 0 for a
            // key frame and 1 for a predicted one, so the data tell the truth even when
            // claims_keys makes the index lie.
            const auto body =
                sound ? bytes().fill(sound_size) : bytes().be32(0x1B6).u8(key ? 0 : 0x40).fill(frame_size - 5);
            // Halfway, the header of a further RIFF part interrupts the chunks, and the reader has
            // to get past it.
            if (index == index_kind::odml && i == frames) film.text("RIFF").le32(0).text("AVIX");
            // The 4 bytes are the word "movi" itself, so the first chunk lies at offset 4.
            const size_t offset = film.size() + 4;
            const size_t shift = index == index_kind::absolute ? movi : index == index_kind::misleading ? 3 : 0;
            rows.text(sound ? "01wb" : "00dc")
                .le32(key || claims_keys ? 0x10 : 0)
                .le32(offset + shift)
                .le32(body.size());
            // Unlike the rows above, these entries point past the 8-byte chunk header to the data,
            // and the top bit of the size marks what is not a key frame.
            entries[sound].le32(offset + 8).le32(body.size() | (key ? 0 : 1u << 31));
            film.riff_chunk(sound ? "01wb" : "00dc", body);
        }
        uint64_t places[2] = {};
        for (int track = 0; track < 2 && index == index_kind::odml; track++) {
            // Must be taken before the chunk is added, as it is the place where that chunk will
            // begin.
            places[track] = movi + 4 + film.size();
            auto head = bytes().le16(2).le16(0x100).le32(frames).text(track ? "01wb" : "00db").le(movi, 8).le32(0);
            film.riff_chunk("ix00", head.add(entries[track]));
        }
        auto content = bytes().text("AVI ").add(headers(places[0], places[1])).add(list("movi", film));
        if (index != index_kind::none && index != index_kind::odml) content.riff_chunk("idx1", rows);
        return bytes().riff_chunk("RIFF", content);
    }
};

// Each call takes a packet, so two calls in a row give the times of two packets; -1 means the end.
double next_pts(demux_stream_t* ds) {
    return ds_fill_buffer(ds) ? ds->current->pts : -1;
}

class Avi : public testing::Test {
    // The reader and its options outlive a test, so whatever one sets must be put back or the next
    // would open its files differently.
    void SetUp() override { reset_bridge(); }
    void TearDown() override {
        default_load.file_size = read_tracks_apart = 0;
        index_file_save = index_file_load = "";
    }
};

}  // namespace

INSTANTIATE_TEST_SUITE_P(
    Avi, Reader,
    testing::Values(reader_case{.file = "avi/indexed.avi", .reader = "avi", .chosen = true},
                    reader_case{.file = "avi/samples.avi", .reader = "avi", .audio = packets_are::same_bytes},
                    reader_case{.file = "avi/piped.avi", .reader = "avi", .chosen = true, .length_tolerance = -1}),
    reader_case_name);

TEST_F(Avi, ReadsAndSeeksWhateverTheIndexAndTheOrder) {
    const struct {
        composed_avi avi;
        bool forced_apart;
        std::string way;
    } cases[] = {
        {{index_kind::relative}, false, "avi"},
        {{index_kind::absolute}, false, "avi"},
        {{index_kind::misleading}, false, "avi"},
        {{index_kind::none}, false, "avi"},
        {{index_kind::odml}, false, "avi"},
        {{.claims_keys = true}, false, "avi"},
        {{.sound_tag = 0x2001, .tick_rate = 10, .tick_bytes = 0}, false, "avi"},  // a tick for each frame
        {{index_kind::relative}, true, "avini"},
        {{index_kind::none}, true, "avinini"},
        {{.frame_size = 60'000, .sound_last = true}, false, "avini"},
        {{.frames = 5000, .sound_last = true}, false, "avini"},  // only the full queue tells
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        read_tracks_apart = row.forced_apart;
        const opened_file file(row.avi.file().stream());
        ASSERT_TRUE(file);
        // The sound is read before the name is checked because the reader may change its way only
        // while it looks for the first sound.
        EXPECT_EQ(next_pts(file->audio), 0);
        EXPECT_EQ(file->desc->name, row.way);
        EXPECT_NEAR(file->duration, row.avi.frames / 10.0, 1e-6);
        ASSERT_TRUE(demux_seek(file, 1.75f, 0, SEEK_ABSOLUTE));
        // Key frames lie half a second apart, so 1.75 leads back to picture 15. With claims_keys
        // the index alone would give 1.7, so the pictures themselves have to be looked at. The
        // sound is expected at chunk 13 in every layout.
        EXPECT_NEAR(next_pts(file->video), 1.5, 1e-6);
        EXPECT_NEAR(next_pts(file->audio), 1.3, 1e-6);
        demux_seek(file, 0, 0, SEEK_ABSOLUTE);
        // After the return to the start each chunk must come out once: 40 for the usual 20 frames.
        EXPECT_EQ(drain(file), 2 * row.avi.frames);
    }
    expect_damage_ends(composed_avi{index_kind::odml}.file(), "avi");
}

TEST_F(Avi, LeavesToFfmpegWhatItCantReadUnlessForced) {
    // A text track, an unknown sound tag, and tag 0 with a byte rate that doesn't fit 1000
    // one-byte samples a second. With a fitting rate tag 0 is taken for plain sound, as the codec
    // test below shows.
    for (const composed_avi& avi : {composed_avi{.second_type = "txts"}, composed_avi{.sound_tag = 0x7A7A},
                                    composed_avi{.sound_tag = 0, .byte_rate = 300}}) {
        reset_bridge();
        const opened_file chosen(avi.file().stream());
        ASSERT_TRUE(chosen);
        EXPECT_STREQ(chosen->desc->name, "lavf");
        const auto tracks = with_bridge([](engine_bridge& bridge) { return bridge.tracks; });
        // A second picture track would mean that the reader which gave up had already announced
        // its own.
        EXPECT_EQ(std::ranges::count(tracks, 'v', &engine_bridge::track::kind), 1);
        const opened_file forced(avi.file().stream(), "avi");
        ASSERT_TRUE(forced);
        EXPECT_EQ(read_all(forced->video).size(), 20u);
    }
}

TEST_F(Avi, KnowsCodecsWhoseTagsFfmpegHasNoneOrTwoFor) {
    // In the row with 0xFFFE the first setup byte gives the size, 22: two bytes of valid bits,
    // four of speaker mask and a 16-byte GUID, which names the codec in place of the tag. "AVRn"
    // stands for two codecs, and the "1:1" at byte 28 of the setup decides between them.
    const struct {
        composed_avi avi;
        AVCodecID picture, sound;
    } cases[] = {
        {{.sound_tag = 0}, AV_CODEC_ID_MPEG4, AV_CODEC_ID_PCM_U8},
        {{.sound_tag = 0x86}, AV_CODEC_ID_MPEG4, AV_CODEC_ID_DTS},
        {{.sound_tag = 0xFFFE, .sound_setup = "\x16" + std::string(7, 0) + "\xAF\x87\xFB\xA7" + std::string(12, 0)},
         AV_CODEC_ID_MPEG4,
         AV_CODEC_ID_EAC3},
        {{.picture_tag = "AVRn"}, AV_CODEC_ID_MJPEG, AV_CODEC_ID_PCM_U8},
        {{.picture_tag = "AVRn", .picture_setup = std::string(28, ' ') + "1:1"}, AV_CODEC_ID_AVRN, AV_CODEC_ID_PCM_U8},
        {{.picture_tag = std::string(4, 0), .depth = 12}, AV_CODEC_ID_RAWVIDEO, AV_CODEC_ID_PCM_U8}};
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        const opened_file file(row.avi.file().stream());
        ASSERT_TRUE(file);
        EXPECT_STREQ(file->desc->name, "avi");
        EXPECT_EQ(file->v_streams[0]->av_codec, row.picture);
        EXPECT_EQ(file->a_streams[1]->av_codec, row.sound);
    }
}

TEST_F(Avi, HasNoSoundWhereOnlyTheHeadersHave) {
    const opened_file file(composed_avi{.sound_size = 0}.file().stream());
    ASSERT_TRUE(file);
    // The sound chunks are there but empty, so the track is dropped and only the 20 pictures are
    // drained.
    EXPECT_FALSE(file->a_streams[1]);
    EXPECT_EQ(drain(file), 20);
}

TEST_F(Avi, AsksOnlyAboutCutFilesAndSeeksEitherWay) {
    // The index is at the end, so keeping 0.6 of the file loses it. A yes to the repair question
    // leads to a scan and a length within 0.15 of 6 s; after a no the length is only an estimate,
    // hence the wider 0.5.
    const struct {
        double kept;
        bool answer, scans;
    } cases[] = {{1, true, false}, {0.6, true, true}, {0.6, false, false}};
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        reset_bridge();
        with_bridge([&](engine_bridge& bridge) { bridge.repair = row.answer; });
        byte_composer data = composed_avi{.frames = 100, .frame_size = 4000}.file();
        // The load record must state the size after the cut, not that of the whole file.
        data.resize(default_load.file_size = size_t(double(data.size()) * row.kept));
        const opened_file file(data.stream());
        ASSERT_TRUE(file);
        EXPECT_EQ(with_bridge([](engine_bridge& bridge) { return bridge.cache_percent; }), row.scans ? 50 : 0);
        EXPECT_NEAR(file->duration, 10 * row.kept, row.answer ? 0.15 : 0.5);
        ASSERT_TRUE(demux_seek(file, 4.2f, 0, SEEK_ABSOLUTE));
        EXPECT_NEAR(next_pts(file->video), 4, 1e-6);
    }
}

TEST_F(Avi, TellsTheTrueLengthOfWhatWasWrittenToAPipe) {
    const opened_file file(VESMIRA_MEDIA "/avi/piped.avi");
    EXPECT_NEAR(demuxer_get_time_length(file), 4, 0.1);
}

TEST_F(Avi, TakesAnotherFrameRateForADamagedOne) {
    constexpr int CHUNK_HEADER = 8, LAST_BYTE_OF_RATE = 27;
    byte_composer data = file_bytes(indexed);
    const auto header = std::ranges::search(data, std::string_view("strh")).begin();
    // The rate is little-endian at bytes 24 to 27 of the header, so this sets its highest byte and
    // makes it exceed four thousand million.
    header[CHUNK_HEADER + LAST_BYTE_OF_RATE] = 0xFF;
    EXPECT_NEAR(opened_file(data.stream())->v_streams[0]->fps, 25, 0.01);
}

TEST_F(Avi, FindsKeyFramesWithoutAnIndex) {
    const std::string path = VESMIRA_MEDIA "/avi/reordered.avi";
    index_mode = 0;
    const opened_file file(path);
    // Put back at once, as the fixture doesn't do it; only the opening needs it at 0.
    index_mode = -1;
    EXPECT_TRUE(std::ranges::equal(read_all(file->video), ffprobe(path).at(0).packets, {}, &probed_packet::key,
                                   &probed_packet::key));
}

TEST_F(Avi, KeepsItsIndexInAFile) {
    const byte_composer data = composed_avi{index_kind::none}.file();
    const std::string path = index_file_save = testing::TempDir() + "/rows-" + std::to_string(getpid());
    ASSERT_TRUE(opened_file(data.stream()));
    // Ten bytes of header and 16 for each of the 40 chunks, 650 in all.
    EXPECT_EQ(std::filesystem::file_size(path), 10u + 16 * 40);
    // Saving is switched off as loading is switched on, so the openings below can't write the file
    // anew.
    index_file_load = std::exchange(index_file_save, "");
    read_tracks_apart = 1;
    // Without any index this file would be read as "avinini", so the name proves that the saved
    // rows were used. Cut to 100 bytes, the file ends within its sixth row and is refused.
    EXPECT_STREQ(opened_file(data.stream())->desc->name, "avini");
    std::filesystem::resize_file(path, 100);
    EXPECT_STREQ(opened_file(data.stream())->desc->name, "avinini");
    std::filesystem::remove(path);
}

TEST_F(Avi, SwitchesSoundWithoutLosingItsPlace) {
    const opened_file file(VESMIRA_MEDIA "/containers/film.avi");
    demux_seek(file, 2, 0, SEEK_ABSOLUTE);
    const double sound = next_pts(file->audio), picture = next_pts(file->video);
    EXPECT_EQ(demuxer_switch_audio(file, -1), 2);
    EXPECT_NEAR(next_pts(file->audio), sound, 0.3);
    // The picture goes on with the very next frame, while the sound may be off by 0.3 s. The
    // switch back to track 1 shows that the choice goes round.
    EXPECT_NEAR(next_pts(file->video), picture + file->v_streams[0]->frametime, 1e-4);
    EXPECT_EQ(demuxer_switch_audio(file, -1), 1);
}

TEST_F(Avi, HandsOnTagsAndShapeAsAsfDoes) {
    for (const std::string& path : {indexed, std::string(VESMIRA_MEDIA "/avi/tagged.wmv")}) {
        const opened_file file(path);
        for (const auto& [name, text] : {std::pair("Title", "Пісня"), {"Artist", "Somebody"}, {"Album", "Songs"}}) {
            ASSERT_TRUE(demux_info_get(file, name)) << path << name;
            EXPECT_EQ(*demux_info_get(file, name), text);
        }
        EXPECT_NEAR(static_cast<sh_video_t*>(file->video->sh)->aspect, 16 / 9.0, 0.01);
        EXPECT_EQ(static_cast<sh_video_t*>(file->video->sh)->fps, 25);
    }
}
