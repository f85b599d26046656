/*
 * Splits a stereo pair into five channels, sample by sample. Running sums of how loud left, right,
 * their sum and their difference are set the target gains, and the kept gains glide towards these.
 * The steered samples then give centre and rear, and a second steering along sum and difference
 * gives the front. Sums and gains carry over from call to call, so samples must come in order,
 * from one stream per object.
 */
#include "engine/audio/filters/active_matrix.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float half_power = 0.70710678f, difference_limit = 0.3535533906f, adaptation_bias = 8, lock_range = 0.2f;

// Gains near 1 are held there, so that plain stereo stays plain.
float locked(float gain) {
    // A gain of 1.1 comes out as 1.02, while 2 only drops to 1.96.
    const float off = gain - 1;
    return gain - off / (1 + off * off / (lock_range * lock_range));
}

// The further the gains are off, the faster they follow.
float speed(float error) {
    // The error is squared, so its sign doesn't matter. An error of 0 gives 0, one of 8 gives 0.5.
    const float scaled = error / adaptation_bias;
    return 1 - 1 / (1 + scaled * scaled);
}

}  // namespace

active_matrix::channels active_matrix::decode(float a, float b) {
    // The pair that leaves the window has to be read before the push, as the sums below subtract
    // it while they add the new one.
    const float old_a = lefts_.ago(window - 1), old_b = rights_.ago(window - 1);
    lefts_.push(a), rights_.push(b);
    const float left = levels_.left += std::abs(a) - std::abs(old_a);
    const float right = levels_.right += std::abs(b) - std::abs(old_b);
    const float sum = levels_.sum += std::abs(a + b) - std::abs(old_a + old_b);
    const float difference = levels_.difference += std::abs(a - b) - std::abs(old_a - old_b);

    // The quieter side is raised and the louder one lowered: sums of 300 and 100 give about 0.67
    // and 1.99. The 1 keeps silence from dividing by zero.
    const float left_gain = (left + right) / (1 + 2 * left), right_gain = (left + right) / (1 + 2 * right);
    const float across = speed((std::abs(left_gain - gains_.left) + std::abs(right_gain - gains_.right)) / 2);
    gains_.left = std::lerp(gains_.left, left_gain, across);
    gains_.right = std::lerp(gains_.right, right_gain, across);
    const float steered_a = a * locked(gains_.left), steered_b = b * locked(gains_.right);
    const float centre = (steered_a + steered_b) * half_power;
    const float rear = (steered_a - steered_b) * half_power * 2 / (1 + left + right);

    // With equal channels the difference is 0, and this floor keeps its gain below 2.
    const float limited = std::max(difference, difference_limit * sum);
    const float along = speed((sum + difference) / (1 + 2 * difference) - gains_.difference);
    gains_.sum = std::lerp(gains_.sum, (sum + limited) / (1 + 2 * sum), along);
    gains_.difference = std::lerp(gains_.difference, (sum + limited) / (1 + 2 * limited), along);
    const float mid = (a + b) * half_power * locked(gains_.sum),
                side = (a - b) * half_power * locked(gains_.difference);

    // 0.67677 is (1 + difference_limit) / 2, the value gains_.sum nears when both channels are
    // alike. There 0.37 of the centre is taken out of the front; at a gain of 1 it is only about
    // 0.05.
    const float wide = std::max(0.0f, 8 * (gains_.sum - 0.67677f));
    const float cancelled = centre * 0.37f / (1 + wide * wide);
    return {.left = (mid + side) * half_power - cancelled,
            .right = (mid - side) * half_power - cancelled,
            .centre = centre + 2 * cancelled,
            .rear_left = rear * left,
            .rear_right = rear * right};
}
