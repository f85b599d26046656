// Lets only some pictures through. framestep=N keeps every Nth, =iN also reports key pictures, =I keeps only those.
#include <cstdlib>

#include "engine/base/mp_msg.h"
#include "engine/video/filter_pictures.h"
#include "engine/video/vf.h"

namespace {

// Passes on or drops whole pictures, choosing either by a running count or by whether the picture
// is a key picture. The options fix that choice when the filter opens.
struct framestep_priv {
    int64_t count = 0;
    long step = 1;
    bool reports_keys = false, only_keys = false;
};

int framestep_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<framestep_priv>();
    const bool key = mpi.pict_type == 1;
    if (key && p.reports_keys) mp_msg(MSGT_VFILTER, MSGL_INFO, "I!\n");
    // The count begins at 0, so the first picture is kept: a step of 3 keeps 0, 3 and 6. It stands
    // still when only key pictures are wanted.
    const bool kept = p.only_keys ? key : p.count++ % p.step == 0;
    return kept ? vf_pass_on(vf, mpi, pts) : 0;
}

int framestep_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<framestep_priv>();
    vf.put_image = framestep_put_image;
    vf.reqs = VFCAP_ACCEPT_STRIDE;
    if (!args) return 1;
    p.only_keys = *args == 'I';
    p.reports_keys = p.only_keys || *args == 'i';
    if (p.reports_keys) args++;
    // An "i" alone leaves the step at 1.
    if (!p.only_keys && *args) p.step = strtol(args, nullptr, 10);
    if (p.step <= 0) mp_msg(MSGT_VFILTER, MSGL_WARN, "[VF_FRAMESTEP] Error parsing argument.\n");
    // A step of 0, which is also what text without a number gives, would divide by zero above.
    return p.step > 0;
}

}  // namespace

extern const vf_info_t vf_info_framestep = {
    "Dump one every n / key frames", "framestep", "", "", framestep_open, nullptr};
