/*
 * Checks the engine's Ogg reader by playing media files through it. A table of files goes through
 * the shared Reader suite; the tests after it look at the choice of reader, the trimming of
 * samples, joined songs, subtitles and Ogg wrapped in AVI. A file opened by its path alone lets
 * the engine choose, while a stream given with the name "ogg" forces this reader. A seek sets the
 * place from which ds_fill_buffer and read_all go on, so a check that needs a certain place seeks
 * first. index_mode is global and has to be put back.
 */
#include "engine/base/ffmpeg.h"
#include "engine/subtitles/subtitles.h"
#include "engine/subtitles/track.h"
#include "tests/support/reader_checks.h"

namespace {

const std::string folder = VESMIRA_MEDIA "/older/";
constexpr int EXACT = SEEK_ABSOLUTE | SEEK_BACKWARD;

// FFmpeg's times are a little off where Vorbis changes the size of its blocks, and those of OGM's sound altogether.
const reader_case cases[] = {
    {.file = "older/song.ogg", .reader = "ogg", .time_tolerance = 0.01},
    {.file = "containers/song.opus", .reader = "ogg"},
    {.file = "older/speech.spx", .reader = "ogg"},
    {.file = "older/lossless.oga", .reader = "ogg"},
    {.file = "older/film.ogm", .reader = "ogg", .audio = packets_are::same_bytes},
    {.file = "older/directshow.ogm", .reader = "ogg", .audio = packets_are::same_bytes},
};
INSTANTIATE_TEST_SUITE_P(Ogg, Reader, testing::ValuesIn(cases), reader_case_name);

TEST(Ogg, StaysWithFfmpegUnlessNamedOrHardForIt) {
    EXPECT_STREQ(opened_file(folder + "song.ogg")->desc->name, "lavfpref");
    EXPECT_STREQ(opened_file(folder + "film.ogm")->desc->name, "lavfpref");
    EXPECT_STREQ(opened_file(folder + "directshow.ogm")->desc->name, "ogg");
    // Named for a Theora film, the reader offers no picture but still delivers the sound.
    const opened_file theora(open_stream(VESMIRA_MEDIA "/containers/film.ogv"), "ogg");
    EXPECT_FALSE(theora->video->sh);
    EXPECT_FALSE(read_all(theora->audio).empty());
}

TEST(Ogg, CutsThePaddingOffItsEnd) {
    const opened_file file(open_stream(folder + "speech.spx"), "ogg");
    demux_seek(file, 3.99f, 0, EXACT);
    // The loop leaves the end of the last packet, less the samples to be cut: skip_end counts
    // samples, 16000 a second in this file.
    double end = 0;
    while (ds_fill_buffer(file->audio)) end = file->audio->current->endpts - file->audio->current->skip_end / 16000.0;
    EXPECT_NEAR(end, file->start_time + file->duration, 1e-6);
}

TEST(Ogg, PlaysAndSeeksThroughJoinedSongs) {
    const opened_file file(folder + "chained.ogg");  // chosen without its name: FFmpeg knows only one song's length
    ASSERT_TRUE(file);
    EXPECT_NEAR(file->duration, 8, 0.001);
    EXPECT_NEAR(read_all(file->audio).back().pts, 8, 0.03);
    // The places cross the border between the songs in both directions, and 4.2 lies just behind
    // it.
    for (const auto& [place, title] : {std::pair{1.f, "First"}, {6.5f, "Second"}, {4.2f, "Second"}, {0.f, "First"}}) {
        demux_seek(file, place, 0, EXACT);
        // The first byte of a Vorbis header packet is its type: 1 identification, 3 comments, 5
        // setup. All three must come ahead of the sound after each seek, or the decoder would go
        // on with the other song's books.
        for (const int header_type : {1, 3, 5}) {  // each song has code books of its own
            ASSERT_TRUE(ds_fill_buffer(file->audio));
            EXPECT_EQ(file->audio->buffer[0], header_type);
        }
        ASSERT_TRUE(ds_fill_buffer(file->audio));
        // Allows a start up to 0.141 early and 0.001 late: for 6.5 that is 6.359 to 6.501.
        EXPECT_NEAR(file->audio->pts, place - 0.07, 0.071);
        EXPECT_EQ(*demux_info_get(file, "Title"), title);
    }
}

TEST(Ogg, PlaysJoinedOpusSongsWithoutAGap) {
    // The song that newer releases of FFmpeg write ends some samples off.
    constexpr double exact = LIBAVCODEC_VERSION_MAJOR < 61 ? 1e-6 : 2e-4;
    const byte_composer song = file_bytes(VESMIRA_MEDIA "/containers/song.opus");
    const double length = opened_file(song.stream(), "ogg")->duration;
    const opened_file file(byte_composer(song).add(song).stream());  // both have the same serial number
    EXPECT_NEAR(file->duration, 2 * length, exact);
    double heard_until = 0;
    while (ds_fill_buffer(file->audio)) {
        const demux_packet_t& packet = *file->audio->current;
        // What is heard of a packet starts behind its skipped samples, at 48000 a second, and must
        // meet the end of what was heard before.
        EXPECT_NEAR(packet.pts + packet.skip_start / 48000.0, heard_until, exact);
        heard_until = packet.endpts - packet.skip_end / 48000.0;
    }
    EXPECT_NEAR(heard_until, 2 * length, exact);
    demux_seek(file, float(length) + 1, 0, EXACT);
    ASSERT_TRUE(ds_fill_buffer(file->audio));
    // The seek stops about a tenth of a second early, since an Opus decoder needs some 80 ms to
    // settle.
    EXPECT_NEAR(file->audio->pts, length + 0.9, 0.021);
}

TEST(Ogg, SeeksByAForcedIndex) {
    index_mode = 2;
    const opened_file file(open_stream(folder + "film.ogm"), "ogg");
    // The mode matters while the file is opened and is reset at once, before a failing check could
    // leave it to other tests.
    index_mode = -1;
    EXPECT_EQ(read_all(file->video).size(), 100u);
    demux_seek(file, 2.3f, 0, EXACT);
    // The picture before 2.3 that can be decoded alone is at 1.6.
    EXPECT_DOUBLE_EQ(read_all(file->video).at(0).pts, 1.6);
    EXPECT_NEAR(read_all(file->audio).back().pts, 4, 0.03);
}

TEST(Ogg, ShowsTextInTheChosenCharset) {
    const opened_file file(open_stream(folder + "film.ogm"), "ogg", -1, -1, 0);
    EXPECT_EQ(demuxer_sub_track_by_lang(file, "fr,en"), 0);
    ASSERT_EQ(file->chapters.size(), 1u);
    EXPECT_EQ(file->chapters[0].start, 2000u);
    drain(file);
    ASSERT_TRUE(ds_fill_buffer(file->sub));
    auto& text = *static_cast<sh_sub_t*>(file->sub->sh);
    // The file's text is in CP1251 and must come out as UTF-8.
    const load_record_t load = {.sub_cp = "CP1251"};
    file->load = &load;
    keep_subtitle(text, *file->sub->current);
    int64_t end = 0;
    // Asked for 1000 ms, visible also writes into end when the text goes away.
    EXPECT_EQ(text.track->visible(1000, end).at(0).Text, "Привет");
    EXPECT_EQ(end, 3500);
}

TEST(Ogg, InsideAviIsTheSameSongAndSeeks) {
    const auto song = read_all(opened_file(open_stream(folder + "song.ogg"), "ogg")->audio);
    for (const char* name : {"ogg_in_chunks.avi", "ogg_in_record.avi"}) {
        SCOPED_TRACE(name);
        const opened_file file(folder + name, -2);
        ASSERT_STREQ(file->desc->name, "avi");
        // The Ogg sound is the second track, so it has to be selected before anything is read.
        ASSERT_EQ(demuxer_switch_audio(file, 1), 1);
        EXPECT_GT(static_cast<sh_audio_t*>(file->audio->sh)->wf->cbSize, 1000);
        const auto packets = read_all(file->audio);
        ASSERT_EQ(packets.size(), song.size());
        EXPECT_EQ(packets.back().pts, song.back().pts);
        demux_seek(file, 3.5f, 0, EXACT);
        // The landing is coarse, between 0.8 and 3.2, yet ahead of the place asked for.
        EXPECT_NEAR(read_all(file->audio).at(0).pts, 2, 1.2);
        expect_damage_ends(file_bytes(folder + name), "avi");
    }
}

}  // namespace
