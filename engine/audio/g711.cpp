/*
 * Converts between samples and eight-bit codes. Decoding looks the code up in a table that the
 * compiler fills by running the law over all 256 codes. Encoding computes instead: the highest set
 * bit of the magnitude gives the exponent and the four bits below it the mantissa. Decoders give
 * 16-bit values but encoders expect 32-bit ones, so a decoded sample must be shifted up by 16
 * before it is encoded again.
 */
#include "engine/audio/g711.h"

#include <algorithm>
#include <array>
#include <bit>

// Both laws write the sign, a 3-bit exponent and a 4-bit mantissa, and flip some bits for the line.

namespace {

constexpr int16_t ulaw_value(int code) {
    code ^= 0xFF;
    const int magnitude = ((((code & 0xF) << 3) + 0x84) << (code >> 4 & 7)) - 0x84;
    return int16_t(code & 0x80 ? -magnitude : magnitude);
}

constexpr int16_t alaw_value(int code) {
    code ^= 0x55;
    const int exponent = code >> 4 & 7;
    const int magnitude = (((code & 0xF) << 4) + (exponent ? 0x108 : 8)) << std::max(exponent - 1, 0);
    return int16_t(code & 0x80 ? magnitude : -magnitude);
}

template <int16_t (*value)(int)>
constexpr std::array<int16_t, 256> table() {
    std::array<int16_t, 256> result{};
    for (int code = 0; code < 256; code++) result[code] = value(code);
    return result;
}
constexpr auto ulaw_table = table<ulaw_value>(), alaw_table = table<alaw_value>();

}  // namespace

int16_t ulaw_decode(uint8_t code) {
    return ulaw_table[code];
}

int16_t alaw_decode(uint8_t code) {
    return alaw_table[code];
}

uint8_t ulaw_encode(int32_t sample) {
    const int64_t wide = sample;
    // Made wide first, as the lowest 32-bit value has no positive twin. With the bias the
    // magnitude lies between 33 and 8191, that is 6 to 13 bits, so the exponent stays within 0 to
    // 7.
    const int magnitude = int(std::min<int64_t>((wide < 0 ? -wide : wide) >> 18, 8158)) + 33;  // 13 bits and the bias
    const int exponent = int(std::bit_width(unsigned(magnitude))) - 6;
    const int code = exponent << 4 | (magnitude >> (exponent + 1) & 0xF);
    return uint8_t((sample < 0 ? 0x7F : 0xFF) ^ code);
}

uint8_t alaw_encode(int32_t sample) {
    const int64_t wide = sample;
    const int magnitude = int(std::min<int64_t>((wide < 0 ? -wide : wide) >> 20, 2047));  // 12 bits
    // Magnitudes under 16 have no leading bit to drop and share exponent 0, with the same step
    // size as exponent 1.
    const int exponent = std::max(int(std::bit_width(unsigned(magnitude))) - 4, 0);
    const int code = exponent << 4 | (magnitude >> std::max(exponent - 1, 0) & 0xF);
    return uint8_t((sample < 0 ? 0x55 : 0xD5) ^ code);
}
