// FFmpeg's codec ids by our tags, and back.
#pragma once
#include "engine/base/ffmpeg.h"

struct sh_common_t;

AVCodecID mp_tag2codec_id(uint32_t tag, bool audio);
AVCodecID mp_stream_codec_id(const sh_common_t& sh, bool audio);  // by its tag only when nothing tells better
uint32_t mp_codec_id2tag(AVCodecID id, uint32_t old_tag, bool audio);
