// For readers that can't tell how long a bare AAC file plays.
#pragma once
#include <memory>

struct stream_t;
class frame_walk;

// From its first frame on. Leaves the stream anywhere.
std::shared_ptr<frame_walk> aac_frames(stream_t* stream);
