// Images for outputs that draw subtitles themselves.
#include "engine/subtitles/eosd.h"

#include <gtest/gtest.h>

#include <fstream>

#include "engine/control/engine.h"
#include "engine/subtitles/ass_bridge.h"
#include "engine/subtitles/options.h"

namespace {

int seen_changes;
// Stands in for a real source: it notes whether the sizes were reported as changed, and reports a
// change of its own, which must reach the list.
void look(eosd_source_t& source, const eosd_settings_t& settings, double) {
    seen_changes = settings.changed;
    source.changed = 1;
}

}  // namespace

TEST(Eosd, AsksItsSourcesInTheirOrder) {
    // Static, because the registered sources stay linked together after the test has ended.
    static eosd_source_t high(5, nullptr, nullptr), low(1, look, nullptr), newer(5, nullptr, nullptr);
    // Lower numbers come first, and of two equal ones the newer. Registering `low` a second time
    // must not put it in the list twice.
    for (eosd_source_t* source : {&high, &low, &newer, &low}) eosd_register(*source);
    eosd_image_list_t list;
    // Sets other sizes first, so that the next call is sure to be a change.
    eosd_configure({});
    eosd_configure({.w = 640, .h = 360});
    eosd_render_frame(0, &list);
    EXPECT_EQ(seen_changes, 1);
    // The flag passed in doesn't count; the sizes are compared with the ones before.
    eosd_configure({.w = 640, .h = 360, .changed = 1});
    eosd_render_frame(0, &list);
    EXPECT_EQ(seen_changes, 0) << "the same sizes";
    EXPECT_EQ(list.changed, 1);
    EXPECT_EQ(list.first_source, &low);
    EXPECT_EQ(low.next, &newer);
    EXPECT_EQ(newer.next, &high);
}

TEST(Eosd, LendsImagesFromOnePool) {
    static eosd_source_t source(0, nullptr, nullptr);
    while (eosd_image_t* image = eosd_image_alloc()) eosd_image_append(source, image);
    int count = 0;
    for (eosd_image_t** place = &source.images; *place; count++) place = &(*place)->next;
    EXPECT_EQ(count, 127);
    // Points to the link that holds the last image, since removal needs the link and not just the
    // image.
    eosd_image_t** before_last = &source.images;
    while ((*before_last)->next) before_last = &(*before_last)->next;
    eosd_image_remove(source, *before_last, before_last);
    // The pool was empty, so this can only be the image just given back.
    eosd_image_t* const again = eosd_image_alloc();
    eosd_image_append(source, again);
    EXPECT_EQ(*before_last, again) << "behind the others";
    eosd_image_remove_all(source);
    EXPECT_FALSE(source.images);
    // Shows that removing all images returned them to the pool.
    eosd_image_t* const one = eosd_image_alloc();
    ASSERT_TRUE(one);
    eosd_image_append(source, one);
    eosd_image_remove_all(source);
}

TEST(Eosd, DrawsTheSelectedSubtitles) {
    const std::string path = testing::TempDir() + "/drawn.srt";
    std::ofstream(path) << "1\n00:00:01,000 --> 00:00:02,000\nHello\n";
    ass_color = "FFFFFF00";
    eosd_ass_init();
    allow_engine_waits();
    const auto file = load_subtitle_file(path, 25, "");
    ASSERT_TRUE(file);
    // The shift of 10 s moves the subtitle from 1 to 2 s to 11 to 12 s.
    use_subtitles(file, nullptr, 10);
    eosd_configure({.w = 640, .h = 360, .srcw = 640, .srch = 360});
    const auto images = [](double seconds) {
        eosd_image_list_t list;
        eosd_render_frame(seconds, &list);
        int count = 0;
        for (const eosd_source_t* source = list.first_source; source; source = source->next)
            for (const eosd_image_t* image = source->images; image; image = image->next) {
                EXPECT_GT(image->dst_y, 180) << "at the bottom";
                EXPECT_LE(image->dst_y + image->h, 360);
                count++;
            }
        return count;
    };
    EXPECT_EQ(images(10.5), 0);
    EXPECT_GT(images(11.5), 0);
    EXPECT_EQ(images(12.5), 0);
    // Going back in time has to bring the images back.
    EXPECT_GT(images(11.5), 0);
    eosd_uninit();
    use_subtitles(nullptr, nullptr, 0);
    // The same time that had images before now has none.
    EXPECT_EQ(images(11.5), 0);
}
