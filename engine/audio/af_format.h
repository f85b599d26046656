// Sample format codes.
#pragma once
#include <string>
#include <string_view>

enum af_format_bits {
    AF_FORMAT_BE = 0,
    AF_FORMAT_LE = 1,
    AF_FORMAT_SI = 0,
    AF_FORMAT_US = 2,
    AF_FORMAT_I = 0,
    AF_FORMAT_F = 4,
    AF_FORMAT_8BIT = 0,
    AF_FORMAT_16BIT = 8,
    AF_FORMAT_24BIT = 16,
    AF_FORMAT_32BIT = 24,
    AF_FORMAT_BITS_MASK = 0x38,
    AF_FORMAT_MU_LAW = 0x40,
    AF_FORMAT_A_LAW = 0x80,
    AF_FORMAT_MPEG2 = 0xC0,
    AF_FORMAT_AC3 = 0x100,
    AF_FORMAT_IMA_ADPCM = 0x140,
    AF_FORMAT_IEC61937 = 0x180,
    AF_FORMAT_SPECIAL_MASK = 0x1C0
};
inline constexpr int AF_FORMAT_U8 = 0x3, AF_FORMAT_S8 = 0x1, AF_FORMAT_U16_LE = 0xB, AF_FORMAT_U16_BE = 0xA,
                     AF_FORMAT_S16_LE = 0x9, AF_FORMAT_S16_BE = 0x8, AF_FORMAT_S24_LE = 0x11, AF_FORMAT_S24_BE = 0x10,
                     AF_FORMAT_S32_LE = 0x19, AF_FORMAT_S32_BE = 0x18, AF_FORMAT_FLOAT_LE = 0x1D,
                     AF_FORMAT_FLOAT_BE = 0x1C, AF_FORMAT_AC3_LE = 0x109, AF_FORMAT_AC3_BE = 0x108,
                     AF_FORMAT_IEC61937_LE = 0x189, AF_FORMAT_IEC61937_BE = 0x188, AF_FORMAT_S16_NE = AF_FORMAT_S16_LE,
                     AF_FORMAT_S32_NE = AF_FORMAT_S32_LE, AF_FORMAT_FLOAT_NE = AF_FORMAT_FLOAT_LE,
                     AF_FORMAT_NOT_SET = -1;

// Coded sound, wrapped for a receiver. Devices and WAVE files take it in words of little-endian order only.
constexpr bool is_for_receiver(int format) {
    return (format | AF_FORMAT_LE) == AF_FORMAT_IEC61937_LE;
}

int af_fmt2bits(int format);
int af_bits2fmt(int bits);
const char* af_fmt2str_short(int format);
int af_str2fmt_short(std::string_view name);  // -1 when there is no such name
std::string af_fmt2str(int format);
int samplefmt2affmt(int sample_fmt);  // AVSampleFormat, packed or planar, to a sample format code
