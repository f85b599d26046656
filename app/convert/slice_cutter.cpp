#include "app/convert/slice_cutter.h"

#include <utility>

namespace {

constexpr int64_t oneSecond = 1'000'000;
constexpr int64_t overlap = oneSecond, hurriedOverlap = oneSecond / 10;

}  // namespace

// A slow disk gets a shorter slice, which is ready before the one on the screen runs out.
bool SliceCutter::mustHurry(int64_t elapsed) const {
    const int64_t playing = rules_.playingSliceLength;
    if (rules_.mayTakeItsTime || playing <= 10 * oneSecond) return false;
    return playing - elapsed <= (playing > 40 * oneSecond ? 26 : 3) * oneSecond;
}

SliceCutter::Verdict SliceCutter::judge(const Packet& packet, int64_t elapsed) {
    if (!firstFrameTime) firstFrameTime = packet.time;
    bool& hasBegun = packet.isVideo ? hasVideo_ : hasSound_;
    if (!hasBegun && !packet.isKey) return Verdict::skip;
    const bool isFirst = !std::exchange(hasBegun, true);
    if (!rules_.length) return Verdict::copy;
    const bool isDue = packet.time >= *rules_.length;
    if (!isDue && !mustHurry(elapsed)) return Verdict::copy;

    if (!packet.isVideo) return Verdict::stop;
    // Not at its own first picture, or the next slice would be this one again.
    if (!cut && packet.isKey && !isFirst) cut = packet.time;
    return !cut || packet.time < *cut + (isDue ? overlap : hurriedOverlap) ? Verdict::copy : Verdict::stop;
}
