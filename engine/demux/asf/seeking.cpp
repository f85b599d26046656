// Finding a time: by the index behind the packets, else by the packets' own times.
#include "engine/demux/asf/asf.h"

namespace {

constexpr double PREROLL = 0.4;  // seconds: a block of sound may begin in the one before
constexpr int64_t TAIL = 1 << 20;

int64_t packet_at_or_after(const demuxer_t& demuxer, const asf_priv_t& priv, int64_t position) {
    const int64_t size = priv.packet_size;
    return demuxer.movi_start + (std::max<int64_t>(position - demuxer.movi_start, 0) + size - 1) / size * size;
}

// Each row tells for a moment the packet in which the last key frame before it begins.
void read_simple_index(const demuxer_t& demuxer, const asf_priv_t& priv, byte_reader object, key_index& index) {
    object.skip(16);  // the file's name
    const double interval = double(object.le64()) / 1e7;
    object.skip(4);
    const uint32_t promised = object.le32();
    for (size_t row = 0, rows = object.capped_count(promised, 6); row < rows && interval > 0; row++) {
        const int64_t position = demuxer.movi_start + int64_t(object.le32()) * priv.packet_size;
        object.skip(2);
        if (position < demuxer.movi_end) index.add({double(row) * interval - priv.preroll, position});
    }
}

// One for each picture track, in their order.
void read_indexes(demuxer_t& demuxer, asf_priv_t& priv) {
    constexpr int64_t LARGEST = 16 << 20;
    priv.index_was_read = true;
    if (index_mode == 0 || index_mode == 2 || !stream_seek(demuxer.stream, demuxer.movi_end)) return;
    const auto tail = read_block(demuxer.stream, std::min(demuxer.stream->end_pos - demuxer.movi_end, LARGEST));
    if (!tail) return;
    const std::vector<byte_reader> objects = asf_objects(*tail, asf_simple_index_guid);
    auto object = objects.begin();
    for (auto& [number, track] : priv.tracks)
        if (track.video && object != objects.end()) read_simple_index(demuxer, priv, *object++, track.index);
}

// The first place in this range where a decoder of the stream can begin.
std::optional<seek_point> find_entry(demuxer_t& demuxer, asf_priv_t& priv, int stream, int64_t from, int64_t limit) {
    const asf_track& track = priv.tracks.at(stream);
    dvr_ms_clock clock;
    for (int64_t at = packet_at_or_after(demuxer, priv, from); at < limit && read_asf_packet(demuxer, priv, at);
         at += priv.packet_size) {
        for (asf_payload& payload : priv.payloads) {
            if (payload.stream != stream) continue;
            if (priv.dvr_ms) track.video ? clock.stamp_video(track, payload) : clock.stamp_audio(track, payload);
            if (!payload.offset && (payload.key || track.audio) && payload.time != MP_NOPTS_VALUE)
                return seek_point{payload.time, at};
        }
    }
    return {};
}

seek_point find_packet(demuxer_t& demuxer, asf_priv_t& priv, int stream, double time) {
    seek_point first{demuxer.start_time, demuxer.movi_start};
    if (time <= first.time) return first;
    const point_finder find = [&](int64_t from, int64_t limit) {
        return find_entry(demuxer, priv, stream, from, limit);
    };
    const asf_track& track = priv.tracks.at(stream);
    if (track.video && !priv.index_was_read) read_indexes(demuxer, priv);
    seek_point end{demuxer.start_time + demuxer.duration, demuxer.movi_end};
    // Writers round the moments of their rows either way, so the packet has the last word.
    if (track.index.after(time - 1) && !priv.dvr_ms) {
        for (const double moment : {time + 1, time, time - 1}) {
            const int64_t position = track.index.at_or_before(moment)->pos;
            const auto entry = find(position, position + 1);
            if (entry && entry->time <= time + 0.0005) {
                // Between two rows there may be later ones, but to look for them costs a server more than it saves.
                if (moment > time || !is_local_file(demuxer.stream)) return *entry;
                first = *entry;
                break;
            }
            if (entry) end = *entry;
        }
    }
    return bisect_by_time(first, end, time, find);
}

// The sound that belongs to a picture may lie seconds before it. A server isn't asked for so much more.
int64_t find_its_sound(demuxer_t& demuxer, asf_priv_t& priv, int stream, seek_point picture) {
    constexpr int64_t FARTHEST = 4 << 20;
    constexpr double UNHEARD = 0.05;
    if (!is_local_file(demuxer.stream) || priv.dvr_ms) return picture.pos;
    const point_finder find = [&](int64_t from, int64_t limit) {
        return find_entry(demuxer, priv, stream, from, limit);
    };
    const auto next = find(picture.pos, picture.pos + FARTHEST);
    if (next && next->time <= picture.time + UNHEARD) return picture.pos;
    const seek_point first{demuxer.start_time, std::max(picture.pos - FARTHEST, demuxer.movi_start)};
    const int64_t found = bisect_by_time(first, picture, picture.time, find).pos;
    return found == first.pos && found > demuxer.movi_start ? picture.pos : found;
}

}  // namespace

void demux_seek_asf(demuxer_t& demuxer, float x, float, int flags) {
    auto& priv = demuxer.priv.get<asf_priv_t>();
    if (follow_growth(demuxer)) {
        demuxer.duration = std::max(last_asf_time(demuxer, priv) - demuxer.start_time, demuxer.duration);
        demuxer.measured_size = demuxer.stream->end_pos;
    }
    const double time = priv.last_time = seek_target(demuxer, x, flags, priv.last_time);
    for (auto& [number, track] : priv.tracks) track.first_packet = 0;
    if (demuxer.video->sh) {
        const seek_point picture = find_packet(demuxer, priv, demuxer.video->id, time);
        priv.tracks.at(demuxer.video->id).first_packet = priv.next_packet = picture.pos;
        if (demuxer.audio->sh) priv.next_packet = find_its_sound(demuxer, priv, demuxer.audio->id, picture);
    } else if (demuxer.audio->sh) {
        priv.next_packet = find_packet(demuxer, priv, demuxer.audio->id, time - PREROLL).pos;
    }
    priv.clock = {};
    for (auto& [number, track] : priv.tracks)
        track.awaits_key = std::max(priv.next_packet, track.first_packet) > demuxer.movi_start;
}

double last_asf_time(demuxer_t& demuxer, asf_priv_t& priv) {
    struct ending {
        double last = MP_NOPTS_VALUE, step = 0;
    };
    for (int64_t look = 8 * int64_t(priv.packet_size); look < 8 * (TAIL + priv.packet_size); look *= 8) {
        std::map<int, ending> endings;
        for (int64_t at = packet_at_or_after(demuxer, priv, demuxer.movi_end - look);
             read_asf_packet(demuxer, priv, at); at += priv.packet_size) {
            for (const asf_payload& payload : priv.payloads) {
                if (!priv.tracks.contains(payload.stream) || payload.time == MP_NOPTS_VALUE) continue;
                ending& end = endings[payload.stream];
                if (payload.time > end.last) end = {payload.time, payload.time - end.last};
            }
        }
        double time = 0;
        for (const auto& [stream, end] : endings) time = std::max(time, end.last + (end.step < 1 ? end.step : 0));
        if (time) return time;
    }
    return 0;
}
