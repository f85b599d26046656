// Some files announce tracks of which they hold nothing: broadcasts, and films made for several bit rates.
#pragma once
#include "engine/demux/demuxer.h"

// When the selected track of this queue (the demuxer's `audio` or `video`) has no packets, selects the first that has.
// For a file that has just been opened; one that can seek is at its beginning afterwards.
void demuxer_avoid_empty_track(demuxer_t* demuxer, demux_stream_t* ds);
