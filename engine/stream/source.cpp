#include "engine/stream/source.h"

#include <algorithm>

#include "engine/base/cancel_token.h"
#include "engine/base/mp_msg.h"
#include "engine/stream/cache.h"

// Bytes in memory are no reason to give up: nobody ever waits for them.
bool stream_source::aborted() const {
    return stream_->interrupted || (stream_->type != STREAMTYPE_MEMORY && stream_->cancel->cancelled());
}

bool stream_source::has_head() const {
    return stream_->keeps_head && !stream_->cache;  // with a cache, the head is kept on the other side of it
}

int stream_source::read(uint8_t* destination, int size) {
    if (size <= 0 || aborted()) return 0;
    const int64_t offset = position_ - stream_->start_pos;
    if (offset < head_.size()) {
        const int count = std::max(head_.read(offset, destination, size), 0);
        position_ += count;
        return count;
    }
    if (!move_backend(position_)) return 0;
    const int count = read_backend(destination, size);
    position_ += count;
    return count;
}

bool stream_source::seek(int64_t position) {
    // With a head the backend follows only when bytes are wanted, so that jumping to and fro costs nothing.
    if (has_head()) {
        const int64_t head_end = stream_->start_pos + head_.size();
        const bool can_follow = stream_->seek || position >= backend_ || (position <= head_end && backend_ == head_end);
        if (!can_follow) {
            mp_msg(MSGT_STREAM, MSGL_WARN, "Cannot seek backward in linear streams!\n");
            return false;
        }
    } else if (!move_backend(position)) {
        return false;
    }
    position_ = position;
    return true;
}

void stream_source::jumped() {
    stream_->keeps_head = false;
    head_.clear();
    if (stream_->cache) backend_ = stream_->cache->position();
    position_ = backend_;
}

bool stream_source::move_backend(int64_t position) {
    if (position == backend_) return true;
    if (stream_->seek && (position < backend_ || stream_->flags & MP_STREAM_SEEK_FW)) {
        if (!stream_->seek(*stream_, position)) {
            if (stream_->flags & MP_STREAM_SEEK_FW) backend_ = nowhere;  // it may have gone half of the way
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
    if (!stream_->fill_buffer || aborted()) return 0;
    const int count = stream_->fill_buffer(*stream_, destination, size);
    if (count < 0 && !aborted() && stream_->seek && stream_->flags & MP_STREAM_SEEK_FW)
        backend_ = nowhere;  // or beyond repair
    if (count <= 0) return 0;
    if (has_head() && backend_ - stream_->start_pos == head_.size())
        head_.add(destination, count, !stream_->seek && keeps_all_);
    backend_ += count;
    return count;
}
