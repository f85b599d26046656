// The rows of video_out_drivers. The one called "null" is no place where pictures vanish: it is the screen.
#pragma once
#include "engine/video/video_out.h"

extern const vo_functions_t video_out_null, video_out_mpegpes, video_out_yuv4mpeg, video_out_png, video_out_tga,
    video_out_pnm, video_out_md5sum;
