/*
 * Sends small made pictures through filters and compares what reaches a test output. In the tests
 * built on chain, filters open in front of head, so the one opened last gets pictures first.
 * Configuring comes before pictures, since it settles sizes and formats and may put in converters;
 * the results are then read from the output's fields, its stored pictures, or a look callback that
 * sees a picture as it is shown. Loops that try several filters take the old one out before
 * opening the next. The last two tests need no chain and check picture shapes and format
 * translation.
 */
#include <gtest/gtest.h>

#include "engine/base/ffmpeg.h"
#include "engine/base/globals.h"
#include "engine/base/load_record.h"
#include "engine/codecs/dec_video.h"
#include "engine/subtitles/options.h"
#include "engine/video/vf.h"
#include "tests/support/filter_chain.h"

namespace {

TEST_F(chain, puts_a_converter_where_formats_differ_and_only_there) {
    open("mirror");
    ASSERT_TRUE(configure(64, 48, IMGFMT_YV12));
    EXPECT_EQ(names(), "mirror vo ");
    // mirror takes this format but the output doesn't, so the converter goes between them and the
    // output still gets YV12.
    ASSERT_TRUE(configure(64, 48, IMGFMT_BGR24));
    EXPECT_EQ(names(), "mirror scale vo ");
    EXPECT_EQ(output.format, uint32_t(IMGFMT_YV12));
    // With nothing left to convert to, configuring has to fail without piling up a second
    // converter.
    output.accepted.clear();
    EXPECT_FALSE(configure(64, 48, IMGFMT_BGR24));
    EXPECT_EQ(names(), "mirror scale vo ");
}

TEST_F(chain, converts_to_what_loses_least) {
    // The choice keeps the colour resolution first: 4:2:0 goes to YV12, 4:2:2 to 422P, and BGR24,
    // with a colour for each pixel, to 444P. Only depth is given up, as with 420P10. BGR1 is on
    // offer as a poor choice that no case should take.
    output.accepted = {IMGFMT_444P, IMGFMT_YV12, IMGFMT_422P, IMGFMT_BGR1};
    const std::pair<uint32_t, uint32_t> cases[] = {{IMGFMT_420P10, IMGFMT_YV12}, {IMGFMT_422P10, IMGFMT_422P},
                                                   {IMGFMT_444P16, IMGFMT_444P}, {IMGFMT_YUY2, IMGFMT_422P},
                                                   {IMGFMT_NV12, IMGFMT_YV12},   {IMGFMT_BGR24, IMGFMT_444P},
                                                   {IMGFMT_444P, IMGFMT_444P}};
    open("scale");
    for (const auto& [from, to] : cases) {
        ASSERT_TRUE(configure(321, 241, from));
        EXPECT_EQ(output.format, to) << vo_format_name(from);
        EXPECT_EQ(output.w, 321);
    }

    // A filter that can give several formats asks for the one to give.
    const uint32_t wanted[] = {IMGFMT_BGR24, IMGFMT_422P, 0}, others[] = {IMGFMT_BGR24, IMGFMT_RGB24, 0};
    // exchange moves head on to the next filter and hands back the old one, so head doesn't point
    // at a filter that is gone.
    vf_uninit_filter(std::exchange(head, head->next));
    // The output takes 422P itself, so that is chosen over BGR24, although it comes later in the
    // list, and no converter is needed.
    EXPECT_EQ(vf_match_csp(&head, wanted, 0), uint32_t(IMGFMT_422P));
    EXPECT_EQ(names(), "vo ");
    // The output takes neither of these, so the preferred format in the last argument is returned
    // and a converter is put in front.
    EXPECT_EQ(vf_match_csp(&head, others, IMGFMT_RGB24), uint32_t(IMGFMT_RGB24));
    EXPECT_EQ(names(), "scale vo ");
}

TEST_F(chain, keeps_the_order_of_the_users_filters_and_skips_unknown_ones) {
    vf_settings = {{"flip", {}}, {"no such filter", {}}, {"expand", {{"w", "80"}}}};
    head = append_filters(head);
    vf_settings.clear();
    EXPECT_EQ(names(), "flip expand vo ");
    // The output's name can't be used to open a filter.
    EXPECT_FALSE(vf_open_filter(head, "vo"));
}

TEST_F(chain, scales_to_the_size_that_was_asked_for_whatever_came_before) {
    // The -3 row keeps the ratio of the film, 240 * 640 / 480 = 320, and the -10 row that of the
    // display, 360 * 1024 / 576 = 640. Zeros take the display size, and 321x241 grows to even
    // sides. An expected width of 0 means that configuring must fail.
    struct {
        const char *w, *h;
        int d_w, d_h, out_w, out_h;
    } cases[] = {{"-1", "-1", 640, 480, 640, 480},    {"-3", "240", 640, 480, 320, 240},
                 {"-10", "360", 1024, 576, 640, 360}, {"0", "0", 800, 480, 800, 480},
                 {"321", "241", 640, 480, 322, 242},  {"-4", "100", 640, 480, 0, 0},
                 {"-2", "-2", 640, 480, 0, 0}};
    for (const auto& c : cases) {
        open("scale", {{"w", c.w}, {"h", c.h}});
        // The second round shows that the size worked out for one film doesn't replace the request
        // it came from.
        for (int time = 0; time < 2; time++) {
            ASSERT_EQ(configure(640, 480, IMGFMT_YV12, c.d_w, c.d_h), c.out_w > 0) << c.w;
            if (!c.out_w) continue;
            EXPECT_EQ(output.w, c.out_w) << c.w;
            EXPECT_EQ(output.h, c.out_h) << c.h;
            configure(320, 100, IMGFMT_YV12);  // the film changes, and changes back
        }
        vf_uninit_filter(std::exchange(head, head->next));
    }
}

TEST_F(chain, scales_to_rgb_up_to_the_last_column_and_as_bright_as_was_asked) {
    output.accepted = {IMGFMT_RGB24};
    open("scale");
    ASSERT_TRUE(configure(66, 8, IMGFMT_YV12));
    vf_equalizer_t brighter{"brightness", 20};
    ASSERT_EQ(head->control(*head, VFCTRL_SET_EQUALIZER, &brighter), CONTROL_TRUE);
    mp_image_t& grey = painted(
        66, 8, IMGFMT_YV12, [](int, int, int) { return 128; }, 32);
    grey.color_space = AVCOL_SPC_BT709;
    ASSERT_EQ(feed(grey), 1);
    // The first index is in bytes, three to a pixel, so column 65 starts at byte 195. Luma 128
    // would come out near (128 - 16) * 255 / 219 = 130 by itself, so more than 150 shows that the
    // brightness was applied up to the edge.
    for (const int x : {0, 65}) EXPECT_GT(output.pictures[0].at(0, 3 * x, 3), 150) << x;

    // Where it couldn't change anything, it leaves the request to the filters behind it.
    output.accepted = {IMGFMT_YV12};
    ASSERT_TRUE(configure(66, 8, IMGFMT_YUY2));
    EXPECT_NE(head->control(*head, VFCTRL_SET_EQUALIZER, &brighter), CONTROL_TRUE);
}

TEST_F(chain, leaves_room_for_subtitles_and_keeps_them_out_of_the_picture) {
    ass_top_margin = 20, ass_bottom_margin = 30;
    open("ass", {{"auto", "1"}});
    ASSERT_TRUE(configure(640, 360, IMGFMT_YV12, 1280, 720));
    // Margins are globals, so they are cleared for other tests. The picture below must still have
    // its room, so the filter goes by the values it was configured with.
    ass_top_margin = ass_bottom_margin = 0;
    EXPECT_EQ(output.h, 410);
    // The display height grows in the same proportion as the picture: 720 * 410 / 360 = 820.
    EXPECT_EQ(output.d_h, 820);
    mp_image_t& mpi = picture(640, 360, IMGFMT_YV12);
    output.look = [&](const mp_image_t& shown) {
        // The film starts at row 20, below the top margin. Rows 19 and 380 are the border rows
        // that touch it, since 20 + 360 = 380.
        EXPECT_EQ(memcmp(shown.planes[0] + 20 * shown.stride[0], mpi.planes[0], 640), 0);
        EXPECT_EQ(shown.planes[0][19 * shown.stride[0]], 0);
        EXPECT_EQ(shown.planes[0][380 * shown.stride[0]], 0);
    };
    EXPECT_EQ(head->put_image(*head, mpi, 0), 1);
    EXPECT_EQ(head->control(*head, VFCTRL_DRAW_EOSD, nullptr), CONTROL_TRUE);
    EXPECT_FALSE(head->query_format(*head, IMGFMT_YUY2));

    output.answer |= VFCAP_EOSD;
    // The changed answer is tried on an output of its own, which has to be freed here because it
    // isn't part of the chain at head.
    vf_instance_t* const out = vf_open_output(test_output);
    EXPECT_FALSE(vf_open_filter(out, "ass", {{"auto", "1"}})) << "this output draws them";
    vf_uninit_filter_chain(out);
}

TEST_F(chain, expands_to_a_black_border) {
    // A negative size adds to the film's, so -20 makes 740 of 720 and centres it at 10. Rounding
    // to 16 turns 572 into 576. An x of 3 becomes 2, as chroma has half the columns. An aspect of
    // 1.5 gives 576 * 1.5 = 864, with (864 - 720) / 2 = 72 at the left.
    struct {
        vf_args_t args;
        int w, h, out_w, out_h, x, y;
    } cases[] = {{{}, 720, 576, 720, 576, 0, 0},
                 {{{"w", "-20"}}, 720, 576, 740, 576, 10, 0},
                 {{{"round", "16"}}, 720, 572, 720, 576, 0, 2},
                 {{{"w", "740"}, {"x", "3"}}, 720, 576, 740, 576, 2, 0},
                 {{{"w", "-20"}, {"h", "-20"}}, 321, 241, 341, 261, 10, 10},
                 {{{"aspect", "1.5"}}, 720, 576, 864, 576, 72, 0}};
    for (const auto& c : cases) {
        open("expand", c.args);
        ASSERT_TRUE(configure(c.w, c.h, IMGFMT_YV12));
        EXPECT_EQ(output.w, c.out_w);
        EXPECT_EQ(output.h, c.out_h);
        mp_image_t& mpi = picture(c.w, c.h, IMGFMT_YV12);
        // Counts the calls, since the checks inside the callback would prove nothing if it didn't
        // run.
        int looked = 0;
        output.look = [&](const mp_image_t& shown) {
            looked++;
            for (int y = 0; y < c.out_h; y++)
                for (int x = 0; x < c.out_w; x++) {
                    const int from_x = x - c.x, from_y = y - c.y;
                    const bool inside = from_x >= 0 && from_y >= 0 && from_x < c.w && from_y < c.h;
                    ASSERT_EQ(shown.planes[0][y * shown.stride[0] + x],
                              inside ? mpi.planes[0][from_y * mpi.stride[0] + from_x] : 0)
                        << x << ", " << y;
                }
            // Chroma is halved both ways, so the film's first sample belongs at half the luma
            // offset.
            EXPECT_EQ(shown.planes[1][c.y / 2 * shown.stride[1] + c.x / 2], mpi.planes[1][0]);
            memset(shown.planes[0], 99, size_t(shown.stride[0]) * size_t(c.out_h));  // the next one goes there too
        };
        // The first round leaves 99 all over the picture, so a border that was blackened only once
        // would fail in the second.
        for (int time = 0; time < 2; time++) EXPECT_EQ(head->put_image(*head, mpi, 0), 1);
        EXPECT_EQ(looked, 2);
        vf_uninit_filter(std::exchange(head, head->next));
    }
}

TEST_F(chain, converts_into_a_larger_picture_without_touching_its_border) {
    open("expand", {{"w", "400"}});
    open("scale");
    for (const uint32_t fmt : {IMGFMT_422P, IMGFMT_NV12}) {
        ASSERT_TRUE(configure(322, 8, fmt));
        ASSERT_EQ(feed(picture(322, 8, fmt)), 1);
        // The film is centred at (400 - 322) / 2 = 39, made even as 38, and ends before 38 + 322 =
        // 360. So 37 and 360 are the border columns next to it, and 373 catches writes that run on
        // further.
        for (const int x : {37, 360, 373}) EXPECT_EQ(output.pictures.back().at(0, x, 3), 0) << x;
    }
}

TEST_F(chain, flips_without_moving_a_pixel) {
    open("flip");
    // Flipping hands on a negative stride, so the output has to say that it takes strides as they
    // come before the chain is configured.
    output.answer |= VFCAP_ACCEPT_STRIDE;
    ASSERT_TRUE(configure(32, 16, IMGFMT_YV12));
    EXPECT_EQ(names(), "flip vo ");
    mp_image_t& mpi = picture(32, 16, IMGFMT_YV12);
    output.look = [&](const mp_image_t& shown) {
        // The picture starts at its last row and is read upwards: row 15 of 16 in luma, row 7 of 8
        // in chroma.
        EXPECT_EQ(shown.planes[0], mpi.planes[0] + 15 * mpi.stride[0]);
        EXPECT_EQ(shown.planes[2], mpi.planes[2] + 7 * mpi.stride[2]);
        EXPECT_EQ(shown.stride[1], -mpi.stride[1]);
        EXPECT_EQ(shown.memory, mpi.memory);
    };
    EXPECT_EQ(head->put_image(*head, mpi, 0), 1);
    // The output's picture shared this memory while it was shown; a count of 1 means that the
    // chain has let go of it again.
    EXPECT_EQ(mpi.memory.use_count(), 1);
    EXPECT_TRUE(configure(20000, 16, IMGFMT_YV12)) << "larger than filters can make, but it makes none";
}

TEST_F(chain, mirrors_by_name_or_while_the_screen_wants_it) {
    output.accepted = {IMGFMT_YUY2, IMGFMT_420P10, IMGFMT_YV12, IMGFMT_BGR24};
    // YUY2 swaps its luma bytes but leaves each pair's two chroma bytes in their order, so 4 5 6 7
    // becomes 6 5 4 7. Samples of 10 bits move as pairs of bytes, and BGR24 pixels as threes.
    struct {
        uint32_t fmt;
        std::vector<uint8_t> row, mirrored;
    } cases[] = {{IMGFMT_YUY2, {0, 1, 2, 3, 4, 5, 6, 7}, {6, 5, 4, 7, 2, 1, 0, 3}},
                 {IMGFMT_YV12, {0, 1, 2, 3}, {3, 2, 1, 0}},
                 {IMGFMT_420P10, {0, 1, 2, 3, 4, 5, 6, 7}, {6, 7, 4, 5, 2, 3, 0, 1}},
                 {IMGFMT_BGR24, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}, {9, 10, 11, 6, 7, 8, 3, 4, 5, 0, 1, 2}}};
    for (const bool follows_screen : {true, false}) {
        ASSERT_TRUE(open_text(follows_screen ? "mirror=auto=1" : "mirror"));
        for (const auto& c : cases) {
            ASSERT_TRUE(configure(4, 2, c.fmt));
            mp_image_t& mpi = picture(4, 2, c.fmt);
            for (const int wanted : {1, 0}) {
                // Changes between pictures without configuring again, so the filter has to look at
                // it for each picture. Ending with 0 leaves it off for other tests.
                load.is_mirrored = wanted;
                output.look = [&](const mp_image_t& shown) {
                    EXPECT_EQ(std::vector(shown.planes[0], shown.planes[0] + c.row.size()),
                              wanted || !follows_screen ? c.mirrored : c.row);
                };
                EXPECT_EQ(head->put_image(*head, mpi, 0), 1);
            }
        }
    }
}

TEST_F(chain, turns_every_pixel_of_every_size) {
    output.accepted = {IMGFMT_YV12, IMGFMT_BGR24};
    for (const uint32_t fmt : {IMGFMT_YV12, IMGFMT_BGR24})
        for (const auto& [w, h] : {std::pair(2, 1), std::pair(100, 75), std::pair(77, 130)})
            for (int direction = 0; direction < 4; direction++) {
                open("rotate", {{"_oldargs_", std::to_string(direction)}});
                ASSERT_TRUE(configure(w, h, fmt));
                // A quarter turn swaps the sides, so the output is as wide as the film is high.
                ASSERT_EQ(output.w, h);
                mp_image_t& mpi = picture(w, h, fmt);
                const int bytes = fmt == IMGFMT_YV12 ? 1 : 3;
                output.look = [&](const mp_image_t& shown) {
                    for (int y = 0; y < w; y++)
                        for (int x = 0; x < h; x++) {
                            // Bit 1 reads the film's columns backwards and bit 0 its rows. With
                            // direction 1 and 100x75, the top left pixel comes from column 0, row
                            // 74, which is a turn clockwise.
                            const int from_x = direction & 2 ? w - 1 - y : y, from_y = direction & 1 ? h - 1 - x : x;
                            ASSERT_EQ(shown.planes[0][y * shown.stride[0] + x * bytes],
                                      mpi.planes[0][from_y * mpi.stride[0] + from_x * bytes])
                                << direction << ": " << x << ", " << y;
                        }
                };
                EXPECT_EQ(head->put_image(*head, mpi, 0), 1);
                vf_uninit_filter(std::exchange(head, head->next));
            }
}

TEST_F(chain, gives_palettes_their_colours) {
    output.accepted = {IMGFMT_BGR24};
    open("palette");
    ASSERT_TRUE(configure(2, 1, IMGFMT_BGR8));
    mp_image_t& mpi = picture(2, 1, IMGFMT_BGR8);
    mpi.planes[0][0] = 3, mpi.planes[0][1] = 200;
    uint32_t palette[256] = {};
    // Entries hold red, green and blue from high to low, while BGR24 stores blue first, so
    // 0xFF102030 comes out as 30 20 10.
    palette[3] = 0xFF102030, palette[200] = 0xFF405060;
    std::vector<uint8_t> expected = {0x30, 0x20, 0x10, 0x60, 0x50, 0x40};
    output.look = [&](const mp_image_t& shown) {
        EXPECT_EQ(std::vector(shown.planes[0], shown.planes[0] + 6), expected);
    };
    // The palette travels as the second plane. Without one, an index is itself the brightness, as
    // the second half expects.
    mpi.planes[1] = reinterpret_cast<uint8_t*>(palette);
    EXPECT_EQ(head->put_image(*head, mpi, 0), 1);
    mpi.planes[1] = nullptr;  // grey
    expected = {3, 3, 3, 200, 200, 200};
    EXPECT_EQ(head->put_image(*head, mpi, 0), 1);
}

TEST_F(chain, lends_pictures_from_its_pools) {
    open("expand");  // looks at pictures, so it owns some
    open("flip");
    ASSERT_TRUE(configure(100, 40, IMGFMT_YV12));
    vf_instance_t& owner = *head->next;
    // Fills the whole plane with ones, which would run over the end if planes were too small for
    // the size asked for, and gives the last part of the test known contents.
    const auto get = [&](int type, unsigned flags, int w = 100, int h = 40, uint32_t fmt = IMGFMT_YV12) {
        mp_image_t* const mpi = vf_get_image(&owner, fmt, type, flags, w, h);
        if (mpi && mpi->planes[0]) memset(mpi->planes[0], 1, size_t(mpi->stride[0]) * size_t(h));
        return mpi;
    };
    mp_image_t* const first = get(MP_IMGTYPE_IP, 0);
    mp_image_t* const second = get(MP_IMGTYPE_IP, 0);
    EXPECT_NE(first, second);
    // IP pictures take turns between two, so the third request gets the first again.
    EXPECT_EQ(get(MP_IMGTYPE_IP, 0), first);
    mp_image_t* const temporary = get(MP_IMGTYPE_IPB, 0);
    EXPECT_EQ(get(MP_IMGTYPE_TEMP, 0), temporary);
    for (int i = 0; i < 50; i++) EXPECT_EQ(get(MP_IMGTYPE_NUMBERED, 0)->number, i);
    // The pool has 50 numbered pictures, and all are in use by now.
    EXPECT_FALSE(get(MP_IMGTYPE_NUMBERED, 0));
    EXPECT_FALSE(get(MP_IMGTYPE_NUMBERED | 51 << 16, 0));
    // The upper 16 bits ask for a certain picture, counted from 1, so 1 means number 0 and the 51
    // above lies past the end.
    EXPECT_EQ(get(MP_IMGTYPE_NUMBERED | 1 << 16, 0)->number, 0);

    // A film that changes gets planes that fit.
    EXPECT_EQ(get(MP_IMGTYPE_TEMP, MP_IMGFLAG_ACCEPT_ALIGNED_STRIDE)->width, 128);
    get(MP_IMGTYPE_TEMP, 0, 50, 20);
    get(MP_IMGTYPE_TEMP, 0, 200, 100);
    // Two bytes for each of 200 samples make a row of 400.
    EXPECT_EQ(get(MP_IMGTYPE_TEMP, 0, 200, 100, IMGFMT_420P10)->stride[0], 400);
    EXPECT_FALSE(get(MP_IMGTYPE_TEMP, 0, 20000, 100));

    // What the screen holds stays as it is.
    mp_image_t* const shown = get(MP_IMGTYPE_TEMP, 0);
    // This second share of the memory stands for a screen that still shows the picture.
    const auto held = shown->memory;
    const uint8_t* const plane = shown->planes[0];
    // Asks directly, because get would fill the plane with ones and hide whether the old contents
    // were carried over.
    mp_image_t* const next = vf_get_image(&owner, IMGFMT_YV12, MP_IMGTYPE_TEMP, 0, 100, 40);
    EXPECT_NE(next->planes[0], plane);
    // The pool has to use other planes while the old ones are held, yet the last column still has
    // its value from before.
    EXPECT_EQ(next->planes[0][99], 1);
    memset(next->planes[0], 2, 100);
    EXPECT_EQ(plane[0], 1);
}

TEST(picture, has_the_shape_of_its_format) {
    // The size is odd so that rounding shows: 641 columns need 321 chroma samples, and NV12, with
    // both kinds in one row, needs 642. Samples of 10 bits take two bytes, which doubles 12 bits
    // per pixel to 24. MPEGPES has no planes, so allocating must fail for it.
    struct {
        uint32_t fmt;
        int bpp, planes, chroma_w, chroma_h;
        unsigned flags;
    } cases[] = {
        {IMGFMT_YV12, 12, 3, 321, 241, MP_IMGFLAG_YUV | MP_IMGFLAG_PLANAR},
        {IMGFMT_I420, 12, 3, 321, 241, MP_IMGFLAG_YUV | MP_IMGFLAG_PLANAR | MP_IMGFLAG_SWAPPED},
        {IMGFMT_NV12, 12, 2, 642, 241, MP_IMGFLAG_YUV | MP_IMGFLAG_PLANAR | MP_IMGFLAG_SWAPPED},
        {IMGFMT_420P10, 24, 3, 321, 241, MP_IMGFLAG_YUV | MP_IMGFLAG_PLANAR},
        {IMGFMT_GBR24P, 24, 3, 641, 481, MP_IMGFLAG_PLANAR},
        {IMGFMT_YUY2, 16, 1, 0, 0, MP_IMGFLAG_YUV},
        {IMGFMT_Y800, 8, 1, 0, 0, MP_IMGFLAG_YUV},
        {IMGFMT_BGR24, 24, 1, 0, 0, MP_IMGFLAG_SWAPPED},
        {IMGFMT_RGB4, 4, 1, 0, 0, 0},
        {IMGFMT_RGB4_CHAR, 8, 1, 0, 0, 0},
        {IMGFMT_RGB15, 16, 1, 0, 0, 0},
        {IMGFMT_MPEGPES, 0, 0, 0, 0, 0},
    };
    for (const auto& c : cases) {
        std::unique_ptr<mp_image_t> mpi(new_mp_image(641, 481));
        EXPECT_TRUE(mp_image_setfmt(mpi.get(), c.fmt));
        EXPECT_EQ(mpi->bpp, c.bpp) << vo_format_name(c.fmt);
        EXPECT_EQ(mpi->num_planes, c.planes) << vo_format_name(c.fmt);
        EXPECT_EQ(mpi->chroma_width, c.chroma_w) << vo_format_name(c.fmt);
        EXPECT_EQ(mpi->chroma_height, c.chroma_h) << vo_format_name(c.fmt);
        EXPECT_EQ(mpi->flags, c.flags) << vo_format_name(c.fmt);
        ASSERT_EQ(mp_image_alloc_planes(mpi.get()), c.bpp > 0);
        // Clearing the full odd size touches the last row and column of the planes just allocated.
        vf_mpi_clear(*mpi, 0, 0, c.bpp ? 641 : 0, c.bpp ? 481 : 0);
    }
    // 2^20 squared is 2^40 pixels, more than 32 bits can count, so allocating has to refuse rather
    // than wrap round to a small size.
    std::unique_ptr<mp_image_t> huge(new_mp_image(1 << 20, 1 << 20));
    mp_image_setfmt(huge.get(), IMGFMT_YV12);
    EXPECT_FALSE(mp_image_alloc_planes(huge.get()));
}

TEST(format, translates_to_ffmpeg_and_back) {
    for (int i = 0; i < AV_PIX_FMT_NB; i++) {
        const AVPixFmtDescriptor* const description = av_pix_fmt_desc_get(AVPixelFormat(i));
        if (!description || description->flags & AV_PIX_FMT_FLAG_HWACCEL) continue;
        const uint32_t fmt = pixfmt2imgfmt(i);
        // Coming back needn't give the same format, since several share one here, but the chroma
        // must be halved in the same directions or planes would have the wrong size.
        const AVPixFmtDescriptor* const back = av_pix_fmt_desc_get(AVPixelFormat(imgfmt2pixfmt(fmt)));
        ASSERT_TRUE(back) << description->name;
        EXPECT_EQ(back->log2_chroma_w, description->log2_chroma_w) << description->name;
        EXPECT_EQ(back->log2_chroma_h, description->log2_chroma_h) << description->name;
    }
    // The full-range variant has the same layout as plain 4:2:0, so both become YV12.
    EXPECT_EQ(pixfmt2imgfmt(AV_PIX_FMT_YUVJ420P), uint32_t(IMGFMT_YV12));
    EXPECT_STREQ(vo_format_name(0x34323051), "Planar 420P 16-bit big-endian");
    EXPECT_STREQ(vo_format_name(IMGFMT_440P), "Unknown 0x50303434");
    EXPECT_EQ(imgfmt_by_name("yuy2"), uint32_t(IMGFMT_YUY2));
    // Names match in lower case too, a hexadecimal number stands for itself, and a name that fits
    // no format gives 0.
    EXPECT_EQ(imgfmt_by_name("444p10"), uint32_t(IMGFMT_444P10));
    EXPECT_EQ(imgfmt_by_name("0x1234"), 0x1234u);
    EXPECT_EQ(imgfmt_by_name("yuv"), 0u);
}

}  // namespace
