// How coarsely a frame's macroblocks were quantised: for post-processing filters and statistics.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "engine/base/ffmpeg.h"

struct quantiser_table {
    std::vector<int8_t> values;  // one for each 16x16 block, row by row; empty when the decoder doesn't tell
    int stride = 0;
    int type = 0;  // as mp_image_t::qscale_type
};
void ask_for_quantisers(AVCodecContext& avctx);  // before it is opened: telling takes time
quantiser_table quantisers_of(const AVFrame& frame, AVCodecID codec);

// One line for each frame in vstats_HHMMSS.log, and the quantisers' means at the end.
class frame_statistics {
  public:
    ~frame_statistics();
    void add(const AVFrame& frame, const quantiser_table& table, float frame_time);

  private:
    FILE* file_ = nullptr;
    bool failed_ = false;
    int frames_ = 0, counts_[32] = {};
    double bytes_ = 0, time_ = 0, sum_ = 0, inverse_sum_ = 0;
};
