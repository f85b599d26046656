// How the fields of a picture differ from each other and from those of the picture before, in blocks of 8 x 8.
#pragma once
#include <vector>

#include "engine/video/plane_view.h"

struct field_changes {
    int even, odd;  // the change of each field
    int noise;      // the comb of the new picture
    int temp;       // the comb of its even field with the old odd one
    int old_noise;  // the comb of the old picture
};

// Of every whole block, row by row. Both planes have the same size.
void measure_field_changes(std::vector<field_changes>& blocks, plane_view old, plane_view now);
