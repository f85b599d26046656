// The protocols, one file each. A row is found by the part of the address before "://".
#pragma once
#include "engine/stream/stream.h"

extern const stream_info_t stream_info_file;
extern const stream_info_t stream_info_mf;
extern const stream_info_t stream_info_network;
extern const stream_info_t stream_info_smb;

// Does this control leave the backend at other bytes?
inline bool stream_control_jumps(int command) {
    return command == STREAM_CTRL_SEEK_TO_CHAPTER || command == STREAM_CTRL_SEEK_TO_TIME ||
           command == STREAM_CTRL_SET_ANGLE;
}

// Gives the stream its source once the backend has filled in its operations.
void start_stream(stream_t& stream);

// Where a server tells no length, it closes the connection behind the last byte, as when a broadcast breaks off. But a
// film begins with the same bytes when it is asked for again. False also for all that ends in another way.
bool begins_anew(stream_t& backend);

// Opens it on a thread that also reads ahead a little from then on. False when that failed or was aborted.
bool open_on_thread(stream_t& stream, int& file_format);
