#include "engine/codecs/video_drivers.h"

// clang-format off
const vd_functions_t* const mpcodecs_vd_drivers[] = {
    &mpcodecs_vd_ffmpeg,
    &mpcodecs_vd_mpegpes,
    &mpcodecs_vd_raw,
    nullptr};
// clang-format on
