// The uncompressed sound of DVDs. Samples of 20 and 24 bits come in groups: the upper 16 bits of all, then the rest.
#include <algorithm>

#include "engine/audio/af_format.h"
#include "engine/audio/reorder_ch.h"
#include "engine/base/mp_msg.h"
#include "engine/codecs/audio/plain_samples.h"
#include "engine/demux/demuxer.h"

namespace {

constexpr int rates[4] = {48000, 96000, 44100, 32000};

enum class width { bits16, bits20, bits24 };

width width_of(const sh_audio_t& sh) {
    if (sh.codecdata.size() != 3) return width::bits16;
    const int code = sh.codecdata[1] >> 6;
    return code == 1 ? width::bits20 : code == 2 ? width::bits24 : width::bits16;
}

int preinit(sh_audio_t& sh) {
    sh.audio_out_minsize = 2048;
    return 1;
}

int init(sh_audio_t& sh) {
    sh.channels = 2;
    sh.samplerate = 48000;
    if (sh.codecdata.size() == 3) {
        sh.channels = (sh.codecdata[1] & 7) + 1;
        sh.samplerate = rates[sh.codecdata[1] >> 4 & 3];
    }
    const width width = width_of(sh);
    sh.sample_format = width == width::bits16 ? AF_FORMAT_S16_BE : AF_FORMAT_S24_BE;
    sh.samplesize = width == width::bits16 ? 2 : 3;
    sh.i_bps = sh.channels * sh.samplesize * sh.samplerate;
    if (width == width::bits20) {
        sh.i_bps = sh.channels * sh.samplerate * 5 / 2;
        mp_msg(MSGT_DECAUDIO, MSGL_INFO,
               "Samples of this format are needed to improve support. Please contact the developers.\n");
    }
    return 1;
}

// Puts a group's samples together, three bytes each.
void unpack(const uint8_t* in, width width, int samples, uint8_t* out) {
    const uint8_t* rest = in + 2 * samples;
    for (int i = 0; i < samples; i++) {
        *out++ = in[2 * i];
        *out++ = in[2 * i + 1];
        *out++ = width == width::bits24 ? rest[i] : i & 1 ? uint8_t(rest[i / 2] << 4) : rest[i / 2] & 0xF0;
    }
}

int decode_audio(sh_audio_t& sh, uint8_t* buffer, int minlen, int maxlen) {
    const width width = width_of(sh);
    const int frame = sh.channels * sh.samplesize;
    int length = 0;
    if (width == width::bits16) {
        length = read_plain_samples(sh, buffer, std::min((minlen + frame - 1) / frame, maxlen / frame) * frame, frame);
        sh.pts_bytes += length;
    } else {
        const int samples = sh.channels == 1 ? 2 : 4, packed = samples * (width == width::bits24 ? 6 : 5) / 2;
        uint8_t group[4 * 3];
        while ((length < minlen || length % frame) && length + 3 * samples <= maxlen &&
               read_plain_samples(sh, group, packed, packed) == packed) {
            unpack(group, width, samples, buffer + length);
            length += 3 * samples;
            sh.pts_bytes += 3 * samples;
        }
    }
    reorder_channel_nch(buffer, AF_CHANNEL_LAYOUT_WAVE, AF_CHANNEL_LAYOUT_ENGINE, sh.channels, length / sh.samplesize,
                        sh.samplesize);
    return length;
}

const mp_codec_info_t info = {.name = "Uncompressed DVD/VOB LPCM audio decoder",
                              .short_name = "dvdpcm",
                              .maintainer = "",
                              .author = "",
                              .comment = ""};

}  // namespace

extern const ad_functions_t mpcodecs_ad_dvdpcm = {
    .info = &info, .preinit = preinit, .init = init, .control = plain_samples_control, .decode_audio = decode_audio};
