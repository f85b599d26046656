// The protocols, one file each. A row is found by the part of the address before "://".
#pragma once
#include "engine/stream/stream.h"

extern const stream_info_t stream_info_file;
extern const stream_info_t stream_info_mf;

// Gives the stream its source once the backend has filled in its operations.
void start_stream(stream_t& stream);
