#include "engine/audio/filters/head_responses.h"

#include <cmath>
#include <numbers>
#include <numeric>

// The head is a sphere, after Brown and Duda: it lifts the high tones on the side of the source and shadows those
// behind. Low tones pass it alike from everywhere, so the peak is met by dulling the click, not by turning it down.
head_response::head_response(double degrees, unsigned onset, double peak) : onset_(onset) {
    constexpr double speed_of_sound = 343, head_radius = 0.0875, rate = 48000, level = 0.7;
    constexpr double corner = 2 * speed_of_sound / head_radius, k = corner / (2 * rate + corner);
    const double treble = 1.05 + 0.95 * std::cos(degrees / 150 * std::numbers::pi);
    const double sharpness = peak / (level * (treble + (1 - treble) * k));
    double bass = 0, heard = 0;
    for (size_t i = 0; i < taps_.size(); i++) {
        bass = (i < 2 ? k : 0) + (1 - 2 * k) * bass;
        heard += sharpness * (level * ((i == 0 ? treble : 0) + (1 - treble) * bass) - heard);
        taps_[i] = float(heard);
    }
    // The lowest tones come by a way of their own.
    const double sum = std::accumulate(taps_.begin(), taps_.end(), 0.0), count = double(taps_.size());
    for (size_t i = 0; i < taps_.size(); i++)
        taps_[i] -= float(sum / count * (1 - std::cos(2 * std::numbers::pi * double(i) / count)));
}
