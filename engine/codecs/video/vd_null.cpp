// Decodes nothing: for timing everything else.
#include "engine/codecs/video/video_drivers.h"

namespace {

int init(sh_video_t& sh) {
    return mpcodecs_config_vo(&sh, sh.disp_w, sh.disp_h, IMGFMT_BGR24);
}

mp_image_t* decode(sh_video_t& sh, uint8_t*, int, int) {
    sh.num_buffered_pts = 0;  // no picture will come for these times
    return nullptr;
}

constexpr mp_codec_info_t info = {"Null video decoder", "null", "", "", "no decoding"};

}  // namespace

const vd_functions_t mpcodecs_vd_null = {&info, init, vd_free_context, vd_no_control, decode};
