// Turns pictures of one bit a pixel into black and white in a format that the next filter takes.
#include <cstring>

#include "engine/video/filter_pictures.h"
#include "engine/video/plane_view.h"
#include "engine/video/vf.h"

namespace {

// In order of preference, though one that the next filter takes as it is beats an earlier one that
// it merely supports. The 0 ends the list for vf_first_accepted().
constexpr uint32_t output_formats[] = {
    IMGFMT_Y800,  IMGFMT_Y8,    IMGFMT_BGR8,  IMGFMT_RGB8,  IMGFMT_YVU9,  IMGFMT_411P,  IMGFMT_YV12,
    IMGFMT_I420,  IMGFMT_IYUV,  IMGFMT_422P,  IMGFMT_444P,  IMGFMT_YUY2,  IMGFMT_BGR12, IMGFMT_RGB12,
    IMGFMT_BGR15, IMGFMT_RGB15, IMGFMT_BGR16, IMGFMT_RGB16, IMGFMT_BGR32, IMGFMT_RGB32, 0};

struct bitmap_priv {
    // Chosen in bitmap_config() and read for each picture in bitmap_put_image().
    uint32_t outfmt = 0;
};

// Writes one `Pixel` for each bit. memcpy does the storing because the rows are plain bytes.
template <class Pixel>
void expand_bits(const mp_image_t& out, const mp_image_t& mpi, Pixel black, Pixel white) {
    const plane_view to = plane_of(out, 0), from = plane_of(mpi, 0);
    // The leftmost pixel is the highest bit. For x = 10 that is byte 1 and the mask 0x80 >> 2, or
    // 0x20.
    for (int y = 0; y < mpi.h; y++)
        for (int x = 0; x < mpi.w; x++)
            memcpy(to.row(y) + size_t(x) * sizeof(Pixel), from.row(y)[x / 8] & 0x80 >> x % 8 ? &white : &black,
                   sizeof(Pixel));
}

int bitmap_query_format(vf_instance_t& vf, uint32_t fmt) {
    if (fmt != IMGFMT_BGR1 && fmt != IMGFMT_RGB1) return 0;
    const uint32_t outfmt = vf_first_accepted(*vf.next, output_formats, vf.info);
    // The answer is the one for the chosen output format, as the next filter never gets to see the
    // bitmap.
    return outfmt ? vf_next_query_format(vf, outfmt) : 0;
}

int bitmap_config(vf_instance_t& vf, int width, int height, int d_width, int d_height, unsigned flags, uint32_t) {
    // Chosen again, because the query keeps no result.
    const uint32_t outfmt = vf.priv.get<bitmap_priv>().outfmt = vf_first_accepted(*vf.next, output_formats, vf.info);
    return outfmt ? vf_next_config(vf, width, height, d_width, d_height, flags, outfmt) : 0;
}

int bitmap_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    mp_image_t* const out = vf_new_output(vf, vf.priv.get<bitmap_priv>().outfmt);
    if (!out) return 0;
    // Planar and 8-bit formats get one byte for each pixel in the first plane. YUY2 is tested
    // before the other 16-bit formats: 0x80FF lies in memory, low byte first, as full luma and
    // neutral chroma. For the rest, white sets just the colour bits, so a depth of 15 gives
    // 0x7FFF, and 32-bit pixels keep their top byte 0.
    if (out->flags & MP_IMGFLAG_PLANAR || out->bpp == 8)
        expand_bits<uint8_t>(*out, mpi, 0, 0xFF);
    else if (out->imgfmt == IMGFMT_YUY2)
        expand_bits<uint16_t>(*out, mpi, 0x8000, 0x80FF);
    else if (out->bpp == 16)
        expand_bits<uint16_t>(*out, mpi, 0, uint16_t((1 << IMGFMT_RGB_DEPTH(out->imgfmt)) - 1));
    else
        expand_bits<uint32_t>(*out, mpi, 0, 0xFFFFFF);
    // 128 is neutral chroma, without which the planar picture would be tinted.
    for (int i = 1; i < out->planes_with_samples(); i++) fill_plane(plane_of(*out, i), 128);
    return vf_next_put_image(vf, *out, pts);
}

int bitmap_open(vf_instance_t& vf, const char*) {
    vf.priv.make<bitmap_priv>();
    vf.query_format = bitmap_query_format;
    vf.config = bitmap_config;
    vf.put_image = bitmap_put_image;
    return 1;
}

}  // namespace

extern const vf_info_t vf_info_1bpp = {
    "1bpp bitmap -> YUV/BGR 8/15/16/32 conversion", "1bpp", "", "", bitmap_open, nullptr};
