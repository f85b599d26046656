// The filters that deinterlace, denoise, equalise, crop, convert and time pictures.
#include <cmath>
#include <fstream>

#include "tests/support/filter_chain.h"

namespace {

using bytes = std::vector<uint8_t>;
using painter = std::function<int(int plane, int x, int y)>;
constexpr int width = 96, height = 64;

// A file of raw pictures; [n] paints one of 4:2:0.
struct film {
    explicit film(const std::string& name, int w = width, int h = height) : w(w), h(h) {
        std::ifstream file(VESMIRA_MEDIA "/everyday/" + name, std::ios::binary);
        samples.assign(std::istreambuf_iterator<char>(file), {});
    }
    // The painter keeps a pointer to the film, so the film has to outlive it.
    painter operator[](int n) const {
        return [this, n](int plane, int x, int y) {
            // A 4:2:0 picture takes 6/4 of its luma size, and its chroma planes start at 4/4 and
            // 5/4. With 96x64 that is 9216 bytes a picture, with the planes at 0, 6144 and 7680.
            const int start = w * h * (6 * n + (plane ? 3 + plane : 0)) / 4;
            // The checked access throws if the file is missing or too short, so a test can't
            // compare with stray memory.
            return samples.at(size_t(start + y * (plane ? w / 2 : w) + x));
        };
    }
    int w, h;
    bytes samples;
};

// Asks for the expected samples plane by plane, row by row and from left to right. The denoising
// test keeps sums between the calls and depends on this order and on a border of 0.
void expect_picture(const kept_picture& picture, const painter& expected, int border = 0) {
    for (int plane = 0; plane < 4 && picture.row_bytes[plane]; plane++) {
        // The height follows from the bytes kept, so chroma planes and odd sizes need no rule of
        // their own.
        const int w = picture.row_bytes[plane], h = int(picture.planes[size_t(plane)].size()) / w;
        for (int y = border; y < h - border; y++)
            for (int x = border; x < w - border; x++)
                ASSERT_EQ(picture.at(plane, x, y), expected(plane, x, y))
                    << "plane " << plane << " at " << x << "," << y;
    }
}

class everyday : public chain {
  protected:
    void SetUp() override { output = {.accepts_all = true, .answer = VFCAP_CSP_SUPPORTED | VFCAP_ACCEPT_STRIDE}; }
    bool start(const std::string& text, int w = width, int h = height, uint32_t fmt = IMGFMT_YV12) {
        return open_text(text) && configure(w, h, fmt);
    }
    // Four pictures, 0.04 s apart from 1 s on; the second is a key picture.
    void play(const std::string& text, int fields = 0) {
        // Leaves play() alone when it fails, not the test that called it, so the tests still check
        // how many pictures came out.
        ASSERT_TRUE(start(text));
        for (int n = 0; n < 4; n++) {
            mp_image_t& mpi = painted(width, height, IMGFMT_YV12, combed[n], n);
            mpi.fields = fields, mpi.pict_type = n == 1 ? 1 : 2;
            feed(mpi, 1 + n * 0.04);
        }
    }
    // The filter gets the address of a local copy. What it writes there is lost; only the returned
    // answer counts.
    int request(int what, int value = 0) { return head->control(*head, what, &value); }

    const film combed{"combed.yuv"};
};

TEST_F(everyday, gives_the_pictures_of_ffmpeg) {
    constexpr int bottom_first = MP_IMGFIELD_ORDERED;
    // Mode 1 gives two pictures for each one fed, mode 2 gives one. The filter needs the next
    // picture before it can finish one, so four fed in yield 3 * 2 = 6 or 3. The second number of
    // yadif outweighs the field order of the pictures: "1:0" ignores bottom_first, and "2:1" needs
    // no flag. Quantiser 20 must give the same result whether pp is told it or finds it in the
    // pictures.
    const struct {
        const char *text, *expected;
        int fields, count, border;  // FFmpeg has other rules for the edges
    } cases[] = {{"yadif=1", "fields.yuv", 0, 6, 3},
                 {"yadif=1:0", "fields.yuv", bottom_first, 6, 3},
                 {"yadif=2", "bottom_first.yuv", bottom_first, 3, 3},
                 {"yadif=2:1", "bottom_first.yuv", 0, 3, 3},
                 {"pp=hb/vb/dr/fq:20", "deblocked.yuv", 0, 4, 9},
                 {"qp=20,pp=hb/vb/dr", "deblocked.yuv", 0, 4, 9},
                 {"pp=0x20021", "by_number.yuv", 0, 4, 9}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        play(c.text, c.fields);
        ASSERT_EQ(std::ssize(output.pictures), c.count);
        const film expected(c.expected);
        for (int n = 0; n < c.count; n++) expect_picture(output.pictures[size_t(n)], expected[n], c.border);
    }
}

TEST_F(everyday, draws_the_test_patterns_of_ffmpeg) {
    const film expected("patterns.yuv", 512, 512);
    for (int n = 0; n < 10; n++) {
        SCOPED_TRACE(n);
        // The patterns have their own size, 512x512, whatever comes in, so the smallest picture
        // will do.
        ASSERT_TRUE(start("test=" + std::to_string(30 * n + 28), 2, 2));
        feed(picture(2, 2, IMGFMT_YV12));
        expect_picture(output.pictures.at(0), expected[n]);
    }
    // The last filter, opened with 298, runs out of patterns after three more pictures and gives
    // black: luma 0 and neutral chroma 128.
    for (int n = 0; n < 3; n++) feed(*source);
    expect_picture(output.pictures.back(), [](int plane, int, int) { return plane ? 128 : 0; });
}

TEST_F(everyday, denoises_as_slow_sums_do) {
    // Each pair is luma, then chroma. Strengths not given follow from the others in the
    // proportions of the defaults 4:3:6:4.5: with 20:10 the temporal ones are 6 * 20 / 4 = 30 and
    // 30 * 10 / 20 = 15. With a luma of 0 that would divide by zero, and the last one is 0. Values
    // are held between 0 and 254, as 900 and -4 show.
    const struct {
        const char* text;
        double spatial[2], temporal[2];
    } cases[] = {{"hqdn3d", {4, 3}, {6, 4.5}},
                 {"hqdn3d=20:10", {20, 10}, {30, 15}},
                 {"hqdn3d=0:9:9:0", {0, 9}, {9, 0}},
                 {"hqdn3d=0:5:5", {0, 5}, {5, 0}},
                 {"hqdn3d=900:-4:255:1", {254, 0}, {254, 1}},
                 {"denoise3d=8", {8, 6}, {12, 9}},
                 {"denoise3d=0", {0, 0}, {0, 0}}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        play(c.text);
        const bool fine = c.text[0] == 'h';
        // Rounds to the nearest fraction, with halves going down: 2.5 becomes 2 and 2.6 becomes 3
        // when parts is 1.
        const auto nearest = [](double value, double parts) { return std::ceil(value * parts - 0.5) / parts; };
        // Moves a value towards its neighbour, nearly all the way if they are close and hardly if
        // they are far apart, which keeps edges. Gamma is chosen so that a gap as large as the
        // strength is closed by about a quarter: with strength 4, a gap of 4 moves the value by
        // about 1.
        const auto pull = [&](double value, double towards, double strength) {
            // The logarithm of 1 is 0, so the formula below would divide by zero.
            if (strength == 0) return value;
            const double gap = nearest(towards - value, fine ? 16 : 1), parts = fine ? 65536 : 1;
            const double gamma = std::log(0.25) / std::log((fine ? 0.99999 : 1) - strength / 255);
            return value + std::round(std::pow(1 - std::abs(gap) / 255, gamma) * gap * parts) / parts;
        };
        // These live across the calls for single samples: the sample to the left, the row above
        // and the last picture of each plane. The first column, row and picture use the level
        // itself, so nothing is read before it is set.
        double above[width], past[3][height][width], left = 0;
        for (int n = 0; n < 4; n++)
            expect_picture(output.pictures.at(size_t(n)), [&](int plane, int x, int y) {
                const double level = combed[n](plane, x, y), spatial = c.spatial[plane > 0];
                left = x ? pull(level, left, spatial) : level;
                // The order matters: first the left neighbour, then the one above, then the same
                // place in the last picture, each working on the result of the one before.
                above[x] = y ? pull(left, above[x], spatial) : left;
                const double result = pull(above[x], n ? past[plane][y][x] : level, c.temporal[plane > 0]);
                // The next picture is compared with this finer value in 256ths, not with the whole
                // level that is shown.
                past[plane][y][x] = nearest(result, 256);
                return int(nearest(result, 1));
            });
    }
}

TEST_F(everyday, changes_levels) {
    // Gamma 2 takes 64 to 255 * sqrt(64 / 255), about 128; with a weight of 0.5 the result lies
    // halfway, at 96. A hue of 90 turns the chroma offsets 10 and 30 into -30 and 10, so 138 and
    // 158 become 98 and 138. Saturation 10 would push an offset of 100 far out of range, and it
    // stops at 255 and 0.
    const struct {
        const char* text;
        std::array<int, 3> from, to;
    } cases[] = {{"eq=20", {100, 60, 200}, {150, 60, 200}},
                 {"eq=contrast=50", {200, 60, 200}, {235, 60, 200}},
                 {"eq=-100:100", {100, 60, 200}, {0, 60, 200}},
                 {"eq=0:-100", {7, 60, 200}, {127, 60, 200}},
                 {"eq2=2", {64, 60, 200}, {128, 60, 200}},
                 {"eq2=2:1:0:1:1:1:1:0.5", {64, 60, 200}, {96, 60, 200}},
                 {"eq2=1:2:0.1:0", {100, 60, 200}, {98, 128, 128}},
                 {"eq2=1:1:0:1:4", {100, 60, 64}, {100, 60, 128}},
                 {"eq2=-1:1:0:1:-1:0", {100, 60, 64}, {100, 60, 64}},
                 {"hue=90", {100, 138, 158}, {100, 98, 138}},
                 {"hue=0:10", {100, 228, 28}, {100, 255, 0}},
                 {"yuvcsp", {255, 255, 0}, {235, 240, 16}},
                 {"swapuv", {1, 2, 3}, {1, 3, 2}}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        // An odd size makes the chroma planes round up to 3x2, so a filter that halves downwards
        // leaves samples undone.
        ASSERT_TRUE(start(c.text, 5, 3));
        feed(painted(5, 3, IMGFMT_YV12, [&](int plane, int, int) { return c.from[size_t(plane)]; }));
        expect_picture(output.pictures.at(0), [&](int plane, int, int) { return c.to[size_t(plane)]; });
    }
}

TEST_F(everyday, equalizers_give_back_what_was_set) {
    const std::pair<const char*, const char*> cases[] = {
        {"eq", "brightness"},  {"eq", "contrast"},    {"eq2", "gamma"}, {"eq2", "contrast"},
        {"eq2", "brightness"}, {"eq2", "saturation"}, {"hue", "hue"},   {"hue", "saturation"}};
    for (const auto& [filter, item] : cases) {
        SCOPED_TRACE(testing::Message() << filter << " " << item);
        ASSERT_TRUE(start(std::string(filter)));
        for (int value = -100; value <= 100; value++) {
            // 999 lies outside the range, so a filter that doesn't answer is noticed.
            vf_equalizer_t set = {item, value}, got = {item, 999};
            head->control(*head, VFCTRL_SET_EQUALIZER, &set);
            head->control(*head, VFCTRL_GET_EQUALIZER, &got);
            ASSERT_EQ(got.value, value);
        }
        // The last value set was 100, which has to change the picture; remembering numbers isn't
        // enough.
        feed(picture(width, height, IMGFMT_YV12));
        EXPECT_NE(output.pictures.at(0).planes, kept_picture(*source).planes);
    }
}

TEST_F(everyday, an_equalized_picture_stays_as_it_is_while_the_screen_keeps_it) {
    std::vector<mp_image_t> held;
    // The copy refers to the filter's picture, as a screen that still shows it would.
    output.look = [&](const mp_image_t& mpi) { held.push_back(mpi); };
    play("eq=20");
    // Three more pictures have been made since. Had the filter drawn them into the same memory,
    // the first would no longer match what was kept when it arrived.
    EXPECT_EQ(kept_picture(held.at(0)).planes, output.pictures.at(0).planes);
}

TEST_F(everyday, announces_sizes) {
    // The source is 720x576, shown as 1024x576. Half the width cropped is thus shown 512 wide. A
    // height of -2 follows the shown shape, 640 * 576 / 1024 = 360, and a width of -3 the stored
    // one, 288 * 720 / 576 = 360. Of 800:600, mode 0 stays inside the box and mode 1 fills it. The
    // final 16 rounds 700 up to 704.
    const std::pair<const char*, std::array<int, 4>> cases[] = {
        {"crop=360:288", {360, 288, 512, 288}},    {"crop=9999:100", {720, 100, 1024, 100}},
        {"dsize=4/3", {720, 576, 768, 576}},       {"dsize=1.85", {720, 576, 1066, 576}},
        {"dsize=1/1", {720, 576, 720, 720}},       {"dsize=640:-2", {720, 576, 640, 360}},
        {"dsize=-3:288", {720, 576, 360, 288}},    {"dsize=0:-1", {720, 576, 1024, 576}},
        {"dsize=800:600:0", {720, 576, 800, 450}}, {"dsize=800:600:1", {720, 576, 1066, 600}},
        {"dsize=800:600:2", {720, 576, 750, 600}}, {"dsize=700:400:-1:16", {720, 576, 704, 400}},
        {"dvbscale", {720, 576, 720, 432}}};
    for (const auto& [text, sizes] : cases) {
        // The first size is there to be forgotten: anything a filter keeps from it would show in
        // the second answer.
        ASSERT_TRUE(open_text(text) && configure(64, 48, IMGFMT_YV12) && configure(720, 576, IMGFMT_YV12, 1024, 576))
            << text;
        EXPECT_EQ((std::array{output.w, output.h, output.d_w, output.d_h}), sizes) << text;
    }
}

TEST_F(everyday, refuses_what_it_cannot_do) {
    // The crops fail on a width of 96: 48 + 50 is 98, and with 2147483646 the sum doesn't even fit
    // an int, so the check must not overflow. Some texts are refused on opening, others only when
    // the size is known; start() covers both.
    for (const char* text :
         {"crop=50:0:48", "crop=50:0:2147483646", "dsize=4/0", "dsize=-2:-3", "dsize=1:1:4", "dsize=2000000000:9",
          "dvbscale=0", "framestep=0", "framestep=x", "fixpts=fps=0", "fixpts=print:what", "qp=1+", "pp=nothing",
          "yadif=x", "rotate=left", "unsharp=", "format=yv12:bgr32"})
        EXPECT_FALSE(start(text)) << text;
}

TEST_F(everyday, crops_whole_pictures_and_slices_alike) {
    // The left edge of 11 goes down to 10, because chroma has only every second column. The top
    // isn't given and is centred: (64 - 24) / 2 = 20. Chroma has half of each.
    const auto part = [&](int plane, int x, int y) {
        return combed[0](plane, x + (plane ? 5 : 10), y + (plane ? 10 : 20));
    };
    play("crop=40:24:11");
    expect_picture(output.pictures.at(0), part);

    // Swapping twice changes nothing, so the same part is expected, now with other filters behind
    // the crop.
    ASSERT_TRUE(start("crop=40:24:11,swapuv,swapuv"));
    const mp_image_t& whole = painted(width, height, IMGFMT_YV12, combed[0]);
    mp_image_t* const sliced =
        vf_get_image(head, IMGFMT_YV12, MP_IMGTYPE_TEMP, MP_IMGFLAG_DRAW_CALLBACK, width, height);
    // The part covers rows 20 to 43, so it begins and ends in the middle of strips of 16, and the
    // first and last strips miss it altogether.
    for (int y = 0; y < height; y += 16) {
        uint8_t* planes[4] = {whole.at(0, 0, y), whole.at(1, 0, y), whole.at(2, 0, y)};
        head->draw_slice(*head, planes, source->stride, width, 16, 0, y);
    }
    feed(*sliced);
    expect_picture(output.pictures.at(0), part);
}

TEST_F(everyday, converts_formats) {
    // Bits are read from the highest down: 0xA0 is 101 and gives 255, 0, 255. YVU9 has one chroma
    // sample for 4x4 pixels and YV12 one for 2x2, so 2x2 samples are doubled and cut to 3x3.
    // "format=rgb24:bgr24" only renames the format and leaves the bytes alone.
    const struct {
        const char* text;
        uint32_t from, to;
        int w, h, plane;
        bytes given, expected;
    } cases[] = {{"1bpp", IMGFMT_BGR1, IMGFMT_Y800, 3, 1, 0, {0xA0}, {255, 0, 255}},
                 {"1bpp", IMGFMT_RGB1, IMGFMT_YUY2, 2, 1, 0, {0x80}, {255, 128, 0, 128}},
                 {"1bpp", IMGFMT_RGB1, IMGFMT_BGR15, 2, 1, 0, {0x40}, {0, 0, 255, 127}},
                 {"1bpp", IMGFMT_RGB1, IMGFMT_422P, 3, 1, 2, {0x40}, {128, 128}},
                 {"yvu9", IMGFMT_YVU9, IMGFMT_YV12, 5, 5, 1, {1, 2, 3, 4}, {1, 1, 2, 1, 1, 2, 3, 3, 4}},
                 {"format=rgb24:bgr24", IMGFMT_RGB24, IMGFMT_BGR24, 1, 1, 0, {1, 2, 3}, {1, 2, 3}},
                 {"rgbtest=2:3", IMGFMT_BGR16, IMGFMT_BGR16, 1, 1, 0, {0}, {0, 0, 0, 128, 0, 0, 0, 4, 0, 0, 16, 0}},
                 {"rgbtest=2:1", IMGFMT_ARGB, IMGFMT_ARGB, 1, 1, 0, {0}, {0, 0, 0, 0, 0, 128, 0, 0}}};
    output.accepts_all = false;
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.text << " to " << vo_format_name(c.to));
        // The output takes just this one format, which leaves the filter no other choice.
        output.accepted = {c.to};
        ASSERT_TRUE(start(c.text, c.w, c.h, c.from));
        size_t next = 0;
        // Only the plane under test gets the given bytes, in painting order and over again if they
        // run out; the others are 0.
        feed(painted(c.w, c.h, c.from,
                     [&](int plane, int, int) { return plane == c.plane ? c.given[next++ % c.given.size()] : 0; }));
        EXPECT_EQ(output.pictures.at(0).format, c.to);
        EXPECT_EQ(output.pictures.at(0).planes[size_t(c.plane)], c.expected);
    }
}

TEST_F(everyday, forces_and_forbids_formats) {
    for (const auto& [text, takes_yv12] :
         {std::pair{"format", false}, {"format=yv12", true}, {"noformat", false}, {"noformat=yuy2", true}}) {
        ASSERT_TRUE(open_text(text));
        EXPECT_EQ(head->query_format(*head, IMGFMT_YV12) != 0, takes_yv12) << text;
        // In each case exactly one of the two formats passes. Without an argument, "format" lets
        // only YUY2 of them through and "noformat" only YV12.
        EXPECT_NE(head->query_format(*head, IMGFMT_YUY2) != 0, takes_yv12) << text;
    }
}

TEST_F(everyday, doubles_drawings_as_ffmpeg_does) {
    const film specks("specks.rgb"), doubled("doubled.rgb");
    ASSERT_TRUE(start("2xsai", width, height, IMGFMT_BGR32));
    feed(painted(width, height, IMGFMT_BGR32,
                 [&](int, int x, int y) { return specks.samples.at(size_t(y * 4 * width + x)); }));
    const kept_picture& made = output.pictures.at(0);
    const auto speck = [&](int x, int y) { return specks.samples.at(size_t(4 * (y * width + x))); };
    // A margin is left out, since the edges lack neighbours on one side.
    for (int y = 4; y < 2 * height - 6; y++) {
        for (int x = 4; x < 2 * width - 6; x++) {
            const int i = x / 2, j = y / 2;
            // Where diagonals cross, FFmpeg lets other pairs of neighbours vote.
            if (x % 2 && speck(i, j) == speck(i + 1, j + 1) && speck(i + 1, j) == speck(i, j + 1)) continue;
            // Compares the first byte of each pixel. A row of the doubled picture has 2 * width
            // pixels of four bytes, hence 8 * width.
            ASSERT_EQ(made.at(0, 4 * x, y), doubled.samples.at(size_t(y * 8 * width + 4 * x))) << x << "," << y;
        }
    }
}

TEST_F(everyday, doubles_thin_diagonal_lines_without_gaps) {
    for (const bool rising : {false, true}) {
        ASSERT_TRUE(start("2xsai", 6, 6, IMGFMT_BGR32));
        feed(painted(6, 6, IMGFMT_BGR32, [&](int, int x, int y) { return x / 4 == (rising ? 5 - y : y) ? 200 : 0; }));
        // Pixel 5,5 of the doubled picture lies between 2,2 and 3,3 of the source and also between
        // 2,3 and 3,2, so both lines run through it and have to be unbroken there.
        EXPECT_EQ(output.pictures.at(0).at(0, 4 * 5, 5), 200) << rising;
    }
}

TEST_F(everyday, chooses_and_times_pictures) {
    constexpr double none = MP_NOPTS_VALUE;
    // The pictures come at 1, 1.04, 1.08 and 1.12, and only the second is a key picture, hence the
    // single 1.04. "10/2" is a rate of 5, so steps of 0.2. With autostart=2 the second picture
    // keeps its own time and the count goes on from there. Doubling the rate puts the second field
    // halfway to the next picture: 1.04, then 1.06.
    const std::pair<const char*, std::vector<double>> cases[] = {
        {"framestep=3", {1, 1.12}},
        {"framestep=i2", {1, 1.08}},
        {"framestep=I", {1.04}},
        {"fixpts", {none, none, none, none}},
        {"fixpts=fps=10/2", {0, 0.2, 0.4, 0.6}},
        {"fixpts=start=5:fps=2", {5, 5.5, 6, 6.5}},
        {"fixpts=fps=1:autostart=2", {1, 1.04, 2.04, 3.04}},
        {"fixpts=autostart=1:autofps=1", {1, 1.04, 1.08, 1.12}},
        {"yadif", {1.04, 1.08, 1.12}},
        {"yadif=1", {1.04, 1.06, 1.08, 1.1, 1.12, 1.14}},
        {"fixpts=fps=100,yadif=1", {0.01, 0.015, 0.02, 0.025, 0.03, 0.035}}};
    film_facts.correct_pts = true;
    for (const auto& [text, times] : cases) {
        play(text);
        ASSERT_EQ(output.pictures.size(), times.size()) << text;
        for (size_t n = 0; n < times.size(); n++) EXPECT_NEAR(output.pictures[n].pts, times[n], 1e-9) << text;
    }
    play("fixpts=fps=25");
    vf_forget_pictures(head);  // as after a seek
    feed(*source, 60);
    feed(*source, 61);
    // Counting starts anew at the first picture after the seek, 60, and adds 1 / 25. The 61 of the
    // second one is ignored.
    EXPECT_NEAR(output.pictures.back().pts, 60.04, 1e-9);
}

TEST_F(everyday, answers_requests) {
    play("softskip,harddup");
    request(VFCTRL_SKIP_NEXT_FRAME);
    EXPECT_EQ(feed(picture(width, height, IMGFMT_YV12)), 0);
    EXPECT_EQ(request(VFCTRL_DUPLICATE_FRAME), CONTROL_TRUE);
    // The four pictures played have the numbers 0 to 3 and the skipped one left none, so number 4
    // is the last one shown again.
    expect_picture(output.pictures.at(4), combed[3]);
    EXPECT_EQ(feed(*source), 1);
    ASSERT_TRUE(configure(8, 8, IMGFMT_YV12));
    // After a change of size the kept picture no longer fits, so there is nothing to repeat.
    EXPECT_EQ(request(VFCTRL_DUPLICATE_FRAME), CONTROL_UNKNOWN);

    play("yadif=1");
    request(VFCTRL_SET_DEINTERLACE, 0);
    // Switched off, the filter passes the picture on as it is, one for one; switched on again, it
    // makes two.
    EXPECT_EQ(feed(*source), 1);
    expect_picture(output.pictures.back(), combed[3]);
    request(VFCTRL_SET_DEINTERLACE, 1);
    EXPECT_EQ(feed(*source), 2);

    play("pp=lb:a");
    EXPECT_EQ(request(VFCTRL_QUERY_MAX_PP_LEVEL), 6);
    request(VFCTRL_SET_PP_LEVEL, 99);
    feed(*source);
    // 99 is held to the highest level, which gives the same picture as before the request.
    EXPECT_EQ(output.pictures.at(4).planes, output.pictures.at(3).planes);
    request(VFCTRL_SET_PP_LEVEL, -1);
    feed(*source);
    expect_picture(output.pictures.at(5), combed[3]);
}

TEST_F(everyday, changes_quantisers) {
    std::vector<int> seen;
    output.look = [&](const mp_image_t& mpi) {
        // A 17x17 picture has 2x2 blocks of 16x16, so two values are read from each of two rows.
        for (int i = 0; i < 4; i++) seen.push_back(mpi.qscale[i / 2 * mpi.qstride + i % 2]);
    };
    ASSERT_TRUE(start("qp=qp/2+known", 17, 17));
    const int8_t quantisers[] = {3, 5, 99, -56, 127};
    feed(picture(17, 17, IMGFMT_YV12));
    // The rows are three apart, so 99 is skipped and 3, 5, -56 and 127 count. Halved and with 1
    // added for "known" they give 2.5, 3.5, -27 and 64.5, and halves go to the even number: 2, 4,
    // -27, 64. The picture before had no quantisers, so "known" was 0 there.
    source->qscale = quantisers, source->qstride = 3;
    feed(*source);
    EXPECT_EQ(seen, (std::vector{-64, -64, -64, -64, 2, 4, -27, 64}));
}

}  // namespace
