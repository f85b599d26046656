// What filters are built from.
#include "engine/control/picture_spacing.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filter_pictures.h"
#include "engine/video/picture_history.h"
#include "tests/support/filter_chain.h"

namespace {

// Gives the picture before, then this one, and says nothing of their colours.
int open_echo(vf_instance_t& vf, const char*) {
    // Age 0 is the picture just pushed and age 1 the one before it, so two places are enough.
    vf.priv.make<picture_history>(2);
    vf.put_image = [](vf_instance_t& vf, mp_image_t& mpi, double pts) {
        auto& history = vf.priv.get<picture_history>();
        history.push(mpi, pts);
        // The older picture goes first so that times rise. Both are copied, because a filter
        // behind may write in place and the history still needs its picture for the next call.
        for (const int age : {1, 0}) {
            mp_image_t& out = *vf_new_output(vf, mpi.imgfmt);
            copy_picture(out, history[age]);
            vf_next_put_image(vf, out, history[age].pts);
        }
        return 1;
    };
    return 1;
}

int open_brighter(vf_instance_t& vf, const char*) {
    vf.get_image = vf_lend_next_picture;
    vf.put_image = [](vf_instance_t& vf, mp_image_t& mpi, double pts) {
        mp_image_t& out = *vf_output_in_place(vf, mpi);
        const plane_view luma = plane_of(out, 0);
        // Bands may run on several threads, so the work keeps to its own rows, from first up to
        // but not including end.
        for_each_band(luma.h, 2, [&](int first, int end) {
            for (int y = first; y < end; y++) luma.row(y)[0]++;
        });
        return vf_next_put_image(vf, out, pts);
    };
    return 1;
}

const vf_info_t echo = {"", "echo", "", "", open_echo}, brighter = {"", "brighter", "", "", open_brighter};
const vf_info_t* const made_up[] = {&echo, &brighter, nullptr};

TEST_F(chain, shows_each_of_several_pictures_in_its_colours) {
    // Each filter opens in front of head, so a picture passes one brighter, then echo, then the
    // other two.
    for (const char* name : {"brighter", "brighter", "echo", "brighter"})
        head = vf_open_plugin(made_up, head, name, {});
    filter_threads = 3;
    ASSERT_TRUE(configure(5, 101, IMGFMT_YV12));
    for (const int level : {10, 20}) {
        mp_image_t& mpi = painted(5, 101, IMGFMT_YV12, [&](int, int, int) { return level; });
        mpi.color_space = level / 10 * 4;
        EXPECT_EQ(feed(mpi, level), 2);
        EXPECT_EQ(output.pictures.back().color_space, mpi.color_space);
    }
    EXPECT_EQ(output.flips, 4);
    for (int y = 0; y < 101; y++) {
        // Level 10 plus one from each of three brighters is 13. This is the older picture, sent
        // again by the second feed, so a higher value would mean the history's copy had been
        // written to.
        EXPECT_EQ(output.pictures[2].at(0, 0, y), 13);
        EXPECT_EQ(output.pictures[3].at(0, 0, y), 23);
    }
    EXPECT_EQ(output.pictures[2].pts, 10);
}

TEST_F(chain, remembers_planes_that_nobody_keeps) {
    picture_history history(2);
    mp_image_t loose = picture(7, 3, IMGFMT_YV12);
    const kept_picture original(loose);
    // From here loose points at planes without holding a share of their memory.
    loose.memory.reset();
    history.push(loose, 0);
    history.push(picture(7, 3, IMGFMT_YV12), 1);
    EXPECT_EQ(kept_picture(history[1]).planes, original.planes);
    // A width of 8 after 7 makes the history drop what it held.
    history.push(picture(8, 3, IMGFMT_YV12), 2);
    EXPECT_EQ(history.size(), 1);
}

TEST_F(chain, reads_arguments) {
    // Each case gives the text, the result and both values, which start as 1 and 2. An empty place
    // keeps its value but counts, and -1 can come after values were stored, as in "3:4:5".
    const std::tuple<const char*, int, int, double> cases[] = {
        {nullptr, 0, 1, 2}, {"-5", 1, -5, 2},   {":+.5", 2, 1, 0.5},      {"3:4:5", -1, 3, 4},
        {"1.5", -1, 1, 2},  {":nan", -1, 1, 2}, {"99999999999", -1, 1, 2}};
    for (const auto& [text, count, first, second] : cases) {
        int a = 1;
        double b = 2;
        EXPECT_EQ(vf_read_arguments(*head, text, {&a, &b}), count) << text;
        EXPECT_EQ(std::pair(a, b), std::pair(first, second)) << text;
    }
}

TEST_F(chain, goes_on_without_filters_that_cant_work) {
    ASSERT_TRUE(open_text("nofilter,flip,expand=wide,scale=-2:-2,scale=1:2:3:4:5:6:7:8:9:10:11:12:13,mirror"));
    // The scale that stays is the one with -2:-2, which opens but refuses its size once
    // configured.
    EXPECT_EQ(names(), "flip scale mirror vo ");
    ASSERT_FALSE(configure(64, 48, IMGFMT_YV12));
    ASSERT_TRUE(vf_remove_refusing_filter(&head));
    EXPECT_EQ(names(), "flip mirror vo ");
    ASSERT_FALSE(configure(0, 48, IMGFMT_YV12));
    EXPECT_FALSE(vf_remove_refusing_filter(&head)) << "it was the output";
}

TEST(picture_spacing, is_even_where_four_of_five_come_out) {
    picture_spacing spacing;
    double last = -1;
    for (int n = 0; n < 300; n++) {
        if (n % 5 == 2) continue;
        // Four pictures from each 5/30 of a second should come out 1/24 apart. At 150 the film
        // jumps a minute ahead.
        const double now = n / 30.0 + (n >= 150 ? 60 : 0), pts = spacing.next(now, 1 / 30.0);
        EXPECT_NEAR(pts, now, 0.03) << n;
        EXPECT_GT(pts, last) << n;
        // The spacing gets about 30 pictures to settle, at the start and again after the jump.
        if (n % 150 > 30) {
            EXPECT_NEAR(pts - last, 1 / 24.0, 1e-6) << n;
        }
        last = pts;
    }
}

TEST(picture_spacing, does_not_jerk_where_the_rhythm_slips) {
    picture_spacing spacing;
    double last = 0;
    for (int n = 0; n < 300; n++) {
        if (n % 5 == (n < 100 || n >= 200 ? 2 : 3)) continue;
        const double before = std::exchange(last, spacing.next(n / 30.0, 1 / 30.0));
        // The raw gaps of 1/30 and 2/30 miss 1/24 by 0.008 and 0.025, so passing them through
        // unchanged would fail here.
        EXPECT_TRUE(n < 30 || std::abs(last - before - 1 / 24.0) < 0.005) << n << ": " << last - before;
    }
}

}  // namespace
