/*
 * Negotiates planar 4:2:0 with the next filter and supplies the common steps of filters that work
 * plane by plane: get an output picture, fill its planes, hand it on.
 */
#include "engine/video/filters/plane_filters.h"

namespace {

constexpr uint32_t planar_420[] = {IMGFMT_YV12, IMGFMT_I420, IMGFMT_IYUV, 0};

uint32_t planar_420_of_next(vf_instance_t& vf) {
    for (const uint32_t fmt : planar_420)
        if (fmt && vf_next_query_format(vf, fmt)) return fmt;
    return IMGFMT_YV12;
}

// The list ends in 0, so `fmt` must be tested by itself or 0 would match. The answer is about the
// format that the next filter prefers, not `fmt`.
int query_420(vf_instance_t& vf, uint32_t fmt) {
    return fmt && std::ranges::count(planar_420, fmt) ? vf_next_query_format(vf, planar_420_of_next(vf)) : 0;
}

}  // namespace

bool vf_work_in_420(vf_instance_t& vf) {
    vf.query_format = query_420;
    return vf_match_csp(&vf.next, planar_420, IMGFMT_YV12);
}

mp_image_t* vf_output_lent_or_new(vf_instance_t& vf, const mp_image_t& mpi) {
    return mpi.flags & MP_IMGFLAG_DIRECT ? vf_output_in_place(vf, mpi) : vf_output_like(vf, mpi);
}

int vf_filter_planes(vf_instance_t& vf, const mp_image_t& mpi, double pts,
                     const std::function<void(plane_view to, plane_view from, int plane)>& work) {
    mp_image_t* const out = vf_output_lent_or_new(vf, mpi);
    if (!out) return 0;
    for_each_plane(*out, mpi, work);
    return vf_next_put_image(vf, *out, pts);
}

// Lets mp_image_setfmt() work out the chroma size on a picture that has no samples.
plane_view plane_size(uint32_t fmt, int plane, int w, int h) {
    mp_image_t picture;
    picture.w = picture.width = w, picture.h = picture.height = h;
    mp_image_setfmt(&picture, fmt);
    return plane_of(picture, plane);
}
