// Filters that move fields and views, analyse, draw and take out logos, against numbers worked out by hand.
#include <fcntl.h>
#include <sys/stat.h>

#include <cmath>
#include <filesystem>
#include <fstream>

#include "engine/video/output/vo_mpegpes.h"
#include "tests/support/filter_chain.h"

namespace {

using painter = std::function<int(int plane, int x, int y)>;

// Goes up by 1 across, 4 down and 10 per plane, so a sample from a neighbouring row or column
// gives another number. On 32 x 32 the luma ends at 20 + 31 + 124 = 175.
int slope(int plane, int x, int y) {
    return 20 + x + 4 * y + 10 * plane;
}
int comb(int, int, int y) {
    return y % 2 ? 200 : 40;
}
// Stays within 128 - 110 and 128 + 110 and so fits in a byte. It turns by 1.3 radians per row, too
// fast for the mean of two rows to stand in for the one between them.
int waves(double x, double y) {
    return int(128 + 50 * std::sin(x / 5) + 60 * std::sin(y * 1.3 + x / 9));
}

// Makes a folder of its own the working directory, since the tests write and open files without a
// path. start opens a filter text for 32 x 32 pictures, play sends one in, and last reads what
// came out, which needs at least one picture there.
class geometry : public chain {
  protected:
    void SetUp() override {
        chain::SetUp();
        output.accepts_all = true;
        std::filesystem::create_directories(folder_);
        std::filesystem::current_path(folder_);
    }
    void TearDown() override {
        chain::TearDown();
        std::filesystem::current_path(testing::TempDir());
        std::filesystem::remove_all(folder_);
    }
    void start(const std::string& text, uint32_t format = IMGFMT_YV12) {
        // Stores the format while configuring it, so that play paints in the same one. A failed
        // assertion returns from start, not from the test that called it.
        ASSERT_TRUE(open_text(text) && configure(32, 32, format_ = format)) << text;
    }
    int play(const painter& paint, double pts = 0) { return feed(painted(32, 32, format_, paint, 5), pts); }
    static const kept_picture& last() { return output.pictures.back(); }

    const std::string folder_ = testing::TempDir() + "geometry-" + std::to_string(getpid());
    uint32_t format_ = IMGFMT_YV12;
};

TEST_F(geometry, puts_each_sample_where_it_belongs) {
    struct probe {
        // With RGB24, x counts bytes: sbsl:abr wants 68 at x 0, which is 20 + 48, the first byte
        // after 16 pixels of 3 bytes, where the right half of the row starts.
        int picture, plane, x, y, value;
    };
    // Two pictures go in; the second is brighter by 1.
    const struct {
        // tfields=0 splits a picture into fields: row 3 of picture 0 is row 6 of the source, 20 +
        // 1 + 24 = 45, and in picture 1 it is row 7, 49. Plain tfields wants 46 from both, the
        // value at row 6.5, as it brings the fields to one height. tinterlace weaves two pictures:
        // its rows 6 and 7 are row 3 of the first and of the second, 32 and 33.
        const char* text;
        painter paint;
        int count, w, h;
        // The geq case wants p(30, 1.5) = 20 + 30 + 6 = 56 in the second picture, plus 1 for its
        // brightness and 1 for N, 58. In the other planes 300 comes out as 44, which is 300 - 256,
        // and -5 as 0.
        std::vector<probe> probes;
        uint32_t format = IMGFMT_YV12;
    } cases[] = {
        {"tfields=0", slope, 4, 32, 16, {{0, 0, 1, 3, 45}, {1, 0, 1, 3, 49}, {1, 2, 0, 1, 52}}},
        {"tfields=0:1", slope, 4, 32, 16, {{0, 0, 1, 3, 49}}},
        {"tfields=1", comb, 4, 32, 32, {{0, 0, 5, 3, 40}, {1, 0, 5, 4, 200}}},
        {"tfields=2", slope, 4, 32, 16, {{0, 0, 0, 3, 46}, {1, 0, 0, 3, 46}}},
        {"tfields", slope, 4, 32, 16, {{0, 0, 0, 3, 46}, {1, 0, 0, 3, 46}, {0, 0, 0, 15, 140}, {1, 0, 0, 0, 24}}},
        {"tinterlace", slope, 1, 32, 64, {{0, 0, 0, 6, 32}, {0, 0, 0, 7, 33}}},
        {"tinterlace=1", slope, 1, 32, 32, {{0, 0, 0, 0, 21}}},
        {"tinterlace=2", slope, 1, 32, 32, {{0, 0, 0, 0, 20}}},
        {"tinterlace=3", slope, 2, 32, 64, {{0, 0, 0, 2, 24}, {0, 1, 0, 3, 128}, {1, 0, 0, 3, 25}}},
        {"tinterlace=4", slope, 1, 32, 32, {{0, 0, 0, 6, 44}, {0, 0, 0, 7, 49}}},
        {"kerndeint", comb, 2, 32, 32, {{0, 0, 3, 8, 200}, {0, 0, 3, 0, 200}, {1, 0, 3, 8, 41}}},
        {"kerndeint=0:1:1", comb, 2, 32, 32, {{1, 0, 3, 9, 235}, {1, 1, 3, 9, 128}, {1, 0, 3, 8, 41}}},
        {"kerndeint=0:0:0:1:1", slope, 2, 32, 32, {{0, 0, 0, 8, 52}}},
        {"lavcdeint", comb, 2, 32, 32, {{0, 0, 3, 9, 40}, {0, 0, 3, 8, 40}}},
        {"rectangle=8:6:4:2",
         slope,
         2,
         32,
         32,
         {{0, 0, 5, 2, 222}, {0, 0, 11, 4, 208}, {0, 0, 6, 4, 42}, {0, 0, 4, 2, 32}}},
        {"geq='p(W-X,Y+0.5)+N:300:-5'", slope, 2, 32, 32, {{1, 0, 2, 1, 58}, {0, 1, 0, 0, 44}, {0, 2, 0, 0, 0}}},
        {"geq='p(0/0,0)'", slope, 2, 32, 32, {{0, 1, 5, 5, 30}}},
        {"halfpack", slope, 2, 32, 16, {{0, 0, 2, 1, 31}, {0, 0, 5, 1, 35}, {0, 0, 7, 1, 45}}},
        {"halfpack=1", slope, 2, 32, 16, {{0, 0, 2, 1, 33}}},
        {"ilpack",
         slope,
         2,
         32,
         32,
         {{0, 0, 1, 2, 33}, {0, 0, 1, 3, 35}, {0, 0, 1, 4, 37}, {0, 0, 1, 5, 39}, {0, 0, 1, 31, 90}}},
        {"ilpack=0", slope, 2, 32, 32, {{0, 0, 1, 2, 30}, {0, 0, 0, 2, 28}}},
        {"down3dright", slope, 2, 32, 16, {{0, 0, 3, 1, 30}, {0, 0, 19, 1, 94}}},
        {"down3dright=2:2:1", slope, 2, 64, 30, {{0, 0, 3, 3, 27}, {0, 0, 35, 3, 99}}},
        {"tile=3:0:2",
         slope,
         1,
         108,
         180,
         {{0, 0, 2, 2, 20}, {0, 0, 39, 3, 26}, {0, 1, 19, 1, 31}, {0, 1, 40, 5, 128}}},
        {"perspective=32:0:0:0:32:32:0:32:0", slope, 2, 32, 32, {{0, 0, 2, 1, 54}, {0, 1, 2, 1, 48}}},
        {"perspective=0:0:16:0:0:16:16:16:1", slope, 2, 32, 32, {{0, 0, 6, 9, 41}}},
        {"stereo3d=sbsl:abr", slope, 2, 16, 64, {{0, 0, 0, 0, 68}, {0, 0, 1, 33, 25}}, IMGFMT_RGB24},
        {"stereo3d=abl:irl", slope, 2, 32, 16, {{0, 0, 0, 2, 28}, {0, 0, 0, 3, 96}}, IMGFMT_RGB24},
        {"stereo3d=sbsr:mono_right", slope, 2, 16, 32, {{0, 0, 0, 0, 20}}, IMGFMT_RGB24},
        {"stereo3d=out=2", slope, 2, 16, 32, {{0, 0, 0, 0, 20}, {0, 0, 1, 0, 69}}, IMGFMT_RGB24},
    };
    for (const auto& c : cases) {
        start(c.text, c.format);
        play(c.paint);
        play([&](int plane, int x, int y) { return c.paint(plane, x, y) + 1; });
        // Has to stop the test on a wrong count, because the probes below index the pictures
        // unchecked.
        ASSERT_EQ(int(output.pictures.size()), c.count) << c.text;
        EXPECT_EQ(std::pair(last().w, last().h), std::pair(c.w, c.h)) << c.text;
        for (const auto& [picture, plane, x, y, value] : c.probes)
            EXPECT_EQ(output.pictures[size_t(picture)].at(plane, x, y), value) << c.text << " at " << x << "," << y;
    }
}

TEST_F(geometry, drop_the_pictures_that_they_should) {
    // One digit per picture sent in: how many came out for it. On a picture that stays the same,
    // decimate=2 shows one and drops two, and decimate=-3 drops each third.
    const std::tuple<const char*, painter, const char*> cases[] = {{"dint", comb, "010101"},
                                                                   {"dint", slope, "111111"},
                                                                   {"decimate", comb, "100000"},
                                                                   {"decimate=2", comb, "100100"},
                                                                   {"decimate=-3", comb, "110110"}};
    for (const auto& [text, paint, wanted] : cases) {
        start(text);
        std::string shown;
        while (shown.size() < 6) shown += char('0' + play(paint));
        EXPECT_EQ(shown, wanted) << text;
    }
    start("decimate");
    EXPECT_EQ(play(comb) + play(slope), 2);
}

TEST_F(geometry, mcdeint_finds_the_missing_rows_in_the_picture_before) {
    for (const char* text : {"mcdeint=0", "mcdeint=2"}) {
        start(text);
        // The content moves left by 2 columns per picture. For n = 7 the even rows are exact and
        // the odd ones a mean, which shrinks the part that varies by row to cos(1.3), about 0.27
        // of its size. The filter has to come nearer to the true rows than that.
        const auto field = [](int n) -> painter {  // its other rows are guessed
            return [n](int, int x, int y) {
                return y % 2 != n % 2 ? waves(x + 2 * n, y) : (waves(x + 2 * n, y - 1) + waves(x + 2 * n, y + 1)) / 2;
            };
        };
        for (int n = 0; n < 8; n++) play(field(n));
        int guessed = 0, rebuilt = 0;
        for (int y = 4; y < 28; y++)
            for (int x = 4; x < 24; x++)
                guessed += abs(field(7)(0, x, y) - waves(x + 14, y)),
                    rebuilt += abs(last().at(0, x, y) - waves(x + 14, y));
        EXPECT_LT(rebuilt, guessed * 3 / 4) << text;
    }
}

TEST_F(geometry, tell_of_black_pictures_and_borders) {
    start("blackframe,cropdetect=24:3");
    testing::internal::CaptureStdout();
    play([](int, int, int) { return 16; });
    // Bright are columns 0 to 29 and rows 5 to 27. The expected crop takes 18 rows from row 8, so
    // 8 to 25, all inside the bright ones. Two such pictures give a single crop line.
    for (int i = 0; i < 2; i++) play([](int, int x, int y) { return y >= 5 && y < 28 && x < 30 ? 200 : 16; });
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "vf_blackframe: 0, 100%, unknown (I:0)\n[CROP] Crop area: X: 0..29  Y: 5..27  (-vf crop=30:18:0:8).\n");
}

TEST_F(geometry, logos_give_way_to_what_is_around_them) {
    const auto in_logo = [](int x, int y) { return x >= 10 && x < 17 && y >= 12 && y < 19; };
    const painter marked = [&](int plane, int x, int y) { return !plane && in_logo(x, y) ? 255 : slope(plane, x, y); };
    // After the comment, each line starts with a time. The area from 10 on reaches one sample
    // beyond the logo on every side.
    std::ofstream("times") << "# comment\n0 0\n5 12\n10 9:11:9:9\n";
    std::ofstream mask("mask.pgm");
    mask << "P5 # comment\n32 32\n255\n";
    for (int i = 0; i < 32 * 32; i++) mask.put(in_logo(i % 32, i / 32) ? ' ' : '\0');
    mask.close();
    for (const char* text : {"delogo=10:12:7:7:1", "delogo=file=times", "remove-logo=mask.pgm"}) {
        start(text);
        play(marked, 11);
        EXPECT_NEAR(last().at(0, 13, 15), slope(0, 13, 15), 3) << text;
        EXPECT_EQ(last().at(0, 5, 5), slope(0, 5, 5)) << text;
    }
    EXPECT_EQ(last().at(0, 10, 15), slope(0, 9, 15));  // its only neighbour outside
    // The mask is 32 x 32, so another size is refused. This needs remove-logo, the last text of
    // the loop, to be still open.
    EXPECT_FALSE(configure(34, 32, IMGFMT_YV12));
    start("delogo=file=times");
    // The order counts: the picture without a time follows one at 11 and still has its logo
    // hidden, then 9.9 goes back before the line for 10.
    for (const auto& [pts, hidden] : {std::pair{11.0, true}, {MP_NOPTS_VALUE, true}, {9.9, false}}) {
        play(marked, pts);
        EXPECT_EQ(last().at(0, 13, 15) != 255, hidden) << pts;
    }
    std::filesystem::resize_file("mask.pgm", 500);
    for (const char* text : {"remove-logo=mask.pgm", "remove-logo=times", "delogo=file=none", "geq=what", "tile=2x2",
                             "tfields=5", "tinterlace=5", "down3dright=0:1:0", "perspective=0:0", "bmovl=1"})
        EXPECT_FALSE(open_text(text)) << text;
}

TEST_F(geometry, bmovl_draws_what_has_come_and_waits_for_nothing) {
    ASSERT_EQ(mkfifo("pipe", 0600), 0);
    // The filter has to open its end first: opening a pipe for writing waits until somebody has it
    // open for reading.
    start("bmovl=0:0:pipe");
    std::ofstream pipe("pipe");
    // Each step writes bytes, sends one picture and wants the luma at (10, 10), where comb is 40.
    // The first command is cut within its x of 10, and its 2 x 2 x 4 = 16 bytes come as 15 and 1,
    // so the overlay appears, as 234, at the third step. After FLUSH the picture is bare once,
    // then the overlay is back without a command.
    const std::pair<std::string, int> steps[] = {{"RGBA32 2 2 1", 40},
                                                 {"0 10 0 0\n" + std::string(15, '\xFF'), 40},
                                                 {"\xFF", 234},
                                                 {"FLUSH\n", 40},
                                                 {"", 234},
                                                 {"HIDE\n", 40},
                                                 {"SHOW\n", 234},
                                                 {"ALPHA 99 99 -5 -5 -127\n", 136},
                                                 {"OPAQUE\n", 234},
                                                 {"RGB24 2000000000 2000000000 0 0 0 1\n", 234},
                                                 {"RGB24 20000 1 0 10 0 1\n" + std::string(60000, 'x'), 234},
                                                 {"\x01\xFE rubbish\n", 40},
                                                 {"CLEAR 2000000000 64 -9 -9\n", 40}};
    for (const auto& [bytes, value] : steps) {
        pipe << bytes << std::flush;
        ASSERT_EQ(play(comb), 1);
        EXPECT_EQ(last().at(0, 10, 10), value) << bytes.substr(0, 30);
    }
}

TEST_F(geometry, screenshots_replace_no_file_and_have_the_shown_shape) {
    std::ofstream("shot0001.png") << "mine";
    ASSERT_TRUE(open_text("screenshot") && configure(32, 32, IMGFMT_YV12, 64, 32));
    head->control(*head, VFCTRL_SCREENSHOT, nullptr);
    // One request and two pictures: a single file may appear, under the first free number, 0002.
    for (int i = 0; i < 2; i++) play([](int plane, int, int) { return plane ? 128 : 235; });
    open_text("");  // closing waits for the file
    EXPECT_EQ(std::filesystem::file_size("shot0001.png"), 4u);
    EXPECT_FALSE(std::filesystem::exists("shot0003.png"));
    ASSERT_EQ(system("ffmpeg -nostdin -v error -i shot0002.png -pix_fmt gray -f rawvideo grey"), 0);
    EXPECT_EQ(std::filesystem::file_size("grey"), 64u * 32);
    EXPECT_GE(std::ifstream("grey").get(), 253);
}

TEST_F(geometry, lavc_gives_a_stream_that_ffmpeg_decodes) {
    std::ofstream stream("coded.m1v");
    output.look = [&](const mp_image_t& mpi) {
        // The first plane holds a struct that describes the coded packet, not samples. The flush
        // is needed because stream is still open when ffmpeg reads the file.
        const auto& packet = *reinterpret_cast<const vo_mpegpes_t*>(mpi.planes[0]);
        stream.write(reinterpret_cast<const char*>(packet.data), packet.size).flush();
    };
    start("lavc=2:29.97");
    EXPECT_EQ(play(slope) + play(slope), 2);
    ASSERT_EQ(system("ffmpeg -nostdin -v error -i coded.m1v -vsync 0 -f rawvideo decoded"), 0);
    EXPECT_EQ(std::filesystem::file_size("decoded"), 2u * 32 * 48);
    // Skips ten rows and seven columns to the luma at (7, 10), which is 20 + 7 + 40 = 67.
    EXPECT_NEAR(std::ifstream("decoded").ignore(10 * 32 + 7).get(), slope(0, 7, 10), 2);
}

TEST_F(geometry, rotate_turns_only_high_pictures_also_when_the_film_changes) {
    open_text("rotate=5");
    for (const auto& [w, h] : {std::pair(64, 48), std::pair(48, 64), std::pair(64, 48)}) {
        ASSERT_TRUE(configure(w, h, IMGFMT_YV12));
        ASSERT_EQ(feed(picture(w, h, IMGFMT_YV12)), 1);
        EXPECT_EQ(output.w, 64);
        // 63 * 48 = 3024, or 208 in a byte, is the offset of the first sample in the bottom row of
        // a 48 x 64 picture: the turn brings the bottom left corner to the top left.
        EXPECT_EQ(output.pictures.back().at(0, 0, 0), w == 64 ? 0 : uint8_t(63 * 48));
    }
}

TEST_F(geometry, are_sturdy_in_their_other_modes) {
    for (const char* text : {"tfields=0", "tfields=1", "tinterlace=3", "tinterlace=4", "kerndeint=0:1:1",
                             "kerndeint=0:0:0:1:1", "mcdeint=3", "down3dright=1:2:1", "stereo3d=ab2r:irr"})
        expect_sturdy(text);
}

}  // namespace
