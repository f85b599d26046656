// The rows of video_out_drivers.
#pragma once
#include "engine/video/video_out.h"

extern const vo_functions_t video_out_null;
