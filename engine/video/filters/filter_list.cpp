#include "engine/video/filters/filters.h"

// clang-format off
const vf_info_t* const vf_filter_list[] = {
    &vf_info_expand,
    &vf_info_scale,
    &vf_info_vo,
    &vf_info_flip,
    &vf_info_rotate,
    &vf_info_mirror,
    &vf_info_palette,
    &vf_info_ass,
    nullptr};
// clang-format on
