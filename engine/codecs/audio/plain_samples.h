// What the decoders of uncompressed sound share.
#pragma once
#include "engine/codecs/dec_audio.h"

// Reads whole units of the current packet, or of the next when that is used up: each packet has a time of its own. A
// unit may begin in one packet and end in the next. Returns the bytes read; 0 at the end and at gaps.
int read_plain_samples(sh_audio_t& sh, uint8_t* buffer, int length, int unit);
int plain_samples_control(sh_audio_t& sh, int command, void*);
