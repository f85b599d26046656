/*
 * Moves the unread bytes to the front of the buffer and reads on behind them, in steps that double
 * up to a limit, while jumps within the buffered bytes do without a seek.
 */
#include "engine/demux/mpeg/read_window.h"

namespace {

constexpr size_t LARGEST_STEP = 64 << 10;

}  // namespace

void read_window::refill(size_t wanted) {
    if (begin_) std::copy(bytes_.begin() + long(begin_), bytes_.begin() + long(end_), bytes_.begin());
    end_ -= begin_;
    begin_ = 0;
    bytes_.resize(std::max(bytes_.size(), wanted + step_));
    const bool never_waits = stream_->flags & MP_STREAM_SEEK_FW && !stream_->keeps_head;
    while (end_ < wanted) {
        const int count = never_waits ? stream_read(stream_, &bytes_[end_], int(std::max(step_, wanted - end_)))
                                      : stream_read_some(stream_, &bytes_[end_], int(bytes_.size() - end_));
        if (count <= 0) break;
        end_ += size_t(count);
    }
    step_ = std::min(step_ * 2, LARGEST_STEP);
}

void read_window::jump(int64_t position) {
    const int64_t after = stream_tell(stream_), first = after - int64_t(end_);
    // The buffer ends where the stream stands. With the stream at 1000 and end_ at 400, positions
    // 600 to 1000 need only a new begin_.
    if (position >= first && position <= after) {
        begin_ = size_t(position - first);
    } else if (stream_seek(stream_, position) || stream_tell(stream_) != after) {
        forget();
        step_ = STREAM_BUFFER_SIZE;
        return;
    }
    stream_->eof = false;
}
