// A look ahead in a stream, for readers that must see what follows a frame before they believe in it. Looking needs no
// seek back, so it works on pipes and live sources too.
#pragma once
#include <algorithm>
#include <span>
#include <vector>

#include "engine/demux/chunks.h"

class byte_window {
  public:
    explicit byte_window(stream_t* stream);  // begins at its position; others may move the stream in between

    // At least `size` bytes from the position on, fewer only at the end. Valid until the next call of peek().
    std::span<const uint8_t> peek(size_t size) {
        if (filled_ - taken_ < size) fill(size);
        return {bytes_.data() + taken_, size_t(std::clamp<int64_t>(end_ - tell(), 0, int64_t(filled_ - taken_)))};
    }
    byte_reader read(size_t size);  // takes them; fewer at the end
    int64_t tell() const { return start_ + int64_t(taken_); }
    void seek(int64_t position);  // where the stream can't follow, it has ended
    void skip(int64_t size) { seek(tell() + size); }
    int64_t end() const { return end_; }  // NO_END unless set
    void set_end(int64_t end) { end_ = end; }

  private:
    void fill(size_t size);

    stream_t* stream_;
    std::vector<uint8_t> bytes_;
    int64_t start_, end_ = NO_END;
    size_t taken_ = 0, filled_ = 0;
};

bool is_seekable_file(const stream_t* stream);  // it has an end, and goes both ways
bool is_local_file(const stream_t* stream);     // and looking around in it costs next to nothing
// A local file may have grown, as a download does: then `movi_end` moves. True when there is more than the length was
// measured by. The stream is left anywhere.
bool follow_growth(demuxer_t& demuxer);
// A key packet with a copy of these bytes; null without memory.
demux_packet_ptr packet_of(std::span<const uint8_t> bytes, double pts, int64_t pos);
