// Sound in blocks of one size and length, so that a position is a time. It lies between the demuxer's `movi_start`
// and `movi_end` (0: no end).
#pragma once
#include "engine/demux/sound/sound_file.h"

class steady_sound : public sound_file {
  public:
    // Sets the demuxer's duration. A block size of 0 means that any byte will do.
    steady_sound(demuxer_t& demuxer, double bytes_per_second, int64_t block_size);

    bool read_packet(demuxer_t& demuxer) override;  // a second of it
    void seek(demuxer_t& demuxer, double time, bool early) override;
    double next_pts() const override { return double(offset_) / rate_; }

  protected:
    // The next bytes as a packet with its time; fewer before the end, null there.
    demux_packet_ptr take(demuxer_t& demuxer, int64_t size);

  private:
    double rate_;
    int64_t block_, offset_ = 0;
    bool ends_with_the_file_;  // which may still be growing
};
