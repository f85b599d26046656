// Takes one format only, so that what comes before converts to it. format=FMT:OUTFMT gives its bytes another name.
#include "engine/video/filter_arguments.h"
#include "engine/video/filter_pictures.h"
#include "engine/video/plane_view.h"
#include "engine/video/vf.h"

namespace {

// A zero outfmt means that pictures keep their name. format_open then leaves format_config and
// format_put_image out of the filter.
struct format_priv {
    uint32_t fmt = IMGFMT_YUY2, outfmt = 0;
};

// The picture comes by value, so the caller's keeps its format. Planes that the new format does
// not use are cleared: going from three planes with samples to one leaves planes 1 and 2 null.
mp_image_t renamed(mp_image_t picture, uint32_t fmt) {
    // Counted before mp_image_setfmt, since the count afterwards is that of the new format.
    const int planes = picture.planes_with_samples();
    mp_image_setfmt(&picture, fmt);
    for (int i = picture.planes_with_samples(); i < planes; i++) picture.planes[i] = nullptr;
    return picture;
}

// Whoever reads a picture by its new name must stay within its planes.
bool can_rename(const format_priv& p, int w, int h) {
    // Only sizes are compared, so a picture with a width and a height but no samples will do.
    mp_image_t blank;
    blank.w = w, blank.h = h;
    const mp_image_t from = renamed(blank, p.fmt), to = renamed(blank, p.outfmt);
    // The count of planes is checked first, so that the loop never asks for a plane that the first
    // format lacks.
    if (!to.bpp || to.planes_with_samples() > from.planes_with_samples()) return false;
    for (int i = 0; i < to.planes_with_samples(); i++)
        if (plane_of(to, i).w > plane_of(from, i).w || plane_of(to, i).h > plane_of(from, i).h) return false;
    return true;
}

// The next filter is asked about the name under which pictures will leave, not the one under which
// they arrive.
int format_query_format(vf_instance_t& vf, uint32_t fmt) {
    const auto& p = vf.priv.get<format_priv>();
    return fmt == p.fmt ? vf_next_query_format(vf, p.outfmt ? p.outfmt : fmt) : 0;
}

int format_config(vf_instance_t& vf, int width, int height, int d_width, int d_height, unsigned flags, uint32_t) {
    const auto& p = vf.priv.get<format_priv>();
    // Plane sizes depend on width and height, so this can't be decided as early as format_open.
    if (!can_rename(p, width, height)) return vf_refuse(vf, "The second format needs more bytes than the first has.");
    return vf_next_config(vf, width, height, d_width, d_height, flags, p.outfmt);
}

int format_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    return vf_pass_on(vf, renamed(mpi, vf.priv.get<format_priv>().outfmt), pts);
}

int format_open(vf_instance_t& vf, const char*) {
    vf.query_format = format_query_format;
    vf.caps = 0;
    // The options are already in priv here. Slices are handed straight on only when nothing is
    // renamed.
    if (vf.priv.get<format_priv>().outfmt) {
        vf.config = format_config;
        vf.put_image = format_put_image;
    } else {
        vf.draw_slice = vf_next_draw_slice;
    }
    return 1;
}

const m_option_t format_fields[] = {
    {"fmt", nullptr, &m_type_imgfmt, 0, 0, 0, nullptr, offsetof(format_priv, fmt)},
    {"outfmt", nullptr, &m_type_imgfmt, 0, 0, 0, nullptr, offsetof(format_priv, outfmt)},
    {nullptr, nullptr, nullptr}};
const m_struct_t format_options = {"format", m_struct_defaults<format_priv>, format_fields};

}  // namespace

extern const vf_info_t vf_info_format = {"force output format", "format",       "", "FIXME! get_image()/put_image()",
                                         format_open,           &format_options};
