#pragma once
#include <string>

#include "engine/base/ffmpeg.h"
#include "engine/video/plane_view.h"

// The bytes of a PNG file with these RGB or RGBA pixels, compressed at a level from 0 to 9. Empty when that fails.
std::string encode_png(plane_view pixels, AVPixelFormat format, int level);
