// Whole films through the player, with filters and options that bear on their pictures.
#include <gtest/gtest.h>

#include "engine/base/globals.h"
#include "engine/codecs/dec_video.h"
#include "engine/control/engine.h"
#include "engine/video/vf.h"
#include "tests/support/engine_bridge.h"

namespace {

struct played {
    int failed, pictures;
    double step;  // from picture to picture
};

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
    const played without = play({"-vf", "scale=-2:-2"});
    EXPECT_FALSE(without.failed);
    EXPECT_EQ(without.pictures, play({}).pictures);
    for (const char* refusing : {"lavc", "scale=20000:2", "tile=60:1", "format=argb"})
        EXPECT_EQ(play({"-vf", refusing}).pictures, without.pictures) << refusing;
    EXPECT_TRUE(play({"-vc", "+mpegpes"}).failed);
}

TEST(filtered_film, converts_what_a_filter_gives_and_the_next_one_refuses) {
    const int pictures = play({}).pictures;
    for (const char* filters : {"format=yuy2", "2xsai", "palette", "format=rgb24,format=yuy2,hqdn3d,rgbtest"})
        EXPECT_EQ(play({"-vf", filters}).pictures, pictures) << filters;
    EXPECT_EQ(play({"-vf", "format=yuy2"}, "portrait.mp4").pictures, play({}, "portrait.mp4").pictures);
}

TEST(filtered_film, tells_post_processors_how_coarsely_it_was_coded) {
    const auto last_row = [](const char* filter, const char* film) {
        std::vector<uint8_t> row;
        picture_listener = [&](const shown_picture& picture) {
            const uint8_t* const start = picture.planes[0] + (picture.height - 1) * picture.strides[0];
            row.assign(start, start + picture.width);
        };
        play({"-vf", filter}, film);
        picture_listener = {};
        return row;
    };
    // VP9's numbers are on a scale of their own.
    for (const auto& [film, tells] : {std::pair{"h264.mp4", true}, {"h264_10bit.mkv", true}, {"vp9.webm", false}})
        EXPECT_EQ(last_row("pp7", film) != last_row("softskip", film), tells) << film;
}

}  // namespace
