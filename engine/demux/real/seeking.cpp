// Key frames of a RealMedia file: from its index, which is read at the first seek, or by walking over packets.
#include <utility>

#include "engine/base/abort_flag.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/real/real.h"

namespace {

constexpr size_t INDEX_HEAD_SIZE = 20, INDEX_ROW_SIZE = 14;
// The count of rows comes from the file; this bounds what a wrong one can make read_index_rows()
// collect, at 4194304 rows.
constexpr size_t MOST_ROWS = 4 << 20;

// Gathers into a list of its own, so that a chunk without one usable row leaves the track's keys
// as they were. A row is kept when it doesn't point before the first packet and both its time and
// its position exceed those of the last one kept, so the list is in order by either.
void read_index_rows(byte_window& window, real_track& track, size_t rows) {
    key_index keys;
    for (rows = std::min(rows, MOST_ROWS); rows && may_wait(); rows--) {
        byte_reader row = window.read(INDEX_ROW_SIZE);
        row.skip(2);
        // Braces evaluate from left to right: the time first, then the position, as they stand in
        // the row.
        const seek_point key{row.be32() * 0.001, row.be32()};
        if (row.failed()) break;
        const auto& known = keys.points();
        if (key.pos >= track.first_packet &&
            (known.empty() || (key.time > known.back().time && key.pos > known.back().pos)))
            keys.add(key);
    }
    if (keys.points().empty()) return;
    track.keys = std::move(keys);
    if (!mp_msg_test(MSGT_DEMUX, MSGL_V)) return;
    mp_msg(MSGT_DEMUX, MSGL_V, "Index table for stream %d\n", track.number);
    for (int i = 0; const seek_point& key : track.keys.points())
        mp_msg(MSGT_DEMUX, MSGL_V, "i: %d, pos: %d, timestamp: %u\n", i++, int(key.pos),
               unsigned(key.time * 1000 + 0.5));
}

void parse_index_chunk(real_demux_state_t& state) {
    // Cleared before the reading: whatever comes of it, later seeks don't try again.
    int64_t offset = std::exchange(state.index_chunk_offset, 0);
    if (index_mode == 0 || index_mode == 2) return;
    while (offset && may_wait()) {
        state.window.seek(offset);
        byte_reader head = state.window.read(INDEX_HEAD_SIZE);
        if (head.le32() != fourcc("INDX"))
            return mp_msg(MSGT_DEMUX, MSGL_WARN, "Something went wrong, no index chunk found on given address (%d)\n",
                          int(offset));
        mp_msg(MSGT_DEMUX, MSGL_V, "Reading index table from index chunk (%d)\n", int(offset));
        // The argument also moves `head` past the size; without it the version would be read from
        // the wrong bytes.
        mp_msg(MSGT_DEMUX, MSGL_V, "size: %u bytes\n", head.be32());  // often wrong
        if (const int version = head.be16())
            return mp_msg(MSGT_DEMUX, MSGL_WARN,
                          "Hmm, index table with unknown version (%d), please report it to Tovarin developers!\n",
                          version);
        const uint32_t rows = head.be32();
        const int number = head.be16();
        const int64_t next = head.be32();
        mp_msg(MSGT_DEMUX, MSGL_V, "entries: %u\nstream_id: %d\nnext_header_pos: %d\n", rows, number, int(next));
        const auto track = state.tracks.find(number);
        if (track != state.tracks.end()) read_index_rows(state.window, track->second, rows);
        // Chunks are followed only forwards, so a chain that points back at itself ends.
        offset = next >= state.window.tell() ? next : 0;
    }
}

// Notes the track's keys behind the last known one, until its packets pass `time`. The latest time that it saw.
double add_index_segment(real_demux_state_t& state, real_track& track, double time) {
    const auto& known = track.keys.points();
    // Whatever lies before the last known key counts as known, so a key must not be added behind a
    // gap.
    state.window.seek(known.empty() ? track.first_packet : known.back().pos);
    double latest = 0;
    while (const auto head = find_real_packet(state)) {
        if (head->stream == track.number) {
            note_real_key(track, *head);
            latest = std::max(latest, head->time());
            if (latest > time) break;
        }
        state.window.skip(int64_t(head->size));
    }
    return latest;
}

bool is_there(real_demux_state_t& state, const real_track& track, const seek_point& key) {
    state.window.seek(key.pos);
    byte_reader head(state.window.peek(6));
    // Packet version, length and track number, in this order: && stops at the first that doesn't
    // fit, and each be16() reads the next field.
    return head.be16() <= 1 && head.be16() && head.be16() == track.number && !head.failed();
}

// Is so much unknown before that time that a few requests to a server cost less than walking there?
bool is_far(const demuxer_t& demuxer, const real_track& track, double time) {
    constexpr double WALKED = 1 << 20;  // bytes
    const auto& known = track.keys.points();
    const double unknown = time - (known.empty() ? demuxer.start_time : known.back().time);
    // Multiplied out, so that a duration of 0 divides nothing. In a file of 100,000,000 bytes and
    // 1000 s, a time is far from about 10.5 unknown seconds on.
    return unknown * double(demuxer.stream->end_pos) > WALKED * demuxer.duration;
}

seek_point search_key_on_server(const demuxer_t& demuxer, const real_track& track, double time) {
    auto& state = demuxer.priv.get<real_demux_state_t>();
    // Finds the track's first key from `from` on that begins before `limit`. It isn't added to
    // track.keys, or add_index_segment() would take the stretch before it for known.
    const auto key_behind = [&](int64_t from, int64_t limit) -> std::optional<seek_point> {
        state.window.seek(from);
        for (auto head = find_real_packet(state, false); head && head->pos < limit; head = find_real_packet(state)) {
            if (head->stream == track.number && (head->key || track.begins_anywhere()))
                return seek_point{head->time(), head->pos};
            state.window.skip(int64_t(head->size));
        }
        return {};
    };
    const auto known = track.keys.at_or_before(time);
    return bisect_by_time(known && known->time <= time ? *known : seek_point{0, track.first_packet},
                          {demuxer.start_time + demuxer.duration, demuxer.stream->end_pos}, time, key_behind);
}

}  // namespace

// The index comes first. Where no known key lies behind `time`, a nearer one than the last known
// may exist, and it is found by bisecting on a server or by walking on from the last known one.
seek_point real_key_before(const demuxer_t& demuxer, real_track& track, double time) {
    auto& state = demuxer.priv.get<real_demux_state_t>();
    parse_index_chunk(state);
    if (const auto key = track.keys.at_or_before(time); key && !is_there(state, track, *key))
        track.keys = {};  // the index of a file that has been edited since
    if (!track.keys.after(time)) {
        if (!state.multirate && !is_local_file(demuxer.stream) && is_far(demuxer, track, time))
            return search_key_on_server(demuxer, track, time);
        add_index_segment(state, track, time);
    }
    const auto key = track.keys.at_or_before(time);
    // A key up to a millisecond late is accepted, as times in the file are whole milliseconds.
    // Without one, playing starts at the first packet, with time 0.
    return key && key->time <= time + 0.001 ? *key : seek_point{0, track.first_packet};
}

double last_real_time(real_demux_state_t& state) {
    // A timestamp of 32 bits ends below 4,295,000 s, so 1e9 is never passed: the walk goes on to
    // the last packet and notes the first track's keys on its way.
    return state.tracks.empty() ? 0 : add_index_segment(state, state.tracks.begin()->second, 1e9);
}

void demux_seek_real(demuxer_t& demuxer, float x, float, int flags) {
    auto& state = demuxer.priv.get<real_demux_state_t>();
    double time = seek_target(demuxer, x, flags, state.last_time);
    real_track *audio = state.track_of(demuxer.audio), *video = state.track_of(demuxer.video);
    if (video) {
        const seek_point key = real_key_before(demuxer, *video, time);
        restart_real_track(*video, key.pos);
        // Asked for 12 s with a picture key at 10.5, the sound and last_time go by 10.5 as well.
        time = key.time;
    }
    // By its own key: the block of sound that belongs to a picture may begin seconds before it.
    if (audio) restart_real_track(*audio, real_key_before(demuxer, *audio, time).pos);
    state.last_time = time;
}
