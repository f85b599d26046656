// The rows of mpcodecs_vd_drivers.
#pragma once
#include "engine/codecs/dec_video.h"

extern const vd_functions_t mpcodecs_vd_null, mpcodecs_vd_ffmpeg, mpcodecs_vd_lzo, mpcodecs_vd_raw, mpcodecs_vd_hmblck,
    mpcodecs_vd_xanim, mpcodecs_vd_mtga, mpcodecs_vd_sgi, mpcodecs_vd_libmpeg2, mpcodecs_vd_mpegpes;

// Operations that many drivers have in common.
void vd_free_context(sh_video_t& sh);
int vd_no_control(sh_video_t& sh, int command, void* argument);
int vd_offer_format(uint32_t format, int command, void* argument);  // the answers of a driver that gives only this one
