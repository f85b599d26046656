// Blurs, denoisers and post-processors, against the same sums done slowly.
#include <cmath>
#include <fstream>
#include <numbers>
#include <random>

#include "engine/video/filters/smoothing/shifted_copies.h"
#include "tests/support/filter_chain.h"

namespace {

using painter = std::function<int(int plane, int x, int y)>;
constexpr int width = 110, height = 44;

// Two slopes with an edge between them, and some noise.
int scene(int, int x, int y) {
    // The position is the seed, so a sample has the same noise in the painted picture and whenever
    // a slow sum asks for it.
    std::mt19937 random(unsigned(x * 1000 + y));
    return (x + y / 2 < 50 ? 40 : 150) + x / 2 + int(random() % 13);
}
int clamped_scene(int x, int y) {
    return scene(0, std::clamp(x, 0, width - 1), std::clamp(y, 0, height - 1));
}
int mirrored_scene(int x, int y) {
    // Repeats the edge sample: -1 becomes 0, and 110 of 110 becomes 109. It folds once, so the
    // reach must stay below one picture size.
    const auto fold = [](int i, int n) { return i < 0 ? -1 - i : i >= n ? 2 * n - 1 - i : i; };
    return scene(0, fold(x, width), fold(y, height));
}

double choose(int n, int k) {
    return k == 0 ? 1 : choose(n - 1, k - 1) * n / k;
}
// The weights are binomials, 1 4 6 4 1 for five taps, and add up to 2^(across + down - 2), 256 for
// 5 x 5. The order of rounding the blur and then flooring the scaled difference matters, since the
// cases allow no tolerance. The result can leave 0 to 255; the caller clamps it.
double unsharp(int x, int y, int across, int down, double amount) {
    double sum = 0;
    for (int j = 0; j < down; j++)
        for (int i = 0; i < across; i++)
            sum += choose(across - 1, i) * choose(down - 1, j) * clamped_scene(x + i - across / 2, y + j - down / 2);
    return scene(0, x, y) + std::floor((scene(0, x, y) - std::round(sum / std::exp2(across + down - 2))) * amount);
}

double box(int x, int y, int radius) {
    double sum = 0;
    for (int j = -radius; j <= radius; j++)
        for (int i = -radius; i <= radius; i++) sum += mirrored_scene(x + i, y + j);
    return sum / std::pow(2 * radius + 1, 2);
}

// The sample at (x, y), rebuilt from the block at (left, top) with the coefficients that `keep` leaves.
double from_block(int x, int y, int left, int top, const std::function<double(double)>& keep) {
    // An orthonormal cosine basis: frequency 0 is scaled by the root of 1/8, the others by 1/2. So
    // one table serves both ways, and a block with nothing cut comes back as it was.
    static const auto basis = [] {
        std::array<std::array<double, 8>, 8> table;
        for (size_t f = 0; f < 8; f++)
            for (size_t i = 0; i < 8; i++)
                table[f][i] = std::cos(double((2 * i + 1) * f) * std::numbers::pi / 16) * (f ? 0.5 : std::sqrt(0.125));
        return table;
    }();
    int samples[64];
    for (int i = 0; i < 64; i++) samples[i] = mirrored_scene(left + i % 8, top + i / 8);
    double result = 0;
    // f % 8 is the frequency across, f / 8 the one down. Coefficient 0, which carries the block's
    // mean, bypasses keep, so no threshold shifts the brightness.
    for (size_t f = 0; f < 64; f++) {
        double coefficient = 0;
        for (size_t i = 0; i < 64; i++) coefficient += samples[i] * basis[f % 8][i % 8] * basis[f / 8][i / 8];
        result +=
            (f ? keep(coefficient) : coefficient) * basis[f % 8][size_t(x - left)] * basis[f / 8][size_t(y - top)];
    }
    return result;
}
// An 8 x 8 block can lie over (x, y) in 64 ways, with its left side from x - 7 to x and its top
// likewise. Their mean is what spp gives at level 6, with 2^6 grids.
double all_grids(int x, int y, const std::function<double(double)>& keep) {
    double sum = 0;
    for (int i = 0; i < 64; i++) sum += from_block(x, y, x - i % 8, y - i / 8, keep);
    return sum / 64;
}

// Weighs 7 x 7 samples with four symmetric patterns each way; the first tap is the centre. With
// nothing cut the sample comes back: at the centre the patterns add up to 2 + 0.8 * 4 + 2 + 0.4 *
// 2 = 8, at the other places to 0, and 8 * 8 is the 64 divided by at the end. Changed taps or
// weights must keep this.
double seven_taps(int x, int y, int quantiser, const std::function<double(double size, double limit)>& keep) {
    constexpr int taps[4][4] = {{2, 1, 1, 1}, {4, 1, -1, -2}, {2, -1, -1, 1}, {2, -2, 2, -1}};
    constexpr double weights[4] = {1, 0.8, 1, 0.4};
    double result = 0;
    for (int h = 0; h < 4; h++) {
        for (int v = 0; v < 4; v++) {
            double value = 0;
            for (int j = -3; j <= 3; j++)
                for (int i = -3; i <= 3; i++) value += taps[h][abs(i)] * taps[v][abs(j)] * mirrored_scene(x + i, y + j);
            // With quantiser 8 the limit is 4 * 32 - 1 = 127 for two even patterns, 201 for an
            // even and an odd one, and 319 for two odd ones. keep gets the size without its sign,
            // which copysign puts back.
            const double limit = std::floor(std::sqrt((h % 2 ? 10 : 4) * (v % 2 ? 10 : 4)) * quantiser * 4 - 1);
            result += weights[h] * weights[v] * (h || v ? std::copysign(keep(std::abs(value), limit), value) : value);
        }
    }
    return result / 64;
}

// The weights are 1 in the centre, 0.61 beside it and 0.37 in the corners. Refused samples weigh
// nothing and the division makes up for them, but one at least has to count, or it divides by 0.
double gaussian(int x, int y, const std::function<bool(int sample)>& counts) {
    double sum = 0, weights = 0;
    for (int j = -1; j <= 1; j++) {
        for (int i = -1; i <= 1; i++) {
            const double weight = counts(clamped_scene(x + i, y + j)) * std::exp(-(i * i + j * j) / 2.0);
            sum += weight * clamped_scene(x + i, y + j), weights += weight;
        }
    }
    return sum / weights;
}

class smoothing : public chain {
  protected:
    // `prepare` sees the picture before it goes in.
    kept_picture filtered(
        const std::string& text, const painter& paint, int w = width, int h = height,
        const std::function<void(mp_image_t&)>& prepare = [](mp_image_t&) {}) {
        EXPECT_TRUE(open_text(text) && configure(w, h, IMGFMT_YV12)) << text;
        mp_image_t& mpi = painted(w, h, IMGFMT_YV12, paint);
        prepare(mpi);
        feed(mpi);
        return output.pictures.at(0);
    }
    // Root of the mean square of the luma's differences.
    static double distance(const kept_picture& picture, const painter& wanted) {
        double sum = 0;
        for (int y = 0; y < picture.h; y++)
            for (int x = 0; x < picture.w; x++) sum += std::pow(picture.at(0, x, y) - wanted(0, x, y), 2);
        return std::sqrt(sum / (picture.w * picture.h));
    }
};

TEST_F(smoothing, gives_what_the_slow_sums_give) {
    const auto any = [](int) { return true; };
    const struct {
        // Sizes in the text are not always the ones used: l4x2 is checked against 5 x 3 taps and
        // l63x63 against 29 x 29.
        const char* text;
        double tolerance;
        // Returns -1 for a place that is not to be compared. The case with -30 looks only at x <
        // 20, which is left of the edge in all 44 rows, as 19 + 21 is below 50.
        std::function<double(int x, int y)> wanted;
        int border = 0;  // that the scaler treats in its own way
    } cases[] = {
        {"unsharp=l5x5:1.0", 0, [](int x, int y) { return unsharp(x, y, 5, 5, 1); }},
        {"unsharp=l4x2:-0.5", 0, [](int x, int y) { return unsharp(x, y, 5, 3, -0.5); }},
        {"unsharp=l9:1.0:c3x7:0.5", 0, [](int x, int y) { return unsharp(x, y, 9, 7, 0.5); }},
        {"unsharp=l63x63:-1", 0, [](int x, int y) { return unsharp(x, y, 29, 29, -1); }},
        {"boxblur=3:0", 1, [](int x, int y) { return box(x, y, 3); }},
        {"spp=6:8", 1.5,
         [](int x, int y) { return all_grids(x, y, [](double c) { return std::abs(c) > 15.9 ? c : 0; }); }},
        {"spp=6:8:1", 1.5,
         [](int x, int y) { return all_grids(x, y, [](double c) { return c - std::clamp(c, -15.9, 15.9); }); }},
        {"pp7=8", 1,
         [](int x, int y) {
             return seven_taps(x, y, 8, [](double size, double limit) { return size > limit ? size : 0; });
         }},
        {"pp7=8:1", 1,
         [](int x, int y) {
             return seven_taps(x, y, 8, [](double size, double limit) { return std::max(size - limit, 0.0); });
         }},
        {"pp7=8:2", 1,
         [](int x, int y) {
             // Between the two modes above: nothing up to the limit, the full size from twice the
             // limit on. With a limit of 127, 150 becomes 46 and 254 stays 254.
             return seven_taps(x, y, 8,
                               [](double size, double limit) { return std::clamp(2 * (size - limit), 0.0, size); });
         }},
        {"fspp=4:1:-15", 1, [](int x, int y) { return scene(0, x, y); }},
        {"fspp=5:1:-15", 1, [](int x, int y) { return scene(0, x, y); }},
        {"ow=8:0", 0, [](int x, int y) { return scene(0, x, y); }},
        {"smartblur=1:1:0", 1, [&](int x, int y) { return gaussian(x, y, any); }, 1},
        {"smartblur=1:1:8", 1,
         [&](int x, int y) {
             // A change above 16 counts as an edge and is dropped, a smaller one is held to 8: 12
             // becomes 8, 20 becomes 0.
             const double change = gaussian(x, y, any) - scene(0, x, y);
             return scene(0, x, y) + (std::abs(change) > 16 ? 0 : std::clamp(change, -8.0, 8.0));
         },
         1},
        {"smartblur=1:1:-30", 0, [](int x, int y) { return x < 20 ? scene(0, x, y) : -1; }},
        {"sab=1:0:40", 1,
         [](int x, int y) { return gaussian(x, y, [&](int sample) { return abs(sample - scene(0, x, y)) < 50; }); }, 1},
    };
    for (const auto& [text, tolerance, wanted, border] : cases) {
        const kept_picture result = filtered(text, scene);
        for (const int y : {border, 7, 24, height - 1 - border}) {
            // The scene's edge lies where x + y / 2 reaches 50: between columns 46 and 47 in row
            // 7, and between 37 and 38 in row 24. Columns 95 to 97 lie around 96, a multiple of
            // 16, and the outermost ones test how the filter goes on beyond the picture.
            for (const int x : {border, 5, 37, 38, 46, 47, 95, 96, 97, width - 1 - border}) {
                if (const double value = wanted(x, y); value != -1) {
                    ASSERT_NEAR(result.at(0, x, y), std::clamp(value, 0.0, 255.0), tolerance)
                        << text << " at " << x << "," << y;
                }
            }
        }
    }
}

TEST_F(smoothing, brings_a_coarsely_coded_picture_nearer_to_its_source) {
    constexpr int w = 160, h = 128;
    const auto luma_of = [](const std::string& name) -> painter {
        std::ifstream file(VESMIRA_MEDIA "/smoothing/" + name, std::ios::binary);
        const std::string bytes(std::istreambuf_iterator<char>(file), {});
        return [bytes](int, int x, int y) { return uint8_t(bytes.at(size_t(y * w + x))); };
    };
    const painter clean = luma_of("clean.yuv"), coarse = luma_of("coarse.yuv");
    const double before = distance(kept_picture(painted(w, h, IMGFMT_YV12, coarse)), clean);
    const std::vector<int8_t> quantisers(w / 16, 40);
    // The picture gets a pointer to the quantisers, one per 16 columns, so the vector has to
    // outlive the feeding.
    const auto as_decoded = [&](mp_image_t& mpi) { mpi.qscale = quantisers.data(), mpi.qscale_type = 1; };
    for (const char* text : {"spp", "uspp=3:10", "fspp=4:0:-10", "fspp=5:0:-10", "pp7"}) {
        EXPECT_LT(distance(filtered(text, coarse, w, h, as_decoded), clean), 0.98 * before) << text;
    }
    for (const char* text : {"spp", "uspp", "fspp", "pp7"})
        EXPECT_EQ(distance(filtered(text, coarse, w, h), coarse), 0) << text << " without quantisers";
    EXPECT_LT(distance(filtered("ow=4:6", coarse, w, h), clean), 0.99 * before);
}

TEST_F(smoothing, b_pictures_go_by_the_quantisers_before_them_unless_told_otherwise) {
    for (const auto& [text, keeps] :
         {std::pair{"spp", true}, {"spp=3:0:4", false}, {"fspp", true}, {"fspp=4:0:0:1", false}}) {
        const std::vector<int8_t> fine(7, 2), coarse(7, 31);
        const kept_picture first =
            filtered(text, scene, width, height, [&](mp_image_t& mpi) { mpi.qscale = fine.data(); });
        // The same samples go in again with quantiser 31 instead of 2, marked as a B picture.
        // Equal output therefore means that the new quantisers were passed over.
        source->qscale = coarse.data(), source->pict_type = 3;
        feed(*source);
        EXPECT_EQ(output.pictures.at(1).planes == first.planes, keeps) << text;
    }
}

TEST_F(smoothing, levels_stay_within_what_is_there) {
    for (const int grid : {8, 16})
        for (int level = 0; 1 << level <= grid * grid; level++)
            EXPECT_EQ(grid_offsets(grid, level).size(), 1u << level);
    for (const auto& [text, highest] : {std::pair{"spp=3:5", 6}, {"uspp=1:5", 8}, {"fspp=4:5", 5}}) {
        // 17 x 9 is one more than whole blocks of 8 both ways, so the sample checked below, (16,
        // 8), lies in a block that sticks out of the picture.
        filtered(
            text, [](int, int, int) { return 255; }, 17, 9);
        EXPECT_EQ(head->control(*head, VFCTRL_QUERY_MAX_PP_LEVEL, nullptr), highest);
        // Levels out of range are accepted, and the filter has to go on working after them.
        for (int level : {-3, 99}) {
            EXPECT_EQ(head->control(*head, VFCTRL_SET_PP_LEVEL, &level), CONTROL_TRUE);
            feed(*source);
            EXPECT_NEAR(output.pictures.back().at(0, 16, 8), 255, 1) << text;
        }
    }
}

TEST_F(smoothing, gradfun_turns_steps_into_a_slope_and_leaves_edges) {
    const auto steps = [](int, int x, int y) { return y < 8 && x == 100 ? 250 : 60 + x / 16; };
    const kept_picture result = filtered("gradfun=20", steps, 128, 64);
    for (int x = 32; x < 80; x += 4) {
        double mean = 0;
        for (int i = 0; i < 32; i++) mean += result.at(0, x + i % 4, 40 + i / 4) / 32.0;
        // The mean over 4 x 8 samples evens out single-step differences. The wanted line meets
        // each step in its middle: at x = 32 it is 60 + 34 / 16 - 0.5 = 61.625, where the steps
        // have 62, too far off for the tolerance of 0.2.
        EXPECT_NEAR(mean, 60 + (x + 2) / 16.0 - 0.5, 0.2) << x;
    }
    EXPECT_EQ(result.at(0, 100, 3), 250);
}

TEST_F(smoothing, noise_has_its_strength_also_in_wide_pictures) {
    const auto grey = [](int, int, int) { return 100; };
    const struct {
        const char* text;
        // 30 / sqrt(3) is the deviation of even noise from -30 to 30, and 30 / sqrt(12) that of a
        // range half as wide. The last case also scales with the brightness, 100 / 128, which
        // gives 7.8.
        double deviation;
        bool moves;
    } cases[] = {{"noise=30", 30 / std::sqrt(3), false},
                 {"noise=30ut", 30 / std::sqrt(12), true},
                 {"noise=30ah", 30 / 3.0 * 100 / 128, true}};
    for (const auto& [text, deviation, moves] : cases) {
        const kept_picture first = filtered(text, grey, 7000, 4);
        EXPECT_NEAR(distance(first, grey), deviation, 0.8) << text;
        // The chroma plane has 3500 x 2 = 7000 samples, and the noise must leave them all at 100.
        EXPECT_EQ(std::ranges::count(first.planes[1], 100), 7000) << text;
        feed(*source);
        EXPECT_EQ(output.pictures.at(1).planes != first.planes, moves) << text;
    }
}

TEST_F(smoothing, give_the_same_when_they_work_where_the_picture_lies) {
    for (const std::string text :
         {"unsharp=l5x5:1", "gradfun=9:4", "spp=1:9", "fspp=4:9", "pp7=9", "ow=2:9", "noise=9"}) {
        const kept_picture apart = filtered(text, scene);
        // A blur of radius 0 changes no sample, so the numbers must agree. What differs is that
        // the filter now gets its picture from another filter and not straight from the test.
        EXPECT_EQ(filtered("boxblur=0:0," + text, scene).planes, apart.planes) << text;
    }
}

TEST_F(smoothing, refuse_bad_arguments) {
    for (const char* text : {"sab", "sab=1:1", "sab=-1:1:1", "smartblur=1:1:1:1", "boxblur=-1:1", "boxblur=1",
                             "unsharp=5", "noise=much", "spp=high"})
        EXPECT_FALSE(open_text(text)) << text;
}

TEST_F(smoothing, are_sturdy_in_their_other_modes) {
    for (const char* text :
         {"spp=1:99:1", "fspp=5:999:32", "pp7=999:2", "ow=99", "gradfun=0.1:3", "boxblur=9999:3", "smartblur=999:1:0"})
        expect_sturdy(text);
}

}  // namespace
