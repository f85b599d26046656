// What the ADPCM decoders share: they read one block at a time into a_in_buffer and start afresh with each.
#pragma once
#include <algorithm>
#include <cstdint>

#include "engine/codecs/dec_audio.h"
#include "engine/demux/demuxer.h"

// One channel of IMA ADPCM: every 4-bit code moves the sample by a part of a step, and changes the step.
struct ima_channel {
    int sample, index;

    ima_channel(int sample, int index) : sample(sample), index(std::clamp(index, 0, 88)) {}
    int16_t next(int code);
    int16_t next_dk3(int code);  // the change is put together from parts that are each rounded down
  private:
    int16_t move(int code, int change);
};

inline int16_t read_s16le(const uint8_t* bytes) {
    return int16_t(bytes[0] | bytes[1] << 8);
}

// Takes the container's word on the channels and the size of a block, which decodes to at most `decoded` bytes. False
// when that can't be right.
bool adpcm_preinit(sh_audio_t& sh, int64_t block, int64_t samples, int64_t decoded);
void adpcm_init(sh_audio_t& sh, int frames);  // in a block
// Reads a block into a_in_buffer. False at the end, or when what comes of it might not fit.
bool adpcm_read_block(sh_audio_t& sh, int maxlen);
int adpcm_control(sh_audio_t& sh, int command, void*);
