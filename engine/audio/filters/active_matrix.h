// Finds in two channels what was meant for the centre and for behind, and steers towards whatever is loudest.
#pragma once
#include "engine/audio/filters/sample_ring.h"

class active_matrix {
  public:
    struct channels {
        float left, right, centre, rear_left, rear_right;
    };
    channels decode(float left, float right);  // one sample of each, on the scale of 16 bits

  private:
    static constexpr unsigned window = 240;
    struct axes {
        float left = 0, right = 0, sum = 0, difference = 0;
    };

    sample_ring lefts_{window}, rights_{window};
    axes levels_;  // added up over the window
    axes gains_;
};
