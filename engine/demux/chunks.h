// Sizes that a file states, checked against what it has; and the walk over chunks, which most containers are made of.
#pragma once
#include <optional>
#include <vector>

#include "engine/base/byte_reader.h"
#include "engine/demux/demuxer.h"

inline constexpr int64_t NO_END = INT64_MAX;

// Is there so much behind the position, and no more than `cap`? Where the end isn't known, only the cap counts.
bool stream_holds(const stream_t* stream, uint64_t size, uint64_t cap = MAX_PACKET_SIZE);
// The next bytes, for a byte_reader. Nothing when they aren't all there; memory is taken only as they come.
std::optional<std::vector<uint8_t>> read_block(stream_t* stream, uint64_t size, uint64_t cap = MAX_PACKET_SIZE);

enum class chunk_layout {
    riff,   // name, little-endian size of the body; a byte of padding behind odd ones
    plain,  // name, big-endian size of the body
    real,   // name, big-endian size of the whole
    atom,   // big-endian size of the whole (1: 64 bits follow; 0: up to the parent's end), name
};

struct chunk_t {
    uint32_t id;           // see fourcc()
    int64_t start, body;   // positions of its header and of what follows that
    int64_t size;          // of the body, as far as the parent has it
    uint64_t stated_size;  // of the body; larger in a file that was cut or written to a pipe

    int64_t end() const { return body + size; }
};

// The chunks from the stream's position up to `end`, or to the stream's own where that comes first:
//     for (chunk_walker walker(stream, chunk_layout::atom, parent.end()); auto chunk = walker.next();)
class chunk_walker {
  public:
    chunk_walker(stream_t* stream, chunk_layout layout, int64_t end = NO_END);
    // Leaves the stream at the body; how much of that is read doesn't matter. Nothing at the end, at a header that
    // can't be, and when the engine is stopped.
    std::optional<chunk_t> next();

  private:
    stream_t* stream_;
    chunk_layout layout_;
    int64_t next_, end_;
};

// The same in memory: takes the next chunk from `parent`.
struct memory_chunk {
    uint32_t id;
    byte_reader body;
};
std::optional<memory_chunk> next_chunk(byte_reader& parent, chunk_layout layout);
