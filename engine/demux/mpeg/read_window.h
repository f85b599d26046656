// The next bytes of a stream in one piece, to be parsed where they lie. It reads ahead of its own position, but never
// waits for more than it was asked for.
#pragma once
#include <algorithm>
#include <span>
#include <vector>

#include "engine/stream/stream.h"

using byte_span = std::span<const uint8_t>;

class read_window {
  public:
    explicit read_window(stream_t* stream) : stream_(stream) {}

    // At least so many, unless the stream ends before. Valid until the next peek() or jump().
    byte_span peek(size_t wanted) {
        if (end_ - begin_ < wanted) refill(wanted);
        return {bytes_.data() + begin_, end_ - begin_};
    }
    void skip(size_t count) { begin_ += std::min(count, end_ - begin_); }  // of those that were peeked at
    int64_t tell() const { return stream_tell(stream_) - int64_t(end_ - begin_); }
    void jump(int64_t position);          // stays where it is when the stream can't go there
    void forget() { begin_ = end_ = 0; }  // somebody else has moved the stream

  private:
    void refill(size_t wanted);

    stream_t* stream_;
    std::vector<uint8_t> bytes_;
    size_t begin_ = 0, end_ = 0;
    size_t step_ = STREAM_BUFFER_SIZE;  // grows while reading goes straight on
};

// What a loose check may look at. A live source is slow, and most of them are none of ours: little of it is awaited.
inline byte_span peek_for_check(read_window& window, const stream_t* stream, size_t wanted) {
    const byte_span bytes = window.peek(stream->end_pos > 0 || !stream->keeps_head ? wanted : 2048);
    return bytes.first(std::min(bytes.size(), wanted));
}
