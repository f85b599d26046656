#include "engine/stream/source.h"

#include <algorithm>

#include "engine/control/engine.h"
#include "engine/control/mp_msg.h"

namespace {
constexpr size_t head_size = 2 << 20;
}

// Bytes in memory are no reason to give up: nobody ever waits for them.
bool stream_source::aborted() const {
    return stream_.type != STREAMTYPE_MEMORY && !ContinueCacheLoop();
}

int stream_source::read(uint8_t* destination, int size) {
    if (size <= 0 || aborted()) return 0;
    const int64_t offset = position_ - stream_.start_pos;
    if (offset < int64_t(head_.size())) {
        const int count = int(std::min<int64_t>(size, int64_t(head_.size()) - offset));
        memcpy(destination, head_.data() + offset, size_t(count));
        position_ += count;
        return count;
    }
    if (!move_backend(position_)) return 0;
    const int count = read_backend(destination, size);
    position_ += count;
    return count;
}

// The backend follows only when bytes are wanted, so a jump into the head costs nothing.
bool stream_source::seek(int64_t position) {
    const int64_t offset = position - stream_.start_pos;
    const bool in_head = offset >= 0 && offset <= int64_t(head_.size());
    const bool gap_behind_head = backend_ - stream_.start_pos > int64_t(head_.size());
    if (!stream_.seek && position < backend_ && (!in_head || gap_behind_head)) {
        mp_msg(MSGT_STREAM, MSGL_WARN, "Cannot seek backward in linear streams!\n");
        return false;
    }
    if (!in_head && !stream_.keeps_head && !move_backend(position)) return false;
    position_ = position;
    return true;
}

bool stream_source::move_backend(int64_t position) {
    if (position == backend_) return true;
    if (stream_.seek && (position < backend_ || stream_.flags & MP_STREAM_SEEK_FW)) {
        if (!stream_.seek(stream_, position)) {
            mp_msg(MSGT_STREAM, MSGL_ERR, "Seek failed\n");
            return false;
        }
        backend_ = position;
        return true;
    }
    uint8_t dropped[STREAM_BUFFER_SIZE];
    while (backend_ < position) {
        if (!read_backend(dropped, int(std::min<int64_t>(sizeof dropped, position - backend_)))) return false;
    }
    return backend_ == position;
}

int stream_source::read_backend(uint8_t* destination, int size) {
    if (!stream_.fill_buffer || aborted()) return 0;
    const int count = stream_.fill_buffer(stream_, destination, size);
    if (count <= 0) return 0;
    if (stream_.keeps_head && backend_ - stream_.start_pos == int64_t(head_.size()) && head_.size() < head_size) {
        head_.insert(head_.end(), destination, destination + std::min<size_t>(size_t(count), head_size - head_.size()));
    }
    backend_ += count;
    return count;
}
