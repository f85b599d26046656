// What a filter takes, and where it gets the picture that it hands on. Each function that gives a picture gives null
// when there is none: the filter then returns 0.
//
// The screen keeps the planes of what it is handed. So a filter never writes into its input, and asks for its output
// anew before each write, also for a static one, which then comes with the old contents at another address.
#pragma once
#include "engine/video/vf.h"

// A `query_format` for filters that keep the format: vf.query_format = vf_accepts<IMGFMT_YV12, IMGFMT_Y800>.
template <uint32_t... Formats>
int vf_accepts(vf_instance_t& vf, uint32_t fmt) {
    return ((fmt == Formats) || ...) ? vf_next_query_format(vf, fmt) : 0;
}
// The same for the three names of planar 4:2:0, and more.
template <uint32_t... More>
int vf_accepts_420(vf_instance_t& vf, uint32_t fmt) {
    return vf_accepts<IMGFMT_YV12, IMGFMT_I420, IMGFMT_IYUV, More...>(vf, fmt);
}

// For filters that change the format. Of a list that ends in 0, the first that `vf` takes as it is, else the first that
// it takes at all, else 0. The log tells the answers under the name of `asker`, else of `vf`.
uint32_t vf_first_accepted(vf_instance_t& vf, const uint32_t* list, const vf_info_t* asker = nullptr);
int vf_query_converted(vf_instance_t& vf, uint32_t outfmt);    // the next filter's answer, but never "as it is"
bool vf_next_takes_yv12(vf_instance_t& vf, const char* name);  // if not, says that the format `name` can't be used

// To be filled whole: a picture of the size that the next filter was configured with, without attributes.
mp_image_t* vf_new_output(vf_instance_t& vf, uint32_t fmt);
// To be filled whole: a picture of the size and format of `mpi`, with its attributes and its palette.
mp_image_t* vf_output_like(vf_instance_t& vf, const mp_image_t& mpi);
// The planes of `mpi` and its attributes, at the size that the next filter was configured with; no pixel is copied.
// The caller may move pointers and strides within these planes. If it points one elsewhere, it resets `memory`.
mp_image_t* vf_output_export(vf_instance_t& vf, const mp_image_t& mpi);
int vf_pass_on(vf_instance_t& vf, const mp_image_t& mpi, double pts);  // such an export, as it is

// For filters that change a picture where it lies. As their `get_image`, the first has the filter before them draw
// straight into the next one's picture. The second gives that picture, or else a copy of `mpi`, to be changed.
void vf_lend_next_picture(vf_instance_t& vf, mp_image_t& mpi);
mp_image_t* vf_output_in_place(vf_instance_t& vf, const mp_image_t& mpi);

// A value of a picture's quantiser table on the scale of MPEG-1, by its `qscale_type`. It may be 0 or less.
constexpr int norm_qscale(int value, int type) {
    return type == 1 ? value >> 1 : type == 2 ? value >> 2 : type == 3 ? (65 - value) >> 2 : value;
}
