// Finding chunks without an index, also behind damage.
#include <algorithm>

#include "engine/base/abort_flag.h"
#include "engine/base/mp_msg.h"
#include "engine/base/player_bridge.h"
#include "engine/demux/avi/avi.h"
#include "engine/demux/byte_window.h"

namespace {

bool is_list(uint32_t id) {
    return id == fourcc("LIST") || id == fourcc("RIFF");
}

// Right behind another chunk much may stand; amid other bytes only the usual is believed.
bool is_chunk(const avi_priv_t& priv, uint32_t id, uint32_t size, int64_t room, bool in_step) {
    // The name was read little-endian, so its third and fourth letters are the upper two bytes:
    // "00dc" gives "dc".
    const char kind[] = {char(id >> 16), char(id >> 24), 0};
    if (size_t(avi_stream_number(id)) < priv.tracks.size() && size <= MAX_PACKET_SIZE) {
        const bool usual = !strcmp(kind, "dc") || !strcmp(kind, "db") || !strcmp(kind, "wb");
        // In step, two letters or digits will do and the size may pass the room, as the last chunk
        // of a growing file does. Out of step the chunk must also fit.
        return in_step ? isalnum(uint8_t(kind[0])) && isalnum(uint8_t(kind[1])) : usual && size <= room;
    }
    if (is_list(id)) return in_step;
    const bool is_index = id == fourcc("idx1") || (id & 0xFFFF) == ('i' | 'x' << 8);
    return in_step && (id == fourcc("idx1") || size <= room) && (is_index || id == fourcc("JUNK"));
}

// The next chunk of a known track from `position` on, which moves behind it. The stream is left at its payload.
std::optional<AVIINDEXENTRY> find_chunk(demuxer_t& demuxer, avi_priv_t& priv, int64_t& position, bool in_step = true) {
    stream_t* stream = demuxer.stream;
    const int64_t end = demuxer.movi_end ? demuxer.movi_end : NO_END;
    while (position <= end - AVI_CHUNK_HEADER && may_wait() && go_to_avi_position(stream, position)) {
        // The low half of these eight bytes is the name, the high half the size. Keeping both in
        // one number lets the search below move on by single bytes.
        uint64_t header = stream_read_qword_le(stream);
        // Computed anew on every call, because `position` moves during the search.
        const auto room = [&] { return end - position - AVI_CHUNK_HEADER; };
        while (!stream_eof(stream) && !is_chunk(priv, uint32_t(header), uint32_t(header >> 32), room(), in_step)) {
            // Zeros are room that a download has left; of other damage a file may have any amount.
            if (in_step)
                mp_msg(MSGT_DEMUX, uint32_t(header) ? MSGL_V : MSGL_WARN, "Incomplete stream? Trying resync.\n");
            in_step = false;
            // Waiting is checked once in 4096 positions to keep the byte loop fast. `position`
            // keeps what was passed, so a later call goes on from here.
            if (room() <= 0 || (position % 4096 == 0 && !may_wait())) return {};
            // The oldest byte falls out at the bottom and the next enters at the top, so the
            // header again holds the eight bytes at `position` once that is raised.
            header = header >> 8 | uint64_t(stream_read_char(stream)) << 56;
            position++;
        }
        // The header wasn't all there. `position` still stands at it, so it can be tried again
        // when the file has grown.
        if (stream_eof(stream)) break;
        in_step = true;
        const auto id = uint32_t(header), size = uint32_t(header >> 32);
        if (id == fourcc("RIFF")) mp_msg(MSGT_DEMUX, MSGL_V, "additional RIFF header...\n");
        // The rest of the last one may still come, unless its size is damaged.
        const avi_track* const track = priv.track_of(id);
        // With 1000 bytes of room and a stated 5000, the row gets 5000 if the track has had a
        // chunk that large, otherwise 1000.
        const int64_t length = track && size <= track->largest_chunk ? size : std::min<int64_t>(size, room());
        AVIINDEXENTRY row{id, 0, 0, uint32_t(length)};
        row.set_position(uint64_t(position - priv.offset_base));
        // A list is entered, not passed: 8 bytes of header and 4 of type. Other chunks are passed
        // with their padding, so a size of 5 moves on by 14. The stated size counts here, not the
        // cut one.
        position += AVI_CHUNK_HEADER + (is_list(id) ? 4 : int64_t(size) + size % 2);
        if (track) return row;
    }
    return {};
}

}  // namespace

bool go_to_avi_position(stream_t* stream, int64_t position) {
    // The distance comes from the stream's own position, so callers may have read any part of a
    // payload before.
    return stream_eof(stream) ? stream_seek(stream, position) : stream_skip(stream, position - stream_tell(stream));
}

bool add_avi_row(demuxer_t& demuxer, avi_priv_t& priv) {
    if (priv.index_is_whole && !follow_growth(demuxer)) return false;
    auto row = find_chunk(demuxer, priv, priv.unindexed);
    // The first search may have stopped at an old end. `unindexed` stands where it stopped, so the
    // second one continues there.
    if (!row && follow_growth(demuxer)) row = find_chunk(demuxer, priv, priv.unindexed);
    if (!row) {
        // A lost connection may come back.
        priv.index_is_whole = may_wait() && demuxer.stream->error.empty();
        if (priv.index_is_whole) {
            demuxer.duration = indexed_avi_length(demuxer, priv);
            // Set together with the duration: follow_growth() compares the new end with this to
            // tell whether the length is out of date.
            demuxer.measured_size = demuxer.stream->end_pos;
        }
        return false;
    }
    avi_chunk_head& head = priv.head;
    head.position = priv.position_of(*row);
    // Cleared first, so that the bytes of an earlier picture don't pass for those of a sound
    // chunk.
    head.size = 0;
    bool key = true;
    if (const auto& video = priv.track_of(row->ckid)->video) {
        const auto wanted = int(std::min<size_t>(row->dwChunkLength, head.bytes.size()));
        head.size = stream_read(demuxer.stream, head.bytes.data(), wanted);
        // An empty picture, or one that can't be read, is no key frame. Rows of sound keep the
        // flag.
        key = head.size && is_avi_key_frame(*video, {head.bytes.data(), size_t(head.size)});
    }
    if (key) row->dwFlags |= AVIIF_KEYFRAME;
    priv.index.push_back(*row);
    count_avi_row(priv, priv.index.size() - 1);
    return true;
}

void scan_avi(demuxer_t& demuxer, avi_priv_t& priv) {
    // At least 1, since it is divided by and `movi_end` may be unset.
    const int64_t size = std::max<int64_t>(demuxer.movi_end - demuxer.movi_start, 1);
    for (int shown = 0; add_avi_row(demuxer, priv);) {
        // The last chunk's stated size can carry `unindexed` past the end; the minimum keeps this
        // at 100.
        const auto percent = int(std::min(priv.unindexed - demuxer.movi_start, size) * 100 / size);
        if (percent == shown) continue;
        shown = percent;
        mp_msg(MSGT_HEADER, MSGL_STATUS, "Generating Index: %3d %%     \r", percent);
        tell_prefill(percent * 0.5);  // the screen shows twice as much
    }
    mp_msg(MSGT_HEADER, MSGL_INFO, "AVI: Generated index table for %d chunks!\n", int(priv.index.size()));
}

double indexed_avi_length(const demuxer_t& demuxer, const avi_priv_t& priv) {
    double picture = 0, sound = 0;
    for (const avi_track& track : priv.tracks) {
        double& end = track.video ? picture : sound;
        // Subtitle tracks have `video` set too and would otherwise count as picture.
        if (track.indexed_units && !track.subtitles) end = std::max(end, track.indexed_time() - demuxer.start_time);
    }
    // Sound may go on for a while behind the picture; much more comes of a wrong rate in its header.
    return sound > 2 * picture + 10 && picture > 1 ? picture : std::max(picture, sound);
}

// Counts the film's frames in samples spread evenly over the file and scales their time up to its
// size. If 32 MiB of samples hold 32 seconds, 3200 MiB make 3200 seconds. Needs a track with
// video, as the search result is used unchecked.
double estimate_avi_length(demuxer_t& demuxer, avi_priv_t& priv) {
    const bool local = is_local_file(demuxer.stream);
    const int looks = local ? 32 : 6;
    const int64_t size = demuxer.movi_end - demuxer.movi_start;
    const int64_t look_size = std::min<int64_t>(local ? 1 << 20 : 512 << 10, size / looks);
    const avi_track& film =
        *std::ranges::find_if(priv.tracks, [](const avi_track& track) { return bool(track.video); });
    int64_t bytes = 0, frames = 0;
    for (int look = 0; look < looks; look++) {
        int64_t position = demuxer.movi_start + size / looks * look;
        // A sample begins amid other bytes, so this chunk only finds the step. It is counted
        // neither in `bytes` nor in `frames`.
        if (!find_chunk(demuxer, priv, position, false)) break;
        const int64_t from = position;
        while (position - from < look_size) {
            const auto row = find_chunk(demuxer, priv, position);
            if (!row) break;
            frames += priv.track_of(row->ckid) == &film;
        }
        bytes += position - from;
    }
    return bytes ? (film.time_at(frames) - film.time_at(0)) * double(size) / double(bytes) : 0;
}
