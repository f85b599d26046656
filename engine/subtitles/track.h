// The events of one subtitle track. The engine thread fills it while the thread that shows pictures looks things up, so
// every function may be called on any thread.
#pragma once
#include <cstdint>
#include <mutex>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "engine/subtitles/subtitles.h"

struct ass_image;
struct ass_renderer;
struct ass_track;

class subtitle_track {
  public:
    explicit subtitle_track(ass_track* events);  // takes it over
    ~subtitle_track();
    subtitle_track(const subtitle_track&) = delete;

    static constexpr int64_t without_end = 3000;  // how long an event stays when nobody knows

    // Times are milliseconds. False when the track has the same event already, as after a seek back.
    bool add(const std::string& text, int64_t start, int64_t duration);
    // One event as Matroska stores it, "ReadOrder,Layer,Style,...", or as a line "Dialogue: ...".
    void add_packet(std::string_view data, int64_t start, int64_t duration);

    int count() const;
    // What is visible at that moment, and when that changes next.
    std::vector<ass_event_t> visible(int64_t milliseconds, int64_t& next_change) const;
    // The start of the event so many steps from the one that is visible or comes next.
    int64_t step(int64_t milliseconds, int movement) const;

    ass_image* render(ass_renderer* renderer, int64_t milliseconds, int* changed);

  private:
    struct row {
        int64_t start, end;
        int64_t latest_end;  // of this one and all before it
        int event;
    };
    void sort_in();

    mutable std::mutex mutex_;
    ass_track* events_;
    std::vector<row> rows_;  // in the order of their starts
    std::unordered_set<size_t> known_;
};
