// The rows of mpcodecs_vd_drivers.
#pragma once
#include "engine/codecs/dec_video.h"

extern const vd_functions_t mpcodecs_vd_ffmpeg, mpcodecs_vd_mpegpes, mpcodecs_vd_raw;
