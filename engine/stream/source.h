// What lies below a stream's buffer: the backend's operations made uniform. Slow sources keep their first bytes at
// hand, because recognising a container jumps back to the start many times.
// One thread at a time: the stream's own, or its cache's while it has one.
#pragma once
#include <cstdint>

#include "engine/stream/kept_bytes.h"
#include "engine/stream/stream.h"

class stream_source {
  public:
    static constexpr int64_t nowhere = -1;  // the position of whoever has lost his way

    // `position` is where the backend stands.
    stream_source(stream_t& stream, int64_t position) : stream_(&stream), position_(position), backend_(position) {}

    int64_t position() const { return position_; }
    // Whether the bytes there are kept, so that the backend isn't asked for them.
    bool is_at_hand(int64_t position) const { return position - stream_->start_pos < head_.size(); }
    // Bytes read, 0 at the end, on failure (stream.error says why) and when aborted.
    int read(uint8_t* destination, int size);
    bool seek(int64_t position);
    // The reader of its container has found its way. Until then even a linear stream can go back, as far as the disk
    // has room: some films have at their end what is needed for their beginning.
    void stop_keeping() { keeps_all_ = false; }            // any thread
    void jumped();                                         // the backend went to another time by itself
    void move_to(stream_t& stream) { stream_ = &stream; }  // the backend belongs to that stream now

  private:
    bool aborted() const;
    bool has_head() const;
    bool move_backend(int64_t position);
    int read_backend(uint8_t* destination, int size);

    stream_t* stream_;
    int64_t position_;  // of the next byte for the reader
    int64_t backend_;   // of the next byte from the backend
    kept_bytes head_;
    std::atomic<bool> keeps_all_ = true;
};
