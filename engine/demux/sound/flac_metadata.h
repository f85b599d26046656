// The blocks between "fLaC" and the first frame.
#pragma once
#include "engine/demux/byte_window.h"

struct flac_metadata {
    struct point {
        int64_t sample, offset;  // from the first frame on
    };
    std::vector<uint8_t> stream_info;  // for the decoder
    int samplerate = 0;
    int64_t samples = 0;  // 0 when not known
    std::vector<point> seek_table;
};

// From behind "fLaC" to behind the last block. Tags, chapters and covers go to the demuxer.
flac_metadata read_flac_metadata(demuxer_t& demuxer, byte_window& window);
