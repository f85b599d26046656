#include "engine/control/picture_spacing.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace {

constexpr size_t remembered = 20;  // whole rounds of rhythms of two, four and five pictures
constexpr double pull = 0.125;

}  // namespace

double picture_spacing::next(double now, double duration) {
    const bool settled = moments_.size() > remembered;
    moments_.push_back(now);
    if (settled) moments_.pop_front();
    if (const double steps = double(moments_.size() - 1); steps > 0) {
        // The end of a straight line through the moments.
        const double step = (now - moments_.front()) / steps;
        const double middle = std::accumulate(moments_.begin() + 1, moments_.end(), 0.0) / steps;
        double even = std::max(middle + step * (steps - 1) / 2, last_ + step / 2);
        // At a cut the rhythm slips and the line tilts for a while; following that at once would be a jerk.
        if (settled) even = std::lerp(last_ + step, even, pull);
        if (step > 0 && std::abs(even - now) < 2 * duration) return last_ = even;
    }
    moments_ = {now};  // the film has jumped, or the rhythm has changed
    return last_ = now;
}
