// Tells with each picture how the black borders could be cut away. cropdetect=LIMIT:ROUND:RESET
#include "engine/base/mp_msg.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/plane_filters.h"
#include "engine/video/vf.h"

namespace {

// The first and the last row, or column, that has been bright.
struct extent {
    // start_anew sets these crosswise, `first` to the last index and `last` to 0, so that the
    // first search covers the whole side.
    int first = 0, last = 0;

    template <class Test>
    void widen(int count, Test is_bright) {
        // Storing i in `first` also ends the loop. Only lines outside the known extent are tested,
        // so it can grow but not shrink.
        for (int i = 0; i < first; i++)
            if (is_bright(i)) first = i;
        for (int i = count - 1; i > last; i--)
            if (is_bright(i)) last = i;
    }
    int even_start() const { return (first + 1) & ~1; }
    // What is left over when the size is cut to a multiple of the unit. For 21 to 698 and a unit
    // of 16, the even start is 22, 677 lines remain and 5 are left over, so the size is 672.
    int excess(int unit) const { return (last + 1 - even_start()) % unit; }
    int size(int unit) const { return last + 1 - even_start() - excess(unit); }
    // About half of the excess goes before the picture, in an even number so that the start stays
    // even: 22 + 2 = 24 in that example, and 24 + 672 still ends within 698.
    int start(int unit) const { return even_start() + ((excess(unit) / 2 + 1) & ~1); }
};

struct cropdetect_priv {
    int limit = 24, round = 0, reset = 0;
    int64_t pictures = 0;
    extent x, y;

    void start_anew(int w, int h, int count) { x = {w - 1, 0}, y = {h - 1, 0}, pictures = count; }
};

int cropdetect_config(vf_instance_t& vf, int w, int h, int d_width, int d_height, unsigned flags, uint32_t fmt) {
    vf.priv.get<cropdetect_priv>().start_anew(w, h, -2);  // the first two are often black
    return vf_next_config(vf, w, h, d_width, d_height, flags, fmt);
}

int cropdetect_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<cropdetect_priv>();
    // Counting from -2 lets two pictures pass unexamined; the third makes it 1.
    if (++p.pictures <= 0) return vf_pass_on(vf, mpi, pts);
    // With a reset of 3, the fourth picture forgets the extent and counts as the first of the new
    // round. Zero keeps the extent until the next configuration.
    if (p.reset > 0 && p.pictures > p.reset) p.start_anew(mpi.w, mpi.h, 1);
    const plane_view luma = plane_of(mpi, 0);
    // Takes the mean of a line, whose samples lie `step` bytes apart: 1 along a row, the stride
    // down a column. The division drops fractions, so 24.9 isn't above a limit of 24.
    const auto is_bright = [&](const uint8_t* start, ptrdiff_t step, int count) {
        int sum = 0;
        for (int i = 0; i < count; i++) sum += start[i * step];
        return sum / count > p.limit;
    };
    p.y.widen(luma.h, [&](int y) { return is_bright(luma.row(y), 1, luma.w); });
    p.x.widen(luma.w, [&](int x) { return is_bright(luma.data + x, luma.stride, luma.h); });
    mp_msg(MSGT_VFILTER, MSGL_INFO, "[CROP] Crop area: X: %d..%d  Y: %d..%d  (-vf crop=%d:%d:%d:%d).\n", p.x.first,
           p.x.last, p.y.first, p.y.last, p.x.size(p.round), p.y.size(p.round), p.x.start(p.round), p.y.start(p.round));
    return vf_pass_on(vf, mpi, pts);
}

int cropdetect_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<cropdetect_priv>();
    if (vf_read_arguments(vf, args, {&p.limit, &p.round, &p.reset}) < 0) return 0;
    // An odd unit is doubled to keep the sizes even, so 15 becomes 30; the bound keeps that
    // doubling within an int.
    p.round = p.round < 2 ? 16 : std::min(p.round, 1 << 16) * (p.round % 2 ? 2 : 1);
    vf.query_format = vf_accepts<IMGFMT_YV12>;
    vf.config = cropdetect_config;
    vf.put_image = cropdetect_put_image;
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_cropdetect = {"autodetect crop size", "cropdetect", "", "", cropdetect_open, nullptr};
