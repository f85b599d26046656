// A film with advertisements in it comes in pieces, and each starts its times anew. This makes one run of them: what is
// to be added to the times of a packet, in microseconds.
#pragma once
#include <algorithm>
#include <cstdint>
#include <map>

class joined_times {
  public:
    // For the next packet of a sound or video track, decoded at `time`. Tracks don't reach a new piece all at once.
    int64_t offset(int track, int64_t time, int64_t duration) {
        if (tracks_.empty()) latest_ = time;
        track_state& state = tracks_.try_emplace(track, track_state{latest_ - gap, offset_}).first->second;
        // Decoding never goes back, and no track is far ahead of the others.
        const auto fits = [&](int64_t offset) {
            return time + offset > state.next - gap / 20 && time + offset < latest_ + gap;
        };
        if (!fits(state.offset)) {
            if (!fits(offset_)) offset_ = state.next - time;
            state.offset = offset_;
        }
        state.next = time + state.offset + duration;
        latest_ = std::max(latest_, state.next);
        return state.offset;
    }
    int64_t offset() const { return offset_; }  // for subtitles
    void restart() { *this = {}; }              // behind a seek

  private:
    static constexpr int64_t gap = 10'000'000;  // more is none that a film would have
    struct track_state {
        int64_t next;  // when its next packet is expected
        int64_t offset;
    };
    std::map<int, track_state> tracks_;
    int64_t latest_ = 0, offset_ = 0;
};
