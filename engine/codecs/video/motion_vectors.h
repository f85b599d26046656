// Shows how the blocks of a frame were predicted: the decoder option "vismv".
#pragma once
#include "engine/base/ffmpeg.h"

enum shown_vectors { FORWARD_OF_P = 1, FORWARD_OF_B = 2, BACKWARD_OF_B = 4 };

// Draws a line for each vector of these kinds into a copy of the frame's pixels. The decoder must have been opened with
// AV_CODEC_EXPORT_DATA_MVS. Frames without vectors, or without a plane of 8-bit brightness, stay as they are.
void draw_motion_vectors(AVFrame& frame, int kinds);
