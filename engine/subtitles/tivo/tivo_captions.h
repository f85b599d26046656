// Closed captions and programme data (XDS) of TiVo recordings, as a page of text on the on-screen display: the data in
// its first line, the captions below. Engine thread only.
#pragma once
#include <cstdint>
#include <span>

// The kind (1 captions, 2 XDS) and a pair of bytes without their parity. Shows nothing unless captions are on.
void tivo_caption_bytes(std::span<const uint8_t> data);
void ty_clear_captions();
void ty_end_captions();  // takes the page off the display, and forgets all
