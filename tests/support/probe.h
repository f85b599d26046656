// A container as our reader gives it, and as the ffprobe program sees it.
#pragma once
#include <string>
#include <vector>

#include "engine/base/load_record.h"
#include "engine/demux/demuxer.h"

struct probed_packet {
    double pts;
    int size;
    bool key;
};
struct probed_track {
    std::string kind, language;  // "video", "audio", "subtitle"
    std::vector<probed_packet> packets;
};

// Tracks that can be played, in the order of the file. Covers and data are left out.
std::vector<probed_track> ffprobe(const std::string& path);
struct probed_times {
    double start = 0, length = 0;  // 0 when not known
};
probed_times ffprobe_times(const std::string& path);

// An opened file that closes itself.
class opened_file {
  public:
    explicit opened_file(const std::string& path, int audio = -1, int video = -1, int sub = -1);
    explicit opened_file(stream_t* stream, int audio = -1, int video = -1, int sub = -1);
    // By the reader of that name, as with -demuxer.
    opened_file(stream_t* stream, const std::string& reader, int audio = -1, int video = -1, int sub = -1);
    ~opened_file();
    opened_file(const opened_file&) = delete;
    demuxer_t* operator->() const { return demuxer_; }
    operator demuxer_t*() const { return demuxer_; }

  private:
    load_record_t load_ = default_load;
    stream_ptr stream_;
    demuxer_t* demuxer_ = nullptr;  // null when it couldn't be opened
};

std::vector<probed_packet> read_all(demux_stream_t* ds);
