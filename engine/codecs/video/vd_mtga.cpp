// Targa images in true colour, plain or in runs.
#include <algorithm>

#include "engine/base/byte_reader.h"
#include "engine/base/mp_msg.h"
#include "engine/codecs/video/still_images.h"
#include "engine/codecs/video/video_drivers.h"

namespace {

// decode reads the header, refuses what it can't show, and fills a still image row by row, either
// straight from the file or through read_runs. One reader passes through the whole file, so the
// order of the reads is the file's layout. Its failure is sticky, and a file that ends early
// yields no picture.
constexpr int plain_type = 2, run_length_type = 10, longest_run = 128;

void read_runs(byte_reader& in, uint8_t* row, int width, size_t pixel_size) {
    while (width > 0 && !in.failed()) {
        const uint8_t code = in.u8();
        // The low seven bits hold the count less one, so 0x83 repeats one pixel 4 times and 0x03
        // brings 4 separate ones.
        const int count = (code & 0x7F) + 1;
        // A run may not go past its row, or it would write outside it.
        if (count > width) return in.fail();
        const bool repeated = code & 0x80;
        const auto pixels = in.bytes(repeated ? pixel_size : pixel_size * size_t(count));
        // A repeated pixel is copied count times, a plain run once as a whole.
        for (int i = repeated ? count : 1; i > 0; i--) row = std::ranges::copy(pixels, row).out;
        width -= count;
    }
}

mp_image_t* decode(sh_video_t& sh, uint8_t* data, int len, int) {
    if (len <= 0) return nullptr;
    byte_reader in({data, size_t(len)});
    const uint8_t identification_length = in.u8();
    in.skip(1);
    const int type = in.u8();
    in.skip(9);  // colour map and origin
    const int width = in.le16(), height = in.le16(), depth = in.u8();
    const bool top_first = in.u8() & 0x20;
    in.skip(identification_length);
    if (depth != 24 && depth != 32) {
        mp_msg(MSGT_DECVIDEO, MSGL_INFO, "Unsupported TGA type! depth=%d\n", depth);
        return nullptr;
    }
    if (type != plain_type && type != run_length_type) {
        mp_msg(MSGT_DECVIDEO, MSGL_INFO, "Unsupported TGA type: %i!\n", type);
        return nullptr;
    }
    // At best 4 bytes, a code and one pixel of 24 bits, make 128 pixels. So 1024 by 768 needs at
    // least 24576 bytes.
    if (size_t(width) * size_t(height) > in.left() * longest_run / 4) return nullptr;  // before memory is spent on it
    mp_image_t* const mpi = get_still_image(sh, width, height, depth == 24 ? IMGFMT_BGR24 : IMGFMT_BGR32);
    if (!mpi) return nullptr;
    const size_t pixel_size = size_t(depth / 8);
    for (int y = 0; y < height; y++) {
        // Without the flag the first stored row is the lowest: of 480 rows, it goes to row 479.
        uint8_t* const row = mpi->at(0, 0, top_first ? y : height - 1 - y);
        if (type == plain_type)
            std::ranges::copy(in.bytes(size_t(width) * pixel_size), row);
        else
            read_runs(in, row, width, pixel_size);
    }
    return in.failed() ? nullptr : mpi;
}

constexpr mp_codec_info_t info = {"TGA Images decoder", "mtga", "", "",
                                  "only 24bpp and 32bpp RGB targa files support so far"};

}  // namespace

const vd_functions_t mpcodecs_vd_mtga = {&info, still_images_init, vd_free_context, still_images_control, decode};
