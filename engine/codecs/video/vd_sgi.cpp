// SGI images, grey or in colour: one channel after the other, the bottom row first, plain or in runs.
#include <algorithm>

#include "engine/base/byte_reader.h"
#include "engine/base/mp_msg.h"
#include "engine/codecs/video/still_images.h"
#include "engine/codecs/video/video_drivers.h"

namespace {

// decode checks the header and the least possible file size, then reads each channel row by row
// into a small buffer and spreads the samples over every third byte of the picture. The reader is
// passed by value, so each read_header and read_row starts from the beginning of the file and
// positions can be absolute. One broken row gives up the whole picture.
constexpr int magic = 474;
constexpr size_t header_size = 512;

struct sgi_header {
    bool run_length;
    int width, height, channels;
};

bool read_header(byte_reader in, sgi_header& header) {
    const int signature = in.be16();
    header.run_length = in.u8();
    const int sample_size = in.u8(), dimension = in.be16();
    header.width = in.be16();
    header.height = in.be16();
    header.channels = in.be16();
    // The fourth channel comes last in the file, so it can be left unread.
    if (header.channels == 4) header.channels = 3;
    if (signature != magic)
        mp_msg(MSGT_DECVIDEO, MSGL_INFO, "Bad magic number in image.\n");
    else if (sample_size != 1)
        mp_msg(MSGT_DECVIDEO, MSGL_INFO, "Unsupported bytes per channel value %i.\n", sample_size);
    else if (dimension != 2 && dimension != 3)
        mp_msg(MSGT_DECVIDEO, MSGL_INFO, "Unsupported image dimension %i.\n", dimension);
    else if (header.channels != 1 && header.channels != 3)
        mp_msg(MSGT_DECVIDEO, MSGL_INFO, "Unsupported image depth.\n");
    else
        return true;
    return false;
}

// Rows are counted through all channels. False when this one isn't whole.
bool read_row(byte_reader in, bool run_length, size_t number, std::span<uint8_t> row) {
    if (!run_length) {
        // With a width of 200, row 105 begins at 512 + 21000 = 21512.
        in.skip(header_size + number * row.size());
        std::ranges::copy(in.bytes(row.size()), row.begin());
        return !in.failed();
    }
    byte_reader offsets = in;
    // Behind the header is a table of 4 bytes for each row, with its position from the start of
    // the file. The entry of row 105 is at 512 + 420 = 932.
    offsets.skip(header_size + number * 4);
    in.skip(offsets.be32());
    while (!row.empty()) {
        const uint8_t code = in.u8();
        const size_t count = code & 0x7F;
        // A zero count ends a row, so here it comes too early. A count beyond the rest of the row
        // would write outside it.
        if (!count || count > row.size()) return false;
        // Unlike in Targa files, the high bit marks separate samples: 0x83 brings 3 of them, 0x03
        // repeats the next one 3 times.
        if (code & 0x80)
            std::ranges::copy(in.bytes(count), row.begin());
        else
            std::fill_n(row.begin(), count, in.u8());
        row = row.subspan(count);
    }
    return !in.failed() && !offsets.failed();
}

mp_image_t* decode(sh_video_t& sh, uint8_t* data, int len, int) {
    if (len <= 0) return nullptr;
    const byte_reader file({data, size_t(len)});
    sgi_header header;
    if (!read_header(file, header)) return nullptr;
    const size_t rows = size_t(header.channels * header.height);
    // For runs this covers only the table; read_row finds out whether the rows themselves are
    // whole.
    if (file.left() < header_size + rows * size_t(header.run_length ? 4 : header.width)) return nullptr;
    mp_image_t* const mpi = get_still_image(sh, header.width, header.height, IMGFMT_BGR24);
    if (!mpi) return nullptr;
    std::vector<uint8_t> samples(size_t(header.width));
    for (int colour = 0; colour < 3; colour++)
        for (int y = 0; y < header.height; y++) {
            // Grey images read their one channel three times, which gives equal blue, green and
            // red.
            const int channel = header.channels == 1 ? 0 : colour;
            if (!read_row(file, header.run_length, size_t(channel * header.height + y), samples)) return nullptr;
            // Red comes first in the file but is byte 2 of a BGR pixel, so colours 0, 1 and 2 go
            // to bytes 2, 1 and 0.
            uint8_t* const row = mpi->at(0, 0, header.height - 1 - y) + 2 - colour;
            for (size_t x = 0; x < samples.size(); x++) row[3 * x] = samples[x];
        }
    return mpi;
}

constexpr mp_codec_info_t info = {"SGI Image decoder", "sgi", "", "", ""};

}  // namespace

const vd_functions_t mpcodecs_vd_sgi = {&info, still_images_init, vd_free_context, still_images_control, decode};
