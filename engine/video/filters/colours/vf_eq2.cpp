// Changes luma and chroma along curves. eq2=GAMMA:CONTRAST:BRIGHTNESS:SATURATION:RED:GREEN:BLUE:WEIGHT, where the
// colours are gammas too, and a weight below 1 spares the bright parts.
#include <cmath>

#include "engine/base/mp_msg.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/colours/equalizer.h"
#include "engine/video/vf.h"

namespace {

struct eq2_priv {
    double gamma = 1, contrast = 1, brightness = 0, saturation = 1;
    double red_gamma = 1, green_gamma = 1, blue_gamma = 1, weight = 1;
    changed_planes planes;
};

// How one plane's levels are bent, with 0 to 255 seen as 0 to 1.
struct curve {
    double contrast, brightness, gamma;

    // False for the curve that changes nothing, whose plane is then shared and not computed.
    bool changes() const { return contrast != 1 || brightness != 0 || gamma != 1; }
    level_map levels(double weight) const {
        // A gamma outside this range, or NaN, leaves the curve straight.
        const double exponent = gamma >= 0.001 && gamma <= 1000 ? 1 / gamma : 1;
        level_map map;
        for (size_t level = 0; level < map.size(); level++) {
            // Contrast turns around 0.5, so for chroma, where this is saturation, neutral stays
            // put: at saturation 0 every level becomes 128.
            const double linear = brightness + 0.5 + (double(level) * (1.0 / 255) - 0.5) * contrast;
            // The weight mixes the straight line with the curve. Level 64 at gamma 2 becomes 128
            // with weight 1, and 96 with weight 0.5. Values of 0 or less skip the power, which
            // would be NaN for a negative base.
            const double bent = linear > 0 ? linear * (1 - weight) + std::pow(linear, exponent) * weight : 0;
            // The comparisons come before the conversion, which is undefined for values that don't
            // fit; NaN ends up as 0.
            map[level] = uint8_t(bent >= 1 ? 255 : bent > 0 ? bent * 256 : 0);
        }
        return map;
    }
};

int eq2_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<eq2_priv>();
    // In the order of the planes: luma, blue chroma, red chroma. Green's gamma goes into luma, and
    // the chroma curves use the ratio of blue or red to it.
    const curve curves[] = {{p.contrast, p.brightness, p.gamma * p.green_gamma},
                            {p.saturation, 0, std::sqrt(p.blue_gamma / p.green_gamma)},
                            {p.saturation, 0, std::sqrt(p.red_gamma / p.green_gamma)}};
    // The plane count is checked first, as a grey picture has no chroma to change.
    const auto changes = [&](int plane) { return plane < mpi.planes_with_samples() && curves[plane].changes(); };
    mp_image_t* const out = p.planes.output(vf, mpi, {changes(0), changes(1), changes(2)});
    if (!out) return 0;
    for (int i = 0; i < 3; i++)
        if (changes(i)) apply_lut(plane_of(*out, i), plane_of(mpi, i), curves[i].levels(p.weight));
    return vf_next_put_image(vf, *out, pts);
}

void change(eq2_priv& p, double eq2_priv::*setting, double value) {
    p.*setting = value;
    mp_msg(MSGT_VFILTER, MSGL_V, "vf_eq2: c=%.2f b=%.2f g=%.4f s=%.2f \n", p.contrast, p.brightness, p.gamma,
           p.saturation);
}

// Whole hundredths. What was set as 29 must not come back as 28, or stepping up would get stuck there.
int percent(double value) {
    // The limits keep the conversion to int defined, even for the infinity that the logarithm
    // gives at gamma 0. NaN is caught before, since clamping would let it through.
    return std::isnan(value) ? 0 : int(std::clamp(value * 100 * (1 + 1e-9), -1e6, 1e6));
}

int eq2_control(vf_instance_t& vf, int request, void* data) {
    auto& p = vf.priv.get<eq2_priv>();
    // Gamma runs on a logarithmic scale: 100 stands for 8, 0 for 1 and -100 for 1/8. The logarithm
    // divided by 3 undoes this, as 8 is 2 to the third. Contrast and saturation are shifted by
    // 100, so that 0 means unchanged.
    return vf_equalizer_control(vf, request, data,
                                {{"gamma", [&] { return percent(std::log2(p.gamma) / 3); },
                                  [&](int value) { change(p, &eq2_priv::gamma, std::pow(8, value * 0.01)); }},
                                 {"contrast", [&] { return percent(p.contrast) - 100; },
                                  [&](int value) { change(p, &eq2_priv::contrast, (value + 100.0) * 0.01); }},
                                 {"brightness", [&] { return percent(p.brightness); },
                                  [&](int value) { change(p, &eq2_priv::brightness, value * 0.01); }},
                                 {"saturation", [&] { return percent(p.saturation) - 100; },
                                  [&](int value) { change(p, &eq2_priv::saturation, (value + 100.0) * 0.01); }}});
}

int eq2_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<eq2_priv>();
    // These four are read into copies and then set through change(), which logs them. They start
    // from the defaults, so that fields left out keep those.
    double gamma = p.gamma, contrast = p.contrast, brightness = p.brightness, saturation = p.saturation;
    if (vf_read_arguments(
            vf, args,
            {&gamma, &contrast, &brightness, &saturation, &p.red_gamma, &p.green_gamma, &p.blue_gamma, &p.weight}) < 0)
        return 0;
    if (args) {
        change(p, &eq2_priv::gamma, gamma);
        change(p, &eq2_priv::contrast, contrast);
        change(p, &eq2_priv::brightness, brightness);
        change(p, &eq2_priv::saturation, saturation);
    }
    // Blue and red chroma get curves of their own, so each has to lie in a plane of its own.
    vf.query_format = vf_accepts_planes<>;
    vf.put_image = eq2_put_image;
    vf.control = eq2_control;
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_eq2 = {"Software equalizer", "eq2", "", "", eq2_open, nullptr};
