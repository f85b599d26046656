/*
 * Sets and reads volume in percent and balance between left and right. Volume is offered to the
 * audio device first; if that declines, it goes to the filter chain, where a volume filter is
 * added when none answers. From then on the mixer's soft_vol flag keeps requests away from the
 * device. Stepping and muting are built on the same pair of get and set, while balance uses the
 * filter chain alone.
 */
#include "engine/audio/mixer.h"

#include <algorithm>

#include "engine/audio/af.h"
#include "engine/audio/audio_out.h"
#include "engine/base/mp_msg.h"

int soft_vol = 0;
int volstep = 3;
// The percentage of full amplitude that a volume of 100 stands for in the filter: 110 makes it
// 1.1, or 0.83 dB of gain.
float soft_vol_max = 110;

namespace {

struct volume_pair {
    float left, right;  // percent
};

bool ask_device(mixer_t* mixer, int command, volume_pair* volume) {
    // The device is asked through audio_out, so callers check that pointer first.
    return !mixer->soft_vol && mixer->audio_out->control(command, volume) == AF_OK;
}

}  // namespace

void mixer_setvolume(mixer_t* mixer, float l, float r) {
    volume_pair volume{l, r};
    if (mixer->audio_out && !ask_device(mixer, AOCONTROL_SET_VOLUME, &volume)) {
        if (!mixer->afilter) return;
        float levels[AF_NCH];
        levels[0] = l * soft_vol_max * 0.0001f;
        levels[1] = r * soft_vol_max * 0.0001f;
        // The remaining channels get the mean of both sides; the constant is half the one above.
        std::fill(levels + 2, levels + AF_NCH, (l + r) * soft_vol_max * 0.00005f);
        af_to_dB(AF_NCH, levels, levels, 20);
        if (!af_control_any_rev(mixer->afilter, AF_CONTROL_VOLUME_LEVEL, levels)) {
            mp_msg(MSGT_GLOBAL, MSGL_INFO, "[Mixer] No hardware mixing, inserting volume filter.\n");
            if (!af_add(mixer->afilter, "volume") ||
                !af_control_any_rev(mixer->afilter, AF_CONTROL_VOLUME_LEVEL, levels)) {
                mp_msg(MSGT_GLOBAL, MSGL_ERR, "[Mixer] No volume control available.\n");
                return;
            }
        }
        mixer->soft_vol = true;
    }
    // Any volume that was set ends muting, which is why mixer_mute raises the flag after its own
    // call. The failing returns above leave it as it was.
    mixer->muted = false;
}

void mixer_getvolume(mixer_t* mixer, float* l, float* r) {
    *l = *r = 0;
    if (!mixer->audio_out) return;
    volume_pair volume{0, 0};
    if (ask_device(mixer, AOCONTROL_GET_VOLUME, &volume)) {
        *l = volume.left;
        *r = volume.right;
    } else if (mixer->afilter) {
        float levels[AF_NCH] = {};
        if (af_control_any_rev(mixer->afilter, AF_CONTROL_VOLUME_LEVEL | AF_CONTROL_GET, levels)) {
            af_from_dB(2, levels, levels, 20, -200, 60);
        } else {
            // No filter changes the sound, so its level is 1; with a maximum of 110 that reads as
            // 90.9 percent.
            levels[0] = levels[1] = 1;
        }
        *l = levels[0] / (soft_vol_max * 0.01f) * 100;
        *r = levels[1] / (soft_vol_max * 0.01f) * 100;
    }
}

void mixer_getbothvolume(mixer_t* mixer, float* both) {
    float l, r;
    mixer_getvolume(mixer, &l, &r);
    *both = (l + r) / 2;
}

void mixer_incvolume(mixer_t* mixer) {
    float l, r;
    mixer_getvolume(mixer, &l, &r);
    // Each side stops at 100 by itself, so near the top the difference between them shrinks.
    mixer_setvolume(mixer, std::min(l + float(mixer->volstep), 100.0f), std::min(r + float(mixer->volstep), 100.0f));
}

void mixer_decvolume(mixer_t* mixer) {
    float l, r;
    mixer_getvolume(mixer, &l, &r);
    mixer_setvolume(mixer, std::max(l - float(mixer->volstep), 0.0f), std::max(r - float(mixer->volstep), 0.0f));
}

void mixer_mute(mixer_t* mixer) {
    if (mixer->muted) {
        mixer_setvolume(mixer, mixer->last_l, mixer->last_r);
    } else {
        // The old volume must be saved before the zeros are set, or there would be nothing to
        // return to.
        mixer_getvolume(mixer, &mixer->last_l, &mixer->last_r);
        mixer_setvolume(mixer, 0, 0);
        mixer->muted = true;
    }
}

void mixer_setbalance(mixer_t* mixer, float balance) {
    // A filter in the chain that already knows balance takes the request, and no second one is
    // added.
    if (!mixer->afilter || af_control_any_rev(mixer->afilter, AF_CONTROL_PAN_BALANCE, &balance)) return;
    af_instance_t* pan = af_add(mixer->afilter, "pan");
    if (!pan || af_init(mixer->afilter) != 0) {
        mp_msg(MSGT_GLOBAL, MSGL_ERR, "[Mixer] No balance control available.\n");
        return;
    }
    for (int c = 2; c < AF_NCH; c++) {  // only the first two channels take part
        float level[AF_NCH] = {};
        // Each further channel passes to itself at full level and to no other.
        level[c] = 1;
        af_control_ext_t request{.arg = level, .ch = c};
        pan->control(*pan, AF_CONTROL_PAN_LEVEL, &request);
    }
    // The first request found no taker, so it is repeated for the new filter.
    pan->control(*pan, AF_CONTROL_PAN_BALANCE, &balance);
}

void mixer_getbalance(mixer_t* mixer, float* balance) {
    *balance = 0;
    if (mixer->afilter) af_control_any_rev(mixer->afilter, AF_CONTROL_PAN_BALANCE | AF_CONTROL_GET, balance);
}
