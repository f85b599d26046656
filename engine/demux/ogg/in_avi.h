// Sound tracks of AVI files whose chunks are pieces of an Ogg stream. The AVI reader stays in charge, so such files
// seek and switch their tracks like any other.
#pragma once
#include "engine/demux/ogg/logical_stream.h"

class ogg_in_avi {
  public:
    // Queues the packets that this chunk completes. Headers that were among them go into the queue's stream header.
    void unpack(const demux_packet_t& chunk, demux_stream_t* ds);
    void restart();  // the next chunk is from elsewhere
    bool has_headers() const { return has_headers_; }

  private:
    friend std::unique_ptr<ogg_in_avi> init_avi_with_ogg(sh_audio_t& sound);
    void describe(sh_audio_t& sound);

    ogg_page_finder pages_;
    ogg_logical_stream_t stream_{0, 0};
    bool has_headers_ = false;
};

// Null when the track is of another kind, or its format record lacks the headers that it should have. Else `sound`
// becomes the description of what is inside, as far as that is known yet.
std::unique_ptr<ogg_in_avi> init_avi_with_ogg(sh_audio_t& sound);
