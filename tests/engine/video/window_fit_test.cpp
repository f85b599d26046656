/*
 * Checks where a window is put, how large it becomes, and which video driver is taken. The
 * geometry text, its two flags and the saved film and screen sizes are globals, so they have to be
 * set before place_window() or fit_display_size() is called. The tests put the text and the flags
 * back afterwards, because later ones in the same program would see them.
 */
#include "engine/video/output/window_fit.h"

#include <gtest/gtest.h>

#include "engine/video/video_out.h"

namespace {

TEST(window, has_the_place_and_size_that_the_user_gives) {
    // What the text doesn't mention keeps its value from the call: 1, 2, 320, 240. A minus counts
    // from the far edge, 768 - 480 - 20 = 268, and a percentage is a share of the free room, (1024
    // - 320) / 2 = 352.
    struct {
        const char* text;
        int x, y, w, h;
    } cases[] = {{"", 1, 2, 320, 240},
                 {"640x480+10-20", 10, 268, 640, 480},
                 {"640x480", 1, 2, 640, 480},
                 {"-10+20", 694, 20, 320, 240},
                 {"50%:50%", 352, 264, 320, 240},
                 {"5:100%", 5, 528, 320, 240},
                 {"100%:7", 704, 7, 320, 240},
                 {"5:7", 5, 7, 320, 240},
                 {"50%", 352, 2, 320, 240},
                 {"9", 9, 2, 320, 240}};
    for (const auto& c : cases) {
        int x = 1, y = 2, w = 320, h = 240;
        vo_geometry = c.text;
        EXPECT_TRUE(place_window(&x, &y, &w, &h, 1024, 768)) << c.text;
        EXPECT_EQ(std::vector({x, y, w, h}), std::vector({c.x, c.y, c.w, c.h})) << c.text;
    }
    int w = 320, h = 240;
    for (const char* text : {"left", "640x", "5:7:9"}) {
        vo_geometry = text;
        EXPECT_FALSE(place_window(nullptr, nullptr, &w, &h, 1024, 768)) << text;
    }
    vo_geometry.clear();
    geometry_wh_changed = geometry_xy_changed = false;
}

TEST(window, fits_the_screen_in_the_films_shape) {
    aspect_save_orig(720, 576);
    aspect_save_prescale(1024, 576);
    aspect_save_screenres(1600, 1200);
    int w = 0, h = 0;
    // 1024x576 is 16:9, so the full width of 1600 needs 900 lines, which the screen has.
    fit_display_size(&w, &h, A_ZOOM);
    EXPECT_EQ(w, 1600);
    EXPECT_EQ(h, 900);
    // Now the height is the limit: 400 * 16 / 9 is about 711. The square original size must not
    // matter, as the shape comes from the prescaled one.
    aspect_save_screenres(1000, 400);
    aspect_save_orig(100, 100);
    fit_display_size(&w, &h, A_ZOOM);
    EXPECT_EQ(h, 400);
    EXPECT_NEAR(w, 711, 1);
    geometry_wh_changed = true;
    fit_display_size(&w, &h, A_NOZOOM);
    EXPECT_EQ(h, 400);
    geometry_wh_changed = false;
}

TEST(video_output, is_chosen_by_its_name_or_else_the_first) {
    // An empty list, or an empty name at the end of one, falls back on the first driver. Without
    // that, names that fit no driver give nullptr.
    const vo_functions_t* const device = video_out_drivers[0];
    EXPECT_EQ(init_best_video_out({}), device);
    EXPECT_EQ(init_best_video_out({"null"}), device);
    EXPECT_EQ(init_best_video_out({"null:options"}), nullptr);
    EXPECT_EQ(init_best_video_out({"pgm"}), nullptr);
    EXPECT_EQ(init_best_video_out({"none such", ""}), device);
}

}  // namespace
