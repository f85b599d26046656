// The elementary video stream that is being read, cut at its start codes (00 00 01 and one more byte). The state is
// the queue's. Engine thread only.
#pragma once
#include <cstdint>
#include <span>

struct demux_stream_t;

inline constexpr int VIDEOBUFFER_SIZE = 16 << 20;

// The `videobuf_len` bytes of the units collected for the next frame. Room for VIDEOBUFFER_SIZE; only what is used
// takes memory.
uint8_t* videobuffer(demux_stream_t* ds);

int sync_video_packet(demux_stream_t* ds);  // the next start code as 0x100 + its last byte, 0 at the end
int skip_video_packet(demux_stream_t* ds);  // the same behind the unit that waits
int read_video_packet(demux_stream_t* ds);  // appends the unit that waits; its size, 0 when the buffer is full
