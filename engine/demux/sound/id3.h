// ID3 tags, as clip information, chapters and attached covers.
#pragma once
#include "engine/demux/byte_window.h"

inline constexpr size_t ID3V2_HEAD_SIZE = 10;

// Size of the whole tag whose head, or with "3DI" whose footer, these bytes begin with; 0 when they don't.
int64_t id3v2_tag_size(std::span<const uint8_t> bytes, std::string_view magic = "ID3");
void read_id3v2(demuxer_t& demuxer, std::span<const uint8_t> tag);  // as much as there is of it
void read_leading_id3v2(demuxer_t& demuxer, byte_window& window);   // all at the position, which moves behind them
// Cuts ID3v1 and an appended ID3v2 off `movi_end`. ID3v1 only adds what isn't known yet. Moves the stream.
// False when there is neither.
bool read_trailing_id3(demuxer_t& demuxer);
