/*
 * Finds pages with libogg and keeps count of their positions in the file, which libogg doesn't do.
 * read() asks next() for a page in the bytes it holds and fetches more until there is one; add()
 * takes bytes that come some other way. Whoever moves the stream needs jump() afterwards, or old
 * bytes would be joined to new ones.
 */
#include "engine/demux/ogg/pages.h"

#include <algorithm>
#include <utility>

#include "engine/base/abort_flag.h"
#include "engine/demux/byte_window.h"

constexpr int LARGEST_STEP = 64 << 10;

std::optional<double> ogg_found_page::granule() const {
    const int64_t value = ogg_page_granulepos(this);
    // Pages on which no packet ends carry -1. Values from 2^48 up count as damage.
    if (value < 0 || value >> 48) return {};
    return double(value);
}

void ogg_page_finder::restart(int64_t position) {
    ogg_sync_reset(&sync_);
    position_ = position;
    skipped_ = false;
    step_ = STREAM_BUFFER_SIZE;
}

void ogg_page_finder::add(std::span<const uint8_t> bytes) {
    char* room = ogg_sync_buffer(&sync_, long(bytes.size()));
    if (!room) return;
    std::ranges::copy(bytes, room);
    ogg_sync_wrote(&sync_, long(bytes.size()));
}

std::optional<ogg_found_page> ogg_page_finder::next() {
    ogg_found_page page{};
    while (const long size = ogg_sync_pageseek(&sync_, &page)) {
        // A negative size is a stretch passed over, which moves the position just as a page does.
        page.pos = std::exchange(position_, position_ + std::abs(size));
        // Remembers the stretch for the page that follows it.
        page.follows_rubbish = std::exchange(skipped_, size < 0);
        if (size > 0) return page;
    }
    return {};
}

std::optional<ogg_found_page> ogg_page_finder::read(stream_t* stream, int64_t limit) {
    while (position_ < limit && may_wait()) {
        if (const auto page = next()) return page->pos < limit ? page : std::nullopt;
        char* room = ogg_sync_buffer(&sync_, step_);
        if (!room) break;
        // A live source would let us wait for a whole step.
        const bool is_local = is_local_file(stream);
        const int got = is_local ? stream_read(stream, room, step_) : stream_read_some(stream, room, step_);
        if (is_local) step_ = std::min(2 * step_, LARGEST_STEP);
        if (got <= 0) break;
        ogg_sync_wrote(&sync_, got);
    }
    return {};
}

void ogg_page_finder::jump(stream_t* stream, int64_t position) {
    stream_seek(stream, position);
    restart(position);
}
