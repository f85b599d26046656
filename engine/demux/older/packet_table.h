// Containers whose packets are all listed when the file is opened. The table is the demuxer's private record.
#pragma once
#include <functional>

#include "engine/demux/demuxer.h"

struct packet_table {
    struct row {
        int64_t pos, size;
        double pts;
        bool is_sound, is_key;
    };
    std::vector<row> rows;
    size_t next = 0;
    std::function<void(const row&, demux_packet_t&)> repack;  // for payloads that decoders want otherwise
};

int packet_table_fill_buffer(demuxer_t& demuxer, demux_stream_t& ds);
void packet_table_seek(demuxer_t& demuxer, float x, float audio_delay, int flags);
