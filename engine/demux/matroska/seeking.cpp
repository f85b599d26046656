// Seeking: by the cues, and where they are missing or wrong, by halving the file.
#include <algorithm>

#include "engine/demux/byte_window.h"
#include "engine/demux/matroska/matroska.h"

namespace mkv {

namespace {

constexpr double ROUNDING = 0.0005;
constexpr double SOUND_PREROLL = 0.1;  // decoders need some packets before theirs is right
constexpr double LONGEST_CUE = 10;     // seconds for which the last cue is good enough
constexpr double INTERLEAVING = 1;     // seconds by which sound usually comes later than its pictures, at most
constexpr double LONGEST_PAUSE = 5;    // seconds without sound that tell nothing about where it lies

// Looks for key frames of one track. A point is a frame's time and the position of its cluster.
struct key_search {
    stream_t* stream;
    mkv_priv_t& priv;
    mkv_track_entry_t& track;
    block_walker blocks{stream};

    std::optional<seek_point> next_key(int64_t limit, double latest = 1e300);
    std::optional<seek_point> first_in(int64_t from, int64_t limit);
    seek_point bisect(seek_point first, double target);
    seek_point last_from(seek_point point, double target);
    seek_point at_or_before(double target);
    std::optional<seek_point> after(seek_point before, double target);
    bool is_cluster(int64_t pos) { return blocks.find_cluster(pos, pos + 1); }
};

std::optional<seek_point> key_search::next_key(int64_t limit, double latest) {
    while (const auto block = blocks.next()) {
        if (block->cluster_pos >= limit) break;
        if (block->track != track.number) continue;
        const double time = priv.time_of(block->time);
        if (time > latest) break;
        if (block->key) return seek_point{time, block->cluster_pos};
    }
    return {};
}

std::optional<seek_point> key_search::first_in(int64_t from, int64_t limit) {
    const auto key = blocks.find_cluster(from, limit) ? next_key(limit) : std::nullopt;
    if (key) track.found_keys.add(*key);
    return key;
}

seek_point key_search::bisect(seek_point first, double target) {
    seek_point end{priv.duration, stream->end_pos};
    if (const auto known = track.found_keys.at_or_before(target);
        known && known->time <= target && known->pos > first.pos)
        first = *known;
    if (const auto known = track.found_keys.after(target); known && known->pos > first.pos) end = *known;
    return bisect_by_time(first, end, target, [&](int64_t from, int64_t limit) { return first_in(from, limit); });
}

// A cluster may have many.
seek_point key_search::last_from(seek_point point, double target) {
    if (is_cluster(point.pos))
        while (const auto key = next_key(NO_END, target + ROUNDING)) point = *key;
    return point;
}

seek_point key_search::at_or_before(double target) {
    seek_point first{0, priv.first_cluster};
    const auto cue = track.cues.at_or_before(target);
    if (cue && cue->time <= target + ROUNDING && is_cluster(cue->pos)) {
        first = *cue;
        if (target - cue->time < LONGEST_CUE || (track.type == TRACK_VIDEO && track.cues.after(target)))
            return track.type == TRACK_VIDEO ? first : last_from(first, target);
    }
    return last_from(bisect(first, target), target);
}

std::optional<seek_point> key_search::after(seek_point before, double target) {
    if (const auto cue = track.cues.after(target); cue && is_cluster(cue->pos)) return cue;
    if (is_cluster(before.pos))
        while (const auto key = next_key(NO_END))
            if (key->time > target) return key;
    return {};
}

// Where pictures are rare, writers put them far behind the sound of their time, at worst at the end of the file. The
// position to read from for both.
int64_t find_sound(key_search search, seek_point picture, double target) {
    if (search.is_cluster(picture.pos)) {
        while (const auto block = search.blocks.next()) {
            if (search.priv.time_of(block->time) > target + INTERLEAVING) break;
            if (block->track == search.track.number) return picture.pos;
        }
    }
    const seek_point sound = search.at_or_before(std::max(target - SOUND_PREROLL, 0.0));
    return sound.time > target - LONGEST_PAUSE ? std::min(sound.pos, picture.pos) : picture.pos;
}

void read_waiting_cues(stream_t* stream, mkv_priv_t& priv) {
    for (const int64_t pos : std::exchange(priv.unread_cues, {})) {
        if (!index_mode || !stream_seek(stream, pos)) continue;
        if (const auto cues = ebml_read_element(stream); cues && cues->id == ID_CUES)
            demux_mkv_read_cues(stream, priv, *cues);
    }
}

}  // namespace

void demux_mkv_seek(demuxer_t& demuxer, float x, float, int flags) {
    auto& priv = demuxer.priv.get<mkv_priv_t>();
    mkv_track_entry_t* const video = priv.track_of(demuxer.video);
    mkv_track_entry_t* const sound = priv.track_of(demuxer.audio);
    mkv_track_entry_t* const leading = video ? video : sound;
    if (follow_growth(demuxer)) {
        const double end = priv.time_of(last_block_time(demuxer.stream).value_or(0));
        demuxer.duration = priv.duration = std::max(end, priv.duration);
        demuxer.measured_size = demuxer.stream->end_pos;
    }
    const double target = seek_target(demuxer, x, flags, priv.last_time);
    seek_point point{0, priv.first_cluster};
    int64_t from = point.pos;
    if (leading && target > 0) {
        read_waiting_cues(demuxer.stream, priv);
        key_search search{demuxer.stream, priv, *leading};
        point = search.at_or_before(video ? target : std::max(target - SOUND_PREROLL, 0.0));
        const bool steps_forward = video && x > 0 && !(flags & (SEEK_ABSOLUTE | SEEK_BACKWARD));
        if (steps_forward && point.time < target - ROUNDING) point = search.after(point, target).value_or(point);
        from = video && sound ? find_sound({demuxer.stream, priv, *sound}, point, target) : point.pos;
    }
    for (mkv_track_entry_t& track : priv.tracks) restart_track(track);
    priv.last_time = priv.skip_to_time = point.time;
    priv.video_skips_to_key = priv.audio_skips_to_key = point.time > 0;
    priv.blocks.find_cluster(from);
}

}  // namespace mkv
