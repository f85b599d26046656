/*
 * Plays sample films and holds their pictures against those that the ffmpeg program gives for the
 * same file. One parameterised test goes through codecs and pixel formats; the others look at
 * single properties, such as shape and colours, seeking, orientation or the choice of a decoder.
 * Several change the bytes of a sample and write a copy into the temporary folder, because both
 * sides have to read the same altered file. Engine settings such as auto_quality are global, so
 * the tests that set them put them back for those that follow.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <sstream>

#include "engine/codecs/codec_cfg.h"
#include "engine/codecs/dec_video.h"
#include "engine/control/engine.h"
#include "engine/video/vf.h"
#include "tests/engine/codecs/film.h"

namespace {

struct sample {
    const char* file;
    double least_psnr = 99;  // 99: equal to the bit
    const char* options = "-pix_fmt yuv420p";
};

// GoogleTest takes only letters, digits and underscores in such names, so h264.mp4 becomes
// h264_mp4. File names must still differ after that.
std::string name(const testing::TestParamInfo<sample>& info) {
    std::string text = info.param.file;
    for (char& c : text)
        if (!isalnum(uint8_t(c))) c = '_';
    return text;
}

// RGB films are shown in these.
constexpr char full_colours[] = "-vf scale=out_range=pc:flags=accurate_rnd -pix_fmt yuv444p";

class decoding : public testing::TestWithParam<sample> {};

TEST_P(decoding, gives_the_pictures_of_ffmpeg) {
    film film(GetParam().file);
    ASSERT_TRUE(film);
    const shown_pictures& shown = film.all();
    ASSERT_FALSE(shown.empty());
    const auto expected = reference_pictures(GetParam().file, *shown[0], GetParam().options);
    ASSERT_EQ(shown.size(), expected.size());
    // Below zero, so that a first picture at time 0 passes. The times then have to rise strictly,
    // which catches pictures that are repeated or out of order.
    double last = -1;
    for (size_t i = 0; i < shown.size(); i++) {
        EXPECT_GE(psnr(raw_planes(*shown[i]), expected[i]), GetParam().least_psnr) << "picture " << i;
        EXPECT_GT(shown[i]->pts, last) << "picture " << i;
        last = shown[i]->pts;
    }
}

// Films that are shown in their own format must match exactly. 50 is for those that are converted
// on the way, from RGB or from 10 bits to 8, where rounding may differ.
INSTANTIATE_TEST_SUITE_P(
    files, decoding,
    testing::Values(sample{"h264.mp4"}, sample{"h264_interlaced.mkv"}, sample{"hevc.mp4"}, sample{"vp8.webm"},
                    sample{"vp9.webm"}, sample{"av1.mkv"}, sample{"mpeg2.mpg"}, sample{"mpeg4.avi"},
                    sample{"theora.ogv"}, sample{"mjpeg.avi", 99, "-pix_fmt yuvj420p"},
                    sample{"h264_422.mkv", 99, "-pix_fmt yuv422p"}, sample{"h264_444.mkv", 99, "-pix_fmt yuv444p"},
                    sample{"h264_10bit.mkv", 50}, sample{"hevc_2020.mkv", 50},
                    sample{"upright_pq.mp4", 99, "-pix_fmt yuv420p10"}, sample{"raw_444.nut", 99, "-pix_fmt yuv444p"},
                    sample{"palette.avi", 50, full_colours}, sample{"bgr24.avi", 50, full_colours},
                    sample{"bgra.avi", 50, full_colours}, sample{"padded_palette.avi", 50, full_colours}),
    name);

TEST(video, tells_the_screen_its_shape_and_colours) {
    struct {
        const char* file;
        float aspect;
        bool full_range;
        shown_picture::matrix_kind matrix;
        shown_picture::curve_kind curve = shown_picture::ordinary;
    } cases[] = {{"h264_interlaced.mkv", 1024 / 576.0f, false, shown_picture::bt601},
                 {"mjpeg.avi", 320 / 240.0f, true, shown_picture::bt601},
                 {"hevc_2020.mkv", 320 / 240.0f, false, shown_picture::bt2020},
                 {"upright_pq.mp4", 240 / 320.0f, false, shown_picture::bt2020, shown_picture::pq},
                 {"hlg.webm", 320 / 240.0f, false, shown_picture::bt2020, shown_picture::hlg}};
    for (const auto& c : cases) {
        film film(c.file);
        const shown_picture& picture = *film.all().at(0);
        EXPECT_FLOAT_EQ(picture.aspect, c.aspect) << c.file;
        EXPECT_EQ(picture.full_range, c.full_range) << c.file;
        EXPECT_EQ(picture.matrix, c.matrix) << c.file;
        EXPECT_EQ(picture.curve, c.curve) << c.file;
        // Only the pq and hlg films arrive with 10 bits; hevc_2020.mkv has an ordinary curve and
        // comes with 8.
        EXPECT_EQ(picture.bits, c.curve == shown_picture::ordinary ? 8 : 10) << c.file;
    }
}

TEST(video, goes_on_when_the_film_changes_its_size) {
    const std::string joined = testing::TempDir() + "joined.ts";
    // Transport streams can be joined end to end, as they consist of packets of 188 bytes and have
    // no header for the whole file.
    std::ofstream(joined, std::ios::binary) << std::ifstream(VESMIRA_MEDIA "/small.ts", std::ios::binary).rdbuf()
                                            << std::ifstream(VESMIRA_MEDIA "/wide.ts", std::ios::binary).rdbuf()
                                            << std::ifstream(VESMIRA_MEDIA "/small.ts", std::ios::binary).rdbuf();
    film film(joined);
    ASSERT_TRUE(film);
    const shown_pictures& shown = film.all();
    ASSERT_EQ(shown.size(), 75u);
    size_t i = 0;
    // The reference is made from the single parts, because reference_pictures reads pictures of
    // one fixed size. The index i runs on through all three parts, and shown[i] gives the size of
    // the part that begins there.
    for (const char* part : {"small.ts", "wide.ts", "small.ts"})
        for (const std::string& expected : reference_pictures(part, *shown[i])) {
            EXPECT_EQ(psnr(raw_planes(*shown[i]), expected), 99) << part << ", picture " << i;
            EXPECT_NEAR(shown[i]->aspect, double(shown[i]->width) / shown[i]->height, 0.01);
            i++;
        }
    EXPECT_EQ(i, shown.size());
}

std::string content(const char* sample) {
    std::stringstream bytes;
    bytes << std::ifstream(std::string(VESMIRA_MEDIA "/") + sample, std::ios::binary).rdbuf();
    return bytes.str();
}

// The search goes on at the place just replaced, not behind it, so the new text must not contain
// the old one, or the loop would never end. The argument from leaves the beginning of the film
// alone.
void replace_all(std::string& film, std::string_view old, std::string_view other, size_t from = 0) {
    while ((from = film.find(old, from)) != film.npos) film.replace(from, old.size(), other);
}

TEST(video, begins_well_wherever_it_has_to) {
    using namespace std::string_view_literals;
    // MPEG start codes. Views are needed because they begin with zeros, which would end a plain C
    // string.
    constexpr auto first_slice = "\0\0\1\1"sv, sequence_header = "\0\0\1\xB3"sv, remark = "\0\0\1\xB2"sv;
    const auto keeps_one_header = [&](std::string& film) {
        // Sequence headers before the first slice stay. Later ones turn into user data, which a
        // decoder skips, so after a seek the decoder depends on the header from the beginning. The
        // length doesn't change, so offsets stay valid.
        replace_all(film, sequence_header, remark, film.find(first_slice));
    };
    // The recording loses the first eighth of its packets, rounded down to whole ones: of 1000
    // packets 125 go, which is 23500 bytes. A cut inside a packet would test something else.
    const struct {
        const char* what;
        const char* sample;
        std::function<void(std::string&)> change;
        double from;
        size_t pictures;
    } cases[] = {
        {"one header for the whole disc", "mpeg/mpeg2.vob", keeps_one_header, 4, 54},
        {"one header for the whole stream", "mpeg/bare.m2v", keeps_one_header, 4, 54},
        {"a recording from the middle of a group", "mpeg/h264.ts",
         [](std::string& film) { film.erase(0, film.size() / 188 / 8 * 188); }, 0, 120},
        {"pictures in an order that nobody foretells", "mpeg/bare.h264",
         [](std::string& film) { replace_all(film, "\x83\xC5\x0A\x65\x80", "\x81\xC5\x0A\x65\x80"); }, 0, 150},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        std::string bytes = content(c.sample);
        c.change(bytes);
        const std::string path = testing::TempDir() + "beginning" + std::to_string(getpid()) +
                                 std::filesystem::path(c.sample).extension().string();
        std::ofstream(path, std::ios::binary) << bytes;
        film film(path);
        ASSERT_TRUE(film);
        if (c.from > 0) film.seek(c.from);
        const shown_pictures& shown = film.all();
        ASSERT_EQ(shown.size(), c.pictures);
        const auto expected = reference_pictures(path, *shown[0]);
        // Not earlier, since ffmpeg opens the file by its name. The film still has it open and
        // doesn't need the name any more.
        std::filesystem::remove(path);
        // After a seek only the end of the film is shown, so the two lists are lined up at their
        // ends. With 150 references and 54 pictures, picture 0 would meet reference 96.
        for (size_t i = 0; i < shown.size(); i++)
            ASSERT_EQ(psnr(raw_planes(*shown[i]), expected[expected.size() - shown.size() + i]), 99) << "picture " << i;
    }
}

TEST(video, puts_pictures_on_their_feet) {
    std::string text = content("bgr24.avi");
    int32_t height;  // of the format record: negative when the top row comes first
    // Chunk name and length take 8 bytes, the size of the record and the width another 8; then
    // comes the height.
    char* const field = text.data() + text.find("strf") + 16;
    memcpy(&height, field, 4);
    ASSERT_EQ(height, -240);
    // Only the sign changes and the rows stay as they are, so the picture now stands on its head,
    // and the film has to show it just as ffmpeg does.
    height = 240;
    memcpy(field, &height, 4);
    const std::string turned = testing::TempDir() + "turned.avi";
    std::ofstream(turned, std::ios::binary) << text;
    film film(turned);
    ASSERT_TRUE(film);
    const auto expected = reference_pictures(turned, *film.all().at(0), full_colours);
    EXPECT_GT(psnr(raw_planes(*film.shown[0]), expected.at(0)), 50);
}

TEST(video, has_its_palette_also_behind_the_first_picture) {
    film film("mov/palette.mov");
    ASSERT_TRUE(film);
    film.seek(2);
    const auto expected = reference_pictures("mov/palette.mov", *film.all().at(0), full_colours);
    // Fewer pictures come after the seek than ffmpeg gives for the whole film, so the last ones
    // are compared.
    EXPECT_GT(psnr(raw_planes(*film.shown.back()), expected.back()), 50);
}

TEST(video, stands_upright_however_the_phone_was_held) {
    std::string text = content("h264.mp4");
    const std::string path = testing::TempDir() + "turned.mp4";
    // To where the right and the lower side point: what cameras do on both sides of a phone.
    const struct {
        int right_x, right_y, down_x, down_y;
    } turns[] = {{0, 1, -1, 0}, {-1, 0, 0, -1}, {0, -1, 1, 0}, {-1, 0, 0, 1},
                 {1, 0, 0, -1}, {0, 1, 1, 0},   {0, -1, -1, 0}};
    for (const auto& turn : turns) {
        // From the name of the box to its matrix it is 44 bytes in version 0, where times take 32
        // bits.
        char* const matrix = text.data() + text.find("tkhd") + 44;
        const int values[] = {turn.right_x, turn.right_y, 0, turn.down_x, turn.down_y};
        for (int i = 0; i < 5; i++) {
            // The matrix holds big-endian numbers with 16 bits behind the point, so 1 is stored as
            // 00 01 00 00. The first five entries cover the turn; the other four keep their
            // values.
            const uint32_t fixed = __builtin_bswap32(uint32_t(values[i] * 65536));
            memcpy(matrix + 4 * i, &fixed, 4);
        }
        std::ofstream(path, std::ios::binary) << text;
        film film(path);
        ASSERT_TRUE(film);
        while (film.shown.empty()) ASSERT_TRUE(film.step());
        const shown_picture& picture = *film.shown[0];
        // If the right side still points along x, the film keeps its width of 854; a quarter turn
        // swaps the sides and makes it 480.
        EXPECT_EQ(picture.width, turn.right_x ? 854 : 480);
        // A flip must be carried out in the pixels, not left to the screen as rows that run
        // backwards.
        EXPECT_GT(picture.strides[0], 0);
        EXPECT_NEAR(picture.aspect, float(picture.width) / float(picture.height), 0.01);
        const auto expected = reference_pictures(path, picture, "-pix_fmt yuv420p -frames 1");
        EXPECT_EQ(psnr(raw_planes(picture), expected.at(0)), 99) << &turn - turns;
    }
}

TEST(video, gives_nothing_more_once_it_is_stopped) {
    film film("h264.mp4");
    ASSERT_TRUE(film);
    while (film.shown.empty()) ASSERT_TRUE(film.step());
    // The stop stays in force until the next film is built, whose constructor allows waiting
    // again.
    abort_engine_waits();
    const size_t before = film.shown.size();
    for (int i = 0; i < 5; i++) film.step();
    EXPECT_EQ(film.shown.size(), before);
}

TEST(video, tells_filters_how_coarse_it_is) {
    // Static, so that the function below can reach it without a capture.
    static std::pair<int, int> told;  // by the last picture that did, and on which scale
    auto_quality = 1;
    for (const auto& [file, expected] :
         {std::pair("smoothing/coarse.avi", std::pair(20, 0)), {"mpeg/mpeg2.vob", {24, 1}}}) {
        film film(file);
        ASSERT_TRUE(film);
        // Takes the place of the first filter's own function and notes the first quantiser of the
        // pictures that carry a table. Those without one leave the last value standing.
        film.sh->vfilter->put_image = [](vf_instance_t&, mp_image_t& picture, double) {
            if (picture.qscale) told = {picture.qscale[0], picture.qscale_type};
            return 0;
        };
        film.all();
        EXPECT_EQ(told, expected) << file;
    }
    auto_quality = 0;
}

// The cases show how the list is read. With no list mpeg2.mpg opens with ffmpeg2; a minus rules
// that row out, and ffmpeg12 follows. A name alone admits no other, so ffvp8, which can't decode
// this film, opens nothing.
TEST(video, opens_the_decoder_that_is_asked_for) {
    struct {
        std::vector<std::string> codecs;
        const char* opened;
    } cases[] = {{{}, "ffmpeg2"},       {{"-ffmpeg2", ""}, "ffmpeg12"}, {{"ffmpeg12"}, "ffmpeg12"},
                 {{"ffvp8"}, nullptr},  {{"ffvp8", ""}, "ffmpeg2"},     {{"+ffmpeg1"}, "ffmpeg1"},
                 {{"no such"}, nullptr}};
    for (const auto& c : cases) {
        video_codec_list = c.codecs;
        film film("mpeg2.mpg");
        // A film that failed to open may have no codec, so it is asked for its state before its
        // name.
        EXPECT_EQ(film ? film.sh->codec->name : "", c.opened ? c.opened : "");
    }
    video_codec_list.clear();
}

}  // namespace
