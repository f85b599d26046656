// The last samples of one channel, to be filtered or read with a delay.
#pragma once
#include <vector>

#include "engine/audio/filter_design.h"

class sample_ring {
  public:
    explicit sample_ring(unsigned length = 1) : samples_(2 * length), length_(length) {}

    void push(float sample) {
        newest_ = (newest_ ? newest_ : length_) - 1;
        samples_[newest_] = samples_[newest_ + length_] = sample;  // twice, so that all lie in a row from anywhere
    }
    // Both reach back less than the ring's length.
    float ago(unsigned delay) const { return samples_[newest_ + delay]; }
    float filtered(const float* taps, unsigned count, unsigned delay = 0) const {
        return af_filter_fir(count, taps, &samples_[newest_ + delay]);
    }

  private:
    std::vector<float> samples_;
    unsigned length_, newest_ = 0;
};
