// Predicts a plane from an earlier one, block by block.
#pragma once
#include "engine/video/plane_view.h"

inline constexpr int motion_margin = 64;

// Fills `to` with the blocks of `earlier` that are most like those of `now`. All three have the same size and the
// margin above. `effort` is 0 to 3; `penalty` is how much better a block must fit for each sample that it moves.
void predict_plane(plane_view to, plane_view now, plane_view earlier, int effort, int penalty);
