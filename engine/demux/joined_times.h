// A film with advertisements in it comes in pieces, and each starts its times anew. This makes one run of them: what is
// to be added to the times of a packet, in microseconds.
#pragma once
#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <map>

class joined_times {
  public:
    static constexpr int64_t gap = 10'000'000;  // more is none that a film would have

    // For the next packet of a sound or video track, decoded at `time`. Tracks don't reach a new piece all at once.
    // Where nothing came of any track for longer than `silence`, it is left out.
    int64_t offset(int track, int64_t time, int64_t duration, int64_t silence = gap) {
        if (tracks_.empty()) latest_ = time;
        const auto [entry, is_first] = tracks_.try_emplace(track, track_state{latest_ - gap, latest_, offset_});
        track_state& state = entry->second;
        // Another track was there before.
        const auto distance = [&](int64_t offset) { return std::abs(time + offset - state.next); };
        if (distance(offset_) < distance(state.offset)) state.offset = offset_;
        // Decoding never goes back, and no track is far ahead of the others. Pictures may be sent seconds before their
        // sound, so that only a track's own last packet tells how much is missing.
        const auto fits = [&](int64_t offset) {
            const int64_t missing = time + offset - state.next - (latest_ - state.latest);
            return time + offset > state.next - gap / 20 && time + offset < latest_ + gap &&
                   (is_first || missing < silence);
        };
        if (!fits(state.offset)) {
            if (!fits(offset_)) offset_ = state.next - time;
            state.offset = offset_;
        }
        state.next = time + state.offset + duration;
        state.latest = latest_ = std::max(latest_, state.next);
        return state.offset;
    }
    int64_t offset() const { return offset_; }  // for subtitles
    void restart() { *this = {}; }              // behind a seek

  private:
    struct track_state {
        int64_t next;    // when its next packet is expected
        int64_t latest;  // of all tracks, when its last one came
        int64_t offset;
    };
    std::map<int, track_state> tracks_;
    int64_t latest_ = 0, offset_ = 0;
};
