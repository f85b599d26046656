// Exchanges the two planes of chroma.
#include "engine/video/filters/plane_filters.h"
#include "engine/video/vf.h"

namespace {

// The strides must move with the pointers, as the two planes may differ in them. No samples are
// copied.
void swap_chroma(mp_image_t& mpi) {
    std::swap(mpi.planes[1], mpi.planes[2]);
    std::swap(mpi.stride[1], mpi.stride[2]);
}

// Whoever fills the lent picture then writes each chroma plane directly where the next filter
// expects the other.
void swapuv_get_image(vf_instance_t& vf, mp_image_t& mpi) {
    vf_lend_next_picture(vf, mpi);
    if (mpi.flags & MP_IMGFLAG_DIRECT) swap_chroma(mpi);
}

int swapuv_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    const bool lent = mpi.flags & MP_IMGFLAG_DIRECT && vf.dmpi;
    mp_image_t* const out = lent ? vf_output_in_place(vf, mpi) : vf_output_export(vf, mpi);
    if (!out) return 0;
    // A lent picture was exchanged in swapuv_get_image; doing it again would undo that.
    if (!lent) swap_chroma(*out);
    return vf_next_put_image(vf, *out, pts);
}

int swapuv_open(vf_instance_t& vf, const char*) {
    vf.query_format = vf_accepts_three_planes<>;
    vf.get_image = swapuv_get_image;
    vf.put_image = swapuv_put_image;
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_swapuv = {"UV swapper", "swapuv", "", "", swapuv_open, nullptr};
