// A Gaussian blur of one plane, by libswscale.
#pragma once
#include <vector>

#include "engine/base/av_owned.h"
#include "engine/video/plane_view.h"

// An odd number of weights, about `radius` x `quality`, that add up to 1.
std::vector<double> gaussian_weights(double radius, double quality);
// The radius at most whose weights stay within such a plane, and within what the scaler takes.
double limited_radius(double radius, int w, int h);

class gaussian_blur {
  public:
    // `strength` 1 is the plain blur, 0 none, and a negative one sharpens. False when the scaler refuses.
    bool prepare(int w, int h, double radius, double strength, int scaler_flags);
    plane_view of(plane_view plane);  // of the prepared size; valid until the next call

  private:
    av_owned<SwsContext> scaler_;
    plane_buffer source_, result_;
};
