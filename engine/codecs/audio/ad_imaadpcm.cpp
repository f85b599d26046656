// IMA ADPCM in the blocks of WAVE files, QuickTime films and old games (DK4).
#include "engine/codecs/audio/adpcm.h"

namespace {

constexpr int qt_block = 34, qt_samples = 64;  // of one channel

enum class block_layout { wave, quicktime, dk4 };

block_layout layout_of(const sh_audio_t& sh) {
    if (sh.format == 0x11 || sh.format == 0x1100736D) return block_layout::wave;
    return sh.format == 0x61 ? block_layout::dk4 : block_layout::quicktime;
}

int preinit(sh_audio_t& sh) {
    if (!sh.wf) return 0;
    const int block = sh.wf->nBlockAlign, channels = sh.wf->nChannels;
    if (layout_of(sh) == block_layout::quicktime) {
        return adpcm_preinit(sh, qt_block * channels, qt_samples, qt_samples * 2 * 2);
    }
    return adpcm_preinit(sh, block, (block - 4 * channels) * 2, block * 4);
}

int init(sh_audio_t& sh) {
    const int samples = int(sh.ds->ss_div);
    adpcm_init(sh, layout_of(sh) == block_layout::quicktime ? samples : samples / std::min<int>(sh.wf->nChannels, 2));
    return 1;
}

// The header holds the first sample of each channel. Behind it, left and right alternate in groups of four bytes.
int decode_wave(const uint8_t* in, int length, int16_t* out, int channels) {
    const int group = 4 * channels, groups = length / group - 1;
    ima_channel state[2] = {{read_s16le(in), in[2]}, {read_s16le(in + group - 4), in[group - 2]}};
    for (int c = 0; c < channels; c++) *out++ = int16_t(state[c].sample);
    for (int g = 0; g < groups; g++) {
        in += group;
        for (int c = 0; c < channels; c++) {
            for (int i = 0; i < 8; i++) {
                out[i * channels + c] = state[c].next(in[4 * c + i / 2] >> (i & 1 ? 4 : 0) & 0xF);
            }
        }
        out += 8 * channels;
    }
    return (groups * 8 + 1) * channels;
}

int decode_quicktime(const uint8_t* in, int16_t* out, int channels) {
    for (int c = 0; c < channels; c++, in += qt_block) {
        ima_channel state(int16_t((in[0] << 8 | in[1]) & 0xFF80), in[1] & 0x7F);
        for (int i = 0; i < qt_samples; i++) {
            out[i * channels + c] = state.next(in[2 + i / 2] >> (i & 1 ? 4 : 0) & 0xF);
        }
    }
    return qt_samples * channels;
}

// The same header; then the channels alternate with each code.
int decode_dk4(const uint8_t* in, int length, int16_t* out, int channels) {
    const int header = 4 * channels;
    ima_channel state[2] = {{read_s16le(in), in[2]}, {read_s16le(in + header - 4), in[header - 2]}};
    const int samples = (length - header) * 2 - channels;
    for (int i = 0; i < samples; i++) {
        const int c = i % channels, code = i - channels;
        out[i] =
            i < channels ? int16_t(state[c].sample) : state[c].next(in[header + code / 2] >> (code & 1 ? 0 : 4) & 0xF);
    }
    return samples;
}

int decode_audio(sh_audio_t& sh, uint8_t* buffer, int, int maxlen) {
    if (!adpcm_read_block(sh, maxlen)) return -1;
    const uint8_t* in = sh.a_in_buffer.data();
    auto* out = reinterpret_cast<int16_t*>(buffer);
    const int length = int(sh.ds->ss_mul);
    const block_layout layout = layout_of(sh);
    const int samples = layout == block_layout::wave  ? decode_wave(in, length, out, sh.channels)
                        : layout == block_layout::dk4 ? decode_dk4(in, length, out, sh.channels)
                                                      : decode_quicktime(in, out, sh.channels);
    sh.pts_bytes += 2 * samples;
    return 2 * samples;
}

const mp_codec_info_t info = {
    .name = "IMA ADPCM audio decoder", .short_name = "imaadpcm", .maintainer = "", .author = "", .comment = ""};

}  // namespace

extern const ad_functions_t mpcodecs_ad_imaadpcm = {
    .info = &info, .preinit = preinit, .init = init, .control = adpcm_control, .decode_audio = decode_audio};
