// G.711 sound: one byte a sample.
#include "engine/audio/g711.h"
#include "engine/base/ffmpeg.h"
#include "engine/codecs/audio/plain_samples.h"
#include "engine/demux/demuxer.h"

namespace {

int preinit(sh_audio_t& sh) {
    // Some containers give others the same tags.
    const bool other = sh.av_codec && sh.av_codec != AV_CODEC_ID_PCM_ALAW && sh.av_codec != AV_CODEC_ID_PCM_MULAW;
    // An `av_codec` of 0 counts as not known, and doesn't rule the stream out.
    if (other || !take_container_format(sh)) return 0;
    sh.audio_out_minsize = 2048;
    sh.ds->ss_div = 1;
    sh.ds->ss_mul = sh.wf->nChannels;
    return 1;
}

int init(sh_audio_t& sh) {
    sh.samplesize = 2;
    // Channels and rate must be set by now; unlike the sample size, they aren't filled in here. At
    // a byte a sample, their product is the input's bytes a second.
    sh.i_bps = sh.channels * sh.samplerate;
    return 1;
}

int decode_audio(sh_audio_t& sh, uint8_t* buffer, int minlen, int) {
    // Asks for half of `minlen`, as the samples double in size.
    const int length = read_plain_samples(sh, buffer, minlen / 2, sh.channels);
    const bool alaw = sh.format == 0x6 || sh.format == MKTAG('a', 'l', 'a', 'w');
    auto* out = reinterpret_cast<int16_t*>(buffer);
    // From the last to the first, so that a two-byte result only covers codes that have already
    // been read.
    for (int i = length; i-- > 0;) out[i] = alaw ? alaw_decode(buffer[i]) : ulaw_decode(buffer[i]);  // in place
    // Counts decoded bytes, not those read.
    sh.pts_bytes += length * 2;
    return length * 2;
}

const mp_codec_info_t info = {
    .name = "aLaw/uLaw audio decoder", .short_name = "alaw", .maintainer = "", .author = "", .comment = ""};

}  // namespace

extern const ad_functions_t mpcodecs_ad_alaw = {
    .info = &info, .preinit = preinit, .init = init, .control = plain_samples_control, .decode_audio = decode_audio};
