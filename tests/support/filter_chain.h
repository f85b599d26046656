// The fixture `chain`: video filters in front of an output that keeps what it gets.
//
//   ASSERT_TRUE(open_text("crop=32:16,flip"));
//   ASSERT_TRUE(configure(64, 48, IMGFMT_YV12));
//   feed(painted(64, 48, IMGFMT_YV12, [](int plane, int x, int y) { return x + y; }), 0.04);
//   EXPECT_EQ(output.pictures.at(0).at(0, 3, 5), 45);
#pragma once
#include <gtest/gtest.h>
#include <sanitizer/asan_interface.h>

#include <array>
#include <functional>

#include "engine/base/load_record.h"
#include "engine/control/option_table.h"
#include "engine/video/bands.h"
#include "engine/video/plane_view.h"
#include "engine/video/vf.h"
#include "engine/video/video_out.h"

// A copy of what is visible of a picture.
struct kept_picture {
    explicit kept_picture(const mp_image_t& mpi)
        : format(mpi.imgfmt),
          w(mpi.w),
          h(mpi.h),
          pts(mpi.pts),
          fields(mpi.fields),
          pict_type(mpi.pict_type),
          color_range(mpi.color_range),
          color_space(mpi.color_space) {
        for (int i = 0; mpi.bpp && i < mpi.planes_with_samples(); i++) {
            const plane_view plane = plane_of(mpi, i);
            row_bytes[i] = plane.w;
            for (int y = 0; y < plane.h; y++) planes[i].insert(planes[i].end(), plane.row(y), plane.row(y) + plane.w);
        }
    }
    int at(int plane, int x, int y) const { return planes.at(size_t(plane)).at(size_t(y * row_bytes[plane] + x)); }

    uint32_t format;
    int w, h;
    double pts;
    int fields, pict_type, color_range, color_space;
    std::array<std::vector<uint8_t>, 4> planes;  // rows without padding
    int row_bytes[4] = {};
};

// What the output takes, and what it has been given.
inline struct test_screen {
    std::vector<uint32_t> accepted = {IMGFMT_YV12};
    bool accepts_all = false;
    int answer = VFCAP_CSP_SUPPORTED;
    uint32_t format = 0;
    int w = 0, h = 0, d_w = 0, d_h = 0, configured = 0, flips = 0;
    std::vector<kept_picture> pictures;
    std::function<void(const mp_image_t&)> look = [](const mp_image_t&) {};

    static int control(uint32_t request, void* data);
    static int config(uint32_t w, uint32_t h, uint32_t d_w, uint32_t d_h, uint32_t, const char*, uint32_t format);
} output;

inline int test_screen::control(uint32_t request, void* data) {
    if (request == VOCTRL_QUERY_FORMAT) {
        const uint32_t fmt = *static_cast<uint32_t*>(data);
        return output.accepts_all || std::ranges::count(output.accepted, fmt) ? output.answer : 0;
    }
    if (request != VOCTRL_DRAW_IMAGE) return VO_NOTIMPL;
    output.pictures.emplace_back(*static_cast<mp_image_t*>(data));
    output.look(*static_cast<mp_image_t*>(data));
    return VO_TRUE;
}

inline int test_screen::config(uint32_t w, uint32_t h, uint32_t d_w, uint32_t d_h, uint32_t, const char*,
                               uint32_t format) {
    output.w = int(w), output.h = int(h), output.d_w = int(d_w), output.d_h = int(d_h), output.format = format;
    output.configured++;
    return 0;
}

inline constexpr vo_functions_t test_output = {.config = test_screen::config,
                                               .control = test_screen::control,
                                               .draw_osd = [] {},
                                               .flip_page = [] { output.flips++; }};

// Lends pictures of which only the visible bytes may be touched. Others have room around them, since libraries write in
// whole vectors: a filter's stray write would land there, or in the next plane, and nobody would notice.
inline void lend_tight_picture(vf_instance_t&, mp_image_t& mpi) {
    const unsigned flags = mpi.flags & (MP_IMGFLAG_ACCEPT_STRIDE | MP_IMGFLAG_RGB_PALETTE);
    if (mpi.type != MP_IMGTYPE_TEMP || flags != MP_IMGFLAG_ACCEPT_STRIDE) return;
    const bool packed = !(mpi.flags & MP_IMGFLAG_PLANAR);
    const int width = mpi.width + (packed ? mpi.width & mpi.chroma_x_shift : 0);  // pairs of pixels are whole
    const auto blocks = std::make_shared<std::array<std::shared_ptr<uint8_t>, 4>>();
    for (int i = 0; i < mpi.planes_with_samples(); i++) {
        const size_t bytes = size_t(mpi.row_bytes(i, width)), stride = (bytes + 63) / 32 * 32;
        const size_t rows = size_t(mpi.rows(i, mpi.height)), size = stride * (rows + 3);
        const auto release = [size](uint8_t* block) {
            ASAN_UNPOISON_MEMORY_REGION(block, size);
            delete[] block;
        };
        uint8_t* const block = new uint8_t[size]();
        (*blocks)[size_t(i)] = {block, release};
        mpi.planes[i] = block + stride;
        mpi.stride[i] = int(stride);
        ASAN_POISON_MEMORY_REGION(block, size);
        for (size_t y = 1; y <= rows; y++) ASAN_UNPOISON_MEMORY_REGION(block + y * stride, bytes);
    }
    mpi.memory = blocks;
    mpi.flags |= MP_IMGFLAG_DIRECT;
}

class chain : public testing::Test {
  protected:
    void SetUp() override { output = {}; }
    void TearDown() override {
        vf_uninit_filter_chain(head);
        filter_threads = 0;
    }

    // Puts one filter in front of those that are there.
    void open(const char* name, const vf_args_t& args = {}) { head = vf_open_filter(head, name, args); }
    // Begins anew, with the filters as people write them and no pictures kept. False when none of them opens.
    bool open_text(const std::string& text) {
        vf_uninit_filter_chain(head);
        output.pictures.clear();
        m_type_filters.parse({}, "vf", text, &vf_settings);
        vf_instance_t* const last = vf_open_output(test_output, film_facts);
        last->get_image = lend_tight_picture;
        head = append_filters(last);
        vf_settings.clear();
        return head->next;
    }
    bool configure(int w, int h, uint32_t fmt, int d_w = 0, int d_h = 0, unsigned flags = 0) {
        head->w = w, head->h = h;
        return vf_config_wrapper(*head, w, h, d_w ? d_w : w, d_h ? d_h : h, flags, fmt);
    }
    std::string names() const {
        std::string text;
        for (vf_instance_t* vf = head; vf; vf = vf->next) text += std::string(vf->info->name) + " ";
        return text;
    }

    // The source, until the next is made. Its bytes count up, along the rows and from plane to plane.
    mp_image_t& picture(int w, int h, uint32_t fmt) {
        uint8_t value = 0;
        return painted(w, h, fmt, [&](int, int, int) { return value++; });
    }
    // The same with the byte `paint(plane, x, y)` at each place. As a decoder's, it must not be written to; each plane
    // is a block of its own, with `padding` behind all rows but the last, so that the sanitizer sees what is read
    // beyond.
    mp_image_t& painted(int w, int h, uint32_t fmt, const std::function<int(int, int, int)>& paint, int padding = 0) {
        source.reset(new_mp_image(w, h));
        mp_image_setfmt(source.get(), fmt);
        source->flags |= MP_IMGFLAG_PRESERVE;
        const auto blocks = std::make_shared<std::array<std::vector<uint8_t>, 4>>();
        for (int i = 0; i < source->planes_with_samples(); i++) {
            source->stride[i] = source->row_bytes(i, w) + padding;
            (*blocks)[size_t(i)].resize(size_t(source->stride[i] * source->rows(i, h) - padding));
            source->planes[i] = (*blocks)[size_t(i)].data();
            const plane_view plane = plane_of(*source, i);
            for (int y = 0; y < plane.h; y++)
                for (int x = 0; x < plane.w; x++) plane.row(y)[x] = uint8_t(paint(i, x, y));
        }
        source->memory = blocks;
        return *source;
    }
    // Plays one picture as the player does, with those that filters have queued. How many came out.
    int feed(mp_image_t& mpi, double pts = 0) {
        const size_t before = output.pictures.size();
        if (vf_put_image(*head, mpi, pts) > 0) head->control(*head, VFCTRL_FLIP_PAGE, nullptr);
        while (vf_output_queued_frame(*head) > 0) head->control(*head, VFCTRL_FLIP_PAGE, nullptr);
        return int(output.pictures.size() - before);
    }

    // What every filter must stand: the formats that it takes at odd, tiny and changing sizes (it may refuse those in
    // `config`) and a seek. It leaves its input alone, keeps the colours, and gives the same on one thread as on three.
    void expect_sturdy(const std::string& text, bool keeps_times = true) {
        SCOPED_TRACE(text);
        output.accepts_all = true;
        output.answer = VFCAP_CSP_SUPPORTED | VFCAP_CSP_SUPPORTED_BY_HW | VFCAP_ACCEPT_STRIDE;
        size_t pictures = 0;
        for (const uint32_t fmt : {IMGFMT_YV12, IMGFMT_422P, IMGFMT_444P, IMGFMT_YVU9, IMGFMT_Y800, IMGFMT_YUY2,
                                   IMGFMT_BGR32, IMGFMT_RGB24, IMGFMT_BGR8, IMGFMT_BGR1}) {
            SCOPED_TRACE(vo_format_name(fmt));
            std::vector<kept_picture> alone;
            for (const int threads : {1, 3}) {
                filter_threads = threads;
                ASSERT_TRUE(open_text(text));
                if (!head->query_format(*head, fmt)) break;
                play_changing_sizes(fmt, keeps_times);
                if (threads == 1) alone = output.pictures;
                ASSERT_TRUE(
                    std::ranges::equal(alone, output.pictures, {}, &kept_picture::planes, &kept_picture::planes))
                    << "other pictures with more threads";
                pictures += alone.size();
                if (fmt != IMGFMT_YV12) break;  // once is enough
            }
        }
        EXPECT_GT(pictures, 0u);
    }

    load_record_t load;
    vf_film_t film_facts = {&load};
    vf_instance_t* head = vf_open_output(test_output, film_facts);
    std::unique_ptr<mp_image_t> source;

  private:
    void play_changing_sizes(uint32_t fmt, bool keeps_times) {
        constexpr int full_range = 2, bt709 = 1;
        constexpr std::pair<int, int> sizes[] = {{64, 48}, {33, 17}, {1, 1},   {16, 2},
                                                 {2, 16},  {7, 5},   {71, 99}, {64, 48}};
        double start = 0;
        for (const auto& [w, h] : sizes) {
            SCOPED_TRACE(testing::Message() << w << "x" << h);
            if (!configure(w, h, fmt)) continue;
            for (int n = 0; n < 8; n++) {
                if (n % 6 == 0) start += 100;
                if (n == 6) vf_forget_pictures(head);
                const auto moving = [&](int plane, int x, int y) { return (x + 3 * n) * (y + plane + 5) + 9 * n; };
                mp_image_t& mpi = painted(w, h, fmt, moving, n % 3 * 16);
                const std::vector<int8_t> quantisers(size_t((w + 15) / 16 * ((h + 15) / 16)), int8_t(4 * n + 1));
                if (n % 4 != 3) mpi.qscale = quantisers.data(), mpi.qstride = (w + 15) / 16;
                mpi.pict_type = n % 3 + 1;
                mpi.fields = MP_IMGFIELD_ORDERED | MP_IMGFIELD_TOP_FIRST;
                mpi.color_range = full_range, mpi.color_space = bt709;
                const kept_picture before(mpi);
                for (int made = feed(mpi, start + n * 0.04); made > 0; made--) {
                    const kept_picture& shown = output.pictures.end()[-made];
                    ASSERT_TRUE(shown.w == output.w && shown.h == output.h) << "not the size that was announced";
                    ASSERT_TRUE(!keeps_times || shown.pts == MP_NOPTS_VALUE || shown.pts > start - 1)
                        << "a picture from before the seek";
                    ASSERT_TRUE(fmt != IMGFMT_YV12 || shown.color_space == bt709) << "the colours are lost";
                }
                ASSERT_TRUE(kept_picture(mpi).planes == before.planes) << "the input was written to";
            }
        }
    }
};
