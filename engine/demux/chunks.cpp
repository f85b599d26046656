/*
 * Reads chunk headers of four layouts from a stream or from memory and brings them to one form,
 * with body sizes that never pass the parent. chunk_walker seeks from header to header by itself,
 * while next_chunk() cuts the body out of its parent. Both rely on read_header() for the checks.
 */
#include "engine/demux/chunks.h"

#include <algorithm>

#include "engine/base/abort_flag.h"

namespace {

constexpr int HEADER_SIZE = 8, LONG_HEADER_SIZE = 16;

// `room` is what the parent has from `start` on.
std::optional<chunk_t> read_header(byte_reader& bytes, chunk_layout layout, int64_t start, int64_t room) {
    uint32_t id;
    uint64_t size;
    int header = HEADER_SIZE;
    if (layout == chunk_layout::atom) {
        size = bytes.be32();
        id = bytes.le32();
        if (size == 1) {
            size = bytes.be64();
            header = LONG_HEADER_SIZE;
        } else if (size == 0) {
            // The whole room, header included, since that is taken off again below.
            size = uint64_t(room);
        }
    } else {
        id = bytes.le32();
        size = layout == chunk_layout::riff ? bytes.le32() : bytes.be32();
    }
    if (bytes.failed() || room < header) return {};
    if (layout == chunk_layout::atom || layout == chunk_layout::real) {
        // A whole smaller than its own header would wrap around in the subtraction.
        if (size < uint64_t(header)) return {};
        size -= header;
    }
    // With a room of 100 and a stated body of 200, `size` is 92 and `stated_size` 200.
    return chunk_t{id, start, start + header, int64_t(std::min(size, uint64_t(room - header))), size};
}

bool is_padded(const chunk_t& chunk, chunk_layout layout) {
    return layout == chunk_layout::riff && chunk.stated_size % 2;
}

}  // namespace

bool stream_holds(const stream_t* stream, uint64_t size, uint64_t cap) {
    if (size > cap) return false;
    // A position behind the end counts as nothing left; as a negative number it would turn huge in
    // the cast.
    return stream->end_pos <= 0 || size <= uint64_t(std::max<int64_t>(stream->end_pos - stream_tell(stream), 0));
}

std::optional<std::vector<uint8_t>> read_block(stream_t* stream, uint64_t size, uint64_t cap) {
    constexpr uint64_t STEP = 1 << 20;
    if (!stream_holds(stream, size, cap)) return {};
    std::vector<uint8_t> bytes;
    bytes.reserve(size);  // pages that aren't written cost nothing
    while (bytes.size() < size) {
        const size_t done = bytes.size();
        const int part = int(std::min(size - done, STEP));
        bytes.resize(done + part);
        if (stream_read(stream, bytes.data() + done, part) != part) return {};
    }
    return bytes;
}

chunk_walker::chunk_walker(stream_t* stream, chunk_layout layout, int64_t end)
    : stream_(stream),
      layout_(layout),
      next_(stream_tell(stream)),
      end_(stream->end_pos > 0 ? std::min(end, stream->end_pos) : end) {}

std::optional<chunk_t> chunk_walker::next() {
    if (next_ > end_ - HEADER_SIZE || !may_wait() || !stream_seek(stream_, next_)) return {};
    uint8_t header[LONG_HEADER_SIZE];
    int got = stream_read(stream_, header, HEADER_SIZE);
    // The long half is read only when announced, as a short atom may be the last thing in the
    // stream.
    if (got == HEADER_SIZE && layout_ == chunk_layout::atom && byte_reader(header).be32() == 1)
        got += stream_read(stream_, header + got, LONG_HEADER_SIZE - HEADER_SIZE);
    byte_reader bytes({header, size_t(got)});
    const auto chunk = read_header(bytes, layout_, next_, end_ - next_);
    // A bad header puts `next_` at the end, so later calls find nothing either.
    next_ = chunk ? chunk->end() + (chunk->end() < end_ && is_padded(*chunk, layout_)) : end_;
    return chunk;
}

std::optional<memory_chunk> next_chunk(byte_reader& parent, chunk_layout layout) {
    if (parent.left() < HEADER_SIZE) return {};
    const auto chunk = read_header(parent, layout, 0, int64_t(parent.left()));
    if (!chunk) {
        // Lets the caller tell a damaged header from a plain end, where the parent isn't marked.
        parent.fail();
        return {};
    }
    const memory_chunk result{chunk->id, parent.sub(uint64_t(chunk->size))};
    if (is_padded(*chunk, layout) && parent.left()) parent.skip(1);
    return result;
}
