#pragma once
#include "engine/stream/stream.h"

// Some recorders give the first blocks times below zero, and FFmpeg's reader counts those anew. Is this local file such
// a one? Leaves the stream anywhere.
bool mkv_begins_before_zero(stream_t* stream);
