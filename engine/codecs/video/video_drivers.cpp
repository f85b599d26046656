#include "engine/codecs/video/video_drivers.h"

// clang-format off
const vd_functions_t* const mpcodecs_vd_drivers[] = {
    &mpcodecs_vd_null,
    &mpcodecs_vd_ffmpeg,
    &mpcodecs_vd_lzo,
    &mpcodecs_vd_raw,
    &mpcodecs_vd_hmblck,
    &mpcodecs_vd_xanim,
    &mpcodecs_vd_mtga,
    &mpcodecs_vd_sgi,
    &mpcodecs_vd_libmpeg2,
    &mpcodecs_vd_mpegpes,
    nullptr};
// clang-format on

void vd_free_context(sh_video_t& sh) {
    sh.context.reset();
}

int vd_no_control(sh_video_t&, int, void*) {
    return CONTROL_UNKNOWN;
}

int vd_offer_format(uint32_t format, int command, void* argument) {
    return command == VDCTRL_QUERY_FORMAT ? *static_cast<const uint32_t*>(argument) == format : CONTROL_UNKNOWN;
}
