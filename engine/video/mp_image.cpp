/*
 * Describes how a picture lies in memory and gives it that memory. mp_image_setfmt() turns a
 * format code into plane count, bits per pixel, chroma shifts and flags; mp_image_alloc_planes()
 * then computes strides and offsets from these and the size, so it has to come second. Blocks come
 * from a pool that the image keeps while the block size stays the same, and shared ownership lets
 * pixels outlive the image.
 */
#include "engine/video/mp_image.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "engine/base/ffmpeg.h"
#include "engine/base/mp_msg.h"
#include "engine/video/longest_side.h"

namespace {

int rounded_shift(int size, int shift) {
    // Divides by a power of two and rounds up, since the shift of a negative number rounds down:
    // for 5 and 1, -5 >> 1 is -3, so 3. Without the test, a shift of 31 would give 1 and not 0.
    return shift > 30 ? 0 : -((-size) >> shift);
}

// Plane 3 is alpha and has the full size, like plane 0.
bool has_colours_only(int plane) {
    return plane == 1 || plane == 2;
}

uint8_t* take_block(mp_image_t& mpi, int64_t size) {
    // A pool serves one size. The old one may go while its blocks are in use, as FFmpeg frees it
    // after the last of them comes back.
    if (!mpi.blocks || mpi.block_size != size) {
        mpi.blocks.reset(av_buffer_pool_init(size_t(size), av_buffer_alloc), [](void* blocks) {
            auto* pool = static_cast<AVBufferPool*>(blocks);
            av_buffer_pool_uninit(&pool);
        });
        mpi.block_size = size;
    }
    AVBufferRef* const block = mpi.blocks ? av_buffer_pool_get(static_cast<AVBufferPool*>(mpi.blocks.get())) : nullptr;
    if (!block) return nullptr;
    // The last owner of this pointer hands the block back to the pool.
    mpi.memory = std::shared_ptr<const void>(block->data, [block](const void*) {
        AVBufferRef* reference = block;
        av_buffer_unref(&reference);
    });
    return block->data;
}

}  // namespace

int mp_image_t::sample_bytes(int plane) const {
    // The second of two planes holds U and V in pairs, so one step across it is two bytes.
    if (num_planes == 2 && plane == 1) return 2;
    if (IMGFMT_IS_GBRP(imgfmt)) return bpp > 24 ? 2 : 1;
    int bits = 8;
    mp_get_chroma_shift(imgfmt, nullptr, nullptr, &bits);
    return (bits + 7) / 8;
}

int mp_image_t::row_bytes(int plane, int w) const {
    if (!(flags & MP_IMGFLAG_PLANAR)) return (w * bpp + 7) / 8;
    // Two-plane formats keep chroma_x_shift at 0, so their halving is put in here. A row of NV12
    // with 5 pixels has 2 * 3 = 6 bytes of chroma.
    const int shift = num_planes == 2 ? 1 : chroma_x_shift;
    return sample_bytes(plane) * (has_colours_only(plane) ? rounded_shift(w, shift) : w);
}

int mp_image_t::rows(int plane, int h) const {
    return has_colours_only(plane) ? rounded_shift(h, chroma_y_shift) : h;
}

uint8_t* mp_image_t::at(int plane, int x, int y) const {
    // Below 8 bits per pixel this is the byte that contains the pixel: at 1 bit, x = 10 is in byte
    // 1.
    if (!(flags & MP_IMGFLAG_PLANAR)) return planes[plane] + int64_t(y) * stride[plane] + x * bpp / 8;
    const bool chroma = has_colours_only(plane);
    if (chroma) x >>= num_planes == 2 ? 1 : chroma_x_shift;
    return planes[plane] + int64_t(chroma ? y >> chroma_y_shift : y) * stride[plane] + x * sample_bytes(plane);
}

mp_image_t* new_mp_image(int w, int h) {
    auto* mpi = new (std::nothrow) mp_image_t;
    if (!mpi) return nullptr;
    mpi->width = mpi->w = w;
    mpi->height = mpi->h = h;
    return mpi;
}

void free_mp_image(mp_image_t* mpi) {
    delete mpi;
}

void mp_image_set_chroma_size(mp_image_t& mpi) {
    if (mpi.imgfmt == IMGFMT_NV12 || mpi.imgfmt == IMGFMT_NV21) {
        // Counts single bytes here, not pairs, so a width of 5 gives 6.
        mpi.chroma_width = mpi.width + (mpi.width & 1);  // pairs of U and V
        mpi.chroma_height = rounded_shift(mpi.height, 1);
    } else {
        mpi.chroma_width = rounded_shift(mpi.width, mpi.chroma_x_shift);
        mpi.chroma_height = rounded_shift(mpi.height, mpi.chroma_y_shift);
    }
}

bool mp_image_setfmt(mp_image_t* mpi, uint32_t fmt) {
    // Other flags, such as the one for a palette, survive a change of format.
    mpi->flags &= ~unsigned(MP_IMGFLAG_PLANAR | MP_IMGFLAG_YUV | MP_IMGFLAG_SWAPPED);
    mpi->imgfmt = fmt;
    mpi->chroma_x_shift = mpi->chroma_y_shift = 0;
    mpi->chroma_width = mpi->chroma_height = 0;
    mpi->num_planes = 0;
    mpi->bpp = 0;
    if (fmt == IMGFMT_MPEGPES || fmt == IMGFMT_ZRMJPEGNI || fmt == IMGFMT_ZRMJPEGIT || fmt == IMGFMT_ZRMJPEGIB ||
        IMGFMT_IS_HWACCEL(fmt))
        return true;

    mpi->num_planes = 1;
    if (IMGFMT_IS_RGB(fmt) || IMGFMT_IS_BGR(fmt)) {
        const int depth = IMGFMT_RGB_DEPTH(fmt);
        // Depths of 1 and 4 stay as they are unless 0x80 asks for a byte per pixel; others fill
        // whole bytes, so 15 becomes 16.
        mpi->bpp = depth < 8 && !(fmt & 0x80) ? depth : (depth + 7) / 8 * 8;
        if (IMGFMT_IS_BGR(fmt)) mpi->flags |= MP_IMGFLAG_SWAPPED;
        return true;
    }
    if (imgfmt_is_ffmpeg(fmt)) {
        const AVPixFmtDescriptor* description = av_pix_fmt_desc_get(AVPixelFormat(fmt & 0xFFFF));
        if (!description) return false;
        mpi->num_planes = av_pix_fmt_count_planes(AVPixelFormat(fmt & 0xFFFF));
        if (!(description->flags & AV_PIX_FMT_FLAG_RGB)) mpi->flags |= MP_IMGFLAG_YUV;
        return true;
    }

    mpi->num_planes = 3;
    if (IMGFMT_IS_GBRP(fmt)) {
        mpi->flags |= MP_IMGFLAG_PLANAR;
        mpi->bpp = IMGFMT_RGB_DEPTH(fmt);
        mp_image_set_chroma_size(*mpi);
        return true;
    }

    mpi->flags |= MP_IMGFLAG_YUV;
    int x_shift = 0, y_shift = 0;
    if (int bpp = mp_get_chroma_shift(fmt, &x_shift, &y_shift, nullptr)) {
        mpi->flags |= MP_IMGFLAG_PLANAR;
        mpi->bpp = bpp;
        mpi->chroma_x_shift = x_shift;
        mpi->chroma_y_shift = y_shift;
        mp_image_set_chroma_size(*mpi);
    }
    switch (fmt) {
        case IMGFMT_I420:
        case IMGFMT_IYUV:
            mpi->flags |= MP_IMGFLAG_SWAPPED;
            return true;
        case IMGFMT_IF09:
        case IMGFMT_420A:
        case IMGFMT_422A:
        case IMGFMT_444A:
            mpi->num_planes = 4;
            return true;
        case IMGFMT_Y800:
        case IMGFMT_Y8:
            // A single plane is measured like a packed format, by its 8 bits per pixel.
            mpi->flags &= ~unsigned(MP_IMGFLAG_PLANAR);
            mpi->num_planes = 1;
            return true;
        case IMGFMT_Y16LE:
        case IMGFMT_Y16BE:
        case IMGFMT_Y8A:  // luma and alpha in turn
            mpi->bpp = 16;
            mpi->num_planes = 1;
            return true;
        case IMGFMT_UYVY:
            mpi->flags |= MP_IMGFLAG_SWAPPED;
            [[fallthrough]];
        case IMGFMT_YUY2:
        case IMGFMT_YVYU:
            mpi->chroma_x_shift = 1;
            mpi->bpp = 16;
            mpi->num_planes = 1;
            return true;
        case IMGFMT_NV12:
            mpi->flags |= MP_IMGFLAG_SWAPPED;
            [[fallthrough]];
        case IMGFMT_NV21:
            mpi->flags |= MP_IMGFLAG_PLANAR;
            mpi->bpp = 12;
            mpi->num_planes = 2;
            mpi->chroma_x_shift = 0;
            mpi->chroma_y_shift = 1;
            mp_image_set_chroma_size(*mpi);
            return true;
        default:
            break;
    }
    // Planar formats without a case above, such as YV12, have their bits from
    // mp_get_chroma_shift().
    if (mpi->bpp) return true;
    mp_msg(MSGT_DECVIDEO, MSGL_WARN, "mp_image: unknown out_fmt: 0x%X\n", fmt);
    return false;
}

bool mp_image_alloc_planes(mp_image_t* mpi) {
    // Letting go first allows the pool to hand out the same block again if nobody else holds it.
    mpi->memory.reset();
    std::fill(std::begin(mpi->planes), std::end(mpi->planes), nullptr);
    mpi->flags &= ~unsigned(MP_IMGFLAG_ALLOCATED);
    if (mpi->bpp <= 0 || std::min(mpi->width, mpi->height) <= 0 || std::max(mpi->width, mpi->height) > longest_side)
        return false;

    // Rows of each plane, in the order in which they lie in the block.
    int order[4] = {0, 1, 2, 3};
    if (!(mpi->flags & MP_IMGFLAG_SWAPPED)) std::swap(order[1], order[2]);
    // The swap would have put plane 2 second for NV21, which has no such plane.
    if (mpi->num_planes == 2) order[1] = 1;

    // YV12 at 5 by 3 has strides 5, 3 and 3: plane 0 at 0, plane 2 at 15, plane 1 at 21, end at
    // 27.
    int64_t offsets[4] = {}, size = 0;
    for (int i = 0; i < mpi->num_planes; i++) {
        const int plane = order[i];
        mpi->stride[plane] = mpi->row_bytes(plane, mpi->width);
        offsets[plane] = size;
        size += int64_t(mpi->stride[plane]) * mpi->rows(plane, mpi->height);
    }
    // Two spare rows: converters may write in whole vectors.
    size += 2 * int64_t(mpi->stride[0]) + 64;
    const bool palette = mpi->flags & MP_IMGFLAG_RGB_PALETTE;
    const int64_t palette_offset = (size + 15) / 16 * 16;
    if (palette) size = palette_offset + 1024;

    uint8_t* const block = take_block(*mpi, size);
    if (!block) return false;
    for (int i = 0; i < mpi->num_planes; i++) mpi->planes[order[i]] = block + offsets[order[i]];
    if (palette) {
        mpi->planes[1] = block + palette_offset;
        // Blocks from the pool keep their former contents.
        memset(mpi->planes[1], 0, 1024);
    }
    mpi->flags |= MP_IMGFLAG_ALLOCATED;
    return true;
}
