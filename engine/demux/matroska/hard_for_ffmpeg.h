// What FFmpeg's reader of Matroska doesn't do well. These leave the stream anywhere.
#pragma once
#include <optional>

#include "engine/stream/stream.h"

// Some recorders give the first blocks times below zero, and it counts those anew.
bool mkv_begins_before_zero(stream_t* stream);
// As recordings that were never finished. Without an index as well, it has to read all of the film up to the place of a
// seek, which takes seconds from a disk and minutes over a network.
bool mkv_states_no_length(stream_t* stream);
// Its reader can't pass over fonts and the like in front of the film. Where they begin, if there are any.
std::optional<int64_t> mkv_attachments(stream_t* stream);
