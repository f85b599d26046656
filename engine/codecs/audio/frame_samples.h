// Turns FFmpeg's sound frames into what the engine's filters take: one plane, a sample format and a layout that they
// know, with at most eight channels.
#pragma once
#include <cstdint>
#include <memory>
#include <vector>

#include "engine/base/ffmpeg.h"

// Do the filters have each speaker of this layout in its place? `mask` is one of FFmpeg's.
bool is_engine_layout(uint64_t mask);

class frame_samples {
  public:
    ~frame_samples() { av_channel_layout_uninit(&layout_); }
    // Replaces what is there. False when the frame can't be converted.
    bool take(const AVFrame& frame);

    std::vector<uint8_t> bytes;
    int channels = 0, format = 0;

  private:
    struct free_converter {
        void operator()(SwrContext* context) const { swr_free(&context); }
    };
    bool set_up(const AVFrame& frame);

    std::unique_ptr<SwrContext, free_converter> converter_;
    AVChannelLayout layout_ = {};  // what the converter was made for
    int frame_format_ = -1;
};
