#pragma once

#include <optional>

#include "platform/media/filter_graph.h"
#include "platform/media/movie.h"

// Makes a track's decoded frames fit to be shown: upright, planar, eight bits. Most are already, and aren't copied.
class PictureFinisher {
  public:
    explicit PictureFinisher(const AVStream& stream);

    std::optional<MoviePicture> finish(libav::Frame frame);  // nothing when its format can't be converted

  private:
    std::string turns_;  // filters, each with a comma behind it
    bool swapsSides_ = false;
    const AVRational pixelShape_;  // the container's word, which counts before the codec's
    FilterGraph graph_;
};
