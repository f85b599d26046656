// Wraps a payload into MPEG PES packets of at most 2048 bytes.
#pragma once
#include <cstdint>

#include "engine/base/output_file.h"

// Gets each packet's header and then its payload; answers how many bytes it has taken.
using pes_sink = int (*)(const uint8_t* data, int len);

// `pts` is at 90 kHz, 0 for none; `type` 2 is the syntax of MPEG-2, any other that of MPEG-1. Both give the sink's
// answer to the last payload.
int send_mpeg_pes_packet(const uint8_t* data, int len, int id, uint64_t pts, int type, pes_sink my_write);
// 16-bit stereo samples, most significant byte first. `freq_id`: 0 48 kHz, 1 96 kHz, 2 44.1 kHz, 3 32 kHz.
int send_mpeg_lpcm_packet(const uint8_t* data, int len, int id, uint64_t pts, int freq_id, pes_sink my_write);

// The files of the two outputs called "mpegpes", which each look at the other's.
inline output_file mpegpes_pictures, mpegpes_sound;
