// Pulldown, its inverses, and the filters that move fields about.
#include <unistd.h>

#include <filesystem>

#include "engine/video/filters/telecine/field_statistics.h"
#include "engine/video/filters/telecine/telecine_phases.h"
#include "tests/support/filter_chain.h"

namespace {

using numbers = std::vector<int>;
// The order flag alone means that the bottom field is first. Without it, as with 0, a picture says
// nothing about its order.
constexpr int top_first = MP_IMGFIELD_ORDERED | MP_IMGFIELD_TOP_FIRST, bottom_first = MP_IMGFIELD_ORDERED;
constexpr int repeats = MP_IMGFIELD_REPEAT_FIRST;

// Weaves each test picture out of two numbered fields and reads the numbers back from what the
// chain gives out, so a wrong field shows up by its number and a damaged one by its bars.
class fields : public chain {
  protected:
    static constexpr int w = 160, h = 128, length = 40;

    // Moving bars; the first column has the frame's number.
    static int bars(int n, int x) { return x == 0 ? n : (x + 5 * n) / 16 % 2 ? 200 : 40; }
    // The even rows show the bars of frame top, the odd ones those of bottom. frame(1, 2) has a 1
    // at the start of row 2 and a 2 at the start of row 3, which shown() reads as 102.
    mp_image_t& frame(int top, int bottom, int flags = 0) {
        mp_image_t& mpi = painted(w, h, IMGFMT_YV12, [&](int, int x, int y) { return bars(y % 2 ? bottom : top, x); });
        mpi.fields = flags;
        return mpi;
    }
    void start(const std::string& text) { ASSERT_TRUE(open_text(text) && configure(w, h, IMGFMT_YV12)); }
    // 100 times the frame of the top field, plus that of the bottom field.
    static numbers shown() {
        // Works as long as numbers stay below 100: 203 is the top field of frame 2 with the bottom
        // field of frame 3, and a whole frame n is 101 * n.
        numbers frames;
        for (const kept_picture& picture : output.pictures)
            frames.push_back(100 * picture.at(0, 0, 2) + picture.at(0, 0, 3));
        return frames;
    }
    // Apart from the start and the end, every frame has come out once, as it was.
    void expect_film() {
        // Frames 0 to 11 are left out, and so are 37 to 39, which a filter may still hold back
        // when the feeding stops.
        constexpr int first = 12, last = length - 4;
        const numbers frames = shown();
        // When 1212 is missing, at becomes frames.size(), and the check of the bounds below fails
        // before a picture is read.
        size_t at = size_t(std::ranges::find(frames, 101 * first) - frames.begin());
        // Both move on together, so a double or a gap fails at once. Whole planes are compared
        // with a newly painted frame, since a blend could still have the right number in its first
        // column.
        for (int n = first; n <= last; n++, at++)
            ASSERT_TRUE(at < frames.size() && output.pictures[at].planes == kept_picture(frame(n, n)).planes)
                << "frame " << n << " in " << testing::PrintToString(frames);
    }
    // Every fourth frame twice, as in telecined video that was deinterlaced.
    void feed_with_doubles(int first = 0) {
        // Frames 2, 6, 10 and so on go in twice, which makes 50 pictures out of 40 frames, five
        // for every four.
        for (int n = first; n < length; n++)
            for (int copies = n % 4 == 2 ? 2 : 1; copies; copies--) feed(frame(n, n));
    }
};

TEST_F(fields, come_from_the_right_pictures) {
    // In softpulldown the flags make frame 1 last three fields (top, bottom, top), so its repeated
    // top goes with the bottom of frame 2: 102. Frame 2 then has its top left for the bottom of
    // frame 3: 203. That one repeats its bottom, which completes 303, and the fields are even
    // again for 404. With phase=t the top field is new and the bottom one comes from the picture
    // before, as in 201; phase=a chooses by the flags, 203 for bottom first and 403 for top first.
    const struct {
        const char* text;
        numbers flags, expected;
    } cases[] = {
        {"telecine", {0, 0, 0, 0}, {101, 202, 203, 304, 404}},
        {"softpulldown",
         {top_first | repeats, bottom_first, bottom_first | repeats, top_first, 0},
         {101, 102, 203, 303, 404, 505}},
        {"phase=t", {0, 0, 0}, {101, 201, 302}},
        {"phase=a", {0, 0, bottom_first, top_first}, {101, 202, 203, 403}},
        {"phase=U", {0, 0, 0}, {101, 202, 303}},
        {"detc=am=0:fr=0", {0, 0, 0, 0, 0}, {101, 202, 403, 505}},
        {"detc=am=0:dr=1", {0, 0, 0, 0, 0, 0}, {101, 202, 303, 404, 606}},
    };
    for (const auto& [text, flags, expected] : cases) {
        start(text);
        int n = 0;
        // Counting begins at 1, so the first picture reads 101 and can't be mistaken for an empty
        // one.
        for (const int flag : flags) n++, feed(frame(n, n, flag));
        EXPECT_EQ(shown(), expected) << text;
    }
}

TEST_F(fields, telecined_film_comes_back) {
    // 40 frames become 50 pictures on the way, and the inverse has to find the rhythm without any
    // flags on the frames fed.
    for (const std::string inverse : {"pullup", "filmdint", "filmdint=fast=0", "detc", "ivtc"}) {
        SCOPED_TRACE(inverse);
        start("telecine," + inverse);
        for (int n = 0; n < length; n++) feed(frame(n, n));
        expect_film();
    }
}

TEST_F(fields, film_with_repeat_flags_comes_back) {
    // The four frames last 3 + 2 + 3 + 2 = 10 fields, as much as five pictures. After three fields
    // the next frame starts with the opposite one, which is why the order changes behind each
    // repeat.
    constexpr int flags[] = {top_first | repeats, bottom_first, bottom_first | repeats, top_first};
    for (const char* text : {"pullup", "filmdint", "softpulldown,pullup"}) {
        SCOPED_TRACE(text);
        start(text);
        for (int n = 0; n < length; n++) feed(frame(n, n, flags[n % 4]));
        expect_film();
    }
}

TEST_F(fields, phase_finds_the_field_that_is_early) {
    for (const int top_early : {0, 1}) {
        start("phase");
        // With top_early the picture has the top of frame n + 1 and the bottom of frame n, else
        // the reverse. Only holding the early field back by one picture makes whole frames again,
        // and no mode tells the filter which field that is.
        for (int n = 0; n < length; n++) feed(frame(n + top_early, n + !top_early));
        expect_film();
    }
}

TEST_F(fields, divtc_drops_the_doubles_in_one_pass_and_in_two) {
    start("divtc");
    feed_with_doubles();
    expect_film();
    // The process number keeps test programs that run at the same time out of each other's logs.
    const std::string log = testing::TempDir() + "framediff" + std::to_string(getpid());
    // The first pass writes the log that the second one reads, so the order matters.
    for (const std::string pass : {"1", "2"}) {
        start("divtc=pass=" + pass + ":file=" + log);
        feed_with_doubles();
    }
    // These are the pictures of the second pass. expect_film() doesn't look at the ends, so the
    // count has to show that just 10 of the 50 were dropped.
    EXPECT_EQ(output.pictures.size(), size_t(length));
    expect_film();
    start("divtc=pass=2:file=" + log);
    // Pictures 0, 1, 2 and 2 are missing here. Taking the log from its top would put each drop
    // four pictures off.
    feed_with_doubles(3);  // not where the log begins
    expect_film();
    std::filesystem::remove(log);
}

TEST_F(fields, divtc_takes_blends_apart) {
    const std::string log = testing::TempDir() + "framediff" + std::to_string(getpid());
    // The last one needs the log of the one before it, whose own pictures aren't looked at.
    for (const std::string options : {"deghost=9", "pass=1", "pass=2:deghost=-9"}) {
        SCOPED_TRACE(options);
        start("divtc=" + options + ":file=" + log);
        for (int n = 0; n < length; n++) {
            // The mean of two neighbouring frames, with the plain number in the first column.
            // Where frame 1 has 40 and the blend 120, frame 2 must have been 2 * 120 - 40 = 200.
            const auto blend = [n](int, int x, int) { return x ? (bars(n - 1, x) + bars(n, x)) / 2 : n; };
            // Of four frames come five pictures: 0, 1, 1 with 2, 2 with 3, and 3. Frame 2 is found
            // only in blends and has to be worked out of them.
            if (n % 4 >= 2) feed(painted(w, h, IMGFMT_YV12, blend));
            if (n % 4 != 2) feed(frame(n, n));
        }
        if (options != "pass=1") expect_film();
    }
    std::filesystem::remove(log);
}

TEST_F(fields, filmdint_rebuilds_the_other_field_of_true_video_in_its_crop) {
    for (const int order : {top_first, bottom_first}) {
        start("filmdint=io=1:1/crop=100:100:3:3");
        // The left edge moves from 3 to the even 2 while the right one stays at 103, which leaves
        // 101 columns; it is the same downwards.
        EXPECT_EQ(std::pair(output.w, output.h), std::pair(101, 101));
        // The field that is first shows moment n and the other one n + 2, so the two never belong
        // together. Six pictures go in, the last with n = 20.
        for (int n = 0; n < 24; n += 4) feed(frame(n + 2 * (order != top_first), n + 2 * (order == top_first), order));
        ASSERT_EQ(output.pictures.size(), 6u);
        // Every row between the edges must show moment 20, that of the first field, so the later
        // field has been replaced. Column x of the crop is x + 2 of the picture.
        for (int y = 1; y < 100; y++)
            for (int x = 0; x < 101; x++)
                ASSERT_EQ(output.pictures.back().at(0, x, y), bars(20, x + 2)) << x << ", " << y << ", " << order;
    }
}

TEST(telecine_phases, change_once_across_a_still_scene) {
    // Five groups have their small difference in place 1, ten have no differences at all, and the
    // last five have it in place 3. The still ones fit any phase, so the change must fall among
    // them, once, at group 12.
    film_differences groups(5, {9, 0, 9, 9, 9});
    groups.resize(15, {});
    groups.resize(20, {9, 9, 9, 0, 9});
    numbers expected(12, 1);
    expected.resize(20, 3);
    EXPECT_EQ(find_phases(groups, false, 0.5), expected);
    EXPECT_TRUE(find_phases(film_differences(2), false, 0.5).empty());
}

TEST(field_statistics, count_a_changed_field) {
    plane_buffer old, now;
    old.resize(40, 32), now.resize(40, 32);
    // Only the odd rows change, by 21, so the even sums and those over time must stay 0.
    fill_plane(now.view().field(1), 21);
    // 32 samples that differ by 21 give 672. With fast=3 the sum is 640, as if they differed by
    // 20.
    for (const auto& [fast, sum] : {std::pair{0, 32 * 21}, {3, 32 * 20}}) {
        const frame_stats s = diff_fields({.fast = fast}, old.view(), now.view(), false);
        EXPECT_EQ(s.blocks, 9);
        EXPECT_EQ(s.sad.odd, 16 * sum);
        EXPECT_EQ(s.max.noise, sum);
        EXPECT_EQ(s.high.noise, 9);
        EXPECT_EQ(s.max.even + s.max.temp + s.interlaced_low, 0);
    }
}

TEST_F(fields, rows_are_moved) {
    // Seven rows test the odd one: field and fil leave out row 6, while il keeps it at the end and
    // moves only the three pairs before it.
    const std::pair<const char*, numbers> cases[] = {{"field", {0, 2, 4}},
                                                     {"field=1", {1, 3, 5}},
                                                     {"il=d", {0, 2, 4, 1, 3, 5, 6}},
                                                     {"il=i", {0, 3, 1, 4, 2, 5, 6}},
                                                     {"il=s", {1, 0, 3, 2, 5, 4, 6}},
                                                     {"il=ds", {1, 3, 5, 0, 2, 4, 6}},
                                                     {"fil", {0, 2, 4}},
                                                     {"fil,fil=i", {0, 1, 2, 3, 4, 5}}};
    for (const auto& [text, expected] : cases) {
        ASSERT_TRUE(open_text(text) && configure(30, 7, IMGFMT_YV12));
        // Each row is filled with its own number, so the output tells where it came from.
        feed(painted(
            30, 7, IMGFMT_YV12, [](int, int, int y) { return y; }, 34));
        numbers rows;
        for (int y = 0; y < output.h; y++) rows.push_back(output.pictures.at(0).at(0, 29, y));
        EXPECT_EQ(rows, expected) << text;
    }
}

TEST_F(fields, bad_arguments_are_refused) {
    // Only opening is tried, so the refusal has to come before any picture size is known.
    // /dev/null stands for a log with nothing in it.
    for (const char* text : {"filmdint=io=0:0", "filmdint=io=4:5", "filmdint=io=5", "filmdint=fast=1/", "detc=am=2",
                             "phase=x", "pullup=1:1:4:4:0:3", "divtc=x", "divtc=pass=2:file=/dev/null"})
        EXPECT_FALSE(open_text(text)) << text;
}

TEST_F(fields, other_modes_are_sturdy) {
    for (const char* text :
         {"pullup=0:0:0:0:0:1", "filmdint=crop=20:20:3:3/io=1:1", "divtc=deghost=9", "field=1", "fil=i", "il=is:ds"})
        expect_sturdy(text);
}

}  // namespace
