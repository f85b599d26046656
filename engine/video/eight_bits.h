// Films with 9 to 16 bits for each sample, brought down to the 8 that screens show: by far quicker than the scaler.
#pragma once
#include "engine/video/mp_image.h"

bool only_drops_bits(uint32_t from_fmt, uint32_t to_fmt);  // from planar YUV to the same with 8 bits
void drop_bits(const mp_image_t& from, mp_image_t& to);    // pictures of one size, in two such formats
