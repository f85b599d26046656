// What the scaler makes of a picture: the format that loses least of those that the next filter takes.
#pragma once
#include "engine/base/ffmpeg.h"
#include "engine/video/vf.h"

uint32_t best_output(vf_instance_t& scale, uint32_t fmt);  // 0 when the next filter takes none

bool is_palette_format(uint32_t fmt);
AVPixelFormat source_pixfmt(uint32_t fmt);  // of pictures that come in
