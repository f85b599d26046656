// Where filters and decoders get their pictures from: each filter keeps some, and hands them out again and again.
#include <algorithm>
#include <cstring>

#include "engine/base/ffmpeg.h"
#include "engine/base/mp_msg.h"
#include "engine/video/vf.h"

namespace {

// Returns the slot and not the picture, so that the caller can fill one that is still empty. Null
// for an unknown type or when no numbered slot fits.
std::unique_ptr<mp_image_t>* choose_slot(vf_instance_t& vf, int type, unsigned flags, int number) {
    auto& pools = vf.imgctx;
    // The index flips between 0 and 1, so the picture handed out last time stays intact while the
    // next is written.
    const auto alternate = [&] {
        auto* slot = &pools.static_pics[pools.static_index];
        pools.static_index ^= 1;
        return slot;
    };
    switch (type) {
        case MP_IMGTYPE_EXPORT:
            return &pools.export_pic;
        case MP_IMGTYPE_STATIC:
            return &pools.static_pics[0];
        case MP_IMGTYPE_TEMP:
            return &pools.temp_pic;
        case MP_IMGTYPE_IP:
            return alternate();
        case MP_IMGTYPE_IPB:
            // Readable pictures take turns in the two static slots; the others go to temp_pic and
            // so don't overwrite either.
            return flags & MP_IMGFLAG_READABLE ? alternate() : &pools.temp_pic;
        case MP_IMGTYPE_NUMBERED: {
            auto* const end = std::end(pools.numbered_pics);
            // Numbers count from 1, so 3 means index 2. With 0, the first slot that is empty or no
            // longer in use is searched for instead.
            auto* slot = std::begin(pools.numbered_pics) + (number - 1);
            if (number == 0)
                slot = std::find_if(std::begin(pools.numbered_pics), end,
                                    [](const auto& picture) { return !picture || picture->usage_count == 0; });
            // The search ends at `end` when all are in use; a number that is too large lands there
            // or beyond.
            if (number >= 0 && slot < end) return slot;
            mp_msg(MSGT_VFILTER, MSGL_FATAL, "Ran out of numbered images, expect crash. Filter before %s is broken.\n",
                   vf.info->name);
            return nullptr;
        }
        default:
            return nullptr;
    }
}

void resize(mp_image_t& mpi, int width, int height) {
    mpi.width = width;
    mpi.height = height;
    mp_image_set_chroma_size(mpi);
}

// Gives up this picture's share of the block; others who hold one, such as a picture_history, keep
// theirs. Without the flag, vf_get_image goes on to find new planes.
void forget_planes(mp_image_t& mpi) {
    mpi.memory.reset();
    std::fill(std::begin(mpi.planes), std::end(mpi.planes), nullptr);
    mpi.flags &= ~unsigned(MP_IMGFLAG_ALLOCATED);
}

// Room at the end of each row for writers that work in whole vectors: with several threads, what they write into the
// next row would spoil what another has finished.
int width_with_room(const mp_image_t& mpi, int w) {
    const bool planar_yuv = mpi.flags & MP_IMGFLAG_PLANAR && mpi.flags & MP_IMGFLAG_YUV;
    // Chroma rows must come out as multiples of 32 too, so luma needs a larger unit. With a shift
    // of 1, 720 is rounded up to 768, and chroma is 384 wide.
    const int unit = planar_yuv ? 32 << mpi.chroma_x_shift : 32;
    return (w + unit - 1) / unit * unit;
}

bool allocate(vf_instance_t& owner, mp_image_t& mpi, uint32_t outfmt, unsigned flags, int w) {
    if (mpi.bpp <= 0) {
        mp_msg(MSGT_DECVIDEO, MSGL_FATAL, "vf_get_image: Tried to allocate a format that can not be allocated!\n");
        return false;
    }
    // The wider size has to be set before the planes are allocated. It is used just when the
    // filter accepts strides for this format, since its rows are then longer than the picture.
    if (flags & MP_IMGFLAG_PREFER_ALIGNED_STRIDE) {
        const int aligned = width_with_room(mpi, w);
        if (aligned != mpi.width) {
            const int answer = owner.query_format(owner, outfmt);
            if (!(answer & (VFCAP_CSP_SUPPORTED | VFCAP_CSP_SUPPORTED_BY_HW)))
                mp_msg(MSGT_DECVIDEO, MSGL_WARN, "??? vf_get_image{vf->query_format(outfmt)} failed!\n");
            if (answer & VFCAP_ACCEPT_STRIDE) resize(mpi, aligned, mpi.height);
        }
    }
    if (!mp_image_alloc_planes(&mpi)) return false;
    // Clears the whole stored area, including the room beyond the visible part, so that places
    // nobody writes hold black.
    vf_mpi_clear(mpi, 0, 0, mpi.width, mpi.height);
    return true;
}

// The screen still shows what this picture held: leave it that block and go on in a new one.
bool leave_block(mp_image_t& mpi, bool keep_contents) {
    // Holds a share of the old block, with its addresses and strides, while `mpi` gets new ones.
    mp_image_t old;
    old.memory = mpi.memory;
    std::copy(std::begin(mpi.planes), std::end(mpi.planes), old.planes);
    std::copy(std::begin(mpi.stride), std::end(mpi.stride), old.stride);
    if (!mp_image_alloc_planes(&mpi)) return false;
    const bool palette = mpi.flags & MP_IMGFLAG_RGB_PALETTE;
    if (keep_contents)
        for (int i = 0; i < mpi.num_planes; i++)
            vf_copy_rows(mpi.planes[i], old.planes[i], std::min(mpi.stride[i], old.stride[i]), mpi.rows(i, mpi.height),
                         mpi.stride[i], old.stride[i]);
    // The palette moves along even when the pixels aren't wanted, because a request to overwrite
    // the picture says nothing about a new palette. It has 256 entries of 4 bytes.
    if (palette) memcpy(mpi.planes[1], old.planes[1], 1024);
    return true;
}

void describe(const vf_instance_t& owner, const mp_image_t& mpi) {
    const char* how = "Allocating";
    if (mpi.type == MP_IMGTYPE_EXPORT)
        how = "Exporting";
    else if (mpi.flags & MP_IMGFLAG_DIRECT)
        how = "Direct Rendering";
    // The size is widened before it is multiplied, so large pictures don't overflow an int.
    // 720x576 at 12 bits gives 622080 bytes.
    mp_msg(MSGT_DECVIDEO, MSGL_V, "*** [%s] %s%s mp_image_t, %dx%dx%dbpp %s %s, %lld bytes\n", owner.info->name, how,
           mpi.flags & MP_IMGFLAG_DRAW_CALLBACK ? " (slices)" : "", mpi.width, mpi.height, mpi.bpp,
           mpi.flags & MP_IMGFLAG_YUV       ? "YUV"
           : mpi.flags & MP_IMGFLAG_SWAPPED ? "BGR"
                                            : "RGB",
           mpi.flags & MP_IMGFLAG_PLANAR ? "planar" : "packed",
           static_cast<long long>(mpi.bpp) * mpi.width * mpi.height / 8);
    mp_msg(MSGT_DECVIDEO, MSGL_DBG2,
           "(imgfmt: %x, planes: %p,%p,%p strides: %d,%d,%d, chroma: %dx%d, shift: h:%d,v:%d)\n", mpi.imgfmt,
           static_cast<void*>(mpi.planes[0]), static_cast<void*>(mpi.planes[1]), static_cast<void*>(mpi.planes[2]),
           mpi.stride[0], mpi.stride[1], mpi.stride[2], mpi.chroma_width, mpi.chroma_height, mpi.chroma_x_shift,
           mpi.chroma_y_shift);
}

}  // namespace

// Finds a slot, brings its description up to date, and then settles where the pixels live: in the
// planes it has, in a new block if somebody else still holds the old one, in planes from the
// filter's get_image, or in newly allocated ones. Exported pictures get no planes here. The
// picture stays the property of the filter. Null when there is no slot or no memory.
mp_image_t* vf_get_image(vf_instance_t* vf, uint32_t outfmt, int type, unsigned flags, int w, int h) {
    // Taken from the filter that was asked, before the walk below moves on to another.
    if (w == -1) w = vf->w;
    if (h == -1) h = vf->h;
    while (vf->put_image == vf_next_put_image) vf = vf->next;  // these never look at a picture, so they own none
    // 720 becomes 736.
    int stored_w = flags & MP_IMGFLAG_ACCEPT_ALIGNED_STRIDE ? (w + 31) / 32 * 32 : w;

    // The low byte is the kind of picture, the bits from 16 up the number of the slot.
    auto* const slot = choose_slot(*vf, type & 0xFF, flags, type >> 16);
    if (!slot) return nullptr;
    if (!*slot) slot->reset(new_mp_image(stored_w, h));
    if (!*slot) return nullptr;
    mp_image_t& mpi = **slot;
    // Tells a caller who asked for any free slot which one it got. This counts from 0, so asking
    // for the same one again takes number + 1.
    if ((type & 0xFF) == MP_IMGTYPE_NUMBERED) mpi.number = int(slot - vf->imgctx.numbered_pics);

    // Must be worked out before the flags are replaced below: it compares what is asked for with
    // what the picture had.
    const bool new_palette = flags & ~mpi.flags & MP_IMGFLAG_RGB_PALETTE;
    mpi.type = uint8_t(type & 0xFF);
    mpi.w = vf->w;
    mpi.h = vf->h;
    mpi.x = mpi.y = 0;
    // The first mask picks what the request decides, the second what the picture keeps from its
    // last use. Bits in neither are dropped.
    mpi.flags = (flags & 0x18FF) | (mpi.flags & 0xCF00);
    if (!vf->draw_slice) mpi.flags &= ~unsigned(MP_IMGFLAG_DRAW_CALLBACK);
    // Planes that weren't allocated here belonged to somebody else, and their addresses may no
    // longer hold.
    if (!(mpi.flags & MP_IMGFLAG_ALLOCATED)) forget_planes(mpi);

    if (mpi.bpp == 0 || mpi.imgfmt != outfmt) {
        if (mpi.flags & MP_IMGFLAG_ALLOCATED) forget_planes(mpi);
        mp_image_setfmt(&mpi, outfmt);
    }
    // allocate() may have widened the picture beyond the size asked for. Recognising that width
    // keeps a 720 request on a 768 wide picture from resizing it at each call.
    const bool has_room = mpi.flags & MP_IMGFLAG_ALLOCATED && mpi.width == width_with_room(mpi, stored_w);
    if (flags & MP_IMGFLAG_PREFER_ALIGNED_STRIDE && has_room) stored_w = mpi.width;
    if (stored_w != mpi.width || h != mpi.height || new_palette) {
        // A smaller picture fits into the block it has, so only growth or a first palette costs a
        // new one.
        if (mpi.flags & MP_IMGFLAG_ALLOCATED && (mpi.width < stored_w || mpi.height < h || new_palette)) {
            forget_planes(mpi);
            mp_msg(MSGT_DECVIDEO, MSGL_V, "vf.c: have to REALLOCATE buffer memory in vf_%s :(\n", vf->info->name);
        }
        resize(mpi, stored_w, h);
    }
    if (mpi.flags & MP_IMGFLAG_ALLOCATED) {
        // A count above 1 means that somebody, such as a picture_history, still relies on these
        // pixels. Writing into them would change the past.
        if (mpi.memory.use_count() > 1 && !leave_block(mpi, !(flags & MP_IMGFLAG_OVERWRITE))) return nullptr;
    } else if (mpi.type != MP_IMGTYPE_EXPORT) {
        // The filter may offer planes of its own by setting MP_IMGFLAG_DIRECT; otherwise they are
        // allocated.
        if (vf->get_image) vf->get_image(*vf, mpi);
        if (!(mpi.flags & MP_IMGFLAG_DIRECT) && !allocate(*vf, mpi, outfmt, flags, w)) return nullptr;
    }
    // Comes after the planes are settled, because the filter is handed the picture its slices go
    // to.
    if (mpi.flags & MP_IMGFLAG_DRAW_CALLBACK && vf->start_slice) vf->start_slice(*vf, mpi);

    if (!(mpi.flags & MP_IMGFLAG_TYPE_DISPLAYED)) {
        describe(*vf, mpi);
        mpi.flags |= MP_IMGFLAG_TYPE_DISPLAYED;
    }
    // A picture used again must not carry the last frame's values. Unspecified colours are filled
    // in later by vf_next_put_image.
    mpi.qscale = nullptr;
    mpi.color_range = AVCOL_RANGE_UNSPECIFIED;
    mpi.color_space = AVCOL_SPC_UNSPECIFIED;
    mpi.color_curve = AVCOL_TRC_UNSPECIFIED;
    // vf_next_put_image counts down again. More than 1 means that the picture was handed out twice
    // without being passed on in between.
    if (++mpi.usage_count > 1 && mpi.type != MP_IMGTYPE_EXPORT)
        mp_msg(MSGT_VFILTER, MSGL_V, "Suspicious mp_image usage count %i in vf_%s (type %i)\n", mpi.usage_count,
               vf->info->name, mpi.type);
    return &mpi;
}

void vf_clone_mpi_attributes(mp_image_t& dst, const mp_image_t& src) {
    dst.pict_type = src.pict_type;
    dst.fields = src.fields;
    dst.qscale_type = src.qscale_type;
    dst.color_range = src.color_range;
    dst.color_space = src.color_space;
    dst.color_curve = src.color_curve;
    if (dst.w == src.w && dst.h == src.h) {  // quantisers belong to places in what is visible
        dst.qstride = src.qstride;
        dst.qscale = src.qscale;
    }
}

// Makes a rectangle black. Packed pictures are filled byte by byte and end at the return; planar
// ones get a value for each plane.
void vf_mpi_clear(mp_image_t& mpi, int x0, int y0, int w, int h) {
    if (!(mpi.flags & MP_IMGFLAG_PLANAR)) {
        const int bytes = w * mpi.bpp / 8;
        const bool has_chroma = mpi.flags & MP_IMGFLAG_YUV && mpi.chroma_x_shift == 1;
        // Luma and chroma bytes alternate: 0, 128, 0, 128 in the usual order, 128, 0, 128, 0 when
        // swapped.
        const int chroma_byte = mpi.flags & MP_IMGFLAG_SWAPPED ? 0 : 1;
        for (int y = y0; y < y0 + h; y++) {
            uint8_t* const row = mpi.at(0, x0, y);
            memset(row, 0, size_t(bytes));
            for (int i = chroma_byte; has_chroma && i < bytes; i += 2) row[i] = 128;
        }
        return;
    }

    // Whole pairs of rows, so that chroma rows are complete.
    const int first = y0 & ~1, last = std::min(mpi.height, (y0 + h + 1) & ~1);
    int bits = 8;
    if (mpi.flags & MP_IMGFLAG_YUV) mp_get_chroma_shift(mpi.imgfmt, nullptr, nullptr, &bits);
    const bool big_endian = (mpi.imgfmt & 0xFF0000F0) == 0x34000050;
    for (int i = 0; i < mpi.num_planes && mpi.planes[i]; i++) {
        int value = 0;
        // Colourless chroma is the middle of the range: 128 for 8 bits, 512 for 10.
        if ((i == 1 || i == 2) && mpi.flags & MP_IMGFLAG_YUV) value = 1 << (bits - 1);
        if (i == 3) value = (1 << bits) - 1;  // opaque
        uint8_t* row = mpi.at(i, x0, first);
        // The right end is measured from column 0, so that a chroma width is rounded at the true
        // edge and not for `w` alone.
        const int64_t bytes = mpi.at(i, 0, first) + mpi.row_bytes(i, x0 + w) - row;
        for (int rows = mpi.rows(i, last - first); rows > 0; rows--, row += mpi.stride[i]) {
            // Deeper samples take two bytes, so memset can't write them. 512 is 0x0200, and is
            // stored from 0x0002 when the bytes are swapped.
            if (bits > 8)
                std::fill_n(reinterpret_cast<uint16_t*>(row), bytes / 2,
                            uint16_t(big_endian ? __builtin_bswap16(uint16_t(value)) : value));
            else
                memset(row, value, size_t(bytes));
        }
    }
}
