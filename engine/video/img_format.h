// Image format codes. See vo_format_name() for their names.
#pragma once
#include <cstdint>

// The first character goes into the lowest byte, so YUY2 is 0x32595559. The casts to uint8_t keep
// characters above 127 from spreading their sign over the other bytes, and those to uint32_t keep
// the shift by 24 out of the sign bit.
constexpr uint32_t imgfmt_fourcc(char a, char b, char c, char d) {
    return uint32_t(uint8_t(a)) | uint32_t(uint8_t(b)) << 8 | uint32_t(uint8_t(c)) << 16 | uint32_t(uint8_t(d)) << 24;
}

// The big-endian twin of a planar YUV code with more than 8 bits, and back.
constexpr uint32_t imgfmt_big_endian(uint32_t fmt) {
    // Swapping twice gives the code back. 420P10 is 0x52303234 and its twin 0x34323052; the '4' in
    // the top byte is what marks the twin. Nothing checks that the code is a planar one.
    return __builtin_bswap32(fmt);
}

// Pixel formats of FFmpeg that have no code of their own: this plus the AVPixelFormat. They can be exported and
// converted ("scale" takes them), not allocated.
inline constexpr uint32_t IMGFMT_FFMPEG = 0x46460000;
// Looks at the upper half alone, so a new four-character code must not end in "FF", or it would be
// taken for one of these.
constexpr bool imgfmt_is_ffmpeg(uint32_t fmt) {
    return (fmt & 0xFFFF0000) == IMGFMT_FFMPEG;
}

// The lowest byte is left free for the depth in its lower seven bits and a variant bit, 0x80.
inline constexpr uint32_t IMGFMT_RGB = 0x52474200, IMGFMT_BGR = 0x42475200, IMGFMT_GBRP = 0x47425200;
enum : uint32_t {
    IMGFMT_RGB1 = IMGFMT_RGB | 1,
    IMGFMT_RGB4 = IMGFMT_RGB | 4,
    // What 0x80 says depends on the depth: here, one pixel in each byte instead of two; at 48 and
    // 64 bits, big-endian samples; at 32 bits, alpha ahead of the colours.
    IMGFMT_RGB4_CHAR = IMGFMT_RGB | 4 | 0x80,
    IMGFMT_RGB8 = IMGFMT_RGB | 8,
    IMGFMT_RGB12 = IMGFMT_RGB | 12,
    IMGFMT_RGB15 = IMGFMT_RGB | 15,
    IMGFMT_RGB16 = IMGFMT_RGB | 16,
    IMGFMT_RGB24 = IMGFMT_RGB | 24,
    IMGFMT_RGB32 = IMGFMT_RGB | 32,
    // The same number as IMGFMT_RGB32, so a switch can't have a case for both. BGRA and BGR32 are
    // alike in this.
    IMGFMT_RGBA = IMGFMT_RGB32,
    IMGFMT_ARGB = IMGFMT_RGB | 32 | 0x80,
    IMGFMT_RGB48LE = IMGFMT_RGB | 48,
    IMGFMT_RGB48BE = IMGFMT_RGB | 48 | 0x80,
    IMGFMT_RGB64LE = IMGFMT_RGB | 64,
    IMGFMT_RGB64BE = IMGFMT_RGB | 64 | 0x80,
    IMGFMT_BGR1 = IMGFMT_BGR | 1,
    IMGFMT_BGR4 = IMGFMT_BGR | 4,
    IMGFMT_BGR4_CHAR = IMGFMT_BGR | 4 | 0x80,
    IMGFMT_BGR8 = IMGFMT_BGR | 8,
    IMGFMT_BGR12 = IMGFMT_BGR | 12,
    IMGFMT_BGR15 = IMGFMT_BGR | 15,
    IMGFMT_BGR16 = IMGFMT_BGR | 16,
    IMGFMT_BGR24 = IMGFMT_BGR | 24,
    IMGFMT_BGR32 = IMGFMT_BGR | 32,
    IMGFMT_BGRA = IMGFMT_BGR32,
    IMGFMT_ABGR = IMGFMT_BGR | 32 | 0x80,
    IMGFMT_GBR24P = IMGFMT_GBRP | 24,
    // The name counts the bits of one component but the code those of all three, 3 * 12 = 36.
    IMGFMT_GBR12P = IMGFMT_GBRP | 36,
    IMGFMT_GBR14P = IMGFMT_GBRP | 42,
    IMGFMT_YV12 = imgfmt_fourcc('Y', 'V', '1', '2'),
    IMGFMT_I420 = imgfmt_fourcc('I', '4', '2', '0'),
    IMGFMT_IYUV = imgfmt_fourcc('I', 'Y', 'U', 'V'),
    IMGFMT_NV12 = imgfmt_fourcc('N', 'V', '1', '2'),
    IMGFMT_NV21 = imgfmt_fourcc('N', 'V', '2', '1'),
    IMGFMT_YVU9 = imgfmt_fourcc('Y', 'V', 'U', '9'),
    IMGFMT_IF09 = imgfmt_fourcc('I', 'F', '0', '9'),
    IMGFMT_444P = imgfmt_fourcc('4', '4', '4', 'P'),
    IMGFMT_422P = imgfmt_fourcc('4', '2', '2', 'P'),
    IMGFMT_411P = imgfmt_fourcc('4', '1', '1', 'P'),
    IMGFMT_440P = imgfmt_fourcc('4', '4', '0', 'P'),
    IMGFMT_420A = imgfmt_fourcc('4', '2', '0', 'A'),
    IMGFMT_422A = imgfmt_fourcc('4', '2', '2', 'A'),
    IMGFMT_444A = imgfmt_fourcc('4', '4', '4', 'A'),
    // The last letter stands for the depth: Q is 16 bits, R 10, S 9, T 14 and U 12.
    // mp_get_chroma_shift() decodes it, so a new letter needs a case there.
    IMGFMT_444P16 = imgfmt_fourcc('4', '4', '4', 'Q'),
    IMGFMT_444P14 = imgfmt_fourcc('4', '4', '4', 'T'),
    IMGFMT_444P12 = imgfmt_fourcc('4', '4', '4', 'U'),
    IMGFMT_444P10 = imgfmt_fourcc('4', '4', '4', 'R'),
    IMGFMT_444P9 = imgfmt_fourcc('4', '4', '4', 'S'),
    IMGFMT_422P16 = imgfmt_fourcc('4', '2', '2', 'Q'),
    IMGFMT_422P14 = imgfmt_fourcc('4', '2', '2', 'T'),
    IMGFMT_422P12 = imgfmt_fourcc('4', '2', '2', 'U'),
    IMGFMT_422P10 = imgfmt_fourcc('4', '2', '2', 'R'),
    IMGFMT_422P9 = imgfmt_fourcc('4', '2', '2', 'S'),
    IMGFMT_420P16 = imgfmt_fourcc('4', '2', '0', 'Q'),
    IMGFMT_420P14 = imgfmt_fourcc('4', '2', '0', 'T'),
    IMGFMT_420P12 = imgfmt_fourcc('4', '2', '0', 'U'),
    IMGFMT_420P10 = imgfmt_fourcc('4', '2', '0', 'R'),
    IMGFMT_420P9 = imgfmt_fourcc('4', '2', '0', 'S'),
    IMGFMT_Y800 = imgfmt_fourcc('Y', '8', '0', '0'),
    IMGFMT_Y8 = imgfmt_fourcc('Y', '8', ' ', ' '),
    IMGFMT_Y8A = 0x59320008,
    IMGFMT_Y16LE = 0x20363159,
    // The bytes of IMGFMT_Y16LE reversed. As neither code has a '4' at its end, the tests for
    // planar YUV pass over both.
    IMGFMT_Y16BE = 0x59313620,
    IMGFMT_YUY2 = imgfmt_fourcc('Y', 'U', 'Y', '2'),
    IMGFMT_UYVY = imgfmt_fourcc('U', 'Y', 'V', 'Y'),
    IMGFMT_YVYU = imgfmt_fourcc('Y', 'V', 'Y', 'U'),
    IMGFMT_MPEGPES = 0x4D504553,
    IMGFMT_ZRMJPEGNI = imgfmt_fourcc('Z', 'R', 'N', 'I'),
    IMGFMT_ZRMJPEGIT = imgfmt_fourcc('Z', 'R', 'I', 'T'),
    IMGFMT_ZRMJPEGIB = imgfmt_fourcc('Z', 'R', 'I', 'B'),
    IMGFMT_XVMC_MOCO_MPEG2 = 0x1DC70002,
    IMGFMT_XVMC_IDCT_MPEG2 = 0x1DC70082,
    // The next five count up from here, so a new one belongs at the end, or the later codes
    // change. IMGFMT_IS_HWACCEL() goes by the upper half.
    IMGFMT_VDPAU_MPEG1 = 0x1DC80001,
    IMGFMT_VDPAU_MPEG2,
    IMGFMT_VDPAU_H264,
    IMGFMT_VDPAU_WMV3,
    IMGFMT_VDPAU_VC1,
    IMGFMT_VDPAU_MPEG4
};

constexpr bool IMGFMT_IS_RGB(uint32_t fmt) {
    return (fmt & 0xFFFFFF00) == IMGFMT_RGB;
}
constexpr bool IMGFMT_IS_BGR(uint32_t fmt) {
    return (fmt & 0xFFFFFF00) == IMGFMT_BGR;
}
constexpr bool IMGFMT_IS_GBRP(uint32_t fmt) {
    return (fmt & 0xFFFFFF00) == IMGFMT_GBRP;
}
constexpr bool IMGFMT_IS_HWACCEL(uint32_t fmt) {
    return (fmt >> 16) == 0x1DC7 || (fmt >> 16) == 0x1DC8;
}
constexpr int IMGFMT_RGB_DEPTH(uint32_t fmt) {
    // Leaves out the variant bit: ARGB ends in 0xA0 and gives 32. The result has a meaning for
    // RGB, BGR and GBRP codes alone.
    return int(fmt & 0x7F);
}

const char* vo_format_name(uint32_t fmt);
int mp_get_chroma_shift(uint32_t fmt, int* x_shift, int* y_shift, int* component_bits);
uint32_t pixfmt2imgfmt(int pix_fmt);  // AVPixelFormat
int imgfmt2pixfmt(uint32_t fmt);
// By name, any case, or "0x%x"; 0 when there is no such format.
uint32_t imgfmt_by_name(const char* name);

// A declaration is enough for the extern below, which spares users of this header the option
// headers.
struct m_option_type_t;
extern const m_option_type_t m_type_imgfmt;  // uint32_t, an image format by name or "0x%x"
