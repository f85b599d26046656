/*
 * Turns the contents of a block into frames that decoders understand. A laced block is first cut
 * into views of its own bytes, so these are good only as long as the block is. Two kinds of frames
 * then need more work: WavPack gets its block headers back, and WebVTT loses the lines before its
 * text. Both of these build a new packet with the time and position of the old one, and damaged
 * input gives no frames or null.
 */
#include "engine/demux/matroska/frames.h"

#include <algorithm>

#include "engine/demux/byte_window.h"

namespace mkv {

std::vector<std::span<const uint8_t>> split_laces(lacing kind, std::span<const uint8_t> data) {
    byte_reader bytes(data);
    const size_t count = bytes.u8() + 1u;
    // The sizes of all frames but the last; that one has none in the file.
    std::vector<uint64_t> sizes(count - 1, kind == lacing::fixed ? bytes.left() / count : 0);
    for (size_t i = 0; i < sizes.size() && kind != lacing::fixed; i++) {
        if (kind == lacing::ebml) {
            // The first size is plain, the others are signed differences: 800 and then -300 give
            // 500. A sum below zero wraps to a huge size, which no block can hold.
            sizes[i] = i ? sizes[i - 1] + uint64_t(ebml_read_vlen_int(bytes)) : ebml_read_vlen_uint(bytes);
            continue;
        }
        // A size is a sum of bytes that goes on after each 255: 255, 255, 90 is 600, and 255, 0 is
        // 255.
        for (int part = 255; part == 255; sizes[i] += uint64_t(part)) part = bytes.u8();
    }
    // Taken before the frames are, as they use up what is left. With 10 bytes for 3 fixed frames
    // each gets 3, and the odd byte is dropped.
    const size_t equal_share = bytes.left() / count;
    std::vector<std::span<const uint8_t>> frames;
    frames.reserve(count);
    for (const uint64_t size : sizes) frames.push_back(bytes.bytes(size));
    frames.push_back(bytes.bytes(kind == lacing::fixed ? equal_share : bytes.left()));
    // One wrong size shifts all frames behind it, so none is kept.
    if (bytes.failed()) frames.clear();
    return frames;
}

demux_packet_ptr restore_wavpack(const demux_packet_t& frame, uint16_t version) {
    // The full header has eight words of 4 bytes, and its size field counts from behind the first
    // two: 100 bytes of data are written as 124.
    constexpr uint32_t FIRST_AND_LAST = 0x1800, HEADER_BEHIND_SIZE = 24;
    byte_reader bytes({frame.buffer, size_t(frame.len)});
    const uint32_t samples = bytes.le32();
    std::vector<uint8_t> whole;
    while (bytes.left() >= 8) {
        const uint32_t flags = bytes.le32(), checksum = bytes.le32();
        // A block that is first and last at once is the only one; it has no size and takes the
        // rest. Others have theirs between checksum and data.
        const auto data = bytes.bytes((flags & FIRST_AND_LAST) == FIRST_AND_LAST ? bytes.left() : bytes.le32());
        const uint32_t size = uint32_t(data.size()) + HEADER_BEHIND_SIZE;
        for (const uint32_t word : {fourcc("wvpk"), size, uint32_t(version), 0u, 0u, samples, flags, checksum})
            for (int shift = 0; shift < 32; shift += 8) whole.push_back(uint8_t(word >> shift));
        whole.insert(whole.end(), data.begin(), data.end());
    }
    return bytes.failed() ? nullptr : packet_of(whole, frame.pts, frame.pos);
}

demux_packet_ptr webvtt_text(const demux_packet_t& frame) {
    const uint8_t *text = frame.buffer, *const end = text + frame.len;
    // Even when both lines are empty, their two line ends must be there; with fewer the frame is
    // refused.
    for (int line = 0; line < 2; line++) {
        text = std::find(text, end, '\n');
        if (text == end) return nullptr;
        text++;
    }
    return packet_of({text, end}, frame.pts, frame.pos);
}

}  // namespace mkv
