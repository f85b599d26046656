// Frame headers of MPEG audio and AC-3.
#pragma once
#include <cstdint>

struct mp3_header {
    int channels, samplerate, samples_per_frame, layer;
    int bitrate;  // kbit/s
};
// Length of the frame in bytes, -1 when these four bytes begin none. `header` may be null.
int mp_get_mp3_header(const uint8_t* bytes, mp3_header* header);
// The same for six bytes of AC-3; 0 when they begin none. `samplerate` may be null.
int mp_a52_framesize(const uint8_t* bytes, int* samplerate);
