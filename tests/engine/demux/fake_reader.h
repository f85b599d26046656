// A container that gives out the packets it was made with, one for each call.
#pragma once
#include <deque>
#include <string>

#include "engine/demux/demuxer.h"

struct fake_packet {
    char kind;  // 'v', 'a', 's'
    std::string bytes;
    double pts = MP_NOPTS_VALUE;
    double endpts = MP_NOPTS_VALUE;
};

class fake_file {
  public:
    explicit fake_file(std::deque<fake_packet> packets, int file_format = 0);
    ~fake_file();
    demuxer_t* operator->() const { return demuxer_; }
    operator demuxer_t*() const { return demuxer_; }

    std::deque<fake_packet> packets;
    int fills = 0;
    float sought = -1;

  private:
    stream_ptr stream_;
    demuxer_desc_t desc_ = {.info = "", .name = "fake", .shortdesc = "fake", .author = "", .comment = ""};
    demuxer_t* demuxer_;
};
