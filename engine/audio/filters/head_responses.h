// What one ear hears of a click from some direction, at 48 kHz.
#pragma once
#include <array>

#include "engine/audio/filters/sample_ring.h"

class head_response {
  public:
    // The angle lies between the ear and the source. The click arrives after `onset` samples, with this peak.
    head_response(double degrees, unsigned onset, double peak);

    float of(const sample_ring& sound) const { return sound.filtered(taps_.data(), unsigned(taps_.size()), onset_); }

  private:
    std::array<float, 64> taps_;
    unsigned onset_;
};
