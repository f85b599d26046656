// Times for pictures that leave the filter chain without one. Filters that drop or add pictures let them out in a
// stumbling rhythm, such as four in the time of five; these times are even, and never far from the film's own.
#pragma once
#include <deque>

class picture_spacing {
  public:
    // `now` is the film's time when the picture came out, `duration` that of a picture that went in.
    double next(double now, double duration);

  private:
    std::deque<double> moments_;  // when the last ones came out
    double last_ = 0;
};
