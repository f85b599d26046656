/*
 * Rebuilds video frames from the blocks in packets. add_packet() reads one block head after
 * another, closes the waiting frame when a block can't belong to it, and gathers pieces in data_
 * and their starts in offsets_. finish() queues what has been gathered, with a table of the pieces
 * in front, and empties both; an empty offsets_ means that no frame is waiting. Pieces are joined
 * in the order of their arrival, not sorted by their offsets.
 */
#include "engine/demux/real/video_assembly.h"

#include <algorithm>

#include "engine/base/mp_msg.h"
#include "engine/demux/real/real_packets.h"

struct real_block_head {
    int kind;
    int first_byte, piece;
    size_t length;        // of the whole frame
    uint32_t offset = 0;  // of a piece in its frame; of a last piece its size; of a FRAME its time
    int sequence = -1;
};

namespace {

enum block_kind { PIECE = 0, REST_IS_FRAME = 1, LAST_PIECE = 2, FRAME = 3 };
// The packet stores the count minus 1 in one byte, so 256 is the most it can tell.
constexpr size_t MOST_PIECES = 256;

uint32_t read_number(byte_reader& bytes) {
    const uint32_t first = bytes.be16();
    // A mark in the top two bits means a number of 14 bits; without it two more bytes follow.
    // 0x4123 is 0x123, and 0x0001 with 0x2345 is 0x12345.
    return first & 0xC000 ? first & 0x3FFF : first << 16 | bytes.be16();
}

real_block_head read_block_head(byte_reader& bytes) {
    // The top two bits are the kind: 0x81 begins a LAST_PIECE. A FRAME has no byte for the piece.
    const int first_byte = bytes.u8(), kind = first_byte >> 6, piece = kind == FRAME ? 0 : bytes.u8() & 0x7F;
    if (kind == REST_IS_FRAME) return {kind, first_byte, piece, bytes.left()};
    return {kind, first_byte, piece, read_number(bytes), read_number(bytes), bytes.u8()};
}

}  // namespace

void real_video_assembly::report(const real_block_head& block, size_t left) const {
    mp_msg(MSGT_DEMUX, MSGL_DBG2, "block: hdr=0x%0x, len=%zu, offset=%u, seqnum=%d\n", block.first_byte, block.length,
           block.offset, block.sequence);
    if (offsets_.empty()) return;
    if (block.sequence != sequence_)
        return mp_msg(MSGT_DEMUX, MSGL_DBG2, "closing probably incomplete packet, len: %zu  \n", data_.size());
    mp_msg(MSGT_DEMUX, MSGL_DBG2, "[chunks=%zu  subseq=%d]\n", offsets_.size(), block.piece);
    if (block.kind == LAST_PIECE && data_.size() + block.offset != block.length)
        mp_msg(MSGT_DEMUX, MSGL_V, "warning! assembled.len=%zu  frag.len=%u  total.len=%d  \n", data_.size(),
               block.offset, int(block.length - block.offset));
    if (block.kind == PIECE && data_.size() != block.offset)
        mp_msg(MSGT_DEMUX, MSGL_V, "warning! assembled.len=%zu  offset=%u  frag.len=%zu  total.len=%zu  \n",
               data_.size(), block.offset, left, block.length);
}

void real_video_assembly::add_packet(const real_packet_head& head, byte_reader payload, demux_stream_t* ds) {
    constexpr int64_t NEAR = 60'000;  // milliseconds
    for (bool first = true; payload.left() > 2; first = false) {
        const real_block_head block = read_block_head(payload);
        if (payload.failed()) return;
        if (verbose_) report(block, payload.left());
        if (block.sequence != sequence_ || block.kind == FRAME || block.kind == REST_IS_FRAME) finish(ds);
        size_t size = block.kind == PIECE ? payload.left() : block.length;
        if (!offsets_.empty()) {
            if (block.kind == LAST_PIECE) size = std::min<size_t>(block.offset, payload.left());
        } else if (size > payload.left()) {
            mp_msg(MSGT_DEMUX, MSGL_WARN, "\n******** WARNING: vpkg_length=%i > len=%i ********\n", int(size),
                   int(payload.left()));
            return;
        } else {
            head_ = head;
            // Only a frame that begins with the packet's first block can be a key.
            head_.key &= first;
            // In a packet of 120000 ms, a frame's own time of 120040 is taken, one of 200000
            // isn't.
            if (block.kind == FRAME && block.offset && std::abs(int64_t(block.offset) - head.timestamp) < NEAR)
                head_.timestamp = block.offset;
            length_ = block.length;
            sequence_ = block.sequence;
        }
        // The clipping keeps data_ from growing past length_, so the subtraction can't wrap. With
        // 900 of 1000 bytes there, a piece of 150 adds 100, yet all 150 are taken from the
        // payload.
        const auto piece = payload.bytes(size).first(std::min(size, length_ - data_.size()));
        // Those of RV30 that are marked so are no part of the picture.
        const bool is_left_out =
            !offsets_.empty() && ds->sh->format == fourcc("RV30") && !piece.empty() && piece[0] & 0x20;
        if (!is_left_out) {
            offsets_.push_back(uint32_t(data_.size()));
            data_.insert(data_.end(), piece.begin(), piece.end());
        }
        // Pieces that were left out keep data_ short of length_; such a frame waits for a later
        // block to close it.
        if (block.kind != PIECE || data_.size() == length_ || offsets_.size() == MOST_PIECES) finish(ds);
    }
}

bool real_video_assembly::finish(demux_stream_t* ds) {
    if (offsets_.empty()) return false;
    // One byte, then 1 and the offset as little-endian words for each piece: 3 pieces of 3000
    // bytes together make 3025.
    if (demux_packet_ptr packet = new_demux_packet(int64_t(1 + 8 * offsets_.size() + data_.size()))) {
        uint8_t* out = packet->buffer;
        *out++ = uint8_t(offsets_.size() - 1);
        for (const uint32_t offset : offsets_)
            for (const uint32_t word : {1u, offset})
                for (int shift = 0; shift < 32; shift += 8) *out++ = uint8_t(word >> shift);
        std::ranges::copy(data_, out);
        // Reads the packet just filled, table included, so it must come after the copying.
        if (data_.size() > 2)
            packet->pts = real_presentation_time({packet->buffer, size_t(packet->len)}, head_.timestamp, ds->sh->format,
                                                 time_base_);
        packet->pos = head_.pos;
        packet->flags = head_.key ? DP_FLAG_KEY : 0;
        ds_add_packet(ds, std::move(packet));
    }
    data_.clear();
    offsets_.clear();
    return true;
}

void real_video_assembly::restart() {
    // sequence_ may stay: with offsets_ empty, the next block starts a frame whatever its number.
    data_.clear();
    offsets_.clear();
    time_base_ = 0;
}
