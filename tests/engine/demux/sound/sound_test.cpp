// The readers of files that are only sound.
#include "tests/support/reader_checks.h"

namespace {

const std::string media = VESMIRA_MEDIA "/sound/";
constexpr auto same_bytes = packets_are::same_bytes;

reader_case song(const std::string& name, packets_are packets = packets_are::same, double length_tolerance = 0.1) {
    return {.file = "sound/" + name,
            .reader = "audio",
            .chosen = true,
            .audio = packets,
            .length_tolerance = length_tolerance};
}

INSTANTIATE_TEST_SUITE_P(
    Sound, Reader,
    testing::Values(song("uneven.mp3", packets_are::same, -1), song("padded.mp3"), song("layer2.mp2"),
                    song("tagged.flac"), song("piped.flac"), song("tagged.wav", same_bytes),
                    song("piped.wav", same_bytes), song("adpcm.wav", same_bytes),
                    reader_case{.file = "containers/song.aac", .reader = "aac", .length_tolerance = -1},
                    reader_case{.file = "sound/speech.rm", .reader = "real", .chosen = true, .audio = same_bytes}),
    reader_case_name);

std::string tag(const opened_file& file, const char* key) {
    const std::string* value = demux_info_get(file, key);
    return value ? *value : "(none)";
}

byte_composer frames(int count) {  // of layer 3: 96 bytes, 24 ms
    byte_composer result;
    while (count--) result.be32(0xFFFB1400).fill(92);
    return result;
}

byte_composer wave(const byte_composer& before_data, const byte_composer& data, int block_align = 4,
                   uint32_t rate = 176400) {
    const auto format = bytes().le16(1).le16(2).le32(44100).le32(rate).le16(block_align).le16(block_align ? 16 : 0);
    return bytes()
        .text("RIFF")
        .le32(0)
        .text("WAVE")
        .riff_chunk("fmt ", format)
        .add(before_data)
        .riff_chunk("data", data);
}

TEST(SoundFiles, KnowTheirLengthAlsoWhereNothingStatesIt) {
    const std::pair<const char*, double> tolerances[] = {
        {"uneven.mp3", 0.06}, {"steady.mp3", 0.06}, {"padded.mp3", 1e-6}, {"piped.flac", 1e-6}, {"piped.wav", 1e-6}};
    for (const auto& [name, tolerance] : tolerances)
        EXPECT_NEAR(demuxer_get_time_length(opened_file(media + name)), 8, tolerance) << name;
}

TEST(SoundFiles, HandOnTheirTags) {
    for (const char* name : {"steady.mp3", "padded.mp3", "tagged.flac", "tagged.wav"}) {
        const opened_file file(media + name);
        EXPECT_EQ(tag(file, "Title") + tag(file, "Artist") + tag(file, "Track"), "ПісняSomebody5") << name;
    }
}

TEST(SoundFiles, SeekToTheVeryFrameThatReadingFindsThere) {
    for (const char* name : {"steady.mp3", "uneven.mp3", "tagged.flac"}) {
        const opened_file read(media + name), sought(media + name);
        for (const float time : {0.5f, 4.f, 7.9f}) {
            demux_seek(sought, time, 0, SEEK_ABSOLUTE);
            ASSERT_TRUE(ds_fill_buffer(sought->audio));
            while (read->audio->pos < sought->audio->pos) ASSERT_TRUE(ds_fill_buffer(read->audio));
            EXPECT_NEAR(sought->audio->pts, read->audio->pts, 1e-6) << name;
            EXPECT_NEAR(sought->audio->pts, time - 0.055, 0.056) << name;
        }
    }
}

TEST(SoundFiles, AreLeftToFFmpegWhenItKnowsMore) {
    EXPECT_STREQ(opened_file(media + "large.wav")->desc->name, "lavf");
    // Sound that only looks like ours, inside another container.
    const auto other = bytes().text(".snd").be32(24).be32(~0u).be32(1).be32(8000).be32(1).add(frames(50));
    EXPECT_STREQ(opened_file(other.stream())->desc->name, "lavf");
}

TEST(MpegAudio, MarksThePaddingSoThatEverySampleIsTheSongs) {
    const opened_file file(media + "padded.mp3");
    int samples = 0;
    while (ds_fill_buffer(file->audio))
        samples += 1152 - file->audio->current->skip_start - file->audio->current->skip_end;
    EXPECT_EQ(samples, 8 * 44100);
}

TEST(MpegAudio, NeedsTwelveFramesInARow) {
    EXPECT_TRUE(opened_file(frames(12).fill(500, 1).stream(), "audio"));
    EXPECT_FALSE(opened_file(frames(11).fill(500, 1).stream(), "audio"));
}

TEST(MpegAudio, CountsItsFramesByAVbriHeaderUnlessItCantBe) {
    for (const auto& [count, seconds] : {std::pair{80, 1.92}, {100'000, 0.48}}) {
        auto file = bytes().be32(0xFFFB1400).fill(32).text("VBRI").be16(1).fill(8).be32(count).fill(42).add(frames(20));
        EXPECT_NEAR(demuxer_get_time_length(opened_file(file.stream(), "audio")), seconds, 1e-6);
    }
}

TEST(MpegAudio, TakesNoTagForSound) {
    const auto body = bytes().text("TALB").be32(3).be16(0).u8(0).text("LP").add(frames(1));
    const auto head = bytes().u8(4).u8(0).u8(0x10).be32(body.size());
    const auto second = bytes().text("ID3").add(head).add(body).text("3DI").add(head);
    const auto first = bytes().text("TAG").fill(30, 'T').fill(92).u8(0).u8(5).u8(17);
    auto whole = frames(20).add(second).add(frames(20)).add(second).add(first);
    const opened_file file(whole.stream(), "audio");
    ASSERT_TRUE(file);
    EXPECT_EQ(read_all(file->audio).size(), 40u);
    EXPECT_EQ(tag(file, "Title"), std::string(30, 'T'));
    EXPECT_EQ(tag(file, "Album") + tag(file, "Track") + tag(file, "Genre"), "LP5Rock");
    expect_damage_ends(whole, "audio");
}

TEST(MpegAudio, JoinsAStationInTheMiddleOfAFrame) {
    stream_t* live = bytes().fill(50, 7).add(frames(30)).fill(33, 0xFF).add(frames(30)).stream();
    live->end_pos = live->flags = 0;
    const opened_file file(live);
    ASSERT_TRUE(file);
    EXPECT_STREQ(file->desc->name, "audio");
    EXPECT_FALSE(file->seekable);
    EXPECT_EQ(read_all(file->audio).size(), 60u);
}

TEST(MpegAudio, FFmpegTakesAStationForSoundAtOnce) {
    const auto station = [](byte_composer start, int frames) {
        while (frames--) start.be32(0xFFFB1400).fill(92, 'U');
        return start;
    };
    const auto could_be_h263 = station(bytes().fill(64, 'U').be32(0x8002).be16(0x455), 400);
    for (const auto& sound : {station(bytes().fill(64, 'U'), 160).fill(200'000, 'U'), could_be_h263}) {
        stream_t* live = sound.stream();
        live->end_pos = live->flags = 0;
        EXPECT_TRUE(opened_file(live, "lavf"));
    }
}

TEST(Wav, FindsItsDataBehindOddChunksPaddedOrNot) {
    for (const int padding : {0, 1}) {
        const opened_file file(wave(bytes().text("note").le32(3).text("abc").fill(padding), bytes().fill(400)).stream(),
                               "audio");
        ASSERT_TRUE(file);
        EXPECT_EQ(read_all(file->audio).at(0).size, 400);
    }
}

TEST(Wav, StandsAHeaderWithoutBlocksAndWithAHugeRate) {
    const opened_file file(wave({}, bytes().fill(400), 0, 0x7FFFFFFF).stream(), "audio");
    ASSERT_TRUE(file);
    demux_seek(file, 0.5, 0, SEEK_ABSOLUTE | SEEK_FACTOR);
    EXPECT_NEAR(read_all(file->audio).at(0).size, 200, 1);
}

TEST(Wav, TellsDtsFromALoudSquareWave) {
    byte_composer square;
    for (int i = 0; i < 100; i++) square.le16(0x7FFE).le16(0x8001);
    EXPECT_EQ(opened_file(wave({}, square).stream())->audio->sh->format, 1u);
    EXPECT_EQ(opened_file(wave({}, file_bytes(media + "surround.dts")).stream())->audio->sh->format, 0x2001u);
}

TEST(Flac, MayBeginAtAnyFrame) {
    const opened_file whole(media + "tagged.flac");
    demux_seek(whole, 2, 0, SEEK_ABSOLUTE);
    ASSERT_TRUE(ds_fill_buffer(whole->audio));
    byte_composer cut = file_bytes(media + "tagged.flac");
    cut.erase(cut.begin(), cut.begin() + whole->audio->pos);
    const opened_file file(cut.stream(), "audio");
    ASSERT_TRUE(file);
    EXPECT_NEAR(demuxer_get_time_length(file), 8 - whole->audio->pts, 1e-6);
    demux_seek(file, 3, 0, SEEK_ABSOLUTE);
    EXPECT_NEAR(read_all(file->audio).at(0).pts, whole->audio->pts + 2.95, 0.06);
}

TEST(Adts, RefusesFramesShorterThanTheirHeader) {
    byte_composer file;
    for (int i = 0; i < 20; i++) file.be32(0xFFF15080).be32(7 << 21);
    EXPECT_FALSE(opened_file(file.stream(), "aac"));
}

TEST(Adts, TellsItsLengthAlsoWhenItBeginsQuietly) {
    const auto frames = [](int count, int padding) {
        const auto frame = bytes().be32(0xFFF15040).be((13 + padding) << 13 | 0x1FFC, 3).be32(0x00C80080).be16(0x2380);
        byte_composer result;
        while (count--) result.add(frame).fill(padding);
        return result;
    };
    const opened_file file(frames(300, 0).add(frames(700, 400)).stream());
    ASSERT_TRUE(file);
    EXPECT_NEAR(demuxer_get_time_length(file), 1000 * 1024 / 44100.0, 0.1);

    // A large file plays at once, and its frames are counted meanwhile.
    const opened_file large(frames(3000, 0).add(frames(9000, 400)).stream());
    ASSERT_TRUE(large);
    EXPECT_NEAR(demuxer_get_time_length(large), 12000 * 1024 / 44100.0, 30);
    EXPECT_EQ(read_all(large->audio).size(), 12000u);
    EXPECT_NEAR(demuxer_get_time_length(large), 12000 * 1024 / 44100.0, 0.1);

    // A server is only asked for parts.
    const stream_info_t server{.remote = true};
    stream_t* stream = frames(400, 100).add(frames(1000, 400)).stream();
    stream->info = &server;
    const opened_file remote(stream);
    ASSERT_TRUE(remote);
    EXPECT_NEAR(demuxer_get_time_length(remote), 1400 * 1024 / 44100.0, 6);
    EXPECT_EQ(ds_get_next_pts(remote->audio), 0);
}

TEST(RawAudio, SeeksToWholeSamples) {
    const opened_file file(bytes().fill(400'000).stream(), "rawaudio");
    ASSERT_TRUE(file);
    demux_seek(file, 1.50001f, 0, SEEK_ABSOLUTE);
    const auto packets = read_all(file->audio);
    EXPECT_EQ(packets.at(0).size, 400'000 - 264'600);
    EXPECT_EQ(packets.at(0).pts, 1.5);
}

}  // namespace
