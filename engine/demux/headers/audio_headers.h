// Frame headers of MPEG audio and AC-3.
#pragma once
#include <cstdint>

struct mp3_header {
    int channels, samplerate, samples_per_frame, layer;
    int bitrate;  // kbit/s
    // What only a decoder needs.
    int rate_index;  // 0 to 8: three for each of MPEG-1, 2 and 2.5
    int bitrate_index;
    int mode, mode_extension;  // mode: 0 stereo, 1 joint stereo, 2 two channels, 3 mono
    bool low_rate;             // MPEG-2 or 2.5
    bool has_crc;              // two bytes behind the header

    int side_info_size() const { return low_rate ? (channels == 1 ? 9 : 17) : channels == 1 ? 17 : 32; }  // layer 3
};
// Length of the frame in bytes, -1 when these four bytes begin none. `header` may be null.
int mp_get_mp3_header(const uint8_t* bytes, mp3_header* header);
// The same for six bytes of AC-3; 0 when they begin none. `samplerate` may be null.
int mp_a52_framesize(const uint8_t* bytes, int* samplerate);
