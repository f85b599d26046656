// Sets the size that pictures are shown at: dsize=4/3, dsize=1.85, or dsize=W:H:METHOD:ROUND. With method 0 the picture
// fits into W x H, with 1 it covers that; 2 and 3 do the same by the proportions that it is stored in.
#include <cmath>
#include <cstdio>
#include <cstring>

#include "engine/base/mp_msg.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/vf.h"

namespace {

// Changes only the size that a picture is shown at, and leaves the picture itself as it is.
// dsize_open reads either a proportion or two sides with a method and a rounding, and refuses
// combinations that can't be resolved. For each configuration dsize_config then picks with_aspect
// or with_sides. Both calculate in doubles, and the result is checked against this limit before it
// becomes an int.
constexpr int longest_side = 1 << 20;  // the filters behind may still double it

// Values that no real side can have, so they share an int with one. Their order matters: below
// as_stored means that the side follows from the other, and by_stored_shape is the lowest allowed.
enum special_side { as_shown = 0, as_stored = -1, by_shown_shape = -2, by_stored_shape = -3 };
enum method_bit { covers = 1, keeps_stored_shape = 2 };

struct dsize_priv {
    int w = as_stored, h = as_stored, method = -1, round = 1;
    float aspect = 0;
};

// Whole numbers, which may be far beyond those of an int.
struct size {
    double w, h;
};

size with_aspect(float aspect, size stored) {
    // Keeps one stored side and enlarges the other, so nothing is shown smaller than stored: at
    // 4/3, 720x576 becomes 768x576 and 720x480 becomes 720x540.
    const float wide = aspect * float(stored.h);
    if (wide > stored.w) return {std::trunc(wide + 0.5), stored.h};
    return {stored.w, std::trunc(float(stored.w) / aspect + 0.5)};
}

size with_sides(const dsize_priv& p, size stored, size shown) {
    double w = p.w == as_shown ? shown.w : p.w == as_stored ? stored.w : p.w;
    double h = p.h == as_shown ? shown.h : p.h == as_stored ? stored.h : p.h;
    const size shape = p.w == by_stored_shape || p.h == by_stored_shape ? stored : shown;
    // Until here such a side still holds its negative code. The other one is known, since
    // dsize_open refuses two of this kind: 640:-2 with 1024x576 shown gives a height of 360.
    if (p.w < as_stored) w = std::trunc(shape.w * h / shape.h);
    if (p.h < as_stored) h = std::trunc(shape.h * w / shape.w);
    if (p.method >= 0) {
        const size kept = p.method & keeps_stored_shape ? stored : shown;
        // Compares the height that suits w with h. For 800x600 and 1600x900 shown, that is 450:
        // method 0 lowers h to 450 and fits inside, method 1 widens w to 1066 and covers.
        if ((kept.h * w / kept.w < h) != bool(p.method & covers))
            h = std::trunc(kept.h * w / kept.w);
        else
            w = std::trunc(kept.w * h / kept.h);
    }
    if (p.round <= 1) return {w, h};
    // Rounds up, and each side by itself, so the proportions may shift a little: 450 becomes 464
    // with a round of 16.
    return {std::ceil(w / p.round) * p.round, std::ceil(h / p.round) * p.round};
}

int dsize_config(vf_instance_t& vf, int width, int height, int d_width, int d_height, unsigned flags, uint32_t fmt) {
    const auto& p = vf.priv.get<dsize_priv>();
    const size stored = {double(width), double(height)};
    const auto [w, h] =
        p.aspect >= 0.001f ? with_aspect(p.aspect, stored) : with_sides(p, stored, {double(d_width), double(d_height)});
    // Written as a negation so that it also catches NaN, which fails each comparison and can come
    // from dividing by a side of 0. Converting such values to int would be undefined.
    if (!(w >= 1 && w <= longest_side && h >= 1 && h <= longest_side))
        return vf_refuse(vf, "Nothing can be shown at that size.");
    return vf_next_config(vf, width, height, int(w), int(h), flags, fmt);
}

int dsize_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<dsize_priv>();
    if (args && strchr(args, '/')) {
        int across = 0, down = 0;
        // NAN stands for text that can't be read or a divisor of 0; it fails the test of p.aspect
        // >= 0 below.
        p.aspect = sscanf(args, "%d/%d", &across, &down) == 2 && down ? float(across) / float(down) : NAN;
    } else if (args && strchr(args, '.')) {
        if (vf_read_arguments(vf, args, {&p.aspect}) < 0) return 0;
    } else if (vf_read_arguments(vf, args, {&p.w, &p.h, &p.method, &p.round}) < 0) {
        return 0;
    }
    // At least one side must stand on its own, or each would wait for the other.
    const bool has_sides = p.w >= by_stored_shape && p.h >= by_stored_shape && (p.w >= as_stored || p.h >= as_stored);
    if (!(p.aspect >= 0 && has_sides && p.method >= -1 && p.method <= 3 && p.round >= 0)) {
        mp_msg(MSGT_VFILTER, MSGL_ERR, "[dsize] Illegal value(s): aspect: %f w: %d h: %d aspect_method: %d round: %d\n",
               p.aspect, p.w, p.h, p.method, p.round);
        return -1;
    }
    vf.config = dsize_config;
    // No pixel changes, so slices can go straight on.
    vf.draw_slice = vf_next_draw_slice;
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_dsize = {"reset displaysize/aspect", "dsize", "", "", dsize_open, nullptr};
