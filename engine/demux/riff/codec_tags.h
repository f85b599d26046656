// FFmpeg's codec ids by our tags, and back.
#pragma once
#include "engine/base/ffmpeg.h"

struct sh_common_t;

AVCodecID mp_tag2codec_id(uint32_t tag, bool audio);
// The header's `av_codec`; without one, what its tag and its format record say. AV_CODEC_ID_NONE: nobody knows it.
AVCodecID mp_stream_codec_id(const sh_common_t& sh, bool audio);
uint32_t mp_codec_id2tag(AVCodecID id, uint32_t old_tag, bool audio);
