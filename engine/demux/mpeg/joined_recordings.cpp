// Files that were put together from several recordings, each with times of its own: finds out where one ends, and what
// makes a single film of their times.
#include <cmath>
#include <numeric>
#include <utility>

#include "engine/base/abort_flag.h"
#include "engine/demux/mpeg/multiplex.h"

namespace mpeg {

namespace {

constexpr int LOOKS = 64;  // a recording that is a smaller part of the file may be missed
constexpr size_t MOST_RECORDINGS = 1000;
constexpr int64_t WALKED = 64 << 10;          // so little is read through rather than jumped in
constexpr double REORDERING = 1;              // seconds by which times may go back within a recording
constexpr double SHORTEST_LEAP = 60;          // seconds; shorter ones may be a recording's own
constexpr int64_t LONGEST_OVERLAP = 8 << 20;  // bytes until all tracks of the next recording have come

}  // namespace

// Narrows it down to a few bytes; nothing where the times only seem to jump.
std::optional<std::pair<seek_point, seek_point>> multiplex::find_jump(seek_point first, seek_point last, double much) {
    const auto jumps = [&] { return last.time < first.time - REORDERING || last.time - first.time > much; };
    while (jumps() && may_wait()) {
        if (last.pos - first.pos < WALKED) return std::pair(first, last);
        const int64_t middle = std::midpoint(first.pos, last.pos);
        const double time = first_time_in(middle, last.pos).value_or(last.time);
        const bool is_behind =
            last.time < first.time ? time < first.time - REORDERING : time - first.time > last.time - time;
        (is_behind ? last : first) = {time, middle};
    }
    return {};
}

// Reads through the jump, and gives the times of the next recording their place behind those of the last one. Answers
// where and when that begins.
std::optional<seek_point> multiplex::add_recording(seek_point before, seek_point behind) {
    struct joint {
        double end = MP_NOPTS_VALUE, start = MP_NOPTS_VALUE;
    };
    std::map<const track*, joint> joints;
    std::optional<recording> added;
    const auto is_complete = [&] {
        const auto has_started = [](const auto& entry) { return entry.second.start != MP_NOPTS_VALUE; };
        return added && std::ranges::all_of(joints, has_started);
    };
    jump(std::max(before.pos - 4 * WALKED, recordings_.back().pos));  // by the joint all tracks have told their times
    for (piece next; !is_complete() && tell() < behind.pos + LONGEST_OVERLAP && may_wait();) {
        const found result = read_piece(next);
        if (result == found::end) break;
        if (result != found::piece || !next.pts || !next.of->smallest_step || next.of->program != leader_->program)
            continue;
        const int64_t ticks = next.dts.value_or(*next.pts);
        const double time = seconds_of(ticks) + next.of->shift;
        joint& joint = joints[next.of];
        if (!added && joint.end != MP_NOPTS_VALUE && std::abs(time - behind.time) < std::abs(time - joint.end))
            added = {piece_pos_, 0, *last_ticks_};
        if (!added)
            joint.end = time + next.of->smallest_step;
        else if (joint.start == MP_NOPTS_VALUE)
            joint.start = time;
    }
    // Sound tells its times more often than pictures do.
    const track* exact = nullptr;
    for (const auto& [track, joint] : joints)
        if (joint.end != MP_NOPTS_VALUE && joint.start != MP_NOPTS_VALUE &&
            (!exact || track->smallest_step < exact->smallest_step))
            exact = track;
    if (!added || !exact) return {};
    added->offset = recordings_.back().offset + joints[exact].end - joints[exact].start;
    recordings_.push_back(*added);
    return seek_point{joints[exact].end, added->pos};
}

// Makes `places_` of them. False when the times don't become those of one film.
bool multiplex::find_recordings() {
    const int64_t size = demuxer_.movi_end - demuxer_.movi_start;
    seek_point before{demuxer_.start_time, demuxer_.movi_start};
    places_ = {};
    places_.add(before);
    for (int look = 1; look <= LOOKS; look++) {
        const int64_t place = look < LOOKS ? demuxer_.movi_start + size / LOOKS * look : demuxer_.movi_end - WALKED;
        if (place <= before.pos) continue;
        std::optional<double> time = first_time_in(place, demuxer_.movi_end);
        while (time) {
            const auto jump = find_jump(before, {*time, place}, SHORTEST_LEAP);
            if (!jump) break;
            const auto next =
                recordings_.size() < MOST_RECORDINGS ? add_recording(jump->first, jump->second) : std::nullopt;
            if (!next) {
                recordings_.resize(1);
                return false;
            }
            before = *next;
            places_.add(before);
            time = first_time_in(place, demuxer_.movi_end);
        }
        if (time) places_.add(before = {*time, place});
    }
    return recordings_.size() > 1;
}

}  // namespace mpeg
