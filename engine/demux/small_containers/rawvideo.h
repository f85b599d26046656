// What a file of bare pictures can't say itself.
#pragma once
#include "engine/base/byte_reader.h"

struct rawvideo_settings_t {
    int width = 0, height = 0;
    int size_preset = 0;  // counts from 1, and comes before width and height
    int size = 0;         // of a frame in bytes; 0: by the format
    int format = fourcc("I420");
    float fps = 25;
};
extern rawvideo_settings_t rawvideo_settings;
