// FFmpeg's start-up, its messages in ours, its options from texts, and its codec ids by our tags.
#pragma once
#include <string>

#include "engine/codecs/ffmpeg.h"

struct sh_common_t;

void init_avcodec();   // once; cheap afterwards
void init_avformat();  // the same for containers and protocols
// Sets options written "name=value,name=value" on an FFmpeg object. False at the first that it refuses.
bool parse_avopts(void* object, const std::string& options);

AVCodecID mp_tag2codec_id(uint32_t tag, bool audio);
AVCodecID mp_stream_codec_id(const sh_common_t& sh, bool audio);  // by its tag only when nothing tells better
uint32_t mp_codec_id2tag(AVCodecID id, uint32_t old_tag, bool audio);
