#include "engine/demux/seek_points.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/base/abort_flag.h"

namespace {

// A seek to a key frame's own time must find it, though the time came as a float.
double with_rounding(double time) {
    return time + 0.0005;
}

}  // namespace

double seek_target(const demuxer_t& demuxer, float x, int flags, double now) {
    const double start = demuxer.start_time == MP_NOPTS_VALUE ? 0 : demuxer.start_time;
    double target = flags & SEEK_ABSOLUTE || now == MP_NOPTS_VALUE ? start : now;
    if (std::isfinite(x)) target += flags & SEEK_FACTOR ? x * demuxer.duration : x;
    if (demuxer.duration > 0) target = std::min(target, start + demuxer.duration);
    return std::max(target, start);
}

int percent_by_time(const demuxer_t& demuxer, double now, int& percent) {
    if (demuxer.duration <= 0) return DEMUXER_CTRL_DONTKNOW;
    percent = int(std::clamp((now - demuxer.start_time) / demuxer.duration, 0.0, 1.0) * 100);
    return DEMUXER_CTRL_OK;
}

void key_index::add(seek_point point) {
    if (!std::isfinite(point.time)) return;
    is_sorted_ &= points_.empty() || point.time > points_.back().time;
    points_.push_back(point);
}

const std::vector<seek_point>& key_index::points() const {
    if (!std::exchange(is_sorted_, true)) {
        std::ranges::stable_sort(points_, {}, &seek_point::time);
        const auto same_time = [](const seek_point& a, const seek_point& b) { return a.time == b.time; };
        points_.erase(std::unique(points_.begin(), points_.end(), same_time), points_.end());
    }
    return points_;
}

std::optional<seek_point> key_index::at_or_before(double time) const {
    if (points().empty()) return {};
    const auto later = std::ranges::upper_bound(points(), with_rounding(time), {}, &seek_point::time);
    return later == points().begin() ? *later : later[-1];
}

std::optional<seek_point> key_index::after(double time) const {
    const auto later = std::ranges::upper_bound(points(), with_rounding(time), {}, &seek_point::time);
    if (later == points().end()) return {};
    return *later;
}

seek_point bisect_by_time(seek_point first, seek_point end, double target, const point_finder& find) {
    constexpr int64_t WALKED = 16 << 10;  // so little is read through rather than jumped in
    constexpr double MARGIN = 1.0 / 16;   // a guess cuts at least this off, however uneven the bit rate
    seek_point best = first;
    bool guess = true;  // by the times, unless that has just failed to halve the range
    while (best.pos + 1 < end.pos && may_wait()) {
        int64_t from = best.pos + 1;
        const int64_t range = end.pos - from;
        if (range > WALKED) {
            const double share = (target - best.time) / (end.time - best.time);
            from +=
                int64_t(double(range) * (guess && std::isfinite(share) ? std::clamp(share, MARGIN, 1 - MARGIN) : 0.5));
        }
        const auto found = find(from, end.pos);
        if (found && found->pos >= from && found->time <= with_rounding(target))
            best = *found;
        else
            end = {found ? found->time : end.time, from};
        guess = !guess || end.pos - best.pos <= range / 2;
    }
    return best;
}
