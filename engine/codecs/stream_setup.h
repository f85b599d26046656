#pragma once
#include "engine/demux/stheader.h"

// Many codecs describe the stream in front of a picture, some only of the very first. A decoder that begins elsewhere
// needs that all the same, so it is put where containers keep such data, if they haven't done so themselves. To be
// called before anything of the stream was decoded; reads on to its first packet.
void find_stream_setup(sh_video_t& sh);
