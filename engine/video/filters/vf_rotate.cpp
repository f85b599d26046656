// Turns pictures by a quarter: 1 clockwise, 2 counter-clockwise, 0 and 3 with a mirror image of it. 4 is added to turn
// only pictures that are higher than wide.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "engine/video/filters/filters.h"

namespace {

// Turns pictures by computing, for each target position, the source pixel that belongs there. Bit
// 0 of the direction reverses the source rows and bit 1 the source columns; with neither, the
// picture is only transposed. Planes with one byte per pixel are turned in blocks of 8 x 8, other
// pixel sizes one pixel at a time. Configuring swaps width and height for the filters behind, or
// takes this filter out of the way if only high pictures are to be turned and this one is not.
struct rotate_priv {
    int direction = 0;
};

// What to turn: w x h pixels of the source; the target is h wide and w high.
struct turned_plane {
    uint8_t* to;
    const uint8_t* from;
    int to_stride, from_stride, w, h;
    int direction;

    // A column of the target is a row of the source. With h = 4 and direction 1, column 0 reads
    // row 3 and column 3 reads row 0, which makes the turn clockwise.
    const uint8_t* source_row(int column) const {
        return from + int64_t(direction & 1 ? h - 1 - column : column) * from_stride;
    }
    int source_column(int row) const { return direction & 2 ? w - 1 - row : row; }
};

// The ranges are rows and columns of the target, with the ends excluded, so turn_bytes() can also
// use this for its edges.
template <int Bytes>
void turn_pixels(const turned_plane& p, int first_row, int last_row, int first_column, int last_column) {
    for (int row = first_row; row < last_row; row++)
        for (int column = first_column; column < last_column; column++)
            memcpy(p.to + int64_t(row) * p.to_stride + column * Bytes,
                   p.source_row(column) + p.source_column(row) * Bytes, Bytes);
}

// Eight rows of eight bytes become eight columns.
void transpose(uint64_t (&rows)[8]) {
    // Swaps the masked bits of the lower row with those that lie `shift` bits higher in the upper
    // row, using exclusive or instead of a third variable.
    const auto exchange = [&](int upper, int lower, int shift, uint64_t mask) {
        const uint64_t difference = ((rows[upper] >> shift) ^ rows[lower]) & mask;
        rows[lower] ^= difference;
        rows[upper] ^= difference << shift;
    };
    // First the 4 x 4 quarters off the diagonal change places, then 2 x 2 groups within each
    // quarter, then single bytes. Byte 1 of row 0, for example, changes places with byte 0 of row
    // 1 in the last step.
    for (int i : {0, 1, 2, 3}) exchange(i, i + 4, 32, 0x00000000FFFFFFFF);
    for (int i : {0, 1, 4, 5}) exchange(i, i + 2, 16, 0x0000FFFF0000FFFF);
    for (int i : {0, 2, 4, 6}) exchange(i, i + 1, 8, 0x00FF00FF00FF00FF);
}

void turn_bytes(const turned_plane& p) {
    constexpr int band = 64;  // target rows at a time, so that both sides stay in the cache
    // Only whole blocks of 8 are transposed. A source 100 wide gives 96 such target rows and
    // leaves 4 for turn_pixels().
    const int whole_rows = p.w & ~7, whole_columns = p.h & ~7;
    for (int start = 0; start < whole_rows; start += band)
        for (int column = 0; column < whole_columns; column += 8)
            for (int row = start; row < std::min(start + band, whole_rows); row += 8) {
                uint64_t block[8];
                // With reversed columns the leftmost one belongs to the last row of the block. For
                // w = 16 and row 0 the candidates are 15 and 8, so bytes 8 to 15 are read, and
                // below the block is written out from its last row, column 15, to its first.
                const int x = std::min(p.source_column(row), p.source_column(row + 7));
                for (int i = 0; i < 8; i++) memcpy(&block[i], p.source_row(column + i) + x, 8);
                transpose(block);
                for (int i = 0; i < 8; i++)
                    memcpy(p.to + int64_t(row + i) * p.to_stride + column, &block[p.direction & 2 ? 7 - i : i], 8);
            }
    // The remaining rows are done over their full length, then the remaining columns beside the
    // blocks, so no pixel is done twice.
    turn_pixels<1>(p, whole_rows, p.w, 0, p.h);
    turn_pixels<1>(p, 0, whole_rows, whole_columns, p.h);
}

int rotate_query_format(vf_instance_t& vf, uint32_t fmt) {
    const bool packed = IMGFMT_IS_RGB(fmt) || IMGFMT_IS_BGR(fmt);
    const uint32_t planar[] = {IMGFMT_YV12, IMGFMT_Y8, IMGFMT_Y800, IMGFMT_I420, IMGFMT_444P, IMGFMT_IYUV, IMGFMT_YVU9};
    const bool known = packed || std::find(std::begin(planar), std::end(planar), fmt) != std::end(planar);
    return known ? vf_next_query_format(vf, fmt) : 0;
}

int rotate_config(vf_instance_t& vf, int width, int height, int d_width, int d_height, unsigned flags, uint32_t fmt) {
    int& direction = vf.priv.get<rotate_priv>().direction;
    if (direction & 4) {
        // Wide and square pictures skip this filter: the handlers are replaced by those that go
        // straight to the next one.
        if (width >= height) {
            vf.put_image = vf_next_put_image;
            if (vf.next->draw_slice) vf.draw_slice = vf_next_draw_slice;
            return vf_next_config(vf, width, height, d_width, d_height, flags, fmt);
        }
        direction &= ~4;
    }
    return vf_next_config(vf, height, width, d_height, d_width, flags, fmt);
}

int rotate_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    mp_image_t* const dmpi = vf_get_image(vf.next, mpi.imgfmt, MP_IMGTYPE_TEMP,
                                          MP_IMGFLAG_ACCEPT_STRIDE | MP_IMGFLAG_OVERWRITE, mpi.h, mpi.w);
    if (!dmpi) return 0;
    const int direction = vf.priv.get<rotate_priv>().direction;
    const bool planar = mpi.flags & MP_IMGFLAG_PLANAR;
    for (int i = 0; i < (planar ? mpi.num_planes : 1); i++) {
        // Only planes 1 and 2 are subsampled; a fourth has full size. Negating before and after
        // the shift rounds up: a width of 5 with shift 1 gives 3, so the last chroma column is not
        // lost.
        const bool chroma = i == 1 || i == 2;
        const turned_plane plane = {dmpi->planes[i],
                                    mpi.planes[i],
                                    dmpi->stride[i],
                                    mpi.stride[i],
                                    chroma ? -(-mpi.w >> mpi.chroma_x_shift) : mpi.w,
                                    chroma ? -(-mpi.h >> mpi.chroma_y_shift) : mpi.h,
                                    direction};
        switch (planar ? 1 : mpi.bpp / 8) {
            case 1:
                turn_bytes(plane);
                break;
            case 2:
                turn_pixels<2>(plane, 0, plane.w, 0, plane.h);
                break;
            case 3:
                turn_pixels<3>(plane, 0, plane.w, 0, plane.h);
                break;
            case 4:
                turn_pixels<4>(plane, 0, plane.w, 0, plane.h);
                break;
        }
    }
    // For packed pictures only plane 0 is turned; the pointer in plane 1 is handed on as it is.
    if (!planar) dmpi->planes[1] = mpi.planes[1];
    dmpi->color_range = mpi.color_range;
    dmpi->color_space = mpi.color_space;
    return vf_next_put_image(vf, *dmpi, pts);
}

int rotate_open(vf_instance_t& vf, const char* args) {
    vf.config = rotate_config;
    vf.put_image = rotate_put_image;
    vf.query_format = rotate_query_format;
    vf.priv.make<rotate_priv>().direction = args ? atoi(args) : 0;
    return 1;
}

}  // namespace

const vf_info_t vf_info_rotate = {"rotate", "rotate", "", "", rotate_open, nullptr};
