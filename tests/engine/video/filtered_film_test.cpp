// Whole films through the player, with filters and options that bear on their pictures.
#include <gtest/gtest.h>

#include "engine/base/globals.h"
#include "engine/codecs/dec_video.h"
#include "engine/control/engine.h"
#include "engine/video/comb_mender.h"
#include "engine/video/vf.h"
#include "tests/support/engine_bridge.h"

namespace {

struct played {
    int failed, pictures;
    double step;  // from picture to picture
};

// Runs the whole player on one film. The options it parses land in globals, so those that these
// tests set are put back afterwards, or they would leak into the next run. The step is the time
// between first and last picture divided by the gaps, one fewer than the pictures, so it needs at
// least two of them.
played play(std::vector<std::string> arguments, const std::string& film = "h264.mp4") {
    reset_bridge();
    arguments.push_back(VESMIRA_MEDIA "/" + film);
    fast_mode = true;
    const int failed = tovarin_main(arguments);
    fast_mode = false;
    force_fps = 0;
    vf_settings.clear();
    video_codec_list.clear();
    return with_bridge([&](engine_bridge& seen) {
        return played{failed, seen.pictures_shown, (seen.last_pts - seen.first_pts) / (seen.pictures_shown - 1)};
    });
}

TEST(filtered_film, plays_at_a_forced_rate) {
    EXPECT_NEAR(play({"-fps", "50"}).step, 0.02, 1e-6);
    EXPECT_NEAR(play({"-fps", "12.5"}).step, 0.08, 1e-6);
}

TEST(filtered_film, plays_without_a_filter_that_refuses_it_but_fails_without_any_chain) {
    // This scale opens but refuses its size, so it has to be taken out for the film to play. The
    // count is compared with a run without options, then serves as the measure for the other
    // refusing filters.
    const played without = play({"-vf", "scale=-2:-2"});
    EXPECT_FALSE(without.failed);
    EXPECT_EQ(without.pictures, play({}).pictures);
    for (const char* refusing : {"lavc", "scale=20000:2", "tile=60:1", "format=argb"})
        EXPECT_EQ(play({"-vf", refusing}).pictures, without.pictures) << refusing;
    // No filter is named here, so taking one out can't rescue the run.
    EXPECT_TRUE(play({"-vc", "+mpegpes"}).failed);
}

TEST(filtered_film, converts_what_a_filter_gives_and_the_next_one_refuses) {
    const int pictures = play({}).pictures;
    for (const char* filters : {"format=yuy2", "2xsai", "palette", "format=rgb24,format=yuy2,hqdn3d,rgbtest"})
        EXPECT_EQ(play({"-vf", filters}).pictures, pictures) << filters;
    EXPECT_EQ(play({"-vf", "format=yuy2"}, "portrait.mp4").pictures, play({}, "portrait.mp4").pictures);
}

TEST(filtered_film, tells_post_processors_how_coarsely_it_was_coded) {
    // Each picture overwrites row, so what is returned is the bottom luma row of the last one
    // shown. The filter softskip leaves pictures as they are, so a row that differs under pp7
    // shows that pp7 had coding numbers to work with.
    const auto last_row = [](const char* filter, const char* film) {
        std::vector<uint8_t> row;
        picture_listener = [&](const shown_picture& picture) {
            const uint8_t* const start = picture.planes[0] + (picture.height - 1) * picture.strides[0];
            row.assign(start, start + picture.width);
        };
        play({"-vf", filter}, film);
        // The listener refers to the local row, so it must be gone before this returns.
        picture_listener = {};
        return row;
    };
    // VP9's numbers are on a scale of their own.
    for (const auto& [film, tells] : {std::pair{"h264.mp4", true}, {"h264_10bit.mkv", true}, {"vp9.webm", false}})
        EXPECT_EQ(last_row("pp7", film) != last_row("softskip", film), tells) << film;
}

#if __has_include(<libpostproc/postprocess.h>)
TEST(filtered_film, has_a_quality_without_a_filter_for_it) {
    testing::internal::CaptureStdout();
    EXPECT_FALSE(play({"-autoq", "4"}).failed);
    // play doesn't put this option back, so it is done here for the tests that follow.
    auto_quality = 0;
    EXPECT_NE(testing::internal::GetCapturedStdout().find("setting quality to 4."), std::string::npos);
}
#endif

// Upright stripes, which only combs make uneven. The second film just says that it is interlaced.
TEST(filtered_film, loses_its_combs_unless_the_user_names_filters) {
    const std::string path = testing::TempDir() + "/stripes.ts";
    // Returns how many pixels differ sharply from the one above, and the luma bytes that were
    // compared, so that two runs can be checked for being identical.
    const auto play_with = [&](bool mends, const std::vector<std::string>& options) {
        int uneven = 0;
        std::vector<uint8_t> bytes;
        picture_listener = [&](const shown_picture& picture) {
            // Starts at the second row because each row is compared with the one above it.
            for (int y = 1; y < picture.height; y++) {
                const uint8_t* const row = picture.planes[0] + y * picture.strides[0];
                // The stripes are 50 and 200, so a comb makes a step of about 150, while small
                // coding errors stay below 40.
                for (int x = 0; x < picture.width; x++) uneven += std::abs(row[x] - row[x - picture.strides[0]]) > 40;
                bytes.insert(bytes.end(), row, row + picture.width);
            }
        };
        std::vector<std::string> arguments = options;
        arguments.push_back(mends ? "-nocombs" : "-combs");
        arguments.push_back(path);
        fast_mode = true;
        EXPECT_EQ(tovarin_main(arguments), 0);
        fast_mode = false;
        // Undoes the comb option of this run; the listener is cleared below because it refers to
        // locals.
        shows_combs = 1;
        vf_settings.clear();
        picture_listener = {};
        return std::pair(uneven, bytes);
    };
    for (const bool is_interlaced : {true, false}) {
        // Joins two moments into the alternate rows of one picture. Without the low-pass the rows
        // keep their sharp difference, which is what makes the combs.
        const std::string fields = is_interlaced ? ",interlace=lowpass=0" : "";
        // Stripes 40 wide move 5 columns per picture, so the two fields of an interlaced picture
        // disagree in 5 columns at each edge. Both films are coded with the interlaced flags, so
        // the flags alone can't tell them apart.
        const std::string make =
            "ffmpeg -nostdin -v error -y -f lavfi -i \"nullsrc=s=160x96:r=50:d=0.4,"
            "geq=lum='if(lt(mod(X+5*N,80),40),200,50)':cb=128:cr=128" +
            fields + "\" -c:v mpeg2video -q:v 1 -flags +ildct+ilme " + path;
        ASSERT_EQ(std::system(make.c_str()), 0);
        const auto as_it_is = play_with(false, {}), mended = play_with(true, {});
        EXPECT_EQ(as_it_is.first > 0, is_interlaced);
        EXPECT_EQ(mended.first, 0);
        // Mending must change the combed film and leave the other one identical byte for byte.
        EXPECT_EQ(mended == as_it_is, !is_interlaced);
        // Naming even a filter that changes nothing turns the mending off, although -nocombs is
        // given.
        EXPECT_EQ(play_with(true, {"-vf", "softskip"}), as_it_is);
    }
}

}  // namespace
