// What the first plane of a picture of the format IMGFMT_MPEGPES points at.
#pragma once
#include <cstdint>

struct vo_mpegpes_t {
    const uint8_t* data = nullptr;  // coded MPEG-1 or MPEG-2 video; valid while the picture is in the chain
    int size = 0;
    int id = 0x1E0;
    int timestamp = -1;  // at 90 kHz; 0 or less leaves it to the player
};
using pes_picture_t = vo_mpegpes_t;
