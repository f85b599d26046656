// Turns and stretches the colours. hue=DEGREES:SATURATION
#include <cmath>
#include <numbers>

#include "engine/video/bands.h"
#include "engine/video/filters/colours/equalizer.h"
#include "engine/video/vf.h"
#include "platform/decoding/vectorised.h"

namespace {

// A hue of 0 and a saturation of 1 leave the colours as they are; hue_put_image tests for exactly
// these values.
struct hue_priv {
    float hue = 0;  // degrees as an option, radians once the filter is open
    float saturation = 1;
    changed_planes planes;
};

// Rotates the pair (u, v) around the colourless point 128. Sine and cosine are in 1/65536 and
// already contain the saturation.
VECTORISED void turn_row(uint8_t* __restrict to_u, uint8_t* __restrict to_v, const uint8_t* from_u,
                         const uint8_t* from_v, int w, int sine, int cosine) {
    // This is 128.5 * 65536: it puts back the 128 taken off below and adds a half, so that the
    // shift rounds instead of cutting.
    constexpr int grey_and_a_half = 0x808000;
    for (int x = 0; x < w; x++) {
        // With sine 65536 and cosine 0, a quarter turn, u = 138 and v = 128 become u = 128 and v =
        // 138.
        const int u = from_u[x] - 128, v = from_v[x] - 128;
        to_u[x] = clipped((cosine * u - sine * v + grey_and_a_half) >> 16);
        to_v[x] = clipped((cosine * v + sine * u + grey_and_a_half) >> 16);
    }
}

void turn_colours(const hue_priv& p, const mp_image_t& out, const mp_image_t& mpi) {
    // Saturation is folded into the length of the vector, 65536 for 1. The limit of 10 also holds
    // for values set through hue_control, and keeps the sums in turn_row within an int: two
    // products of at most 655360 * 128 each.
    const double length = 65536.0 * std::clamp(p.saturation, -10.0f, 10.0f);
    const int sine = int(std::lrint(std::sin(double(p.hue)) * length)),
              cosine = int(std::lrint(std::cos(double(p.hue)) * length));
    const plane_view to_u = plane_of(out, 1), to_v = plane_of(out, 2), u = plane_of(mpi, 1), v = plane_of(mpi, 2);
    // A row of output depends on the same row of input alone, so the bands need nothing from each
    // other.
    for_each_band(u.h, 1, [&](int first, int end) {
        for (int y = first; y < end; y++) turn_row(to_u.row(y), to_v.row(y), u.row(y), v.row(y), u.w, sine, cosine);
    });
}

int hue_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<hue_priv>();
    // Luma is never marked as changed, and chroma only when the settings are not neutral; without
    // a change the turning is skipped.
    const bool changes = p.hue != 0 || p.saturation != 1;
    mp_image_t* const out = p.planes.output(vf, mpi, {false, changes, changes});
    if (!out) return 0;
    if (changes) turn_colours(p, *out, mpi);
    return vf_next_put_image(vf, *out, pts);
}

int hue_control(vf_instance_t& vf, int request, void* data) {
    // The control counts in hundredths of half a turn: 50 is a quarter turn, pi / 2 radians. For
    // saturation, -100 stands for 0, 0 for 1 and 100 for 2.
    constexpr double hue_unit = std::numbers::pi / 100;
    auto& p = vf.priv.get<hue_priv>();
    return vf_equalizer_control(vf, request, data,
                                {{"hue", [&] { return int(std::lrint(p.hue / hue_unit)); },
                                  [&](int value) { p.hue = float(value * hue_unit); }},
                                 {"saturation", [&] { return int(std::lrint((p.saturation - 1) * 100)); },
                                  [&](int value) { p.saturation = float((value + 100.0) * 0.01); }}});
}

int hue_open(vf_instance_t& vf, const char*) {
    float& hue = vf.priv.get<hue_priv>().hue;
    // Must happen once per filter, as it overwrites the option: a second pass would take radians
    // for degrees. An option of 180 becomes about 3.1416.
    hue = float(hue * std::numbers::pi / 180);
    vf.query_format = vf_accepts_three_planes<IMGFMT_IF09>;
    vf.put_image = hue_put_image;
    vf.control = hue_control;
    return 1;
}

const m_option_t hue_fields[] = {
    {"hue", nullptr, &m_type_float, M_OPT_RANGE, -180, 180, nullptr, offsetof(hue_priv, hue)},
    {"saturation", nullptr, &m_type_float, M_OPT_RANGE, -10, 10, nullptr, offsetof(hue_priv, saturation)},
    {nullptr, nullptr, nullptr}};
const m_struct_t hue_options = {"hue", m_struct_defaults<hue_priv>, hue_fields};

}  // namespace

extern const vf_info_t vf_info_hue = {"hue changer", "hue", "", "", hue_open, &hue_options};
