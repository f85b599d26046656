#pragma once

#include <string>

#include "platform/media/libav.h"

extern "C" {
#include <libavfilter/avfilter.h>
}

// A row of FFmpeg's filters, for pictures or for sound of one format.
class FilterGraph {
  public:
    // For frames like this one. False when FFmpeg refuses; nothing passes then.
    bool build(const AVFrame& like, const std::string& filters);
    bool fits(const AVFrame& frame) const;  // it was built for such frames
    void clear() { graph_.reset(); }

    void put(AVFrame* frame);  // empties it; null says that no more will come
    libav::Frame take();       // null when there is none

  private:
    std::unique_ptr<AVFilterGraph, libav::Releaser<avfilter_graph_free>> graph_;
    AVFilterContext *source_ = nullptr, *sink_ = nullptr;
    std::string format_;
};
