// The elementary video stream that is being read, cut at its start codes (00 00 01 and one more byte). One stream is
// read at a time. Engine thread only.
#pragma once
#include <cstdint>
#include <span>

struct demux_stream_t;

inline constexpr int VIDEOBUFFER_SIZE = 16 << 20;

// Units collected for the next frame. Room for VIDEOBUFFER_SIZE bytes; only what is used takes memory.
uint8_t* videobuffer();
extern int videobuf_len;
// A start code that was found but isn't in the buffer yet: its last byte (-1 none), and 4 while it waits. Readers set
// `videobuf_code_len` to 0 after a seek.
extern int next_nal, videobuf_code_len;

int sync_video_packet(demux_stream_t* ds);  // the next start code as 0x100 + its last byte, 0 at the end
int skip_video_packet(demux_stream_t* ds);  // the same behind the unit that waits
int read_video_packet(demux_stream_t* ds);  // appends the unit that waits; its size, 0 when the buffer is full
