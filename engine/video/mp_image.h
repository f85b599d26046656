// A picture on its way through the filter chain.
#pragma once
#include <cstdint>
#include <memory>

#include "engine/base/globals.h"
#include "engine/base/private_data.h"
#include "engine/video/img_format.h"

enum mp_imgflag : unsigned {
    MP_IMGFLAG_PRESERVE = 0x1,
    MP_IMGFLAG_READABLE = 0x2,
    MP_IMGFLAG_ACCEPT_ALIGNED_STRIDE = 0x4,
    MP_IMGFLAG_PREFER_ALIGNED_STRIDE = 0x8,
    MP_IMGFLAG_ACCEPT_STRIDE = 0x10,
    MP_IMGFLAG_OVERWRITE = 0x80,  // whoever asks will fill the whole picture: what it holds needn't be kept
    MP_IMGFLAG_PLANAR = 0x100,
    MP_IMGFLAG_YUV = 0x200,
    MP_IMGFLAG_SWAPPED = 0x400,
    MP_IMGFLAG_RGB_PALETTE = 0x800,
    MP_IMGFLAG_DRAW_CALLBACK = 0x1000,
    MP_IMGFLAG_DIRECT = 0x2000,
    MP_IMGFLAG_ALLOCATED = 0x4000,
    MP_IMGFLAG_TYPE_DISPLAYED = 0x8000
};
enum mp_imgtype {
    MP_IMGTYPE_EXPORT,
    MP_IMGTYPE_STATIC,
    MP_IMGTYPE_TEMP,
    MP_IMGTYPE_IP,
    MP_IMGTYPE_IPB,
    MP_IMGTYPE_NUMBERED,
    MP_IMGTYPE_INCOMPLETE
};
enum mp_imgfield {
    MP_IMGFIELD_ORDERED = 0x1,
    MP_IMGFIELD_TOP_FIRST = 0x2,
    MP_IMGFIELD_REPEAT_FIRST = 0x4,
    MP_IMGFIELD_INTERLACED = 0x20
};

struct mp_image_t {
    unsigned flags = 0;
    uint8_t type = 0;
    int number = 0;
    int bpp = 0;
    uint32_t imgfmt = 0;
    int width = 0, height = 0;       // stored
    int x = 0, y = 0, w = 0, h = 0;  // visible
    uint8_t* planes[4] = {};
    int stride[4] = {};
    const int8_t* qscale = nullptr;
    int qstride = 0;
    int pict_type = 0;
    int fields = 0;
    int qscale_type = 0;
    int num_planes = 0;
    int chroma_width = 0, chroma_height = 0;
    int chroma_x_shift = 0, chroma_y_shift = 0;
    int usage_count = 0;
    private_data priv;

    // What keeps the planes alive: the picture's own block, or the decoder's frame behind exported planes. Whoever
    // shows a picture longer takes a copy of this reference; a pooled picture whose block is still held elsewhere
    // gets a new one before it is written again.
    std::shared_ptr<const void> memory;
    std::shared_ptr<void> blocks;  // where blocks come from and go back to: fresh memory is slow
    int64_t block_size = 0;
    int color_range = 0, color_space = 2, color_curve = 2;  // AVCOL_RANGE_*, AVCOL_SPC_*, AVCOL_TRC_*
    double pts = MP_NOPTS_VALUE;                            // presentation time in seconds, when whoever made it knows

    // Planes differ in size and depth; these hide it. Sizes and places are those of the whole picture, in pixels.
    int planes_with_samples() const { return flags & MP_IMGFLAG_PLANAR ? num_planes : 1; }
    int sample_bytes(int plane) const;      // of planar pictures; U and V in turn are one
    int row_bytes(int plane, int w) const;  // what so many pixels take in this plane
    int rows(int plane, int h) const;       // how many rows of this plane so many rows of pixels take
    uint8_t* at(int plane, int x, int y) const;
};

mp_image_t* new_mp_image(int w, int h);
void free_mp_image(mp_image_t* mpi);
bool mp_image_setfmt(mp_image_t* mpi, uint32_t fmt);
void mp_image_set_chroma_size(mp_image_t& mpi);  // from the stored size and the format; odd sides are rounded up
bool mp_image_alloc_planes(mp_image_t* mpi);     // false when the size is absurd or memory runs out
