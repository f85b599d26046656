/*
 * Turns 4-bit IMA codes into samples and does the common work of decoders that read ADPCM in
 * blocks. adpcm_preinit has to come first: it stores the block size in ss_mul, from which the bit
 * rate, the reads and the skips are worked out. An ima_channel carries its sample and step index
 * from one code to the next.
 */
#include "engine/codecs/audio/adpcm.h"

namespace {

constexpr int16_t steps[89] = {
    7,    8,     9,     10,    11,    12,    13,    14,    16,    17,    19,    21,    23,    25,    28,
    31,   34,    37,    41,    45,    50,    55,    60,    66,    73,    80,    88,    97,    107,   118,
    130,  143,   157,   173,   190,   209,   230,   253,   279,   307,   337,   371,   408,   449,   494,
    544,  598,   658,   724,   796,   876,   963,   1060,  1166,  1282,  1411,  1552,  1707,  1878,  2066,
    2272, 2499,  2749,  3024,  3327,  3660,  4026,  4428,  4871,  5358,  5894,  6484,  7132,  7845,  8630,
    9493, 10442, 11487, 12635, 13899, 15289, 16818, 18500, 20350, 22385, 24623, 27086, 29794, 32767,
};
constexpr int index_changes[8] = {-1, -1, -1, -1, 2, 4, 6, 8};

}  // namespace

// Bit 8 of the code is the sign. The callers work out the change from the old index, which moves
// only here.
int16_t ima_channel::move(int code, int change) {
    sample = std::clamp(code & 8 ? sample - change : sample + change, -32768, 32767);
    index = std::clamp(index + index_changes[code & 7], 0, 88);
    return int16_t(sample);
}

int16_t ima_channel::next(int code) {
    // At index 0 the step is 7, so code 5 gives 7 * 11 >> 3 = 9.
    return move(code, steps[index] * (2 * (code & 7) + 1) >> 3);
}

int16_t ima_channel::next_dk3(int code) {
    const int step = steps[index];
    // The same code 5 at step 7 gives 0 + 7 + 1 = 8 here, one less than in next.
    return move(code, (step >> 3) + (code & 4 ? step : 0) + (code & 2 ? step >> 1 : 0) + (code & 1 ? step >> 2 : 0));
}

bool adpcm_preinit(sh_audio_t& sh, int64_t block, int64_t samples, int64_t decoded) {
    if (samples < 1 || !take_container_format(sh)) return false;
    sh.ds->ss_mul = unsigned(block);
    sh.ds->ss_div = unsigned(samples);
    sh.audio_in_minsize = int(block);
    sh.audio_out_minsize = int(std::max<int64_t>(decoded, 8192));
    return true;
}

void adpcm_init(sh_audio_t& sh, int frames) {
    sh.channels = std::min(sh.channels, 2);
    sh.samplesize = 2;
    // At 44100 Hz, blocks of 1024 bytes with 1012 frames make 44622 bytes a second. The product is
    // taken in 64 bits, and max avoids a division by zero.
    sh.i_bps = int(int64_t(sh.samplerate) * sh.ds->ss_mul / std::max(frames, 1));
}

bool adpcm_read_block(sh_audio_t& sh, int maxlen) {
    const int block = int(sh.ds->ss_mul);
    // The sizes are checked before anything is read, so a refused block stays in the stream. One
    // cut short by the end counts as none.
    return begin_audio_packet(sh) && sh.audio_out_minsize <= maxlen && block <= int(sh.a_in_buffer.size()) &&
           demux_read_data(sh.ds, sh.a_in_buffer.data(), block) == block;
}

int adpcm_control(sh_audio_t& sh, int command, void*) {
    if (command != ADCTRL_SKIP_FRAME) return CONTROL_UNKNOWN;
    demux_read_data(sh.ds, nullptr, int(sh.ds->ss_mul));
    return CONTROL_TRUE;
}
