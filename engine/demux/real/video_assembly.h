// RealVideo frames from the blocks of a RealMedia file's packets: a packet may hold several frames, or a piece of one.
#pragma once
#include "engine/base/byte_reader.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/demuxer.h"

struct real_packet_head {
    int64_t pos;
    size_t size, head_size;  // of the whole, and of what stands before the payload
    int stream;
    uint32_t timestamp;  // milliseconds
    bool key;

    double time() const { return timestamp * 0.001; }
};

struct real_block_head;

// Queues frames as decoders take them: count of pieces - 1, eight bytes for each, data.
class real_video_assembly {
  public:
    void add_packet(const real_packet_head& head, byte_reader payload, demux_stream_t* ds);
    bool finish(demux_stream_t* ds);  // queues the frame that is waiting, as it is; false when there is none
    void restart();                   // after a seek

  private:
    void report(const real_block_head& block, size_t left) const;

    std::vector<uint8_t> data_;
    std::vector<uint32_t> offsets_;  // of its pieces; empty when no frame is waiting
    real_packet_head head_{};
    size_t length_ = 0;
    int sequence_ = -1;
    int64_t time_base_ = 0;
    bool verbose_ = mp_msg_test(MSGT_DEMUX, MSGL_V);
};
