// 3:2 pulldown: makes five pictures of four. telecine=PHASE, that of the first picture.
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/telecine/fields.h"
#include "engine/video/vf.h"

namespace {

// Spreads four pictures over ten fields. From phase 1, A and B are shown whole, C gives the top of
// B with the bottom of C, and D gives the top of C with the bottom of D, followed by D whole.
struct telecine_priv {
    int phase = 1;  // of the next picture
    picture_history pictures{2};
};

int telecine_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<telecine_priv>();
    // A negative start swallows pictures until the phase reaches 0: -2 skips two, but they still
    // enter the history.
    const int phase = p.phase % 4;
    p.phase = phase + 1;
    if (!p.pictures.push(mpi, pts) || phase < 0) return 0;
    int shown = 0;
    if (phase == 0 || phase == 3) shown |= vf_put_woven(vf, p.pictures[1], p.pictures[0], mpi);
    if (phase != 3) shown |= vf_put_woven(vf, p.pictures[0], p.pictures[0], mpi);
    return shown;
}

int telecine_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<telecine_priv>();
    vf.reqs = VFCAP_ACCEPT_STRIDE;
    vf.put_image = telecine_put_image;
    vf.forget_pictures = vf_forget_history<telecine_priv>;
    return vf_read_arguments(vf, args, {&p.phase}) >= 0;
}

}  // namespace

extern const vf_info_t vf_info_telecine = {"telecine filter", "telecine", "", "", telecine_open, nullptr};
