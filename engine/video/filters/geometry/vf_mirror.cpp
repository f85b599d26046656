// Mirrors pictures left to right: "auto=1" only while `is_mirrored` is on, from one picture to the next.
#include <algorithm>
#include <cstring>

#include "engine/base/globals.h"
#include "engine/base/load_record.h"
#include "engine/video/vf.h"

namespace {

// Writes the rows of a picture from right to left into a picture of the next filter.
// `mirror_put_image` picks a row function by the layout: planes go by samples, packed pictures by
// whole pixels or, where chroma is shared, by pairs. Pictures that are not to be mirrored, or
// whose pixel size has no function, go on uncopied. Source and target must not overlap, as the row
// functions fill one from the left while reading the other from the right.
struct mirror_priv {
    int follows_setting = 0;
};

template <int Bytes>
void mirror_row(uint8_t* to, const uint8_t* from, int pixels) {
    // Starts at the last pixel and keeps the bytes inside a pixel in order, so that colours don't
    // change places.
    for (from += int64_t(pixels - 1) * Bytes; pixels > 0; pixels--, to += Bytes, from -= Bytes) memcpy(to, from, Bytes);
}

// Nearly all films have one byte for each sample: eight at a time, as one number.
template <>
void mirror_row<1>(uint8_t* to, const uint8_t* from, int pixels) {
    // With 19 pixels, bytes 11 to 18 come first, then 3 to 10; the loop below does the last three.
    for (; pixels >= 8; pixels -= 8, to += 8) {
        uint64_t eight;
        memcpy(&eight, from + pixels - 8, 8);
        eight = __builtin_bswap64(eight);
        memcpy(to, &eight, 8);
    }
    while (pixels > 0) *to++ = from[--pixels];
}

// Pairs of pixels that share their chroma: the luma bytes change places. A last one without a partner stays.
template <int FirstLuma>
void mirror_pairs(uint8_t* to, const uint8_t* from, int pixels) {
    const int64_t pairs = pixels / 2;
    // With 5 pixels there are two pairs, and the two bytes at offset 8 keep their place.
    if (pixels % 2) memcpy(to + pairs * 4, from + pairs * 4, 2);
    for (int64_t i = 0; i < pairs; i++) {
        memcpy(to + i * 4, from + (pairs - 1 - i) * 4, 4);
        // Y0 U Y1 V becomes Y1 U Y0 V: swapping the pixels whole would exchange U and V.
        std::swap(to[i * 4 + FirstLuma], to[i * 4 + FirstLuma + 2]);
    }
}

using row_function = void (*)(uint8_t*, const uint8_t*, int);

row_function packed_rows(const mp_image_t& mpi) {
    // These must be asked before the pixel size, or they would be turned as plain two-byte pixels.
    if (mpi.imgfmt == IMGFMT_YUY2 || mpi.imgfmt == IMGFMT_YVYU) return mirror_pairs<0>;
    if (mpi.imgfmt == IMGFMT_UYVY) return mirror_pairs<1>;
    switch (mpi.bpp / 8) {
        case 1:
            return mirror_row<1>;
        case 2:
            return mirror_row<2>;
        case 3:
            return mirror_row<3>;
        case 4:
            return mirror_row<4>;
        case 6:
            return mirror_row<6>;
        case 8:
            return mirror_row<8>;
        default:
            return nullptr;
    }
}

int mirror_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    const bool planar = mpi.flags & MP_IMGFLAG_PLANAR;
    const row_function packed = planar ? nullptr : packed_rows(mpi);
    // Read again for each picture, so a change of the setting shows at the next one.
    const bool wanted = !vf.priv.get<mirror_priv>().follows_setting || vf.film.load->is_mirrored > 0;
    if (!wanted || (!planar && !packed)) return vf_next_put_image(vf, mpi, pts);

    mp_image_t* const dmpi = vf_get_image(vf.next, mpi.imgfmt, MP_IMGTYPE_TEMP,
                                          MP_IMGFLAG_ACCEPT_STRIDE | MP_IMGFLAG_OVERWRITE, mpi.w, mpi.h);
    if (!dmpi) return 0;
    vf_clone_mpi_attributes(*dmpi, mpi);
    for (int i = 0; i < mpi.planes_with_samples(); i++) {
        const int bytes = planar ? mpi.sample_bytes(i) : 0;
        const row_function mirror = !planar ? packed : bytes == 2 ? mirror_row<2> : mirror_row<1>;
        // In samples, not bytes; chroma planes get their own width here.
        const int w = planar ? mpi.row_bytes(i, mpi.w) / bytes : mpi.w;
        for (int y = 0; y < mpi.rows(i, mpi.h); y++)
            mirror(dmpi->planes[i] + int64_t(y) * dmpi->stride[i], mpi.planes[i] + int64_t(y) * mpi.stride[i], w);
    }
    // The rows of a packed picture are all in plane 0; what plane 1 points to, such as a palette,
    // is shared and not mirrored.
    if (!planar && mpi.planes[1]) dmpi->planes[1] = mpi.planes[1];
    return vf_next_put_image(vf, *dmpi, pts);
}

int mirror_open(vf_instance_t& vf, const char*) {
    vf.put_image = mirror_put_image;
    return 1;
}

const m_option_t mirror_fields[] = {
    {"auto", nullptr, &m_type_flag, 0, 0, 1, nullptr, offsetof(mirror_priv, follows_setting)},
    {nullptr, nullptr, nullptr}};
const m_struct_t mirror_options = {"mirror", m_struct_defaults<mirror_priv>, mirror_fields};

}  // namespace

const vf_info_t vf_info_mirror = {"horizontal mirror", "mirror", "", "", mirror_open, &mirror_options};
