// A stream over bytes in memory.
#include <algorithm>
#include <vector>

#include "engine/stream/backends.h"

namespace {

struct memory_priv {
    std::vector<uint8_t> data;
    size_t position = 0;
};

int memory_fill_buffer(stream_t& stream, uint8_t* buffer, int size) {
    auto& priv = stream.priv.get<memory_priv>();
    const size_t count = std::min(size_t(size), priv.data.size() - priv.position);
    std::copy_n(priv.data.begin() + ptrdiff_t(priv.position), count, buffer);
    priv.position += count;
    return int(count);
}

bool memory_seek(stream_t& stream, int64_t position) {
    auto& priv = stream.priv.get<memory_priv>();
    priv.position = size_t(std::min<int64_t>(position, int64_t(priv.data.size())));
    return true;
}

}  // namespace

stream_t* new_memory_stream(const uint8_t* data, int length) {
    if (length < 0) return nullptr;
    stream_ptr stream(new stream_t);
    stream->type = STREAMTYPE_MEMORY;
    stream->flags = MP_STREAM_SEEK;
    stream->end_pos = length;
    stream->fill_buffer = memory_fill_buffer;
    stream->seek = memory_seek;
    stream->priv.make<memory_priv>().data.assign(data, data + length);
    start_stream(*stream);
    return stream.release();
}
