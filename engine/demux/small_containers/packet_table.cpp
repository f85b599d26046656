/*
 * Keeps a list of a file's packets, which grows on demand, and plays and seeks by it. A format
 * derives from the table and supplies list_more(), which reads on from unlisted_ and adds rows;
 * list() wraps it and notes when the file is through. Opening ends with start(), which hands the
 * table to the demuxer, and the free functions at the end fetch it from there. fill_buffer() then
 * sends the row at next_, listing more when it runs out, and seek() only chooses the rows to go on
 * from. Both listing and reading go through one window on the stream.
 */
#include "engine/demux/small_containers/packet_table.h"

#include <algorithm>
#include <utility>

#include "engine/base/abort_flag.h"
#include "engine/demux/seek_points.h"

namespace {

// In a seekable file a gap of up to NEAR is read over instead of sought.
constexpr int64_t LARGEST_PACKET = 64 << 20, LARGEST_JOINED = 128 << 10, NEAR = 32 << 10;
constexpr double PREROLL = 0.2;  // seconds: sound decoders need some frames before theirs is right

// So far the file is looked through while it is opened.
int64_t end_of_first_part(const demuxer_t& demuxer) {
    return demuxer.movi_start + (is_local_file(demuxer.stream) ? 32 << 20 : 256 << 10);
}

}  // namespace

void packet_table::add(const row& packet, double seconds) {
    // The key is noted before its row is added, while the size of the list is still the index that
    // the row will get. Empty packets get no row, but their time still counts for the end.
    if (packet.size > 0 && packet.is_key) keys_[packet.is_sound].push_back(rows_.size());
    if (packet.size > 0) rows_.push_back(packet);
    end_time_ = std::max(end_time_, packet.pts + seconds);
}

byte_reader packet_table::peek(int64_t position, size_t size) {
    // What lies between stays in the window, since a pipe can't go back for it.
    const int64_t ahead = position - window_.tell();
    if (ahead < 0 || ahead > (is_seekable_file(demuxer_.stream) ? NEAR : LARGEST_PACKET)) window_.seek(position);
    const auto skipped = size_t(position - window_.tell());
    const auto bytes = window_.peek(skipped + size);
    // Near the end of the data the result is shorter than asked, or empty, so callers have to
    // check what they got.
    return byte_reader(bytes.size() < skipped ? bytes.last(0)
                                              : bytes.subspan(skipped, std::min(size, bytes.size() - skipped)));
}

bool packet_table::list() {
    if (is_whole_ || !may_wait()) return false;
    if (list_more()) return true;
    // A source that has failed may come back.
    is_whole_ = may_wait() && demuxer_.stream->error.empty();
    // Once the list is complete, the true end replaces the estimate.
    if (is_whole_ && length_is_guessed_) demuxer_.duration = end_time_;
    return false;
}

const packet_table::row* packet_table::first_row(bool is_sound) {
    for (size_t i = 0;; i++) {
        while (i >= rows_.size())
            if (unlisted_ > end_of_first_part(demuxer_) || !list()) return nullptr;
        if (rows_[i].is_sound == is_sound) return &rows_[i];
    }
}

void packet_table::find_length() {
    const int64_t start = demuxer_.movi_start, limit = end_of_first_part(demuxer_);
    while (unlisted_ < limit && list()) continue;
    length_is_guessed_ = !is_whole_;
    demuxer_.duration = end_time_;
    // Scales the time listed so far to the whole file: if the first 32 MiB of 320 last 100
    // seconds, the estimate is 1000.
    if (length_is_guessed_ && unlisted_ > start)
        demuxer_.duration *= double(demuxer_.stream->end_pos - start) / double(unlisted_ - start);
}

demuxer_t* packet_table::start(std::unique_ptr<packet_table> table) {
    // Taken before the table is moved away below. The demuxer itself lives on outside the table.
    demuxer_t& demuxer = table->demuxer_;
    demuxer.start_time = 0;
    demuxer.seekable = is_seekable_file(demuxer.stream);
    if (demuxer.seekable && demuxer.duration <= 0) table->find_length();
    demuxer.priv.adopt(std::shared_ptr(std::move(table)));
    return &demuxer;
}

// A picture in pieces waits until the next one begins.
void packet_table::queue(const row& piece, demux_packet_ptr packet) {
    demux_stream_t* ds = piece.is_sound ? demuxer_.audio : demuxer_.video;
    if (piece.continues) {
        // A piece is dropped when no picture has been begun, and also once the joined packet has
        // reached LARGEST_JOINED.
        const int before = ds->unfinished ? ds->unfinished->len : 0;
        if (before && before < LARGEST_JOINED && resize_demux_packet(*ds->unfinished, int64_t(before) + packet->len))
            std::copy_n(packet->buffer, packet->len, ds->unfinished->buffer + before);
        return;
    }
    if (ds->unfinished) ds_add_packet(ds, std::move(ds->unfinished));
    // Only pictures of formats that come in pieces are held back. Sound and other pictures go out
    // at once.
    if (!piece.is_sound && has_pieces_)
        ds->unfinished = std::move(packet);
    else
        ds_add_packet(ds, std::move(packet));
}

int packet_table::fill_buffer() {
    // A held picture has no successor to push it out at the end. It is sent here with a 1, and the
    // next call returns 0.
    const auto at_end = [&] {
        if (!demuxer_.video->unfinished) return 0;
        ds_add_packet(demuxer_.video, std::move(demuxer_.video->unfinished));
        return 1;
    };
    if (!demuxer_.seekable && next_ == rows_.size()) {  // a broadcast would make the list grow for ever
        // keys_ holds indexes into rows_, so both are emptied together and next_ starts over.
        rows_.clear();
        keys_ = {};
        next_ = 0;
    }
    // A loop, because list() can succeed without adding a row, for instance when a format skips a
    // chunk.
    while (next_ == rows_.size())
        if (!list()) return at_end();
    const row piece = rows_[next_];
    // After a seek, reading starts at the earlier of two rows. Packets of the other stream are
    // passed over until its own first row is reached.
    const bool is_wanted =
        piece.is_sound ? demuxer_.audio->sh && next_ >= first_sound_ : demuxer_.video->sh && next_ >= first_picture_;
    if (is_wanted || !demuxer_.seekable) window_.seek(piece.pos);
    if (is_wanted) {
        const int64_t end = demuxer_.stream->end_pos;
        // A packet that is too large or reaches past the known end is treated as the end of the
        // file. next_ stays on it.
        if (piece.size > LARGEST_PACKET || (end > 0 && piece.pos + piece.size > end)) return at_end();
        const auto bytes = peek(piece.pos, size_t(piece.size)).rest();
        demux_packet_ptr packet =
            int64_t(bytes.size()) == piece.size ? packet_of(bytes, piece.pts, piece.pos) : nullptr;
        if (!packet) return at_end();
        // The exchange stands left of is_rough so that it runs for each sound sent. The first one
        // after a seek keeps even a rough time, and later rough ones go without.
        if (piece.is_sound && std::exchange(sound_has_time_, true) && piece.is_rough) packet->pts = MP_NOPTS_VALUE;
        packet->flags = piece.is_key ? DP_FLAG_KEY : 0;
        demuxer_.filepos = piece.pos;
        last_time_ = piece.pts;
        repack(piece, *packet);
        queue(piece, std::move(packet));
    }
    next_++;
    return 1;
}

void packet_table::seek(float x, int flags) {
    double target = seek_target(demuxer_, x, flags, last_time_) + 0.0005;  // it came as a float
    while ((rows_.empty() || (has_later_keys_ && rows_.back().pts <= target + 1)) && list()) continue;
    const auto last_key = [&](bool is_sound, double time) {
        const std::vector<size_t>& keys = keys_[is_sound];
        // The binary search relies on the times of the keys rising along the list. With no key at
        // or before the time, playing starts from row 0.
        const auto behind = std::ranges::partition_point(keys, [&](size_t key) { return rows_[key].pts <= time; });
        return behind == keys.begin() ? 0 : behind[-1];
    };
    first_picture_ = last_key(false, target);
    // Sound has to match the key picture, not the time asked for: with a target of 10 s and a key
    // at 8 s, sound starts from its last key at or before 7.8 s.
    if (demuxer_.video->sh && !rows_.empty()) target = rows_[first_picture_].pts;
    // Sound may stand far ahead of its pictures in the file.
    first_sound_ = last_key(true, target - PREROLL);
    next_ = !demuxer_.video->sh   ? first_sound_
            : !demuxer_.audio->sh ? first_picture_
                                  : std::min(first_sound_, first_picture_);
    // Lets the next sound carry its time even if that is rough, as the decoder needs one to start
    // from.
    sound_has_time_ = false;
    last_time_ = target;
}

int packet_table_fill_buffer(demuxer_t& demuxer, demux_stream_t&) {
    return demuxer.priv.get<packet_table>().fill_buffer();
}

void packet_table_seek(demuxer_t& demuxer, float x, float, int flags) {
    demuxer.priv.get<packet_table>().seek(x, flags);
}
