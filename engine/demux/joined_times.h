// A film with advertisements in it comes in pieces, and each starts its times anew. This makes one run of them: what is
// to be added to the times of a packet, in microseconds.
#pragma once
#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <map>
#include <vector>

class joined_times {
  public:
    static constexpr int64_t gap = 10'000'000;  // more is none that a film would have

    // For the next packet of a sound or video track, decoded at `time`. Tracks don't reach a new piece all at once.
    // Where nothing came of any track for longer than `silence`, it is left out.
    int64_t offset(int track, int64_t time, int64_t duration, int64_t silence = gap) {
        if (tracks_.empty()) latest_ = time;
        const size_t last = offsets_.size() - 1;
        const auto [entry, is_first] = tracks_.try_emplace(track, track_state{latest_ - gap, 0, last});
        track_state& state = entry->second;
        // Another track was there before. Where each has a list of its own, it may be pieces further by now. Behind
        // advertisements in the film's place, its clock suits all of its later pieces: the first of them comes next.
        const size_t own = state.piece;
        const auto distance = [&](size_t piece) { return std::abs(time + offsets_[piece] - state.next); };
        for (size_t piece = own + 1; piece <= last && state.piece == own; piece++)
            if (distance(piece) + (piece > own + 1 ? gap / 20 : 0) < distance(own) &&
                (piece == last || distance(piece) < gap / 5))
                state.piece = piece;
        // Decoding never goes back, unless the others have begun a piece before this track had ended. No track is far
        // ahead of the others. Pictures may be sent seconds before their sound.
        const auto fits = [&](size_t piece) {
            const int64_t there = time + offsets_[piece];
            return there > state.next - (piece == own ? gap / 20 : gap / 5) && there < latest_ + gap &&
                   (is_first || there - latest_ + state.lag < silence);
        };
        if (!fits(state.piece)) {
            // Another track may have ended a little later.
            if (!fits(last)) offsets_.push_back(std::max(state.next, latest_ - state.lag) - time);
            state.piece = offsets_.size() - 1;
        }
        const int64_t offset = offsets_[state.piece];
        state.next = time + offset + duration;
        latest_ = std::max(latest_, state.next);
        state.lag = std::min(latest_ - state.next, state.lag + duration);
        return offset;
    }
    // Is that a time at which this track may go on without a new piece?
    bool continues(int track, int64_t time, int64_t silence) const {
        const auto found = tracks_.find(track);
        if (found == tracks_.end()) return false;
        const int64_t there = time + offsets_[found->second.piece];
        return there > found->second.next - gap / 20 && there < latest_ + silence;
    }
    int64_t offset() const { return offsets_.back(); }  // for subtitles
    void restart() { *this = {}; }                      // behind a seek

  private:
    struct track_state {
        int64_t next;  // when its next packet is expected
        int64_t lag;   // how far it usually is behind the others; a picture comes late before a pause
        size_t piece;
    };
    std::map<int, track_state> tracks_;
    std::vector<int64_t> offsets_{0};  // of the pieces, in their order
    int64_t latest_ = 0;
};
