/*
 * Reads the frame count, size and encoder padding that an encoder stored in the first frame of a
 * layer 3 file. parse_xing_header() looks for a tag behind the side information and hands the
 * reader, already past that tag, to parse_xing(). Failing that, it starts over from the frame's
 * first byte and tries the fixed place of VBRI.
 */
#include "engine/demux/sound/xing_header.h"

#include "engine/base/byte_reader.h"

namespace {

enum xing_flags { HAS_FRAMES = 1, HAS_BYTES = 2, HAS_TABLE = 4, HAS_QUALITY = 8 };
constexpr size_t VBRI_OFFSET = 36;

xing_header parse_xing(byte_reader bytes) {
    xing_header result;
    const uint32_t flags = bytes.be32();
    if (flags & HAS_FRAMES) result.frames = bytes.be32();
    if (flags & HAS_BYTES) result.bytes = bytes.be32();
    if (flags & HAS_TABLE) bytes.skip(100);
    if (flags & HAS_QUALITY) bytes.skip(4);
    const uint32_t encoder = bytes.le32();
    bytes.skip(17);  // its version and settings
    const uint32_t padding = bytes.be24();
    if (!bytes.failed() && (encoder == fourcc("LAME") || encoder == fourcc("Lavf") || encoder == fourcc("Lavc"))) {
        result.tells_padding = true;
        // The upper 12 of the 24 bits are the start, the lower 12 the end: 0x240480 gives 576 and
        // 1152.
        result.start_padding = int(padding >> 12);
        result.end_padding = int(padding & 0xFFF);
    }
    return result;
}

}  // namespace

std::optional<xing_header> parse_xing_header(std::span<const uint8_t> frame, const mp3_header& header) {
    if (header.layer != 3) return {};
    byte_reader bytes(frame);
    bytes.skip(4 + size_t(header.side_info_size()));
    if (const uint32_t tag = bytes.le32(); tag == fourcc("Xing") || tag == fourcc("Info")) return parse_xing(bytes);

    bytes = byte_reader(frame);
    bytes.skip(VBRI_OFFSET);
    if (bytes.le32() != fourcc("VBRI") || bytes.be16() != 1) return {};
    bytes.skip(4);  // delay and quality
    xing_header result;
    result.bytes = bytes.be32();
    result.frames = bytes.be32();
    return result;
}
