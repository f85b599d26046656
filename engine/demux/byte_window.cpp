/*
 * Buffers a stream for look-ahead, and offers helpers that judge a stream's kind and growth and
 * build packets. The buffer's first byte lies at `start_` in the stream; `taken_` of its bytes are
 * used up and `filled_` are valid, so `taken_` never passes `filled_`.
 */
#include "engine/demux/byte_window.h"

#include <algorithm>

byte_window::byte_window(stream_t* stream) : stream_(stream), start_(stream_tell(stream)) {}

byte_reader byte_window::read(size_t size) {
    const auto bytes = peek(size);
    size = std::min(size, bytes.size());
    taken_ += size;
    return byte_reader(bytes.first(size));
}

void byte_window::seek(int64_t position) {
    // Within the buffer, its end included, only the mark moves. Elsewhere the buffer is dropped,
    // and the stream follows at the next fill().
    if (position >= start_ && position - start_ <= int64_t(filled_)) {
        taken_ = size_t(position - start_);
    } else {
        start_ = position;
        taken_ = filled_ = 0;
    }
}

void byte_window::fill(size_t size) {
    constexpr size_t STEP = 2 * STREAM_BUFFER_SIZE;
    const int64_t next = start_ + int64_t(filled_);
    // Others may have moved the stream. If it can't return, the buffer stays as it is and peek()
    // gives what is left.
    if (next >= end_ || (stream_tell(stream_) != next && !stream_seek(stream_, next))) return;
    if (taken_) std::copy(bytes_.begin() + long(taken_), bytes_.begin() + long(filled_), bytes_.begin());
    // Moves on by what was dropped, so tell() stays the same.
    start_ += int64_t(taken_);
    filled_ -= taken_;
    taken_ = 0;
    // Only a local file is asked for more than is needed: a live source would let us wait for it.
    const bool local = is_local_file(stream_);
    if (bytes_.size() < size + STEP) bytes_.resize(size + STEP);
    while (filled_ < size) {
        uint8_t* room = bytes_.data() + filled_;
        // This fits: `filled_` is below `size` here, and the buffer has STEP bytes more than
        // `size`.
        const int wanted = int(std::max(size - filled_, STEP));
        const int got = local ? stream_read(stream_, room, wanted) : stream_read_some(stream_, room, wanted);
        if (got <= 0) return;
        filled_ += size_t(got);
    }
}

bool is_seekable_file(const stream_t* stream) {
    return stream->end_pos > 0 && (stream->flags & MP_STREAM_SEEK) == MP_STREAM_SEEK;
}

bool is_local_file(const stream_t* stream) {
    return is_seekable_file(stream) && !(stream->info && stream->info->remote);
}

bool follow_growth(demuxer_t& demuxer) {
    stream_t* stream = demuxer.stream;
    if (!demuxer.ends_with_file || !is_local_file(stream)) return false;
    stream_seek(stream, stream->end_pos + 1);  // looks at the size again
    demuxer.movi_end = stream->end_pos;
    return demuxer.movi_end > demuxer.measured_size;
}

demux_packet_ptr packet_of(std::span<const uint8_t> bytes, double pts, int64_t pos) {
    demux_packet_ptr packet = new_demux_packet(int64_t(bytes.size()));
    if (!packet) return nullptr;
    std::ranges::copy(bytes, packet->buffer);
    packet->pts = pts;
    packet->pos = pos;
    packet->flags = DP_FLAG_KEY;
    return packet;
}
