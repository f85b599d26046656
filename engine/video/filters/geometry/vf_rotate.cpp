// Turns pictures by a quarter: 1 clockwise, 2 counter-clockwise, 0 and 3 with a mirror image of it. 4 is added to turn
// only pictures that are higher than wide.
#include <algorithm>
#include <cstring>

#include "engine/video/filter_arguments.h"
#include "engine/video/vf.h"

namespace {

// Makes the rows of the source the columns of a target with swapped sides. Bit 1 of the direction
// reads the source rows from the bottom, bit 2 its columns from the right, and bit 4 lets wide
// pictures through. `rotate_config` decides that once for each size by exchanging the handlers.
// Planes of single bytes go through a fast path in blocks of eight by eight, wider samples and
// pixels are copied one by one.
struct rotate_priv {
    int direction = 0;
};

// What to turn: w x h pixels of the source; the target is h wide and w high.
struct turned_plane {
    uint8_t* to;
    const uint8_t* from;
    int to_stride, from_stride, w, h;
    int direction;

    // Target column 0 comes from the bottom row when bit 1 is set, which gives the clockwise turn:
    // with 480 rows, from row 479.
    const uint8_t* source_row(int column) const {
        return from + int64_t(direction & 1 ? h - 1 - column : column) * from_stride;
    }
    // With bit 2 the target's top row is the source's last column, as in a counter-clockwise turn.
    int source_column(int row) const { return direction & 2 ? w - 1 - row : row; }
};

// The ranges are rows and columns of the target, without their ends, so `turn_bytes` can use this
// for what its blocks leave over.
template <int Bytes>
void turn_pixels(const turned_plane& p, int first_row, int last_row, int first_column, int last_column) {
    for (int row = first_row; row < last_row; row++)
        for (int column = first_column; column < last_column; column++)
            memcpy(p.to + int64_t(row) * p.to_stride + column * Bytes,
                   p.source_row(column) + p.source_column(row) * Bytes, Bytes);
}

using bytes = uint8_t __attribute__((vector_size(16)));
using words = uint64_t __attribute__((vector_size(16)));

// Reads just eight bytes, so a block never touches what lies behind its rows; the upper half is
// zero.
bytes load(const uint8_t* from) {
    uint64_t eight;
    memcpy(&eight, from, 8);
    return bytes(words{eight, 0});
}
// Takes bytes alternately from the lower halves of both; indexes from 16 on mean `b`.
bytes merge_low(bytes a, bytes b) {
    return __builtin_shufflevector(a, b, 0, 16, 1, 17, 2, 18, 3, 19, 4, 20, 5, 21, 6, 22, 7, 23);
}
bytes merge_high(bytes a, bytes b) {
    return __builtin_shufflevector(a, b, 8, 24, 9, 25, 10, 26, 11, 27, 12, 28, 13, 29, 14, 30, 15, 31);
}

// Turns eight by eight bytes: rows of the source, `from_stride` apart, become columns.
void turn_block(uint8_t* to, int64_t to_stride, const uint8_t* from, int64_t from_stride) {
    bytes row[8];
#pragma GCC unroll 8
    for (int i = 0; i < 8; i++) row[i] = load(from + i * from_stride);
    // Three rounds of merging transpose the block. Rows four apart are paired first, then two
    // apart, then neighbours, which leaves the bytes of a column in the order of rows 0 to 7.
    const bytes a = merge_low(row[0], row[4]), b = merge_low(row[1], row[5]);
    const bytes c = merge_low(row[2], row[6]), d = merge_low(row[3], row[7]);
    const bytes even_low = merge_low(a, c), even_high = merge_high(a, c);
    const bytes odd_low = merge_low(b, d), odd_high = merge_high(b, d);
    const bytes columns[4] = {merge_low(even_low, odd_low), merge_high(even_low, odd_low),
                              merge_low(even_high, odd_high), merge_high(even_high, odd_high)};
#pragma GCC unroll 8
    for (int i = 0; i < 8; i++) {
        // Each vector holds two source columns: column 5 is the upper half of `columns[2]`.
        const uint64_t eight = words(columns[i / 2])[i % 2];
        memcpy(to + i * to_stride, &eight, 8);
    }
}

void turn_bytes(const turned_plane& p) {
    constexpr int line = 64;  // target columns at a time: a whole line of the cache
    // Rounded down to whole blocks: of 1082 rows, 1080 go by blocks and 2 one by one.
    const int whole_rows = p.w & ~7, whole_columns = p.h & ~7;
    // With bit 1 the next target column comes from the source row above, so the block walks
    // upwards.
    const int64_t from_stride = p.direction & 1 ? -p.from_stride : p.from_stride;
    for (int start = 0; start < whole_columns; start += line)
        for (int row = 0; row < whole_rows; row += 8) {
            const bool backwards = p.direction & 2;  // then the last of the eight rows comes from the first column
            // A block reads its source columns from left to right even when the target wants them
            // reversed, so its target rows are written upwards instead. At width 720, the first
            // block reads columns 712 to 719; 712 goes to row 7 and 719 to row 0.
            const int x = p.source_column(backwards ? row + 7 : row);
            uint8_t* const to = p.to + int64_t(backwards ? row + 7 : row) * p.to_stride;
            for (int column = start; column < std::min(start + line, whole_columns); column += 8)
                turn_block(to + column, backwards ? -p.to_stride : p.to_stride, p.source_row(column) + x, from_stride);
        }
    // The leftover rows over their full width, then the leftover columns of the rows already done,
    // so nothing is written twice.
    turn_pixels<1>(p, whole_rows, p.w, 0, p.h);
    turn_pixels<1>(p, 0, whole_rows, whole_columns, p.h);
}

int rotate_query_format(vf_instance_t& vf, uint32_t fmt) {
    const int depth = IMGFMT_RGB_DEPTH(fmt);
    const bool packed = (IMGFMT_IS_RGB(fmt) || IMGFMT_IS_BGR(fmt)) && depth >= 8 && depth <= 32;
    // All of these thin out chroma equally in both directions, or not at all. Otherwise the planes
    // would no longer fit the format after the sides are swapped.
    const uint32_t planar[] = {IMGFMT_YV12, IMGFMT_Y8,   IMGFMT_Y800,   IMGFMT_I420,  IMGFMT_444P,
                               IMGFMT_IYUV, IMGFMT_YVU9, IMGFMT_420P10, IMGFMT_444P10};
    const bool known = packed || std::find(std::begin(planar), std::end(planar), fmt) != std::end(planar);
    return known ? vf_next_query_format(vf, fmt) : 0;
}

int rotate_put_image(vf_instance_t& vf, mp_image_t& mpi, double pts) {
    // Height and width change places here, as they did in the configuration.
    mp_image_t* const dmpi = vf_get_image(vf.next, mpi.imgfmt, MP_IMGTYPE_TEMP,
                                          MP_IMGFLAG_ACCEPT_STRIDE | MP_IMGFLAG_OVERWRITE, mpi.h, mpi.w);
    if (!dmpi) return 0;
    const int direction = vf.priv.get<rotate_priv>().direction;
    const bool planar = mpi.flags & MP_IMGFLAG_PLANAR;
    const int pixel_bytes = planar ? mpi.sample_bytes(0) : mpi.bpp / 8;
    for (int i = 0; i < mpi.planes_with_samples(); i++) {
        // The width is counted in samples of this plane, so chroma planes need no special case.
        const turned_plane plane = {.to = dmpi->planes[i],
                                    .from = mpi.planes[i],
                                    .to_stride = dmpi->stride[i],
                                    .from_stride = mpi.stride[i],
                                    .w = mpi.row_bytes(i, mpi.w) / pixel_bytes,
                                    .h = mpi.rows(i, mpi.h),
                                    .direction = direction};
        switch (pixel_bytes) {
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
    // A palette is not turned; the target points to the one of the source.
    if (!planar) dmpi->planes[1] = mpi.planes[1];
    return vf_next_put_image(vf, *dmpi, pts);
}

int rotate_config(vf_instance_t& vf, int width, int height, int d_width, int d_height, unsigned flags, uint32_t fmt) {
    const bool passes = vf.priv.get<rotate_priv>().direction & 4 && width >= height;  // until the film changes its size
    // Set both ways, since a later size may need the other handler.
    vf.put_image = passes ? vf_next_put_image : rotate_put_image;
    // Slices are bands of rows, which would become columns here, so they are taken just when the
    // picture passes unturned and the next filter wants them.
    vf.draw_slice = passes && vf.next->draw_slice ? vf_next_draw_slice : nullptr;
    if (passes) return vf_next_config(vf, width, height, d_width, d_height, flags, fmt);
    // The display size is swapped as well, or the picture would be shown distorted.
    return vf_next_config(vf, height, width, d_height, d_width, flags, fmt);
}

int rotate_open(vf_instance_t& vf, const char* args) {
    vf.config = rotate_config;
    vf.put_image = rotate_put_image;
    vf.query_format = rotate_query_format;
    return vf_read_arguments(vf, args, {&vf.priv.make<rotate_priv>().direction}) >= 0;
}

}  // namespace

const vf_info_t vf_info_rotate = {"rotate", "rotate", "", "", rotate_open, nullptr};
