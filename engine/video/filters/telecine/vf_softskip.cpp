// Drops the next picture when it is asked to, after the filters before it have seen it.
#include "engine/video/filter_pictures.h"
#include "engine/video/vf.h"

namespace {

struct softskip_priv {
    bool skips = false;
};

int softskip_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    return std::exchange(vf.priv.get<softskip_priv>().skips, false) ? 0 : vf_pass_on(vf, mpi, pts);
}

int softskip_control(vf_instance_t& vf, int request, void* data) {
    if (request != VFCTRL_SKIP_NEXT_FRAME) return vf_next_control(vf, request, data);
    vf.priv.get<softskip_priv>().skips = true;
    return CONTROL_TRUE;
}

int softskip_open(vf_instance_t& vf, const char*) {
    vf.priv.make<softskip_priv>();
    vf.put_image = softskip_put_image;
    vf.control = softskip_control;
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_softskip = {
    "soft (post-filter) frame skipping for encoding", "softskip", "", "", softskip_open, nullptr};
