#pragma once

#include <optional>

#include "platform/decoding/combs.h"
#include "platform/media/filter_graph.h"
#include "platform/media/movie.h"

// Makes a track's decoded frames fit to be shown: upright, planar, eight bits, without combs. Most are already, and
// aren't copied.
class PictureFinisher {
  public:
    explicit PictureFinisher(const AVStream& stream);

    // Nothing when its format can't be converted.
    std::optional<MoviePicture> finish(libav::Frame frame, bool isLate = false);

  private:
    libav::Frame mended(libav::Frame frame, bool topFirst);

    std::string turns_;  // filters, each with a comma behind it
    bool swapsSides_ = false;
    const AVRational pixelShape_;  // the container's word, which counts before the codec's
    FilterGraph graph_;
    CombWatch combs_;
    libav::Frame previous_;  // while they are interlaced
};
