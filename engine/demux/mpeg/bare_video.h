// Video streams without a container.
#pragma once
#include "engine/demux/mpeg/read_window.h"

// The demuxer type for a file that begins so, 0 when it is none of ours. Many containers hold such streams too: unless
// `anywhere`, the headers must stand at the very start.
int bare_video_type(byte_span head, bool anywhere);
