// Hands the last picture on once more when it is asked to.
#include "engine/video/filter_pictures.h"
#include "engine/video/picture_history.h"
#include "engine/video/vf.h"

namespace {

// Passes each picture on and remembers it in a history of one, which the control handler sends
// again on request. If a picture can't be stored, the history is emptied, so that a request can't
// repeat an older one.
int harddup_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& last = vf.priv.get<picture_history>();
    if (!last.push(mpi, pts)) last.clear();
    return vf_pass_on(vf, mpi, pts);
}

int harddup_control(vf_instance_t& vf, int request, void* data) {
    const auto& last = vf.priv.get<picture_history>();
    // With nothing remembered, or if the picture isn't taken, the request goes on to the next
    // filter instead.
    if (request == VFCTRL_DUPLICATE_FRAME && last.size() && vf_pass_on(vf, last[0], MP_NOPTS_VALUE))
        return CONTROL_TRUE;
    return vf_next_control(vf, request, data);
}

int harddup_open(vf_instance_t& vf, const char*) {
    vf.priv.make<picture_history>(1);
    vf.put_image = harddup_put_image;
    vf.control = harddup_control;
    vf.forget_pictures = [](vf_instance_t& vf) { vf.priv.get<picture_history>().clear(); };
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_harddup = {
    "resubmit duplicate frames for encoding", "harddup", "", "", harddup_open, nullptr};
