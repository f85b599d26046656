// Gives pictures evenly spaced times. fixpts=print:fps=A/B:start=SECONDS:autostart=N:autofps=N, in any order; the last
// two take the start and the rate from so many of the times that come.
#include <cmath>
#include <cstdio>
#include <cstring>

#include "engine/base/mp_msg.h"
#include "engine/video/filter_arguments.h"
#include "engine/video/filter_pictures.h"
#include "engine/video/vf.h"

namespace {

struct fixpts_priv {
    double current = 0, step = 0;
    int autostart = 0, autostep = 0;
    bool has_step = false, prints = false;
    bool jumped = false;  // the film goes on elsewhere: count on from there
};

double new_time(fixpts_priv& p, double pts) {
    if (pts != MP_NOPTS_VALUE && p.autostart) {
        if (p.autostart > 0) p.autostart--;
        return p.current = pts;
    }
    if (pts != MP_NOPTS_VALUE && p.autostep > 0) {
        p.autostep--;
        p.step = pts - p.current;
        p.has_step = true;
        return p.current = pts;
    }
    if (!p.has_step) return MP_NOPTS_VALUE;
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
    double start = 0, pictures = 0, seconds = 1;
    for (const char* rest = args ? args : ""; *rest;) {
        int length = 0;
        if (std::string_view(rest).starts_with("print")) {
            p.prints = true;
            length = strlen("print");
        } else if (sscanf(rest, "fps=%lf%n/%lf%n", &pictures, &length, &seconds, &length) >= 1) {
            p.step = seconds / pictures;
            p.has_step = true;
        } else if (sscanf(rest, "start=%lf%n", &start, &length) < 1 &&
                   sscanf(rest, "autostart=%d%n", &p.autostart, &length) < 1 &&
                   sscanf(rest, "autofps=%d%n", &p.autostep, &length) < 1) {
            mp_msg(MSGT_VFILTER, MSGL_FATAL, "fixpts: unknown suboption: %s\n", rest);
            return 0;
        }
        rest += length;
        if (*rest == ':') rest++;
    }
    p.current = start - p.step;
    return std::isfinite(p.current) ? 1 : vf_refuse(vf, "These values give no times.");
}

}  // namespace

extern const vf_info_t vf_info_fixpts = {"Fix presentation timestamps", "fixpts", "", "", fixpts_open, nullptr};
