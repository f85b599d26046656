// G.711 sound: one byte a sample.
#include "engine/audio/g711.h"
#include "engine/codecs/dec_audio.h"
#include "engine/codecs/ffmpeg.h"
#include "engine/demux/demuxer.h"

namespace {

int preinit(sh_audio_t& sh) {
    // init reads `wf` without a check, so a stream without it has to be refused here.
    if (!sh.wf) return 0;
    sh.audio_out_minsize = 2048;
    // One sample for every channel takes as many bytes as there are channels.
    sh.ds->ss_div = 1;
    sh.ds->ss_mul = sh.wf->nChannels;
    return 1;
}

int init(sh_audio_t& sh) {
    sh.channels = sh.wf->nChannels;
    sh.samplerate = int(sh.wf->nSamplesPerSec);
    sh.samplesize = 2;
    // Bytes of input a second, not of the decoded sound, which has twice as many.
    sh.i_bps = sh.channels * sh.samplerate;
    return 1;
}

void uninit(sh_audio_t&) {}

int control(sh_audio_t& sh, int command, void*) {
    if (command != ADCTRL_SKIP_FRAME) return CONTROL_UNKNOWN;
    // Skips about a sixteenth of a second, rounded down to a multiple of 4: 11025 bytes a second
    // give 689, so 688.
    demux_read_data(sh.ds, nullptr, sh.i_bps / 16 & ~3);
    return CONTROL_TRUE;
}

int decode_audio(sh_audio_t& sh, uint8_t* buffer, int minlen, int) {
    if (!begin_audio_packet(sh)) return 0;
    // Half of `minlen`, because each byte read becomes two.
    const int length = demux_read_data(sh.ds, buffer, minlen / 2);
    const bool alaw = sh.format == 0x6 || sh.format == MKTAG('a', 'l', 'a', 'w');
    auto* out = reinterpret_cast<int16_t*>(buffer);
    // Backwards, since sample i covers the bytes 2i and 2i+1: going forwards, the first sample
    // would overwrite the second code before it is read.
    for (int i = length; i-- > 0;) out[i] = alaw ? alaw_decode(buffer[i]) : ulaw_decode(buffer[i]);  // in place
    sh.pts_bytes += length * 2;
    return length * 2;
}

const mp_codec_info_t info = {
    .name = "aLaw/uLaw audio decoder", .short_name = "alaw", .maintainer = "", .author = "", .comment = ""};

}  // namespace

extern const ad_functions_t mpcodecs_ad_alaw = {.info = &info,
                                                .preinit = preinit,
                                                .init = init,
                                                .uninit = uninit,
                                                .control = control,
                                                .decode_audio = decode_audio};
