// For post-processors that code shifted copies of a picture and take their mean.
#pragma once
#include <vector>

#include "engine/video/vf.h"

struct grid_offset {
    int x, y;
};
// 2 to the power of `level` offsets, spread evenly over a grid of 8 x 8 or 16 x 16.
std::vector<grid_offset> grid_offsets(int grid, int level);

// How many copies there are, as a power of two. The player may change it while it plays.
struct copies_level {
    int level, lowest, highest;

    int control(vf_instance_t& vf, int request, void* data);  // all of a filter's `control`
};
