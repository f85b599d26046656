// Length and seeking, by the time stamps that are found here and there in the stream.
#include <cmath>
#include <utility>

#include "engine/base/abort_flag.h"
#include "engine/demux/byte_window.h"
#include "engine/demux/mpeg/multiplex.h"
#include "engine/stream/cache.h"

namespace mpeg {

namespace {

constexpr int64_t FIRST_TAIL = 128 << 10, LONGEST_TAIL = 32 << 20;  // bytes at the end that may hold the last times
constexpr int64_t LONGEST_WITHOUT_TIME = 8 << 20;
constexpr int64_t CHECKED_FROM = 64 << 10;  // smaller files are not looked into for jumps of their times
constexpr int64_t RATE_SAMPLE = 512 << 10, RATE_SAMPLES = 8;
constexpr int64_t WALKED = 64 << 10;      // so little is read through rather than jumped in
constexpr double USUAL_RATE = 2324 * 75;  // bytes a second of a Video CD
constexpr double SLACK = 0.5;             // seconds that a guessed place may be too early
constexpr double PREROLL = 0.2;           // sound decoders need some frames before theirs is right
constexpr double ROUNDING = 0.004;        // times come as floats
constexpr double REORDERING = 1;
constexpr double SHORTEST_LEAP = 60;       // seconds; shorter ones may be a film's own
constexpr int64_t LONGEST_WAY = 64 << 20;  // bytes to read through for a key frame that lies far before the wanted time
constexpr int MOST_GATHERED = 2000;        // packets in a queue on the way from a key frame to the wanted time

void drop_first(demux_stream_t& ds, int count) {
    for (; count > 0; count--) {
        ds.packs--;
        ds.bytes -= ds.queue.front()->len;
        ds.queue.pop_front();
    }
}

}  // namespace

// Of the leading track.
std::optional<double> multiplex::first_time_in(int64_t from, int64_t limit) {
    jump(from);
    for (piece next; tell() < std::min(limit, from + LONGEST_WITHOUT_TIME) && may_wait();) {
        const found result = read_piece(next);
        if (result == found::end) break;
        if (result == found::piece && next.of == leader_ && next.pts)
            return seconds_of(next.dts.value_or(*next.pts)) + leader_->shift;
    }
    return {};
}

// When the last picture or sound of the program is over; MP_NOPTS_VALUE when the end of the file doesn't tell.
double multiplex::end_time() {
    struct ending {
        double pts = MP_NOPTS_VALUE;
        std::vector<uint8_t> bytes;  // that have come since the last time stamp
        double seconds_a_byte = 0;   // of those before
    };
    for (int64_t tail = FIRST_TAIL; tail <= LONGEST_TAIL; tail *= 4) {
        std::map<track*, ending> endings;
        const int64_t from = std::max(demuxer_.movi_end - tail, demuxer_.movi_start);
        jump(from);
        piece next;
        for (found result; tell() < demuxer_.movi_end + tail && (result = read_piece(next)) != found::end;) {
            if (!may_wait()) return MP_NOPTS_VALUE;
            if (result != found::piece || next.of->program != leader_->program || !next.of->smallest_step) continue;
            ending& last = endings[next.of];
            if (next.pts) {
                const double pts = seconds_of(*next.pts) + next.of->shift;
                if (last.pts != MP_NOPTS_VALUE && !last.bytes.empty())
                    last.seconds_a_byte = (pts - last.pts) / double(last.bytes.size());
                last.pts = pts > last.pts - REORDERING ? std::max(last.pts, pts) : pts;
                last.bytes.clear();
            }
            if (next.of->kind() == es_kind::audio)
                last.bytes.insert(last.bytes.end(), next.bytes.begin(), next.bytes.end());
        }
        const double leading = endings[leader_].pts;
        if (leading == MP_NOPTS_VALUE && from > demuxer_.movi_start) continue;
        double end = leading;
        for (const auto& [track, last] : endings) {
            if (last.pts == MP_NOPTS_VALUE || last.pts > leading + 30) continue;
            double lasts = audio_seconds(track->type, last.bytes);
            if (!lasts) lasts = last.seconds_a_byte * double(last.bytes.size());
            end = std::max(end, last.pts + std::min(lasts > 0 ? lasts : track->smallest_step, 2.0));
        }
        return end;
    }
    return MP_NOPTS_VALUE;
}

// By the rate at some places, for times that jump.
double multiplex::sampled_length() {
    const int64_t size = demuxer_.movi_end - demuxer_.movi_start;
    const int64_t stride = std::max(size / RATE_SAMPLES, RATE_SAMPLE);
    double seconds = 0, bytes = 0;
    for (int64_t from = demuxer_.movi_start; from < demuxer_.movi_end; from += stride) {
        std::optional<double> before = first_time_in(from, demuxer_.movi_end);
        for (int64_t counted = tell(); before && tell() < from + RATE_SAMPLE;) {
            piece next;
            const found result = read_piece(next);
            if (result == found::end) break;
            if (result != found::piece || next.of != leader_ || !next.pts) continue;
            const double time = seconds_of(next.dts.value_or(*next.pts)) + leader_->shift;
            if (std::abs(time - *before) < 2) {
                seconds += time - *before;
                bytes += double(tell() - counted);
            }
            before = time;
            counted = tell();
        }
    }
    return double(size) * (seconds > 0 && bytes > 0 ? seconds / bytes : 1 / USUAL_RATE);
}

// What was appended to another recording, or follows what somebody has cut out, begins minutes or hours later. Then
// much of the time passes within a few bytes. Leaps that would hardly be seen on the seek bar aren't worth the looks.
bool multiplex::has_leap() {
    const auto& points = places_.points();
    const double much = std::max(demuxer_.duration / 30, SHORTEST_LEAP);
    for (size_t i = 1; i < points.size(); i++)
        if (find_jump(points[i - 1], points[i], much)) return true;
    return false;
}

void multiplex::find_length() {
    for (const demux_stream_t* ds : {demuxer_.audio, demuxer_.video})
        if (track* played = selected(*ds); played && played->first_pts != MP_NOPTS_VALUE) leader_ = played;
    for (const auto& track : tracks_)
        if (!leader_ && track->sh && track->first_pts != MP_NOPTS_VALUE) leader_ = track.get();
    const int64_t size = demuxer_.movi_end - demuxer_.movi_start;
    if (size <= 0) return;
    demuxer_.ends_with_file = is_local_file(demuxer_.stream) && demuxer_.movi_end == demuxer_.stream->end_pos;
    places_.add({demuxer_.start_time, demuxer_.movi_start});
    double latest = demuxer_.start_time;
    bool rising = true;
    // The first or the last of several recordings may be much shorter than the rest.
    for (const int part : {1, 2, 4, 8, 12, 14, 15}) {
        if (size <= CHECKED_FROM || demuxer_.stream->keeps_head) break;  // over a network each look costs a request
        const int64_t place = demuxer_.movi_start + size / 16 * part;
        const auto time = first_time_in(place, demuxer_.movi_end);
        if (!time) continue;
        rising &= *time > latest - REORDERING;
        if (*time > latest) places_.add({*time, place});
        latest = *time;
    }
    const stream_glance glance(*demuxer_.stream);
    double end = end_time();
    if (glance.went_unanswered()) end = demuxer_.start_time + sampled_length();  // by the rate of what is there
    if (rising && end > std::max(latest, demuxer_.start_time)) {
        demuxer_.duration = end - demuxer_.start_time;
        places_.add({end, demuxer_.movi_end});
        if (demuxer_.stream->keeps_head || !has_leap()) return;
    }
    demuxer_.joined = true;
    if (!demuxer_.stream->keeps_head && !glance.went_unanswered() && size > CHECKED_FROM && find_recordings()) {
        end = end_time();
        demuxer_.duration = std::max(end, places_.points().back().time) - demuxer_.start_time;
        places_.add({end, demuxer_.movi_end});
        return;
    }
    times_ = times::jumping;
    demuxer_.duration = sampled_length();
}

void multiplex::measure_growth() {
    if (!demuxer_.ends_with_file) return;
    const bool has_grown = follow_growth(demuxer_);
    window_.forget();
    if (!has_grown) return;
    const double known = demuxer_.start_time + demuxer_.duration, end = end_time();
    const auto between = first_time_in((demuxer_.measured_size + demuxer_.movi_end) / 2, demuxer_.movi_end);
    // Where the clock began anew the end doesn't tell the length.
    if (end <= known || (between && *between < known - REORDERING)) return;
    demuxer_.duration = end - demuxer_.start_time;
    demuxer_.measured_size = demuxer_.stream->end_pos;
    places_.add({end, demuxer_.movi_end});
}

double multiplex::untimed_length() {
    const auto* sh = static_cast<const sh_video_t*>(demuxer_.video->sh);
    return double(demuxer_.movi_end - demuxer_.movi_start) / (sh && sh->i_bps ? sh->i_bps : USUAL_RATE);
}

seek_point multiplex::untimed_place(double time) {
    const double size = double(demuxer_.movi_end - demuxer_.movi_start), played = now_ - restarted_.time;
    double rate =
        now_ != MP_NOPTS_VALUE && played > 1 ? double(demuxer_.filepos - restarted_.pos) / played : USUAL_RATE;
    if (demuxer_.duration > 0) rate = size / demuxer_.duration;
    return {time, demuxer_.movi_start + int64_t(std::clamp((time - demuxer_.start_time) * rate, 0.0, 1e18))};
}

seek_point multiplex::place_before(double time) {
    if (time <= demuxer_.start_time) return {demuxer_.start_time, demuxer_.movi_start};
    if (times_ != times::steady || demuxer_.duration <= 0) return untimed_place(time);
    const seek_point first = *places_.at_or_before(time);
    const seek_point end = places_.after(time).value_or(places_.points().back());
    // Each look may cost a request, so the search stops as soon as it is near.
    bool near = time - first.time < SLACK;
    int64_t reached = first.pos;
    return bisect_by_time(first, end, time, [&](int64_t from, int64_t limit) -> std::optional<seek_point> {
        if (near || limit - reached < WALKED) return {};
        from = std::max(from, reached + 1);
        expect_time(time, from);
        const auto found = first_time_in(from, limit);
        if (!found) return {};
        if (*found > first.time && *found < end.time) places_.add({*found, from});
        if (*found <= time) {
            reached = from;
            near = time - *found < SLACK;
        }
        return seek_point{*found, from};
    });
}

void multiplex::restart_at(seek_point place) {
    const bool at_start = place.pos <= demuxer_.movi_start;
    demux_flush(&demuxer_);
    jump(place.pos);
    forget_units();
    restarted_ = place;
    demuxer_.filepos = place.pos;
    expect_time(place.time, place.pos);
    joined_shift_ = at_start ? std::optional(0.0) : std::nullopt;
    sound_was_cut_ = !at_start;
}

// Leaves in the queues what begins with the last key frame up to `target`, or else the first that is `later_than`.
// False when there was none. When it may be `far`, what lies before it isn't kept.
bool multiplex::read_up_to(double target, double later_than, bool far) {
    demux_stream_t &audio = *demuxer_.audio, &leading = demuxer_.video->sh ? *demuxer_.video : audio;
    std::optional<double> key;
    int looked_at = 0;
    while (std::max(leading.packs, audio.packs) < MOST_GATHERED && (looked_at < leading.packs || read_on())) {
        if (looked_at == leading.packs) continue;
        const double pts = leading.queue[looked_at]->pts;
        if (pts > target && (!key || *key > later_than)) break;
        if (!key && far && !(leading.queue[looked_at]->flags & DP_FLAG_KEY)) {  // nobody can decode it
            drop_first(leading, 1);
            if (&leading != &audio && pts != MP_NOPTS_VALUE) ds_drop_before(&audio, pts - PREROLL);
            continue;
        }
        if (pts != MP_NOPTS_VALUE && leading.queue[looked_at]->flags & DP_FLAG_KEY) {
            key = pts;
            drop_first(leading, std::exchange(looked_at, 0));
            if (&leading != &audio) ds_drop_before(&audio, pts - PREROLL);
        }
        looked_at++;
    }
    return key.has_value();
}

void multiplex::seek_to(double target, double later_than) {
    const bool picture = demuxer_.video->sh;
    if (!picture) target -= PREROLL;
    for (const double back : {picture ? 0.5 : 0.0, 2.5, 11.0, 40.0, 160.0, 640.0}) {
        const seek_point place = place_before(target - back);
        const bool far = back > 40;
        if (far && (!is_local_file(demuxer_.stream) || place_before(target).pos - place.pos > LONGEST_WAY)) break;
        restart_at(place);
        const bool at_start = place.pos <= demuxer_.movi_start;
        if (at_start && target <= demuxer_.start_time + ROUNDING) return;
        if (read_up_to(target, later_than, far && !at_start)) {
            // The sound that is left may begin within a frame.
            track* const sound = selected(*demuxer_.audio);
            auto packets = std::exchange(demuxer_.audio->queue, {});
            ds_free_packs(demuxer_.audio);
            sound_was_cut_ = true;
            const double shift = std::exchange(demuxer_.audio->time_shift, 0);  // they have it
            for (demux_packet_ptr& packet : packets) add_sound(*sound, std::move(packet));
            demuxer_.audio->time_shift = shift;
            return;
        }
        if (at_start) return;
    }
    restart_at(place_before(target));  // a stream without key frames mends its picture as it goes
}

void multiplex::seek(demuxer_t& demuxer, float x, float, int flags) {
    auto& self = demuxer.priv.get<multiplex>();
    if (!(demuxer.stream->flags & MP_STREAM_SEEK_BW)) return;
    if (self.times_ == times::steady) self.measure_growth();
    const double target = seek_target(demuxer, x, flags, self.now_);
    const bool forward = !(flags & (SEEK_ABSOLUTE | SEEK_BACKWARD)) && x > 0;
    self.seek_to(target + ROUNDING, forward ? self.now_ : MP_NOPTS_VALUE);
    self.now_ = target;
}

}  // namespace mpeg
