#pragma once

#include <cstdint>
#include <optional>

// Where a run with a length limit ends: its pictures go on to a key frame, at which the next slice begins, and a little
// beyond. Times are microseconds from the run's start position.
class SliceCutter {
  public:
    struct Rules {
        std::optional<int64_t> length;
        bool mayTakeItsTime = true;      // nothing plays that this run has to keep up with
        int64_t playingSliceLength = 0;  // else the length of the slice that does
    };
    struct Packet {
        bool isVideo, isKey;
        int64_t time;  // of decoding
    };
    enum class Verdict { copy, skip, stop };  // stop: its stream takes no more

    explicit SliceCutter(const Rules& rules) : rules_(rules) {}

    // For each packet in turn; `elapsed` is how long the run has taken so far.
    Verdict judge(const Packet& packet, int64_t elapsed);

    std::optional<int64_t> firstFrameTime;
    std::optional<int64_t> cut;  // the key frame's time, once it is found

  private:
    bool mustHurry(int64_t elapsed) const;

    const Rules rules_;
    bool hasVideo_ = false, hasSound_ = false;
};
