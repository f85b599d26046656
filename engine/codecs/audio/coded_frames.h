// Whole frames out of a stream of bytes, for the drivers that pass sound on still coded.
#pragma once
#include "engine/demux/stheader.h"

// The length of the frame that begins with this header, 0 or less when none does. It notes what the header tells.
using frame_parser = int (*)(sh_audio_t& sh, const uint8_t* header);

// Puts the next frame into a_in_buffer in place of the one held, passing over anything else. False at the end.
bool find_coded_frame(sh_audio_t& sh, int header_size, frame_parser parse);
