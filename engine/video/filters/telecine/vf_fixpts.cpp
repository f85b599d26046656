// Gives pictures evenly spaced times. fixpts=print:fps=A/B:start=SECONDS:autostart=N:autofps=N, in any order; the last
// two take the start and the rate from so many of the times that come.
#include <cmath>

#include "engine/base/mp_msg.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filter_pictures.h"
#include "engine/video/vf.h"

namespace {

// Replaces each picture's time by the last one given out plus a fixed step, and leaves the picture
// alone. While autostart or autofps still has pictures to go, incoming times are used as they are
// and set the start or the step for the counting that follows. After a jump the next known time
// becomes the new base.
struct fixpts_priv {
    double current = 0, step = 0;
    int prints = 0, autostart = 0, autostep = 0;
    bool has_step = false;
    bool jumped = false;  // the film goes on elsewhere: count on from there
};

double new_time(fixpts_priv& p, double pts) {
    if (pts != MP_NOPTS_VALUE && p.autostart) {
        // A negative number never counts down, so all known times then pass through unchanged.
        if (p.autostart > 0) p.autostart--;
        return p.current = pts;
    }
    if (pts != MP_NOPTS_VALUE && p.autostep > 0) {
        p.autostep--;
        // The step is the last gap seen, not an average; the final picture of autofps settles it.
        p.step = pts - p.current;
        p.has_step = true;
        return p.current = pts;
    }
    if (!p.has_step) return MP_NOPTS_VALUE;
    // The test for a known time comes first, so that untimed pictures don't use up the jump.
    if (pts != MP_NOPTS_VALUE && std::exchange(p.jumped, false)) return p.current = pts;
    return p.current += p.step;
}

int fixpts_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    auto& p = vf.priv.get<fixpts_priv>();
    if (p.prints && pts == MP_NOPTS_VALUE)
        mp_msg(MSGT_VFILTER, MSGL_INFO, "PTS: undef\n");
    else if (p.prints)
        mp_msg(MSGT_VFILTER, MSGL_INFO, "PTS: %f\n", pts);
    return vf_pass_on(vf, mpi, new_time(p, pts));
}

int fixpts_open(vf_instance_t& vf, const char* args) {
    auto& p = vf.priv.make<fixpts_priv>();
    vf.put_image = fixpts_put_image;
    vf.forget_pictures = [](vf_instance_t& vf) { vf.priv.get<fixpts_priv>().jumped = true; };
    double start = 0, rate = NAN;
    const m_option_t options[] = {{"print", &p.prints, &m_type_switch},  {"fps", &rate, &m_type_double},
                                  {"start", &start, &m_type_double},     {"autostart", &p.autostart, &m_type_int},
                                  {"autofps", &p.autostep, &m_type_int}, {}};
    if (!m_option_set(options, args ? args : "")) return 0;
    // NAN stands for a rate that wasn't given; there are then no times until autofps finds a step.
    p.has_step = !std::isnan(rate);
    if (p.has_step) p.step = 1 / rate;
    // One step early, because the step is added before a time is given out: 25 fps from 10 s
    // begins at 9.96, and the first picture gets 10.
    p.current = start - p.step;
    // A rate of 0 makes the step infinite and is refused here.
    return std::isfinite(p.current) ? 1 : vf_refuse(vf, "These values give no times.");
}

}  // namespace

extern const vf_info_t vf_info_fixpts = {"Fix presentation timestamps", "fixpts", "", "", fixpts_open, nullptr};
