// FFmpeg's start-up, its messages in ours, and its options from texts.
#pragma once
#include <string>

#include "engine/base/ffmpeg.h"

void init_avcodec();   // once; cheap afterwards
void init_avformat();  // the same for containers and protocols
// Sets options written "name=value,name=value" on an FFmpeg object. False at the first that it refuses.
bool parse_avopts(void* object, const std::string& options);
