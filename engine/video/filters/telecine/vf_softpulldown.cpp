// Turns the flags of MPEG-2 that ask for a field to be repeated into real pictures.
#include "engine/base/mp_msg.h"
#include "engine/video/filters/telecine/fields.h"
#include "engine/video/vf.h"

namespace {

// Plays out repeated fields by keeping a top field over for the next picture. A picture that
// starts with its bottom field first completes the held top one, and is then shown whole only if
// it repeats. Top first with repeat, bottom first, bottom first with repeat and top first give 1,
// 1, 2 and 1 pictures, five for four.
struct softpulldown_priv {
    bool holds_top_field = false;
    long long inputs = 0, outputs = 0;
    picture_history pictures{2};
};

int softpulldown_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<softpulldown_priv>();
    if (!p.pictures.push(mpi, pts)) return 0;
    p.inputs++;
    const bool top_first = !bottom_field_first(mpi), repeats = mpi.fields & MP_IMGFIELD_REPEAT_FIRST;
    // A held top field needs a bottom field next, and without one a top field is due. A break in
    // this order is only reported; the output still follows the flags.
    if (top_first == p.holds_top_field)
        mp_msg(MSGT_VFILTER, MSGL_WARN,
               "softpulldown: Unexpected field flags: state=%d top_field_first=%d repeat_first_field=%d\n",
               p.holds_top_field, top_first, repeats);
    // A top field is left over after top first with repeat and after bottom first without.
    p.holds_top_field = top_first == repeats;

    const auto put_with_top_of = [&](int age) {
        p.outputs++;
        return vf_put_woven(vf, p.pictures[age], p.pictures[0], mpi);
    };
    int shown = 0;
    if (!top_first) shown |= put_with_top_of(1);
    if (top_first || repeats) shown |= put_with_top_of(0);
    return shown;
}

void softpulldown_uninit(vf_instance_t& vf) {
    const auto& p = vf.priv.get<softpulldown_priv>();
    mp_msg(MSGT_VFILTER, MSGL_INFO, "softpulldown: %lld frames in, %lld frames out\n", p.inputs, p.outputs);
}

int softpulldown_open(vf_instance_t& vf, const char*) {
    vf.priv.make<softpulldown_priv>();
    vf.reqs = VFCAP_ACCEPT_STRIDE;
    vf.put_image = softpulldown_put_image;
    vf.forget_pictures = vf_forget_history<softpulldown_priv>;
    vf.uninit = softpulldown_uninit;
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_softpulldown = {"mpeg2 soft 3:2 pulldown", "softpulldown", "", "",
                                               softpulldown_open,         nullptr};
