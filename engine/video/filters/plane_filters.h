// What the filters have in common that smooth or roughen each plane by itself.
#pragma once
#include <functional>

#include "engine/video/filter_pictures.h"
#include "engine/video/plane_view.h"

// 0 to 63, by [row & 7][column & 7].
inline constexpr uint8_t ordered_dither[8][8] = {{0, 48, 12, 60, 3, 51, 15, 63}, {32, 16, 44, 28, 35, 19, 47, 31},
                                                 {8, 56, 4, 52, 11, 59, 7, 55},  {40, 24, 36, 20, 43, 27, 39, 23},
                                                 {2, 50, 14, 62, 1, 49, 13, 61}, {34, 18, 46, 30, 33, 17, 45, 29},
                                                 {10, 58, 6, 54, 9, 57, 5, 53},  {42, 26, 38, 22, 41, 25, 37, 21}};

constexpr uint8_t clipped(int value) {
    return uint8_t(std::clamp(value, 0, 255));
}

// For `query_format`: Y, U and V in a plane each, of bytes; the second also takes grey.
template <uint32_t... More>
int vf_accepts_three_planes(vf_instance_t& vf, uint32_t fmt) {
    return vf_accepts_420<IMGFMT_YVU9, IMGFMT_444P, IMGFMT_422P, IMGFMT_411P, More...>(vf, fmt);
}
template <uint32_t... More>
int vf_accepts_planes(vf_instance_t& vf, uint32_t fmt) {
    return vf_accepts_three_planes<IMGFMT_IF09, IMGFMT_Y800, IMGFMT_Y8, More...>(vf, fmt);
}

// For `vf_open`: the filter takes planar 4:2:0 only, and a scaler goes behind it if need be. False when that fails.
bool vf_work_in_420(vf_instance_t& vf);

// The picture to fill for `mpi`: the one that vf_lend_next_picture() lent for it, which has the same planes, or a new
// one.
mp_image_t* vf_output_lent_or_new(vf_instance_t& vf, const mp_image_t& mpi);
// All of a `put_image`: has `work` fill each plane of that picture, and hands it on.
int vf_filter_planes(vf_instance_t& vf, const mp_image_t& mpi, double pts,
                     const std::function<void(plane_view to, plane_view from, int plane)>& work);

// For `config`: a view without samples that has the size of this plane in a picture of `w` x `h`.
plane_view plane_size(uint32_t fmt, int plane, int w, int h);
