/*
 * Puts interleaved RealAudio back in order and works out the times of RealVideo frames. Rows of
 * sound enter through add_row(), which scatters each to its places in block_; with the last row of
 * a block, release() cuts the block into packets and queues them. Rows must therefore come in file
 * order. The video functions keep no state of their own: the caller holds `base` and `pending`
 * from frame to frame.
 */
#include "engine/demux/real/real_packets.h"

#include <cstring>

#include "engine/base/byte_reader.h"
#include "engine/base/mp_msg.h"

namespace {

constexpr int64_t LARGEST_BLOCK = 16 << 20;

// A block of SIPR is 96 runs of nibbles, of which these have changed places.
constexpr uint8_t sipr_swaps[38][2] = {{0, 63},  {1, 22},  {2, 44},  {3, 90},  {5, 81},  {7, 31},  {8, 86},  {9, 58},
                                       {10, 36}, {12, 68}, {13, 39}, {14, 73}, {15, 53}, {16, 69}, {17, 57}, {19, 88},
                                       {20, 34}, {21, 71}, {24, 46}, {25, 94}, {26, 54}, {28, 75}, {29, 50}, {32, 70},
                                       {33, 92}, {35, 74}, {38, 85}, {40, 56}, {42, 87}, {43, 65}, {45, 59}, {48, 79},
                                       {49, 93}, {51, 89}, {55, 95}, {61, 76}, {67, 83}, {77, 80}};

// A block of n bytes has 2n nibbles, so a run is n / 48 of them: with 960 bytes a run is 20
// nibbles, and the pair {1, 22} exchanges nibbles 20-39 with 440-459. No run stands in the table
// twice, so the order of the pairs doesn't matter.
void swap_sipr_runs(std::span<uint8_t> block) {
    const size_t run = block.size() / 48;
    const auto nibble = [&](size_t index) { return block[index / 2] >> index % 2 * 4 & 15; };
    for (const auto& [first, second] : sipr_swaps) {
        for (size_t i = 0; i < run; i++) {
            const size_t a = first * run + i, b = second * run + i;
            const int difference = nibble(a) ^ nibble(b);
            block[a / 2] ^= uint8_t(difference << a % 2 * 4);
            block[b / 2] ^= uint8_t(difference << b % 2 * 4);
        }
    }
}

}  // namespace

// add_row() relies on this before it allocates or copies. The product is taken in 64 bits, so it
// can't overflow before the limit is checked; a block_align of 0 would keep release() in its loop
// for ever.
bool real_audio_layout::is_valid() const {
    const int64_t block = int64_t(sub_packet_h) * frame_size;
    if (sub_packet_h <= 0 || sub_packet_h > 0xFFFF || frame_size <= 0 || block > LARGEST_BLOCK || block_align <= 0 ||
        block_align > block)
        return false;
    if (interleaver == real_interleaver::genr) return sub_packet_size > 0 && sub_packet_size <= frame_size;
    // The pieces of all rows share stretches of two rows, so height * piece must not exceed 2 *
    // frame_size: 4 rows with pieces of 50 just fit a frame_size of 100.
    if (interleaver == real_interleaver::int4)
        return sub_packet_h > 1 && coded_frame_size > 0 && int64_t(sub_packet_h) * coded_frame_size <= 2 * frame_size;
    return true;
}

int real_audio_layout::row_size() const {
    if (!is_valid()) return 0;
    return interleaver == real_interleaver::int4 ? sub_packet_h / 2 * coded_frame_size : frame_size;
}

real_deinterleaver::real_deinterleaver(const real_audio_layout& layout) : layout_(layout) {}

bool real_deinterleaver::add_row(std::span<const uint8_t> row, double pts, int64_t pos, demux_stream_t* ds) {
    if (!layout_.is_valid() || row.size() < size_t(layout_.row_size())) return false;
    block_.resize(size_t(layout_.sub_packet_h) * layout_.frame_size);  // not before: most tracks are never played
    times_.resize(layout_.sub_packet_h);
    scatter(row.data());
    if (!rows_) pos_ = pos;
    times_[rows_++] = pts;
    if (rows_ == layout_.sub_packet_h) release(ds);
    return true;
}

void real_deinterleaver::scatter(const uint8_t* row) {
    const int height = layout_.sub_packet_h, width = layout_.frame_size;
    switch (layout_.interleaver) {
        case real_interleaver::int4:
            // Neighbouring pieces of a row land two rows apart: with height 4, width 100 and
            // pieces of 50, row 1 goes to 50 and 250.
            for (int x = 0, piece = layout_.coded_frame_size; x < height / 2; x++)
                memcpy(&block_[x * 2 * width + rows_ * piece], row + x * piece, piece);
            break;
        case real_interleaver::genr:
            // Even rows fill the first half of each group of `height` pieces, odd rows the second:
            // of 5 rows, 0 to 4 take the slots 0, 3, 1, 4, 2.
            for (int x = 0, piece = layout_.sub_packet_size; x < width / piece; x++)
                memcpy(&block_[piece * (height * x + (height + 1) / 2 * (rows_ % 2) + rows_ / 2)], row + x * piece,
                       piece);
            break;
        case real_interleaver::sipr:
            memcpy(&block_[rows_ * width], row, width);
            break;
    }
}

void real_deinterleaver::release(demux_stream_t* ds) {
    // Set back before anything can return early: with rows_ still at the height, the next row's
    // time would be written behind the end of times_.
    rows_ = 0;
    if (layout_.interleaver == real_interleaver::sipr) swap_sipr_runs(block_);
    const size_t size = layout_.block_align, width = layout_.frame_size;
    for (size_t offset = 0; offset + size <= block_.size(); offset += size) {
        demux_packet_ptr packet = new_demux_packet(layout_.block_align);
        if (!packet) return;
        memcpy(packet->buffer, &block_[offset], size);
        if (offset % width == 0) packet->pts = times_[offset / width];
        packet->pos = pos_;
        packet->flags = offset ? 0 : DP_FLAG_KEY;
        ds_add_packet(ds, std::move(packet));
    }
}

double real_fix_timestamp(std::span<const uint8_t> frame, uint32_t timestamp, uint32_t format, int64_t& base,
                          uint32_t& pending, double* pts_out) {
    constexpr int PERIOD = 8192;  // a frame has only the lower 13 bits of its time
    constexpr int LAST_INTRA_TYPE = 1, B_TYPE = 3;
    byte_reader bytes(frame);
    bytes.skip((bytes.u8() + 1) * 8);
    uint32_t head = bytes.be24() << 8;
    // Asked before the fourth byte is read, so three bytes of data pass; the fourth holds only the
    // lowest one or two bits of the time.
    const bool has_head = !bytes.failed(), rv30 = format == fourcc("RV30");
    head |= bytes.u8();
    uint32_t time = timestamp;
    if (has_head && (rv30 || format == fourcc("RV40"))) {
        const int type = int(head >> (rv30 ? 27 : 29) & 3), coded = int(head >> (rv30 ? 7 : 6) & (PERIOD - 1));
        if (type <= LAST_INTRA_TYPE) {
            base = int64_t(timestamp) - coded;
            mp_msg(MSGT_DEMUX, MSGL_DBG2, "\nTS: base=%08llX\n", static_cast<unsigned long long>(base));
        } else {
            // Finds the time nearest to the container's whose lower 13 bits are `coded`. With base
            // 10000, timestamp 18200 and coded 8180, near is 8200 and own starts as 8192 + 8180 =
            // 16372; that is more than 4096 too late, so it becomes 8180 and the time 18180.
            const int64_t near = timestamp - base;
            int64_t own = (near & ~int64_t(PERIOD - 1)) | coded;
            if (own < near - PERIOD / 2)
                own += PERIOD;
            else if (own > near + PERIOD / 2)
                own -= PERIOD;
            time = uint32_t(std::max<int64_t>(own + base, 0));
        }
        // A B frame keeps its own time; another takes the one in `pending` and leaves its own
        // there. With `pending` at 0, frames at 0, 120, 40, 80 and 240, of which 40 and 80 are B
        // frames, come out at 0, 0, 40, 80 and 120.
        if (type != B_TYPE) std::swap(time, pending);
        if (mp_msg_test(MSGT_DEMUX, MSGL_DBG2)) {
            const bool follows = pts_out && *pts_out != MP_NOPTS_VALUE;
            mp_msg(MSGT_DEMUX, MSGL_DBG2, "\nTS: %08X -> %08X (%04X) %d %02X %02X %02X %02X %5u\n", timestamp, time,
                   coded, type, head >> 24, head >> 16 & 255, head >> 8 & 255, head & 255,
                   follows ? time - uint32_t(int64_t(*pts_out * 1000)) : 0);
        }
    }
    if (pts_out) *pts_out = time * 0.001;
    return time * 0.001;
}

double real_presentation_time(std::span<const uint8_t> frame, uint32_t timestamp, uint32_t format, int64_t& base) {
    // A reference frame swaps its own time into held_back. When the mark is still there, it was a
    // B frame or another format, and `time` is already the frame's own.
    constexpr uint32_t NOTHING = UINT32_MAX;
    uint32_t held_back = NOTHING;
    const double time = real_fix_timestamp(frame, timestamp, format, base, held_back);
    return held_back == NOTHING ? time : held_back * 0.001;
}
