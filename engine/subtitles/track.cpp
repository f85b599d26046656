/*
 * Keeps the events of one libass track and finds those that are visible at a given time. The
 * track, which is owned here, stays in the library's order; rows_ is an index over it, sorted by
 * start. add() and add_packet() call sort_in() after the library has taken the event, and
 * visible() and step() search the index. sort_in() takes no lock itself: both hold mutex_ when
 * they call it.
 */
#include "engine/subtitles/track.h"

#include <ass/ass.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <limits>

#include "engine/base/mp_msg.h"

namespace {

constexpr int64_t never = std::numeric_limits<int64_t>::max();

bool has_style(const ass_track& track, const ASS_Event& event) {
    return event.Style >= 0 && event.Style < track.n_styles;
}

}  // namespace

subtitle_track::subtitle_track(ass_track* events) : events_(events) {
    sort_in();
}

subtitle_track::~subtitle_track() {
    ass_free_track(events_);
}

// Takes in the events that the library has added. They come nearly in order.
void subtitle_track::sort_in() {
    const auto by_start = [](const row& a, const row& b) { return a.start < b.start; };
    // Each event gets a row, even one without style or text, so the number of rows tells where the
    // new events begin.
    const size_t sorted = rows_.size();
    for (int i = int(sorted); i < events_->n_events; i++) {
        ASS_Event& event = events_->events[i];
        if (event.Duration < 0) event.Duration = without_end;
        if (!has_style(*events_, event))
            mp_msg(MSGT_ASS, MSGL_WARN, "[ass] No style found\n");
        else if (!event.Text)
            mp_msg(MSGT_ASS, MSGL_WARN, "[ass] Empty event\n");
        // Compared before adding, because overflow of signed numbers is undefined; an end too far
        // away becomes `never`.
        const int64_t end = event.Start > never - event.Duration ? never : event.Start + event.Duration;
        rows_.push_back({event.Start, end, end, i});
    }
    auto changed = rows_.begin() + long(sorted);
    if (changed == rows_.end()) return;
    std::stable_sort(changed, rows_.end(), by_start);
    // Rows before this place stay as they are: with starts 0, 10, 20 and a new 15, the merge
    // begins at 20, and latest_end is worked out again for 15 and 20 only.
    const auto place = std::upper_bound(rows_.begin(), changed, *changed, by_start);
    std::inplace_merge(place, changed, rows_.end(), by_start);
    for (auto row = place; row != rows_.end(); ++row)
        row->latest_end = row == rows_.begin() ? row->end : std::max(row->end, row[-1].latest_end);
}

bool subtitle_track::add(const std::string& text, int64_t start, int64_t duration) {
    const std::lock_guard lock(mutex_);
    const std::hash<std::string> hash;
    if (!known_.insert(hash(std::to_string(start) + '+' + std::to_string(duration) + text)).second) return false;
    const int id = ass_alloc_event(events_);
    if (id < 0) return false;
    ASS_Event& event = events_->events[id];
    event.Start = start;
    event.Duration = duration;
    event.Style = events_->default_style;
    // The library releases the text with free() along with the track, hence a copy from strdup().
    event.Text = strdup(text.c_str());
    sort_in();
    mp_msg(MSGT_ASS, MSGL_V, "plaintext event at %lld, +%lld: %s  \n", event.Start, event.Duration, event.Text);
    return true;
}

void subtitle_track::add_packet(std::string_view data, int64_t start, int64_t duration) {
    const std::lock_guard lock(mutex_);
    char* const bytes = const_cast<char*>(data.data());  // the library only reads them
    // Whole script lines carry their own times; for other data the times of the packet count.
    if (data.size() > 10 && data.starts_with("Dialogue: "))
        ass_process_data(events_, bytes, int(data.size()));
    else
        ass_process_chunk(events_, bytes, int(data.size()), start, duration);
    sort_in();
}

int subtitle_track::count() const {
    const std::lock_guard lock(mutex_);
    return int(rows_.size());
}

std::vector<ass_event_t> subtitle_track::visible(int64_t now, int64_t& next_change) const {
    const std::lock_guard lock(mutex_);
    auto row =
        std::upper_bound(rows_.begin(), rows_.end(), now, [](int64_t time, const auto& r) { return time < r.start; });
    next_change = row == rows_.end() ? never : row->start;
    std::vector<int> found;
    // latest_end never falls from row to row, so the walk back can stop at the first one that is
    // over. With 0-50, 10-20 and 30-40 at time 35, it skips 10-20, finds the other two and sets
    // next_change to 40.
    while (row != rows_.begin() && (--row)->latest_end > now) {
        if (row->end <= now) continue;
        next_change = std::min(next_change, row->end);
        found.push_back(row->event);
    }
    // Back to the order of the track instead of that of the start times.
    std::sort(found.begin(), found.end());
    std::vector<ass_event_t> result;
    for (const int id : found) {
        const ASS_Event& event = events_->events[id];
        if (!event.Text || !*event.Text || !has_style(*events_, event)) continue;
        result.push_back({event.Start, event.Duration, event.ReadOrder, event.Layer, event.Style, event.MarginL,
                          event.MarginR, event.MarginV, event.Text});
    }
    return result;
}

int64_t subtitle_track::step(int64_t now, int movement) const {
    const std::lock_guard lock(mutex_);
    if (rows_.empty()) return now;
    const auto next =
        std::upper_bound(rows_.begin(), rows_.end(), now, [](int64_t time, const auto& r) { return time < r.start; });
    const int64_t current = next - rows_.begin() - 1;
    const bool between = current >= 0 && now >= rows_[size_t(current)].end;
    // Once a row is over, one step back means that row itself: with 0-10 and 20-30, a movement of
    // -1 leads to 0 from 15 as well as from 25.
    const int64_t wanted = current + movement + (movement < 0 && between);
    return rows_[size_t(std::clamp<int64_t>(wanted, 0, int64_t(rows_.size()) - 1))].start;
}

ass_image* subtitle_track::render(ass_renderer* renderer, int64_t now, int* changed) {
    const std::lock_guard lock(mutex_);
    return ass_render_frame(renderer, events_, now, changed);
}
