// The picture subtitles that FFmpeg decodes: those of Blu-ray discs, of DVB and of DivX. Engine thread only.
#pragma once
#include <span>

#include "engine/subtitles/pictures/spudec.h"

struct AVCodecContext;
struct sh_sub_t;

class avsub_decoder {
  public:
    // The film's size counts for subtitles that don't tell which they were made for.
    avsub_decoder(const sh_sub_t& stream, int film_width, int film_height);

    // Queues what the packet completes. Times are seconds, `endpts` may be MP_NOPTS_VALUE. False when it is damaged.
    bool decode_avsub(spudec_handle_t& spu, std::span<const uint8_t> data, double pts, double endpts);

  private:
    std::shared_ptr<AVCodecContext> context_;  // null when it couldn't be opened
    int film_width_, film_height_;
};
