/*
 * Walks the blocks of a Matroska stream as one flat run of elements: next() takes a cluster's
 * header as the new cluster_, then reads its children in the same loop. An element that doesn't
 * fit sends it to find_cluster(), which scans the raw bytes for a cluster id and has
 * enter_cluster() test each candidate. Block times are counted from cluster_time_, which both
 * routes set. The free functions run a walker near the stream's end to find the latest time and
 * judge a stated length.
 */
#include "engine/demux/matroska/block_walker.h"

#include <algorithm>
#include <cstdlib>

#include "engine/base/abort_flag.h"

namespace mkv {

namespace {

// Far enough below the top of int64_t that adding a block's 16-bit offset can't overflow.
constexpr uint64_t LATEST_TIME = uint64_t(1) << 60;

// Leaves the stream behind it.
bool find_cluster_id(stream_t* stream, int64_t limit) {
    constexpr int FIRST_BYTE = ID_CLUSTER >> 24;
    while (stream_tell(stream) < limit && may_wait()) {
        if (stream->buf_pos >= stream->buf_len && !cache_stream_fill_buffer(stream)) return false;
        const void* found = memchr(stream->buffer + stream->buf_pos, FIRST_BYTE, stream->buf_len - stream->buf_pos);
        stream->buf_pos = found ? unsigned(static_cast<const uint8_t*>(found) - stream->buffer) + 1 : stream->buf_len;
        // The position is one past the byte found, so an id that begins at limit - 1 still counts
        // and one at limit doesn't.
        if (!found || stream_tell(stream) > limit) continue;
        int shift = 16, byte = 0;
        while (shift >= 0 && (byte = stream_read_char(stream)) == uint8_t(ID_CLUSTER >> shift)) shift -= 8;
        if (shift < 0) return true;
        // The byte that broke the match may itself begin the id: in 1F 1F 43 B6 75 the second 1F
        // is given back and starts the next try.
        if (byte == FIRST_BYTE) stream->buf_pos--;
    }
    return false;
}

bool is_top_level(uint32_t id) {
    return id == ID_CUES || id == ID_TAGS || id == ID_SEEK_HEAD || id == ID_CHAPTERS || id == ID_ATTACHMENTS ||
           id == ID_INFO || id == ID_TRACKS || id == ID_VOID;
}

}  // namespace

// The id may be a chance in a frame: a cluster is believed when its time comes before any block.
bool block_walker::enter_cluster(int64_t start) {
    const auto size = ebml_read_length(stream_);
    if (!size) return false;
    const int64_t body = stream_tell(stream_);
    const ebml_element cluster{ID_CLUSTER, start, body, *size == NO_END ? NO_END : body + *size};
    constexpr uint64_t SMALL = 256;
    for (ebml_children children(stream_, cluster); const auto child = children.next();) {
        // Stops before a large child is skipped, so that a false id can't make the search leap
        // over real clusters in one step.
        if (child->size() > SMALL || child->id == ID_SIMPLE_BLOCK || child->id == ID_BLOCK_GROUP) break;
        if (child->id != ID_TIMECODE) continue;
        const auto time = ebml_read_uint(stream_, *child);
        if (!time || *time > LATEST_TIME) break;
        // Set only on success; a refused candidate leaves the current cluster as it was.
        cluster_ = cluster;
        cluster_time_ = int64_t(*time);
        return true;
    }
    return false;
}

bool block_walker::find_cluster(int64_t from, int64_t limit) {
    if (!stream_seek(stream_, from)) return false;
    while (find_cluster_id(stream_, limit))
        if (enter_cluster(stream_tell(stream_) - 4)) return true;
    return false;
}

bool block_walker::read_block_element(const ebml_element& element, const track_filter& wants_data, mkv_block& block) {
    const auto track = ebml_read_length(stream_);
    // The offset is signed: 0xFFFE in a cluster at 1000 gives 998.
    block.time = cluster_time_ + int16_t(stream_read_word(stream_));
    const int flags = stream_read_char(stream_);
    const int64_t size = element.end - stream_tell(stream_);
    if (!track || flags < 0 || size < 0 || !stream_holds(stream_, uint64_t(size))) return false;
    block.track = uint64_t(*track);
    // Bits 1 and 2 pick the lacing in the enum's order: flags of 0x84 give 2, which is fixed.
    block.laces = lacing(flags >> 1 & 3);
    block.pos = element.body;
    block.cluster_pos = cluster_.start;
    if (element.id == ID_SIMPLE_BLOCK) block.key = flags & 0x80;
    if (!wants_data || !wants_data(block.track)) return true;
    block.data = new_demux_packet(size);
    return block.data && stream_read(stream_, block.data->buffer, int(size)) == size;
}

bool block_walker::read_group(const ebml_element& group, const track_filter& wants_data, mkv_block& block) {
    bool found = false;
    for (ebml_children children(stream_, group); const auto child = children.next();) {
        if (child->id == ID_BLOCK) found = read_block_element(*child, wants_data, block);
        if (child->id == ID_BLOCK_DURATION) block.duration = ebml_read_uint(stream_, *child).value_or(0);
        if (child->id == ID_DISCARD_PADDING) block.padding = ebml_read_int(stream_, *child).value_or(0);
        if (child->id == ID_REFERENCE_BLOCK) {
            // A block in a group has no key flag of its own: key stays true unless a reference is
            // found, be it before or after the block.
            block.key = false;
            block.refers_forward |= ebml_read_int(stream_, *child) > 0;
        }
    }
    return found;
}

std::optional<mkv_block> block_walker::next(const track_filter& wants_data) {
    while (may_wait()) {
        const auto element = ebml_read_element(stream_);
        if (element && element->id == ID_CLUSTER) {
            cluster_ = *element;
            continue;
        }
        // Within the cluster an element must also end there; beyond it only top-level ids pass. A
        // fresh walker's cluster ends at 0, so blocks are refused until a cluster is entered.
        const bool fits = element && element->end != NO_END &&
                          (element->start < cluster_.end ? element->end <= cluster_.end : is_top_level(element->id));
        if (fits) {
            mkv_block block;
            bool found = false;
            if (element->id == ID_SIMPLE_BLOCK) found = read_block_element(*element, wants_data, block);
            if (element->id == ID_BLOCK_GROUP) found = read_group(*element, wants_data, block);
            if (element->id == ID_TIMECODE)
                cluster_time_ = int64_t(std::min(ebml_read_uint(stream_, *element).value_or(0), LATEST_TIME));
            const bool goes_on = ebml_read_skip(stream_, *element);
            if (found) return block;
            if (goes_on) continue;
        }
        if (stream_eof(stream_) || !find_cluster(stream_tell(stream_))) break;
    }
    return {};
}

std::optional<int64_t> last_block_time(stream_t* stream) {
    constexpr int64_t FIRST_LOOK = 32 << 10, MOST_READ = 32 << 20;  // opening mustn't take long
    std::optional<int64_t> latest;
    block_walker walker(stream);
    const int64_t end = stream->end_pos;  // a recording goes on meanwhile
    int64_t limit = end;
    for (int64_t look = FIRST_LOOK; !latest && look <= MOST_READ && limit > stream->start_pos; look *= 2) {
        // In a stream from 0 to 100 KiB the looks begin at 68, 36 and 0 KiB. Each seeks clusters
        // that begin before the previous look, since later ones were already tried.
        const int64_t from = std::max(end - look, stream->start_pos);
        auto block = walker.find_cluster(from, limit) ? walker.next() : std::nullopt;
        for (; block; block = stream_tell(stream) < end ? walker.next() : std::nullopt)
            latest = std::max(latest.value_or(0), block->time);
        limit = from;
    }
    return latest;
}

bool states_end_as_length(stream_t* stream, int64_t start, int64_t length) {
    if (start <= 0 || length <= start) return false;
    const auto last = last_block_time(stream);
    // A true length would put the last block near start + length, an end time near length; half of
    // start divides the two. With start 1000 and length 5000, a last block at 4990 gives true and
    // one at 5990 false.
    return last && std::abs(*last - length) < start / 2;
}

}  // namespace mkv
