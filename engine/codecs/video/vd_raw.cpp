// Uncompressed pictures: they are shown as they lie in the packet.
#include <algorithm>
#include <array>
#include <cstring>

#include "engine/base/byte_reader.h"
#include "engine/base/mp_msg.h"
#include "engine/codecs/codec_cfg.h"
#include "engine/codecs/video/video_drivers.h"
#include "engine/demux/demuxer.h"

namespace {

constexpr uint32_t raw = imgfmt_fourcc('r', 'a', 'w', ' ');
constexpr uint32_t yuv2 = imgfmt_fourcc('y', 'u', 'v', '2');  // YUY2 with signed chroma

constexpr char bottom_up_mark[] = "BottomUp";  // FFmpeg's AVI reader leaves it behind the format record

using palette_t = std::array<uint8_t, 1024>;

uint32_t stream_format(const sh_video_t& sh) {
    return sh.bih ? sh.bih->biCompression : sh.format;
}

uint32_t format_of_depth(int depth, bool riff) {
    switch (depth) {
        case 1:
        case 4:
        case 8:
        case 15:
        case 24:
        case 32:
            return IMGFMT_BGR | uint32_t(depth);
        case 16:
            return riff ? IMGFMT_BGR15 : IMGFMT_BGR16;
        default:
            mp_msg(MSGT_DECVIDEO, MSGL_WARN, "RAW: depth %d not supported\n", depth);
            return 0;
    }
}

bool gives(const sh_video_t& sh, uint32_t fmt) {
    return fmt == stream_format(sh) || (fmt == IMGFMT_YUY2 && stream_format(sh) == yuv2);
}

bool has_bottom_up_mark(const sh_video_t& sh) {
    const size_t size = sh.bih.extra_size(), length = sizeof bottom_up_mark;
    return size >= length && !memcmp(sh.bih.extra() + size - length, bottom_up_mark, length);
}

// The only row for pictures of one bit turns them all, though just those without a tag are stored from the bottom up.
bool is_upside_down(const sh_video_t& sh) {
    return has_bottom_up_mark(sh) || (sh.format && stream_format(sh) == IMGFMT_BGR1);
}

// Films with few colours bring a short one.
void keep_palette(sh_video_t& sh) {
    const size_t size = sh.bih.extra_size() - (has_bottom_up_mark(sh) ? sizeof bottom_up_mark : 0);
    if (size) std::copy_n(sh.bih.extra(), std::min(size, sizeof(palette_t)), sh.context.make<palette_t>().begin());
}

int init(sh_video_t& sh) {
    if (sh.bih && sh.bih->biCompression == 0)
        sh.bih->biCompression = format_of_depth(sh.bih->biBitCount, sh.format == 0);
    // One row for each format: most are for other films.
    const auto& row = *sh.codec;
    if (std::none_of(std::begin(row.outfmt), std::end(row.outfmt), [&](uint32_t fmt) { return gives(sh, fmt); }))
        return 0;
    // No tag, like "raw ", may stand for anything: then only the depth tells.
    mp_image_t shape;
    mp_image_setfmt(&shape, stream_format(sh));
    const bool guessed = sh.format == raw || (sh.format == 0 && shape.flags & MP_IMGFLAG_YUV);
    if (guessed && sh.bih && sh.bih->biBitCount && sh.bih->biBitCount != shape.bpp) return 0;
    if (!mpcodecs_config_vo(&sh, sh.disp_w, sh.disp_h, stream_format(sh))) return 0;
    sh.context.reset();
    if (shape.bpp <= 8 && !(shape.flags & MP_IMGFLAG_YUV)) keep_palette(sh);
    return 1;
}

int control(sh_video_t& sh, int command, void* argument) {
    return command == VDCTRL_QUERY_FORMAT ? gives(sh, *static_cast<const uint32_t*>(argument)) : CONTROL_UNKNOWN;
}

// Points the planes into the packet. How many bytes the picture takes there.
int64_t lay_out(const sh_video_t& sh, mp_image_t& mpi, uint8_t* data, int len) {
    if (!(mpi.flags & MP_IMGFLAG_PLANAR)) {
        int stride = mpi.row_bytes(0, mpi.width);
        // Rows of RIFF files begin at multiples of 4 bytes, whatever tag they came by.
        const int riff_stride = (stride + 3) / 4 * 4;
        if (sh.format == 0 || sh.format == 3 || len == int64_t(riff_stride) * mpi.h) stride = riff_stride;
        mpi.planes[0] = data;
        mpi.stride[0] = stride;
        if (sh.context) mpi.planes[1] = sh.context.get<palette_t>().data();
        return int64_t(stride) * mpi.h;
    }
    const bool v_first = mpi.imgfmt == IMGFMT_YV12 || mpi.imgfmt == IMGFMT_YVU9 || sh.format == fourcc("YV16") ||
                         sh.format == fourcc("YV24");
    int64_t size = 0;
    for (int i = 0; i < mpi.num_planes; i++) {
        const int plane = v_first && i ? 3 - i : i;
        mpi.planes[plane] = data + size;
        mpi.stride[plane] = mpi.row_bytes(plane, mpi.width);
        size += int64_t(mpi.stride[plane]) * mpi.rows(plane, mpi.height);
    }
    return size;
}

mp_image_t* decode(sh_video_t& sh, uint8_t* data, int len, int) {
    if (len <= 0 || !data) return nullptr;
    mp_image_t* const mpi = mpcodecs_get_image(&sh, MP_IMGTYPE_EXPORT, 0, sh.disp_w, sh.disp_h);
    if (!mpi) return nullptr;
    const int64_t size = lay_out(sh, *mpi, data, len);
    if (len < size) {
        mp_msg(MSGT_DECVIDEO, MSGL_WARN, "Frame too small! (%d<%lld) Wrong format?\n", len,
               static_cast<long long>(size));
        return nullptr;
    }
    if (mpi->bpp == 1 && mpi->planes[1] && mpi->planes[1][1] > 127)  // its palette begins with white
        for (int64_t i = 0; i < size; i++) data[i] ^= 0xFF;
    if (stream_format(sh) == yuv2)
        for (int64_t i = 1; i < size; i += 2) data[i] ^= 0x80;
    if (!(mpi->flags & MP_IMGFLAG_PLANAR) && is_upside_down(sh)) {
        mpi->planes[0] += int64_t(mpi->h - 1) * mpi->stride[0];
        mpi->stride[0] = -mpi->stride[0];
    }
    // The packet may be kept for as long as somebody shows it.
    const demux_packet_t* const packet = sh.ds ? sh.ds->current.get() : nullptr;
    if (packet && data >= packet->buffer && data + len <= packet->buffer + packet->len) mpi->memory = packet->memory;
    mpi->pts = sh.packet_pts;
    return mpi;
}

constexpr mp_codec_info_t info = {"RAW Uncompressed Video", "raw", "", "", "uncompressed"};

}  // namespace

const vd_functions_t mpcodecs_vd_raw = {&info, init, vd_free_context, control, decode};
