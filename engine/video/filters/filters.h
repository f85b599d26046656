// The filters that the chain and the front end know by themselves; the others are found by name in vf_filter_list.
#pragma once
#include "engine/video/vf.h"

extern const vf_info_t vf_info_ass;
extern const vf_info_t vf_info_expand;
extern const vf_info_t vf_info_flip;
extern const vf_info_t vf_info_mirror;
extern const vf_info_t vf_info_palette;
extern const vf_info_t vf_info_rotate;
extern const vf_info_t vf_info_scale;
extern const vf_info_t vf_info_vo;
