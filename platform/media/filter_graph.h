#pragma once

#include <string>

#include "platform/media/libav.h"

struct AVFilterContext;
struct AVFilterGraph;

// A row of FFmpeg's filters, for pictures or for sound of one format. Their library is large and most films need none,
// so the first row that is built loads it.
class FilterGraph {
  public:
    // For frames like this one. False when FFmpeg refuses; nothing passes then.
    bool build(const AVFrame& like, const std::string& filters);
    bool fits(const AVFrame& frame) const;  // it was built for such frames
    void clear() { graph_.reset(); }

    void put(AVFrame* frame);  // empties it; null says that no more will come
    libav::Frame take();       // null when there is none

  private:
    static void release(AVFilterGraph** graph);

    std::unique_ptr<AVFilterGraph, libav::Releaser<release>> graph_;
    AVFilterContext *source_ = nullptr, *sink_ = nullptr;
    std::string format_;
};
