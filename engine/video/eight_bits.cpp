/*
 * Brings planar samples of more than 8 bits down to 8 with an ordered dither. only_drops_bits()
 * tells whether a pair of formats qualifies, and drop_bits() relies on that. It picks a row of
 * thresholds for each picture row and has drop_row() add them, eight samples at a time, before the
 * shift.
 */
#include "engine/video/eight_bits.h"

#include <cstring>

namespace {

using eight_words = uint16_t __attribute__((vector_size(16)));
using eight_bytes = uint8_t __attribute__((vector_size(8)));

// What is cut off is spread over the neighbours, or skies would get steps.
constexpr uint16_t thresholds[8][8] = {{0, 32, 8, 40, 2, 34, 10, 42},  {48, 16, 56, 24, 50, 18, 58, 26},
                                       {12, 44, 4, 36, 14, 46, 6, 38}, {60, 28, 52, 20, 62, 30, 54, 22},
                                       {3, 35, 11, 43, 1, 33, 9, 41},  {51, 19, 59, 27, 49, 17, 57, 25},
                                       {15, 47, 7, 39, 13, 45, 5, 37}, {63, 31, 55, 23, 61, 29, 53, 21}};

void drop_row(uint8_t* to, const uint8_t* from, int count, eight_words spread, int bits) {
    // The limit keeps the sum from passing 255 after the shift. With 10 bits it is 1020, and 1020
    // + 3 still gives 255, while 1023 + 3 would give 256 and wrap to black.
    const auto most = (eight_words{} + 255) << bits;
    const auto drop = [&](const void* samples, size_t size, uint8_t* result) {
        eight_words wide{};
        memcpy(&wide, samples, size);
        wide = ((wide > most ? most : wide) + spread) >> bits;
        const auto narrow = __builtin_convertvector(wide, eight_bytes);
        memcpy(result, &narrow, size / 2);
    };
    int x = 0;
    for (; x + 8 <= count; x += 8) drop(from + 2 * x, 16, to + x);
    // The last samples, fewer than eight, are copied by their exact size, so nothing beyond the
    // row is read or written.
    if (x < count) drop(from + 2 * x, size_t(count - x) * 2, to + x);
}

}  // namespace

bool only_drops_bits(uint32_t from_fmt, uint32_t to_fmt) {
    int bits = 0, x_shift = 0, y_shift = 0, to_bits = 0, to_x_shift = 0, to_y_shift = 0;
    const bool big_endian = (from_fmt & 0xFF0000F0) == 0x34000050;
    return !big_endian && mp_get_chroma_shift(from_fmt, &x_shift, &y_shift, &bits) && bits > 8 &&
           mp_get_chroma_shift(to_fmt, &to_x_shift, &to_y_shift, &to_bits) && to_bits == 8 && x_shift == to_x_shift &&
           y_shift == to_y_shift;
}

void drop_bits(const mp_image_t& from, mp_image_t& to) {
    int bits = 8;
    mp_get_chroma_shift(from.imgfmt, nullptr, nullptr, &bits);
    bits -= 8;
    for (int i = 0; i < 3; i++)
        for (int y = 0; y < from.rows(i, from.h); y++) {
            // Thresholds from 0 to 63 are scaled to the bits that go: for 10 bits they become 0 to
            // 3. A sample of 514, which is 128.5, then turns into 128 or 129 equally often.
            eight_words spread;
            memcpy(&spread, thresholds[y % 8], sizeof(spread));
            drop_row(to.planes[i] + int64_t(y) * to.stride[i], from.planes[i] + int64_t(y) * from.stride[i],
                     to.row_bytes(i, from.w), bits > 6 ? spread << (bits - 6) : spread >> (6 - bits), bits);
        }
}
