// Shows ten patterns of thirty pictures each instead of the film, to check encoders and outputs. test=FIRST_PICTURE
#include "engine/video/vf.h"

#include <cmath>

#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"

namespace {

// Replaces each incoming picture with a generated one of fixed size, so the film only sets the
// pace and the time stamps. A running picture number selects both the pattern and the step within
// it. The drawing functions write into a picture that was cleared just before, and leave its gaps
// as they are. Most of them build on 8 x 8 blocks, the unit of the cosine transform, so that a
// coder's handling of single coefficients can be seen.
constexpr int side = 512, pattern_length = 30;

struct test_priv {
    int64_t picture = 0;
};

// The orthonormal 8-point cosine basis: the factors are the square root of 1/8 for frequency 0 and
// 1/2 for the others, and the angle advances by pi/8 times the frequency.
double basis(int frequency, int place) {
    return (frequency ? 0.5 : 0.3535533905932738) * std::cos(frequency * 0.39269908175 * (place + 0.5));
}

// A block of 8 x 8: middle grey and one wave of the cosine transform. A wave without frequencies replaces the grey.
void draw_wave(plane_view plane, int left, int top, int across, int down, int amplitude) {
    // basis(0, 0) squared is 1/8, so 1024 gives the grey 128. For the constant wave the amplitude
    // alone sets the level: 388 gives 48.5, which is rounded to 49.
    const double grey = across || down ? 1024 * basis(0, 0) * basis(0, 0) : 0;
    for (int y = 0; y < 8; y++)
        for (int x = 0; x < 8; x++)
            plane.row(top + y)[left + x] =
                clipped(int(std::floor(grey + amplitude * basis(across, x) * basis(down, y) + 0.5)));
}

void draw_levels(plane_view plane, int step) {
    // 256 squares of 8 x 8 stand 16 apart, one for each level. The sum wraps around: with step 10,
    // square 250 gets level 4.
    for (int n = 0; n < 256; n++) fill_plane(plane.part(n % 16 * 16, n / 16 * 16, 8, 8), uint8_t(step + n));
}

void draw_frequencies(plane_view plane, int step) {
    // The column sets the frequency across and the row the one down, so all 64 pairs appear once.
    for (int n = 0; n < 64; n++) draw_wave(plane, n % 8 * 16, n / 8 * 16, n % 8, n / 8, 384 + 4 * step);
}

void draw_amplitudes(plane_view plane, int step) {
    // The amplitude reaches 4 * (29 + 255) = 1136, which swings about 197 around the grey of 128.
    // The last blocks are therefore cut off at black and white.
    for (int n = 0; n < 256; n++) draw_wave(plane, n % 16 * 16, n / 16 * 16, 1, 0, 4 * (step + n));
}

// Each choice of the six blocks of a macroblock.
void draw_macroblocks(const mp_image_t& picture, int step) {
    for (int choice = 0; choice < 64; choice++) {
        for (int block = 0; block < 6; block++) {
            // Each bit of the choice stands for one block: 0 to 3 are luma, 4 and 5 the two chroma
            // planes. Choice 5 has bits 0 and 2 set and draws the two left luma blocks.
            if (!(choice >> block & 1)) continue;
            const int x = choice % 8 * 16, y = choice / 8 * 16, amplitude = 256 + 4 * step;
            if (block < 4)
                draw_wave(plane_of(picture, 0), 2 * x + block % 2 * 8, 2 * y + block / 2 * 8, 1, 0, amplitude);
            else
                draw_wave(plane_of(picture, block - 3), x, y, 1, 0, amplitude);
        }
    }
}

void draw_ramps(plane_view plane, int step) {
    // Bands of 16 rows alternate with gaps of 16. The divisor grows from 1 to 8 downwards, so the
    // top ramp shifts by 8 levels per step and the lowest by 1.
    for (int y = 0; y < 256; y++)
        for (int x = 0; x < 256 && !(y & 16); x++) plane.row(y)[x] = uint8_t(8 * step / (y / 32 + 1) + x);
}

void draw_squares(plane_view plane, int step) {
    int n = 0;
    // The whole board slides down and right by one pixel per step. Neighbouring squares get n and
    // -n, the latter wrapped to a byte: -3 becomes 253.
    for (int y = step; y < 256; y += 16)
        for (int x = step; x < 256; x += 16, n++) fill_plane(plane.part(x, y, 16, 16), uint8_t((x + y) & 16 ? n : -n));
}

void draw_rings(plane_view plane, int step) {
    for (int y = 0; y < 256; y++) {
        for (int x = 0; x < 256; x++) {
            // A ring recurs every 20 pixels from the centre. Its share of that distance grows with
            // the step and is half at step 15. The right half of the picture shows the same rings
            // in black instead of white.
            const double rings = std::sqrt((x - 128) * (x - 128) + (y - 128) * (y - 128)) * 0.05;
            const bool on_ring = step * (1.0 / pattern_length) > rings - std::floor(rings);
            plane.row(y)[x] = uint8_t(on_ring ? 255 : x);
            plane.row(y)[x + 256] = uint8_t(on_ring ? 0 : x);
        }
    }
}

// Gives functions that draw on one plane the signature of the table, while draw_macroblocks()
// needs the whole picture.
template <void (*Draw)(plane_view, int), int Plane>
void in_plane(const mp_image_t& picture, int step) {
    Draw(plane_of(picture, Plane), step);
}

constexpr void (*patterns[])(const mp_image_t& picture, int step) = {in_plane<draw_levels, 0>,
                                                                     in_plane<draw_levels, 1>,
                                                                     in_plane<draw_frequencies, 0>,
                                                                     in_plane<draw_frequencies, 1>,
                                                                     in_plane<draw_amplitudes, 0>,
                                                                     in_plane<draw_amplitudes, 1>,
                                                                     draw_macroblocks,
                                                                     in_plane<draw_ramps, 0>,
                                                                     in_plane<draw_squares, 0>,
                                                                     in_plane<draw_rings, 0>};

int test_config(vf_instance_t& vf, int, int, int, int, unsigned flags, uint32_t) {
    return vf_next_takes_yv12(vf, "YV12") && vf_next_config(vf, side, side, side, side, flags, IMGFMT_YV12);
}

int test_put_image(vf_instance_t& vf, mp_image_t&, double pts) {
    mp_image_t* const out = vf_new_output(vf, IMGFMT_YV12);
    if (!out) return 0;
    vf_mpi_clear(*out, 0, 0, side, side);
    // Picture 95, for example, is step 5 of pattern 3.
    const int64_t picture = vf.priv.get<test_priv>().picture++, pattern = picture / pattern_length;
    const int step = int(picture % pattern_length);
    // Step 0 stays blank and so separates the patterns; after the tenth pattern all pictures are
    // blank. A negative first picture gives no step above 0, so the index is never negative.
    if (step > 0 && pattern < std::ssize(patterns)) patterns[pattern](*out, step);
    return vf_next_put_image(vf, *out, pts);
}

int test_open(vf_instance_t& vf, const char* args) {
    int first = 0;
    if (vf_read_arguments(vf, args, {&first}) < 0) return 0;
    vf.priv.make<test_priv>().picture = first;
    vf.query_format = [](vf_instance_t& vf, uint32_t) { return vf_query_converted(vf, IMGFMT_YV12); };
    vf.config = test_config;
    vf.put_image = test_put_image;
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_test = {"test pattern generator", "test", "", "", test_open, nullptr};
