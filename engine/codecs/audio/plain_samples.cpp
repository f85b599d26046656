/*
 * Reads uncompressed sound in whole units, packet by packet, and skips ahead on request.
 */
#include "engine/codecs/audio/plain_samples.h"

#include <algorithm>

#include "engine/demux/demuxer.h"

int read_plain_samples(sh_audio_t& sh, uint8_t* buffer, int length, int unit) {
    if (!begin_audio_packet(sh)) return 0;
    const int rest = sh.ds->buffer_size - sh.ds->buffer_pos;
    // With 4 bytes left and units of 6, one whole unit is still requested.
    return demux_read_data(sh.ds, buffer, std::min(length / unit, std::max(rest / unit, 1)) * unit);
}

int plain_samples_control(sh_audio_t& sh, int command, void*) {
    if (command != ADCTRL_SKIP_FRAME) return CONTROL_UNKNOWN;
    // For 176400 this is 11025, cut to 11024, a multiple of 4.
    demux_read_data(sh.ds, nullptr, sh.i_bps / 16 & ~3);
    return CONTROL_TRUE;
}
