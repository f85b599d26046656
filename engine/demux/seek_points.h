// Seeking by time, for readers: which time stamp is wanted, and where in the file to go for it.
#pragma once
#include <functional>
#include <optional>
#include <vector>

#include "engine/demux/demuxer.h"

// The time stamp that the arguments of a reader's `seek` mean, kept within the demuxer's `start_time` and `duration`.
// `now` is the time stamp of the packet read last; the queues have forgotten it by then.
double seek_target(const demuxer_t& demuxer, float x, int flags, double now);

// The answer to DEMUXER_CTRL_GET_PERCENT_POS, by the same.
int percent_by_time(const demuxer_t& demuxer, double now, int& percent);

struct seek_point {
    double time;  // a time stamp, in seconds
    int64_t pos;  // whatever finds it again: a position in the file, a row of a table
};

// Key frames by time, from a file's index or noted while reading.
class key_index {
  public:
    void add(seek_point point);                                 // in any order; a time that is there already is ignored
    std::optional<seek_point> at_or_before(double time) const;  // the first when all are later; nothing when empty
    std::optional<seek_point> after(double time) const;
    const std::vector<seek_point>& points() const;  // by their time

  private:
    mutable std::vector<seek_point> points_;  // put into order when somebody asks
    mutable bool is_sorted_ = true;
};

// The first point whose position is at least `from` and below `limit`. To land on key frames, give only those.
using point_finder = std::function<std::optional<seek_point>(int64_t from, int64_t limit)>;
// The last point at or before `target` in a file without an index; `first` when there is none. `end` is where the data
// ends and about when. It ends also where times are in disorder, and when the engine is stopped.
seek_point bisect_by_time(seek_point first, seek_point end, double target, const point_finder& find);
