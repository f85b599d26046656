#include "engine/video/filters/filters.h"

const vf_info_t* const vf_filter_list[] = {&vf_info_ass,  &vf_info_expand, &vf_info_scale,   &vf_info_vo,
                                           &vf_info_flip, &vf_info_mirror, &vf_info_palette, nullptr};
