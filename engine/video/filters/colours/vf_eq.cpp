// Changes the luma. eq=BRIGHTNESS:CONTRAST, each from -100 to 100.
#include "engine/video/filters/colours/equalizer.h"
#include "engine/video/vf.h"

namespace {

// The settings are filled through the offsets in eq_fields, and eq_control() changes them while
// the film plays.
struct eq_priv {
    int brightness = 0, contrast = 0;
    changed_planes planes;
};

level_map luma_map(const eq_priv& p) {
    // Fixed point with 16 fraction bits: contrast 0 gives 65536, -100 gives 0. In 64 bits, since
    // eq_control() stores values without checking their range.
    const int64_t gain = (p.contrast + int64_t(100)) * 65536 / 100;
    // Subtracting half the gain's range keeps middle grey in place. At contrast 50 the gain is
    // 98304 and the offset -65, so level 128 becomes 192 - 65 = 127, while 0 and 255 run past the
    // ends and are clipped.
    const int64_t offset = (p.brightness + int64_t(100)) * 511 / 200 - 128 - gain / 512;
    level_map map;
    for (int level = 0; level < 256; level++) map[size_t(level)] = clipped(int((level * gain >> 16) + offset));
    return map;
}

int eq_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<eq_priv>();
    const bool changes = p.brightness || p.contrast;
    mp_image_t* const out = p.planes.output(vf, mpi, {changes, false, false});
    if (!out) return 0;
    // The table is made anew for each picture, so a changed setting shows from the next one on.
    if (changes) apply_lut(plane_of(*out, 0), plane_of(mpi, 0), luma_map(p));
    return vf_next_put_image(vf, *out, pts);
}

int eq_control(vf_instance_t& vf, int request, void* data) {
    auto& p = vf.priv.get<eq_priv>();
    return vf_equalizer_control(vf, request, data,
                                {{"brightness", [&] { return p.brightness; }, [&](int value) { p.brightness = value; }},
                                 {"contrast", [&] { return p.contrast; }, [&](int value) { p.contrast = value; }}});
}

int eq_open(vf_instance_t& vf, const char*) {
    // Interleaved chroma will do as well, since only the first plane changes.
    vf.query_format = vf_accepts_planes<IMGFMT_NV12, IMGFMT_NV21>;
    vf.put_image = eq_put_image;
    vf.control = eq_control;
    return 1;
}

const m_option_t eq_fields[] = {
    {"brightness", nullptr, &m_type_int, M_OPT_RANGE, -100, 100, nullptr, offsetof(eq_priv, brightness)},
    {"contrast", nullptr, &m_type_int, M_OPT_RANGE, -100, 100, nullptr, offsetof(eq_priv, contrast)},
    {nullptr, nullptr, nullptr}};
const m_struct_t eq_options = {"eq", m_struct_defaults<eq_priv>, eq_fields};

}  // namespace

extern const vf_info_t vf_info_eq = {"soft video equalizer", "eq", "", "", eq_open, &eq_options};
