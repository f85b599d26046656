// Takes out noise, in whole levels. denoise3d=LUMA_SPATIAL:CHROMA_SPATIAL:LUMA_TEMPORAL
#include "engine/video/filter_arguments.h"
#include "engine/video/filters/smoothing/recursive_denoiser.h"
#include "engine/video/vf.h"

namespace {

int denoise3d_open(vf_instance_t& vf, const char* args) {
    // The temporal strength of the colours can't be given here, so it stays NAN, the mark of a
    // strength that is to follow from the others.
    denoiser_strengths s;
    if (vf_read_arguments(vf, args, {&s.luma_spatial, &s.chroma_spatial, &s.luma_temporal}) < 0) return 0;
    vf_become_denoiser(vf, s, denoiser_precision::whole_levels);
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_denoise3d = {
    "3D Denoiser (variable lowpass filter)", "denoise3d", "", "", denoise3d_open, nullptr};
