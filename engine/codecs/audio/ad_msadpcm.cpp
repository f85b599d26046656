// Microsoft's ADPCM: each code corrects a prediction from the two samples before it.
#include "engine/base/mp_msg.h"
#include "engine/codecs/audio/adpcm.h"

namespace {

// Factors in 256ths, indexed by the raw code: 230 shrinks the step and 768 triples it. The second
// half belongs to the negative codes, so entry 8 is for -8 and entry 15 for -1.
constexpr int adaptation[16] = {230, 230, 230, 230, 307, 409, 512, 614, 768, 614, 512, 409, 307, 230, 230, 230};
constexpr int coefficients[7][2] = {{64, 0}, {128, -64}, {0, 0}, {48, 16}, {60, 0}, {115, -52}, {98, -58}};

struct channel_t {
    int coefficient = 0, delta = 0, sample1 = 0, sample2 = 0;

    int16_t next(int code) {
        const int* c = coefficients[coefficient];
        const int signed_code = code & 8 ? code - 16 : code;
        // With the weights {128, -64}, samples 100 and 90 predict (12800 - 5760) / 64 = 110, and
        // code 15 at a delta of 16 brings that to 94. The delta used is the old one, so this must
        // come before its update.
        const int value = std::clamp((sample1 * c[0] + sample2 * c[1]) / 64 + signed_code * delta, -32768, 32767);
        // The product can exceed 32 bits, hence int64_t. The floor of 16 keeps the step from dying
        // out: 16 * 230 / 256 would be 14.
        delta = std::clamp(int(int64_t(adaptation[code]) * delta / 256), 16, 0xFFFFFF);
        sample2 = sample1;
        sample1 = value;
        return int16_t(value);
    }
};

int preinit(sh_audio_t& sh) {
    const int block = sh.wf ? sh.wf->nBlockAlign : 0;
    // Without a wf both sides are 0 and the comparison holds; it is then the sample count of -12
    // that adpcm_preinit refuses.
    return block >= 7 * std::min<int>(sh.wf ? sh.wf->nChannels : 0, 2) &&
           adpcm_preinit(sh, block, 2 * block - 12, block * 4);
}

int init(sh_audio_t& sh) {
    const int channels = std::min<int>(sh.wf->nChannels, 2);
    // The header gives two frames for its 7 bytes a channel, hence the 6: a stereo block of 1024
    // bytes holds 1012 frames, a mono one 2036.
    adpcm_init(sh, (sh.wf->nBlockAlign - 6 * channels) * 2 / channels);
    return 1;
}

int decode_audio(sh_audio_t& sh, uint8_t* buffer, int, int maxlen) {
    if (!adpcm_read_block(sh, maxlen)) return -1;
    const uint8_t* in = sh.a_in_buffer.data();
    auto* out = reinterpret_cast<int16_t*>(buffer);
    const int channels = sh.channels, length = int(sh.ds->ss_mul);

    channel_t state[2];
    for (int c = 0; c < channels; c++) {
        // The header goes field by field, not channel by channel. For the second of two channels
        // the delta is at byte 4, sample1 at 8 and sample2 at 12.
        const uint8_t* words = in + channels + 2 * c;
        state[c] = {in[c], read_s16le(words), read_s16le(words + 2 * channels), read_s16le(words + 4 * channels)};
        if (in[c] > 6) {
            mp_msg(MSGT_DECAUDIO, MSGL_WARN, "MS ADPCM: coefficient (%d) out of range (should be [0..6])\n", in[c]);
            state[c].coefficient = 6;
        }
        // sample2 is the older of the two, so it is played first.
        out[c] = int16_t(state[c].sample2);
        out[channels + c] = int16_t(state[c].sample1);
    }
    out += 2 * channels;
    // The high half of a byte comes first. In mono both halves go through state[0], since channels
    // - 1 is 0.
    for (int i = 7 * channels; i < length; i++) {
        *out++ = state[0].next(in[i] >> 4);
        *out++ = state[channels - 1].next(in[i] & 0xF);
    }
    sh.pts_bytes += (length - 6 * channels) * 4;
    return (length - 6 * channels) * 4;
}

const mp_codec_info_t info = {
    .name = "MS ADPCM audio decoder", .short_name = "msadpcm", .maintainer = "", .author = "", .comment = ""};

}  // namespace

extern const ad_functions_t mpcodecs_ad_msadpcm = {
    .info = &info, .preinit = preinit, .init = init, .control = adpcm_control, .decode_audio = decode_audio};
