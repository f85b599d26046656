/*
 * Translates image format codes into names, FFmpeg pixel formats and plane geometry, and back from
 * names and FFmpeg formats. Three constant tables carry the exact matches and are searched from
 * the top, so the order of rows decides between aliases. When a table has no row, the code itself
 * is taken apart: planar YUV codes hold sampling and depth in their bytes, and FFmpeg codes hold a
 * pixel format number in their lower half. The option parser at the end goes through the same name
 * lookup as other callers, so both accept the same spellings.
 */
#include "engine/video/img_format.h"

#include <cstdio>
#include <cstdlib>

#include "engine/base/ffmpeg.h"
#include "engine/base/m_option.h"
#include "engine/base/mp_msg.h"
#include "engine/base/text.h"

namespace {

// One code may stand in several rows under different names, as 444P10 does with "444P10LE" and
// "444P10". A search by name is indifferent to the order of such rows, but a search by code stops
// at the first.
struct format_name {
    uint32_t fmt;
    const char* name;
};

// The names in codec tables and options. A code's first name is the one for printing in these places.
const format_name format_names[] = {
    {IMGFMT_YV12, "YV12"},
    {IMGFMT_I420, "I420"},
    {IMGFMT_IYUV, "IYUV"},
    {IMGFMT_NV12, "NV12"},
    {IMGFMT_NV21, "NV21"},
    {IMGFMT_YVU9, "YVU9"},
    {IMGFMT_IF09, "IF09"},
    {IMGFMT_444P16, "444P16LE"},
    {imgfmt_big_endian(IMGFMT_444P16), "444P16BE"},
    {IMGFMT_444P10, "444P10LE"},
    {imgfmt_big_endian(IMGFMT_444P10), "444P10BE"},
    {IMGFMT_422P16, "422P16LE"},
    {imgfmt_big_endian(IMGFMT_422P16), "422P16BE"},
    {IMGFMT_420P16, "420P16LE"},
    {imgfmt_big_endian(IMGFMT_420P16), "420P16BE"},
    {IMGFMT_444P16, "444P16"},
    {IMGFMT_444P14, "444P14"},
    {IMGFMT_444P12, "444P12"},
    {IMGFMT_444P10, "444P10"},
    {IMGFMT_444P9, "444P9"},
    {IMGFMT_422P16, "422P16"},
    {IMGFMT_422P14, "422P14"},
    {IMGFMT_422P12, "422P12"},
    {IMGFMT_422P10, "422P10"},
    {IMGFMT_422P9, "422P9"},
    {IMGFMT_420P16, "420P16"},
    {IMGFMT_420P14, "420P14"},
    {IMGFMT_420P12, "420P12"},
    {IMGFMT_420P10, "420P10"},
    {IMGFMT_420P9, "420P9"},
    {IMGFMT_420A, "420A"},
    {IMGFMT_444P, "444P"},
    {IMGFMT_444A, "444A"},
    {IMGFMT_422P, "422P"},
    {IMGFMT_422A, "422A"},
    {IMGFMT_411P, "411P"},
    {IMGFMT_440P, "440P"},
    {IMGFMT_Y800, "Y800"},
    {IMGFMT_Y8A, "Y8A"},
    {IMGFMT_Y8, "Y8"},
    {IMGFMT_Y16LE, "Y16LE"},
    {IMGFMT_Y16BE, "Y16BE"},
    {IMGFMT_Y16LE, "Y16"},
    {IMGFMT_YUY2, "YUY2"},
    {IMGFMT_UYVY, "UYVY"},
    {IMGFMT_YVYU, "YVYU"},
    {IMGFMT_RGB64LE, "RGB64LE"},
    {IMGFMT_RGB64BE, "RGB64BE"},
    {IMGFMT_RGB48LE, "RGB48LE"},
    {IMGFMT_RGB48BE, "RGB48BE"},
    {IMGFMT_RGB4, "RGB4"},
    {IMGFMT_RGB8, "RGB8"},
    {IMGFMT_RGB15, "RGB15"},
    {IMGFMT_RGB16, "RGB16"},
    {IMGFMT_RGB24, "RGB24"},
    {IMGFMT_RGB32, "RGB32"},
    {IMGFMT_RGBA, "RGBA"},
    {IMGFMT_ARGB, "ARGB"},
    {IMGFMT_BGR4, "BGR4"},
    {IMGFMT_BGR8, "BGR8"},
    {IMGFMT_BGR15, "BGR15LE"},
    {IMGFMT_BGR15, "BGR15"},
    {IMGFMT_BGR16, "BGR16"},
    {IMGFMT_BGR24, "BGR24"},
    {IMGFMT_BGR32, "BGR32"},
    {IMGFMT_BGRA, "BGRA"},
    {IMGFMT_ABGR, "ABGR"},
    {IMGFMT_RGB1, "RGB1"},
    {IMGFMT_BGR1, "BGR1"},
    {IMGFMT_GBR24P, "GBR24P"},
    {IMGFMT_GBR12P, "GBR12P"},
    {IMGFMT_GBR14P, "GBR14P"},
    {IMGFMT_MPEGPES, "MPES"},
    {IMGFMT_ZRMJPEGNI, "ZRMJPEGNI"},
    {IMGFMT_ZRMJPEGIT, "ZRMJPEGIT"},
    {IMGFMT_ZRMJPEGIB, "ZRMJPEGIB"},
    {IMGFMT_XVMC_IDCT_MPEG2, "IDCT_MPEG2"},
    {IMGFMT_XVMC_MOCO_MPEG2, "MOCO_MPEG2"},
    {IMGFMT_VDPAU_MPEG1, "VDPAU_MPEG1"},
    {IMGFMT_VDPAU_MPEG2, "VDPAU_MPEG2"},
    {IMGFMT_VDPAU_H264, "VDPAU_H264"},
    {IMGFMT_VDPAU_WMV3, "VDPAU_WMV3"},
    {IMGFMT_VDPAU_VC1, "VDPAU_VC1"},
    {IMGFMT_VDPAU_MPEG4, "VDPAU_MPEG4"},
};

// Longer names for people, looked up by exact code in vo_format_name(). Planar YUV codes of more
// than 8 bits and FFmpeg's own formats have no rows, because that function composes their names.
// Codes without a constant in the header are spelt out with imgfmt_fourcc(), where the case of the
// letters counts: 'c', 'y', 'u', 'v' is a different code from its capitals.
const format_name display_names[] = {
    {IMGFMT_RGB1, "RGB 1-bit"},
    {IMGFMT_RGB4, "RGB 4-bit"},
    {IMGFMT_RGB4_CHAR, "RGB 4-bit per byte"},
    {IMGFMT_RGB8, "RGB 8-bit"},
    {IMGFMT_RGB12, "RGB 12-bit"},
    {IMGFMT_RGB15, "RGB 15-bit"},
    {IMGFMT_RGB16, "RGB 16-bit"},
    {IMGFMT_RGB24, "RGB 24-bit"},
    {IMGFMT_RGBA, "RGBA"},
    {IMGFMT_ARGB, "ARGB"},
    {IMGFMT_RGB48LE, "RGB 48-bit LE"},
    {IMGFMT_RGB48BE, "RGB 48-bit BE"},
    {IMGFMT_RGB64LE, "RGB 64-bit LE"},
    {IMGFMT_RGB64BE, "RGB 64-bit BE"},
    {IMGFMT_BGR1, "BGR 1-bit"},
    {IMGFMT_BGR4, "BGR 4-bit"},
    {IMGFMT_BGR4_CHAR, "BGR 4-bit per byte"},
    {IMGFMT_BGR8, "BGR 8-bit"},
    {IMGFMT_BGR12, "BGR 12-bit"},
    {IMGFMT_BGR15, "BGR 15-bit"},
    {IMGFMT_BGR16, "BGR 16-bit"},
    {IMGFMT_BGR24, "BGR 24-bit"},
    {IMGFMT_BGRA, "BGRA"},
    {IMGFMT_ABGR, "ABGR"},
    {IMGFMT_GBR24P, "Planar GBR 24-bit"},
    {IMGFMT_GBR12P, "Planar GBR 36-bit"},
    {IMGFMT_GBR14P, "Planar GBR 42-bit"},
    {IMGFMT_YV12, "Planar YV12"},
    {IMGFMT_I420, "Planar I420"},
    {IMGFMT_IYUV, "Planar IYUV"},
    {IMGFMT_NV12, "Planar NV12"},
    {IMGFMT_NV21, "Planar NV21"},
    {IMGFMT_YVU9, "Planar YVU9"},
    {IMGFMT_IF09, "Planar IF09"},
    {IMGFMT_411P, "Planar 411P"},
    {IMGFMT_422P, "Planar 422P"},
    {IMGFMT_444P, "Planar 444P"},
    {IMGFMT_Y800, "Planar Y800"},
    {IMGFMT_Y8, "Planar Y8"},
    {imgfmt_fourcc('C', 'L', 'P', 'L'), "Planar CLPL"},
    {imgfmt_fourcc('H', 'M', '1', '2'), "Planar NV12 Macroblock"},
    {IMGFMT_420A, "Planar 420P with alpha"},
    {IMGFMT_422A, "Planar 422P with alpha"},
    {IMGFMT_444A, "Planar 444P with alpha"},
    {IMGFMT_Y8A, "Planar Y8 with alpha"},
    {IMGFMT_Y16LE, "Planar Y16 little-endian"},
    {IMGFMT_Y16BE, "Planar Y16 big-endian"},
    {imgfmt_fourcc('Y', '2', '1', '1'), "Packed Y211"},
    {IMGFMT_YUY2, "Packed YUY2"},
    {imgfmt_fourcc('Y', '4', '2', '2'), "Packed Y422"},
    {imgfmt_fourcc('V', '4', '2', '2'), "Packed V422"},
    {imgfmt_fourcc('I', 'Y', 'U', '2'), "Packed IYU2"},
    {imgfmt_fourcc('I', 'Y', 'U', '1'), "Packed IYU1"},
    {0x31435949, "Packed IY41"},
    {IMGFMT_UYVY, "Packed UYVY"},
    {IMGFMT_YVYU, "Packed YVYU"},
    {imgfmt_fourcc('Y', 'U', 'N', 'V'), "Packed YUNV"},
    {imgfmt_fourcc('U', 'Y', 'N', 'V'), "Packed UYNV"},
    {imgfmt_fourcc('I', 'U', 'Y', 'V'), "Packed IUYV"},
    {imgfmt_fourcc('Y', '4', '1', 'P'), "Packed Y41P"},
    {imgfmt_fourcc('Y', '4', '1', 'T'), "Packed Y41T"},
    {imgfmt_fourcc('Y', '4', '2', 'T'), "Packed Y42T"},
    {imgfmt_fourcc('V', '6', '5', '5'), "Packed V655"},
    {imgfmt_fourcc('C', 'L', 'J', 'R'), "Packed CLJR"},
    {imgfmt_fourcc('Y', 'U', 'V', 'P'), "Packed YUVP"},
    {imgfmt_fourcc('U', 'Y', 'V', 'P'), "Packed UYVP"},
    {imgfmt_fourcc('c', 'y', 'u', 'v'), "Packed CYUV"},
    {IMGFMT_MPEGPES, "Mpeg PES"},
    {IMGFMT_ZRMJPEGNI, "Zoran MJPEG non-interlaced"},
    {IMGFMT_ZRMJPEGIT, "Zoran MJPEG top field first"},
    {IMGFMT_ZRMJPEGIB, "Zoran MJPEG bottom field first"},
    {IMGFMT_XVMC_MOCO_MPEG2, "MPEG1/2 Motion Compensation"},
    {IMGFMT_XVMC_IDCT_MPEG2, "MPEG1/2 Motion Compensation and IDCT"},
    {IMGFMT_VDPAU_MPEG1, "MPEG1 VDPAU acceleration"},
    {IMGFMT_VDPAU_MPEG2, "MPEG2 VDPAU acceleration"},
    {IMGFMT_VDPAU_H264, "H.264 VDPAU acceleration"},
    {IMGFMT_VDPAU_WMV3, "WMV3 VDPAU acceleration"},
    {IMGFMT_VDPAU_VC1, "VC1 VDPAU acceleration"},
    {IMGFMT_VDPAU_MPEG4, "MPEG-4 Part 2 VDPAU acceleration"},
};

// Rows that repeat a code or a pixel format serve one direction only, so moving them changes
// results. AV_PIX_FMT_PAL8 becomes IMGFMT_BGR8, but IMGFMT_BGR8 becomes AV_PIX_FMT_RGB8, whose row
// comes earlier. Likewise AV_PIX_FMT_YUVJ420P becomes IMGFMT_YV12, which goes back as
// AV_PIX_FMT_YUV420P, so the full range that J stands for is lost on a round trip. Names of small
// packed formats read in opposite order on the two sides: BGR16 goes with RGB565, while BGR24 goes
// with BGR24.
struct conversion_row {
    uint32_t fmt;
    AVPixelFormat pix_fmt;
};

// The first row that fits wins, in both directions.
const conversion_row conversion_map[] = {
    {IMGFMT_ARGB, AV_PIX_FMT_ARGB},
    {IMGFMT_BGR32, AV_PIX_FMT_BGRA},
    {IMGFMT_BGR24, AV_PIX_FMT_BGR24},
    {IMGFMT_BGR16 | 0x80, AV_PIX_FMT_RGB565BE},
    {IMGFMT_BGR16, AV_PIX_FMT_RGB565LE},
    {IMGFMT_BGR15 | 0x80, AV_PIX_FMT_RGB555BE},
    {IMGFMT_BGR15, AV_PIX_FMT_RGB555LE},
    {IMGFMT_BGR12 | 0x80, AV_PIX_FMT_RGB444BE},
    {IMGFMT_BGR12, AV_PIX_FMT_RGB444LE},
    {IMGFMT_BGR8, AV_PIX_FMT_RGB8},
    {IMGFMT_BGR4, AV_PIX_FMT_RGB4},
    {IMGFMT_BGR1, AV_PIX_FMT_MONOBLACK},
    {IMGFMT_RGB1, AV_PIX_FMT_MONOBLACK},
    {IMGFMT_RGB4_CHAR, AV_PIX_FMT_BGR4_BYTE},
    {IMGFMT_BGR4_CHAR, AV_PIX_FMT_RGB4_BYTE},
    {IMGFMT_RGB48LE, AV_PIX_FMT_RGB48LE},
    {IMGFMT_RGB48BE, AV_PIX_FMT_RGB48BE},
    {IMGFMT_ABGR, AV_PIX_FMT_ABGR},
    {IMGFMT_RGB32, AV_PIX_FMT_RGBA},
    {IMGFMT_RGB24, AV_PIX_FMT_RGB24},
    {IMGFMT_RGB16 | 0x80, AV_PIX_FMT_BGR565BE},
    {IMGFMT_RGB16, AV_PIX_FMT_BGR565LE},
    {IMGFMT_RGB15 | 0x80, AV_PIX_FMT_BGR555BE},
    {IMGFMT_RGB15, AV_PIX_FMT_BGR555LE},
    {IMGFMT_RGB12 | 0x80, AV_PIX_FMT_BGR444BE},
    {IMGFMT_RGB12, AV_PIX_FMT_BGR444LE},
    {IMGFMT_RGB8, AV_PIX_FMT_BGR8},
    {IMGFMT_RGB4, AV_PIX_FMT_BGR4},
    {IMGFMT_BGR8, AV_PIX_FMT_PAL8},
    {IMGFMT_BGR32, AV_PIX_FMT_BGR0},
    {IMGFMT_RGB32, AV_PIX_FMT_RGB0},
    {IMGFMT_RGB64LE, AV_PIX_FMT_RGBA64LE},
    {IMGFMT_RGB64BE, AV_PIX_FMT_RGBA64BE},
    {IMGFMT_422A, AV_PIX_FMT_YUVA422P},
    {IMGFMT_444A, AV_PIX_FMT_YUVA444P},
    {IMGFMT_GBR24P, AV_PIX_FMT_GBRP},
    {IMGFMT_GBR12P, AV_PIX_FMT_GBRP12LE},
    {IMGFMT_GBR12P | 0x80, AV_PIX_FMT_GBRP12BE},
    {IMGFMT_GBR14P, AV_PIX_FMT_GBRP14LE},
    {IMGFMT_GBR14P | 0x80, AV_PIX_FMT_GBRP14BE},
    {IMGFMT_420P14, AV_PIX_FMT_YUV420P14LE},
    {imgfmt_big_endian(IMGFMT_420P14), AV_PIX_FMT_YUV420P14BE},
    {IMGFMT_420P12, AV_PIX_FMT_YUV420P12LE},
    {imgfmt_big_endian(IMGFMT_420P12), AV_PIX_FMT_YUV420P12BE},
    {IMGFMT_422P14, AV_PIX_FMT_YUV422P14LE},
    {imgfmt_big_endian(IMGFMT_422P14), AV_PIX_FMT_YUV422P14BE},
    {IMGFMT_422P12, AV_PIX_FMT_YUV422P12LE},
    {imgfmt_big_endian(IMGFMT_422P12), AV_PIX_FMT_YUV422P12BE},
    {IMGFMT_444P14, AV_PIX_FMT_YUV444P14LE},
    {imgfmt_big_endian(IMGFMT_444P14), AV_PIX_FMT_YUV444P14BE},
    {IMGFMT_444P12, AV_PIX_FMT_YUV444P12LE},
    {imgfmt_big_endian(IMGFMT_444P12), AV_PIX_FMT_YUV444P12BE},
    {IMGFMT_Y8A, AV_PIX_FMT_YA8},
    {IMGFMT_Y16LE, AV_PIX_FMT_GRAY16LE},
    {IMGFMT_Y16BE, AV_PIX_FMT_GRAY16BE},
    {IMGFMT_YUY2, AV_PIX_FMT_YUYV422},
    {IMGFMT_UYVY, AV_PIX_FMT_UYVY422},
    {IMGFMT_NV12, AV_PIX_FMT_NV12},
    {IMGFMT_NV21, AV_PIX_FMT_NV21},
    {IMGFMT_Y800, AV_PIX_FMT_GRAY8},
    {IMGFMT_Y8, AV_PIX_FMT_GRAY8},
    {IMGFMT_YVU9, AV_PIX_FMT_YUV410P},
    {IMGFMT_IF09, AV_PIX_FMT_YUV410P},
    {IMGFMT_YV12, AV_PIX_FMT_YUV420P},
    {IMGFMT_I420, AV_PIX_FMT_YUV420P},
    {IMGFMT_IYUV, AV_PIX_FMT_YUV420P},
    {IMGFMT_411P, AV_PIX_FMT_YUV411P},
    {IMGFMT_422P, AV_PIX_FMT_YUV422P},
    {IMGFMT_444P, AV_PIX_FMT_YUV444P},
    {IMGFMT_440P, AV_PIX_FMT_YUV440P},
    {IMGFMT_420A, AV_PIX_FMT_YUVA420P},
    {IMGFMT_420P16, AV_PIX_FMT_YUV420P16LE},
    {imgfmt_big_endian(IMGFMT_420P16), AV_PIX_FMT_YUV420P16BE},
    {IMGFMT_420P10, AV_PIX_FMT_YUV420P10LE},
    {imgfmt_big_endian(IMGFMT_420P10), AV_PIX_FMT_YUV420P10BE},
    {IMGFMT_420P9, AV_PIX_FMT_YUV420P9LE},
    {imgfmt_big_endian(IMGFMT_420P9), AV_PIX_FMT_YUV420P9BE},
    {IMGFMT_422P16, AV_PIX_FMT_YUV422P16LE},
    {imgfmt_big_endian(IMGFMT_422P16), AV_PIX_FMT_YUV422P16BE},
    {IMGFMT_422P10, AV_PIX_FMT_YUV422P10LE},
    {imgfmt_big_endian(IMGFMT_422P10), AV_PIX_FMT_YUV422P10BE},
    {IMGFMT_422P9, AV_PIX_FMT_YUV422P9LE},
    {imgfmt_big_endian(IMGFMT_422P9), AV_PIX_FMT_YUV422P9BE},
    {IMGFMT_444P16, AV_PIX_FMT_YUV444P16LE},
    {imgfmt_big_endian(IMGFMT_444P16), AV_PIX_FMT_YUV444P16BE},
    {IMGFMT_444P10, AV_PIX_FMT_YUV444P10LE},
    {imgfmt_big_endian(IMGFMT_444P10), AV_PIX_FMT_YUV444P10BE},
    {IMGFMT_444P9, AV_PIX_FMT_YUV444P9LE},
    {imgfmt_big_endian(IMGFMT_444P9), AV_PIX_FMT_YUV444P9BE},
    {IMGFMT_YV12, AV_PIX_FMT_YUVJ420P},
    {IMGFMT_422P, AV_PIX_FMT_YUVJ422P},
    {IMGFMT_444P, AV_PIX_FMT_YUVJ444P},
    {IMGFMT_440P, AV_PIX_FMT_YUVJ440P},
    {IMGFMT_411P, AV_PIX_FMT_YUVJ411P},
};

bool is_planar_yuv(uint32_t fmt) {
    // The first character, in the lowest byte, must be '4' and the last must lie between 0x50 and
    // 0x5F, where 'P' to 'U' are. 420P is 0x50303234 and passes; 420A ends in 0x41 and YV12 starts
    // with 'Y', so both fail. Big-endian codes fail too until their bytes are swapped.
    return (fmt & 0xF00000FF) == 0x50000034;
}

}  // namespace

// Returns the average bits per pixel as stored, or 0 for a code it can't take apart. Callers may
// pass null for results they don't need. For packed formats such as YUY2 the answer is 0 as well,
// so 0 doesn't mean that the format is invalid.
int mp_get_chroma_shift(uint32_t fmt, int* x_shift, int* y_shift, int* component_bits) {
    // A big-endian code has its '4' in the top byte and the depth letter in the lowest, as
    // 0x34323052 for 420P10. Swapping it first lets one switch serve both byte orders, since
    // neither shifts nor depth depend on them.
    if ((fmt & 0xFF0000F0) == 0x34000050) fmt = imgfmt_big_endian(fmt);
    int x = 0, y = 0, bits = 8;
    bool known = true;
    if (is_planar_yuv(fmt)) {
        // The last character alone gives the depth. A letter that passes is_planar_yuv() but has
        // no case here makes the format unknown, even if its sampling is recognised below.
        switch (fmt >> 24) {
            case 0x50:
                bits = 8;
                break;
            case 0x51:
                bits = 16;
                break;
            case 0x52:
                bits = 10;
                break;
            case 0x53:
                bits = 9;
                break;
            case 0x54:
                bits = 14;
                break;
            case 0x55:
                bits = 12;
                break;
            default:
                known = false;
        }
        // These are the three digits with the first one lowest, so they read backwards in
        // hexadecimal: '4', '2', '0' is 0x303234. The shifts are powers of two, which is why 411
        // has x = 2 for a quarter of the width.
        switch (fmt & 0x00FFFFFF) {
            case 0x343434:
                break;  // 444
            case 0x323234:
                x = 1;
                break;  // 422
            case 0x303234:
                x = 1, y = 1;
                break;  // 420
            case 0x313134:
                x = 2;
                break;  // 411
            case 0x303434:
                y = 1;
                break;  // 440
            default:
                known = false;
        }
    } else {
        // Codes whose characters don't follow the digits and depth scheme are listed one by one.
        // They all keep the 8 bits set at the start, so a deeper format added here would have to
        // set its own depth.
        switch (fmt) {
            case IMGFMT_444A:
                break;
            case IMGFMT_422A:
                x = 1;
                break;
            case IMGFMT_420A:
            case IMGFMT_I420:
            case IMGFMT_IYUV:
            case IMGFMT_YV12:
                x = 1, y = 1;
                break;
            case IMGFMT_IF09:
            case IMGFMT_YVU9:
                x = 2, y = 2;
                break;
            case IMGFMT_Y800:
            case IMGFMT_Y8:
                // A shift of 31 brings the chroma share of the bit count below to 0, and
                // rounded_shift() in mp_image.cpp takes shifts above 30 to mean no rows or
                // columns.
                x = 31, y = 31;
                break;  // no chroma
            default:
                known = false;
        }
    }
    // The results are written even when the format is unknown, so callers must go by the return
    // value and not by the shifts or the depth.
    if (x_shift) *x_shift = x;
    if (y_shift) *y_shift = y;
    if (component_bits) *component_bits = bits;
    if (!known) return 0;
    // Luma gives 8 bits per pixel and two full chroma planes would give 16, which each shift
    // halves. So 444 has 8 + 16 = 24, 422 has 8 + 8 = 16, 420 has 8 + 4 = 12, and YVU9 with both
    // shifts at 2 has 8 + 1 = 9.
    int bpp = 8 + ((16 >> x) >> y);
    // Alpha is a full-size plane and is not thinned out by the chroma shifts, so 420A comes to 12
    // + 8 = 20.
    if (fmt == IMGFMT_420A || fmt == IMGFMT_422A || fmt == IMGFMT_444A) bpp += 8;
    // Samples above 8 bits take two whole bytes, whatever their depth. 420P10 therefore counts 12
    // * 2 = 24 bits per pixel and not 15, which makes the result fit for sizes in memory.
    return bpp * ((bits + 7) / 8);
}

const char* vo_format_name(uint32_t fmt) {
    for (const format_name& row : display_names)
        if (row.fmt == fmt) return row.name;

    // Composed names share one buffer per thread. The pointer holds good until the next call on
    // the same thread that composes a name, so two results can't be used in one message unless the
    // first is copied. Names from the table stay valid.
    thread_local char text[48];
    const bool big = (fmt & 0xFF0000F0) == 0x34000050;
    const uint32_t little = big ? imgfmt_big_endian(fmt) : fmt;
    int bits = 0;
    // The depth must be above 8 because the wording below names a byte order, which single bytes
    // don't have.
    if (is_planar_yuv(little) && mp_get_chroma_shift(little, nullptr, nullptr, &bits) && bits > 8) {
        // Prints the first three bytes of the code as text, so it needs the code in its
        // little-endian form and a machine that stores the lowest byte first. 420P10 becomes
        // "Planar 420P 10-bit little-endian", and its twin differs in the last word but one part.
        snprintf(text, sizeof(text), "Planar %.3sP %d-bit %s-endian", reinterpret_cast<const char*>(&little), bits,
                 big ? "big" : "little");
    } else if (imgfmt_is_ffmpeg(fmt)) {
        // The number comes straight from the code and may belong to no pixel format, in which case
        // FFmpeg returns null, which must not reach "%s".
        const char* name = av_get_pix_fmt_name(AVPixelFormat(fmt & 0xFFFF));
        snprintf(text, sizeof(text), "%s", name ? name : "none");
    } else {
        snprintf(text, sizeof(text), "Unknown 0x%04x", fmt);
    }
    return text;
}

uint32_t pixfmt2imgfmt(int pix_fmt) {
    for (const conversion_row& row : conversion_map)
        if (row.pix_fmt == pix_fmt) return row.fmt;
    // Formats without a row are passed on by number if FFmpeg can describe them. The description
    // is null for numbers outside its list, including AV_PIX_FMT_NONE, so a negative value never
    // gets mixed into the upper half of the code.
    const AVPixFmtDescriptor* description = av_pix_fmt_desc_get(AVPixelFormat(pix_fmt));
    // Hardware formats are refused since their planes hold handles to surfaces and not pixels that
    // a filter could read.
    if (description && !(description->flags & AV_PIX_FMT_FLAG_HWACCEL)) return IMGFMT_FFMPEG | uint32_t(pix_fmt);
    mp_msg(MSGT_GLOBAL, MSGL_ERR, "Unsupported PixelFormat %i\n", pix_fmt);
    return 0;
}

int imgfmt2pixfmt(uint32_t fmt) {
    for (const conversion_row& row : conversion_map)
        if (row.fmt == fmt) return row.pix_fmt;
    // Undoes what pixfmt2imgfmt() did for formats without a row. The number is not checked against
    // FFmpeg's list, so a code typed in as hexadecimal can yield a format that doesn't exist.
    if (imgfmt_is_ffmpeg(fmt)) return int(fmt & 0xFFFF);
    mp_msg(MSGT_GLOBAL, MSGL_ERR, "Unsupported format %s\n", vo_format_name(fmt));
    return AV_PIX_FMT_NONE;
}

uint32_t imgfmt_by_name(const char* name) {
    for (const format_name& row : format_names)
        if (equals_ignoring_case(row.name, name)) return row.fmt;
    if (starts_ignoring_case(name, "0x")) {
        char* end = nullptr;
        // With base 16, strtoul() skips the "0x" by itself, so it can start at the beginning of
        // the name. "0x32595559" gives the code of YUY2.
        const unsigned long code = strtoul(name, &end, 16);
        // The whole rest of the name must be digits, with at least one of them, and the value must
        // fit into 32 bits where long is wider. The code need not be in the table, so formats
        // without a name can be chosen too. "0x0" can't be told from a failure.
        if (end != name + 2 && !*end && code <= UINT32_MAX) return uint32_t(code);
    }
    return 0;
}

namespace {

bool parse_imgfmt(const m_option_t&, std::string_view name, std::string_view value, void* target) {
    if (value == "help") {
        mp_msg(MSGT_CFGPARSER, MSGL_INFO, "Available formats:");
        for (const format_name& row : format_names) mp_msg(MSGT_CFGPARSER, MSGL_INFO, " %s", row.name);
        mp_msg(MSGT_CFGPARSER, MSGL_INFO, "\n");
        // Asking for help counts as a failed parse and leaves the target alone, just as an unknown
        // name does.
        return false;
    }
    // The view need not end in a zero byte, which the lookup relies on, hence the copy. The
    // messages below print the views with explicit lengths for the same reason.
    const uint32_t format = imgfmt_by_name(std::string(value).c_str());
    if (!format) {
        mp_msg(MSGT_CFGPARSER, MSGL_ERR, "Option %.*s: unknown format name: '%.*s'\n", int(name.size()), name.data(),
               int(value.size()), value.data());
        return false;
    }
    *static_cast<uint32_t*>(target) = format;
    return true;
}

}  // namespace

// Const objects at namespace scope are private to their source file by default. The extern
// declaration in the header is what makes this one visible to others, so the include must stay.
const m_option_type_t m_type_imgfmt = {"Image format", true, parse_imgfmt};
