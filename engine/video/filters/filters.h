// The filters that the chain and the front end know by themselves; the others are found by name in vf_filter_list.
#pragma once
#include "engine/video/vf.h"

extern const vf_info_t vf_info_ass, vf_info_expand, vf_info_scale, vf_info_vo, vf_info_flip, vf_info_mirror,
    vf_info_palette, vf_info_rotate;
