// DTS core frames in their four forms: words of 16 or 14 bits, in either byte order.
#pragma once
#include <cstdint>
#include <span>
#include <vector>

struct dts_header {
    int samples, samplerate, bitrate;  // the rates are 0 when their codes name none
};

// The frame's length in bytes, -1 when these 12 bytes begin none.
int dts_decode_header(const uint8_t* bytes, dts_header& header);
bool dts_has_14_bit_words(const uint8_t* frame);
// The frame as little-endian words. With `pack`, those of 14 bits close ranks to words of 16.
std::vector<uint8_t> dts_little_endian_words(std::span<const uint8_t> frame, bool pack);
