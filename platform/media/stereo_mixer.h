#pragma once

#include "platform/media/libav.h"

extern "C" {
#include <libswresample/swresample.h>
}

// Makes 16-bit stereo at one rate of decoded sound of one format.
class StereoMixer {
  public:
    bool build(const AVFrame& like, int rate);  // for frames like this one; false when FFmpeg refuses
    bool fits(const AVFrame& frame) const;      // it was built for such frames
    void clear() { resampler_.reset(); }

    // Without a frame, what it has still held back. Null when nothing comes of it.
    libav::Frame mix(const AVFrame* frame);

  private:
    std::unique_ptr<SwrContext, libav::Releaser<swr_free>> resampler_;
    libav::Frame like_;  // has no samples
    int rate_ = 0;
};
