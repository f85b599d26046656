/*
 * Tests the readers of small and mostly old containers, from game films to bare pictures. Sample
 * files go through the shared Reader suite; where an odd layout or a refusal matters, helpers such
 * as film and nsv_frame compose a file in memory, and next_packet shows what the reader made of
 * it. The options for Vivo and raw video are global and take effect when a file is opened, so the
 * tests set them before opening and put them back afterwards.
 */
#include <filesystem>
#include <fstream>

#include "engine/base/byte_reader.h"
#include "engine/base/demuxer_type.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/small_containers/rawvideo.h"
#include "tests/support/reader_checks.h"

namespace {

const std::string folder = VESMIRA_MEDIA "/older/";
constexpr int EXACT = SEEK_ABSOLUTE | SEEK_BACKWARD;
using enum packets_are;

// FFmpeg takes all LMLM4 for NTSC, and knows of no key frames in Vivo.
const reader_case cases[] = {
    {.file = "older/game.roq", .reader = "roq", .chosen = true, .video = same_sizes, .audio = same_bytes},
    {.file = "older/game.cpk", .reader = "film", .chosen = true, .video = present, .audio = same_bytes},
    {.file = "older/commented.mjpg", .reader = "smjpeg", .chosen = true, .audio = same_bytes},
    {.file = "older/cartoon.flc", .reader = "fli", .chosen = true, .video = same_sizes},
    {.file = "older/film.nsv", .reader = "nsv", .chosen = true, .audio = same_bytes},
    {.file = "older/card.lmlm4", .reader = "lmlm4", .chosen = true, .video = same_bytes, .seeks = false},
    {.file = "older/film.viv",
     .reader = "vivo",
     .chosen = true,
     .video = same_bytes,
     .audio = same_sizes,
     .seeks = false},
    {.file = "older/card.pva", .reader = "pva"},
    {.file = "older/song.vqf", .reader = "vqf"},
    {.file = "older/plain.y4m", .reader = "y4m"},
};
INSTANTIATE_TEST_SUITE_P(Older, Reader, testing::ValuesIn(cases), reader_case_name);

TEST(Older, SeeksToAKeyFrameWithItsSound) {
    for (const char* name : {"card.lmlm4", "film.viv", "film.nsv"}) {
        SCOPED_TRACE(name);
        const opened_file file(folder + name);
        demux_seek(file, 2.3f, 0, EXACT);
        const auto pictures = read_all(file->video);
        ASSERT_EQ(pictures.size(), 60u);
        EXPECT_NEAR(pictures[0].pts, 1.6, 0.03);
        EXPECT_NEAR(read_all(file->audio).at(0).pts, 1.4, 0.05);
    }
}

// The bytes of the next packet.
byte_composer next_packet(demux_stream_t* ds) {
    uint8_t* start;
    // A negative size, as at the end of a stream, becomes an empty result.
    const int size = std::max(ds_get_packet(ds, &start), 0);
    return {start, start + size};
}

TEST(Older, TellsTheTitle) {
    for (const auto& [name, reader] : {std::pair{"film.nsv", "nsv"}, {"film.viv", "vivo"}, {"song.vqf", "vqf"}}) {
        const opened_file file(open_stream(folder + name), reader);
        const std::string* title = demux_info_get(file, "Title");
        // A missing title is compared as empty text, so the check fails with the file's name
        // instead of following a null pointer.
        EXPECT_EQ(title ? *title : "", "Composed") << name;
    }
}

// Sound comes a chunk ahead of the picture, which has 3 bytes behind its head.
byte_composer film(std::string_view version, const byte_composer& description, const byte_composer& sound, int extra) {
    // The picture is the numbers 0 to 12 with filler put in behind the tenth byte, which the
    // reader has to take out again.
    const auto picture = bytes().counting(10).fill(size_t(extra), 0xEE).counting(3, 10);
    // The table gives 600 ticks a second and two entries of offset, size, time and duration. A
    // time with all bits set marks sound. Offsets count from the end of the headers, so the sound
    // is at 0 and the picture right behind it.
    const auto table = bytes()
                           .be32(600)
                           .be32(2)
                           .be32(0)
                           .be32(sound.size())
                           .be32(UINT32_MAX)
                           .be32(1)
                           .be32(sound.size())
                           .be32(picture.size())
                           .be32(0)
                           .be32(20);
    // The sizes of both chunks include their own heads: 20 bytes of fixed fields in FDSC, 8 in
    // STAB.
    const auto chunks = bytes()
                            .text("FDSC")
                            .be32(20 + description.size())
                            .text("cvid")
                            .be32(8)
                            .be32(8)
                            .add(description)
                            .text("STAB")
                            .be32(8 + table.size())
                            .add(table);
    // The file's head is 16 bytes, so 16 plus the chunks is where the sound and picture data
    // begin.
    return bytes().text("FILM").be32(16 + chunks.size()).text(version).be32(0).add(chunks).add(sound).add(picture);
}

TEST(Film, RepacksForTheDecoders) {
    const auto stereo = [](int bits) { return bytes().u8(24).u8(2).u8(bits).u8(0).be16(8000).fill(6); };
    // Sound is stored as all of the left, then all of the right, in big-endian signed samples. In
    // the first row left is 01 02, 03 04 and right 05 06, 07 08; interleaved and byte-swapped that
    // is 2 1 6 5 4 3 8 7. Eight-bit samples become unsigned by adding 0x80, so 0 and 0xFF turn
    // into 0x80 and 0x7F. The third row has no sound description and six filler bytes instead of
    // two.
    const struct {
        byte_composer file, sound;
    } rows[] = {
        {film("1.09", stereo(16), {1, 2, 3, 4, 5, 6, 7, 8}, 2), {2, 1, 6, 5, 4, 3, 8, 7}},
        {film("1.09", stereo(8), {0, 1, 0xFF, 0x80}, 2), {0x80, 0x7F, 0x81, 0}},
        {film({"\0\0\0\0", 4}, {}, {0, 1, 2}, 6), {0x80, 0x81, 0x82}},
    };
    for (const auto& row : rows) {
        const opened_file file(row.file.stream(), "film");
        ASSERT_TRUE(file);
        EXPECT_EQ(next_packet(file->audio), row.sound);
        // The first four bytes, 0 1 2 3, give way to the true length, 13, and the filler is gone,
        // which leaves 4 to 12.
        EXPECT_EQ(next_packet(file->video), bytes().be32(13).counting(9, 4));
    }
}

TEST(Film, PlanarSoundIsNotTakenForPlainByFfmpegsReader) {
    const opened_file file(open_stream(folder + "game.cpk"), "lavf");
    // Format 1 is plain PCM; under that tag the separate halves would be played as if interleaved.
    EXPECT_NE(file->audio->sh->format, 1u);
}

// With codecs the frame gets a full sync head, which names four letters for picture and four for
// sound; without them it gets the short mark 0xBEEF. The picture's size sits above four spare bits
// in three bytes, so 2 is stored as 0x20. One byte of sound follows the picture.
byte_composer nsv_frame(std::string_view codecs, const byte_composer& picture) {
    auto head =
        codecs.empty() ? bytes().le16(0xBEEF) : bytes().text("NSVs").text(codecs).le16(16).le16(16).u8(0x83).le16(0);
    return head.le(picture.size() << 4, 3).le16(1).add(picture).u8(0);
}

// The run of N imitates the first letter of a sync head. Picture 1 has one but is no key frame, as
// the top bit of its first byte tells, so playing starts with 2. The 3000 bytes of 7 are then
// skipped up to the next full head.
TEST(Nsv, JoinsABroadcastAtAKeyFrameAndFindsItsWayAfterAGap) {
    const auto data = bytes()
                          .fill(5000, 'N')
                          .add(nsv_frame("VP62NONE", {0x80, 1}))
                          .add(nsv_frame("", {0, 2}))
                          .add(nsv_frame("", {0x80, 3}))
                          .fill(3000, 7)
                          .add(nsv_frame("VP62NONE", {0, 4}));
    const opened_file file(data.stream(), "nsv");
    ASSERT_TRUE(file);
    EXPECT_FALSE(file->audio->sh);
    for (const uint8_t number : {2, 3, 4}) EXPECT_EQ(next_packet(file->video).at(1), number);
    // Time is counted from the first picture delivered, at 24 / 1.001 a second; the gap adds none.
    EXPECT_NEAR(file->video->pts, 2 * 1.001 / 24, 1e-6);
}

TEST(Nsv, LeavesOtherCodecsToFfmpeg) {
    const auto data = nsv_frame("DIVXPCM ", {0});
    const stream_ptr stream(data.stream());
    demuxer_t* demuxer = new_demuxer(stream.get(), DEMUXER_TYPE_NSV, -1, -1, -1, "");
    // The reader's own open is called directly, so that no other reader can step in and hide the
    // refusal.
    EXPECT_FALSE(demuxer->desc->open(*demuxer));
    EXPECT_TRUE(demuxer->declined);
    free_demuxer(demuxer);
}

TEST(Vivo, SecondVersionHasSirenUnlessTheUserKnowsBetter) {
    const std::string text = "\r\nVersion:Vivo/2.00\r\n";
    // A header packet with its length and text, a picture packet of one byte, then a sound packet,
    // 0x30, of 40 bytes.
    const auto data = bytes().u8(0).u8(text.size()).text(text).u8(0x20).u8(1).u8(0).u8(0x30).fill(40);
    const auto sound = [&] {
        const opened_file file(data.stream(), "");
        // The format is copied because the file is closed when the lambda returns. Each call opens
        // the data anew and so sees the option as it is then.
        const WAVEFORMATEX format = *static_cast<sh_audio_t*>(file->audio->sh)->wf;
        return std::vector<unsigned>{format.wFormatTag, format.nSamplesPerSec, format.nAvgBytesPerSec,
                                     format.nBlockAlign};
    };
    // Blocks of 40 bytes at 2000 a second last 20 ms; those of G723 below, 24 at 800, last 30 ms.
    EXPECT_EQ(sound(), (std::vector<unsigned>{0x112, 16000, 2000, 40}));
    const m_option_t* option = vivoopts_conf;
    while (option->name != std::string_view("acodec")) option++;
    *static_cast<std::string*>(option->target) = "G723";
    EXPECT_EQ(sound(), (std::vector<unsigned>{0x111, 8000, 800, 24}));
    // The option is global, so it is emptied again for the tests that follow.
    static_cast<std::string*>(option->target)->clear();
}

// Four pictures of 2 x 2 at 25 a second, each filled with its number; a seek must find the third.
void expect_four_pictures(const opened_file& file) {
    ASSERT_TRUE(file);
    demux_seek(file, 0.08f, 0, EXACT);
    // 0.08 is two pictures of 1/25 second, hence the one filled with 2. Its size is 4 bytes of
    // brightness and 1 for each colour.
    EXPECT_EQ(next_packet(file->video), bytes().fill(6, 2));
    EXPECT_NEAR(file->video->pts, 0.08, 1e-6);
    // Back to the start, as the count has to include the pictures the first seek passed.
    demux_seek(file, 0, 0, EXACT);
    EXPECT_EQ(read_all(file->video).size(), 4u);
}

TEST(Y4m, ReadsAndSeeksInEveryForm) {
    const std::string header = "YUV4MPEG2 W2 H2 F25:1 C420jpeg\n";
    // The old form with bare numbers, a FRAME line with a parameter, and a whole header repeated
    // in the middle, as in joined files.
    const struct {
        std::string header, second_line;
    } rows[] = {{"YUV4MPEG 002 002 3\n", "FRAME\n"}, {header, "FRAME Xnote\n"}, {header, header + "FRAME\n"}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.header + row.second_line);
        auto data = bytes().text(row.header);
        // The odd line stands before the second picture. Where it is longer than the others, the
        // third no longer lies at a multiple of one frame's size.
        for (uint8_t i = 0; i < 4; i++) data.text(i == 1 ? row.second_line : "FRAME\n").fill(6, i);
        expect_four_pictures(opened_file(data.stream(), "y4m"));
    }
    // Refused are another colour layout, a missing height, and a size whose product, 2 to the
    // power of 32, does not fit in 32 bits.
    for (const char* refused : {"YUV4MPEG2 W2 H2 C444\n", "YUV4MPEG2 W2\n", "YUV4MPEG2 W65536 H65536\n"})
        EXPECT_FALSE(opened_file(bytes().text(refused).text("FRAME\n").fill(12).stream(), "y4m")) << refused;
}

TEST(RawVideo, CutsByTheOptionsOfEachFile) {
    const auto data = bytes().fill(6, 0).fill(6, 1).fill(6, 2).fill(6, 3);
    rawvideo_settings = {.width = 4, .height = 2};
    // A 4 x 2 picture takes 12 bytes, so the 24 bytes hold two; at 2 x 2 they hold four.
    EXPECT_EQ(read_all(opened_file(data.stream(), "rawvideo")->video).size(), 2u);
    rawvideo_settings.width = 2;
    expect_four_pictures(opened_file(data.stream(), "rawvideo"));
    // Without a size there is nothing to cut by and opening must fail. This also clears the global
    // settings.
    rawvideo_settings = {};
    EXPECT_FALSE(opened_file(data.stream(), "rawvideo"));
}

TEST(PictureSequence, FollowsItsPatternAndTheTypeOfItsFiles) {
    std::string path = testing::TempDir() + "picturesXXXXXX";
    ASSERT_TRUE(mkdtemp(path.data()));
    // The names hold a real percent sign, 5%00 to 5%03, so the pattern has to write it as %%. Each
    // file is six bytes, as large as one picture in expect_four_pictures.
    for (const char* type : {"png", "jpg"})
        for (char i = 0; i < 4; i++) std::ofstream(path + "/5%0" + char('0' + i) + "." + type) << std::string(6, i);
    const auto open = [&](const std::string& pattern) {
        return opened_file(open_stream("mf://" + path + pattern), "mf");
    };
    expect_four_pictures(open("/5%%%02d.png"));
    EXPECT_EQ(open("/*.jpg")->video->sh->format, fourcc("IJPG"));
    // A pattern may ask for one number. Text, a second number or %n would make printf-style
    // formatting use arguments it was not given.
    for (const char* unsafe : {"/5%%%s.png", "/5%%%d%d.png", "/%n"}) EXPECT_FALSE(open(unsafe)) << unsafe;
    std::filesystem::remove_all(path);
}

}  // namespace
