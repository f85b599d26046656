// Duck's DK3 ADPCM: stereo as a sum with twice the samples of the difference.
#include "engine/base/mp_msg.h"
#include "engine/codecs/audio/adpcm.h"

namespace {

constexpr int header = 16;

int preinit(sh_audio_t& sh) {
    // Without a format the size is 0, which the next line refuses along with blocks that hold no
    // codes.
    const int block = sh.wf ? sh.wf->nBlockAlign : 0;
    // Three codes make two stereo pairs. A block of 1024 has 2016 codes, so 1344 pairs or 2688
    // samples: 5376 bytes, within the 6144 of block * 6.
    return block > header && adpcm_preinit(sh, block, (8 * block - 128) / 3, block * 6);
}

int init(sh_audio_t& sh) {
    adpcm_init(sh, int(sh.ds->ss_div) / 2);
    sh.channels = 2;
    return 1;
}

int decode_audio(sh_audio_t& sh, uint8_t* buffer, int, int maxlen) {
    if (maxlen < sh.audio_out_minsize) mp_msg(MSGT_DECAUDIO, MSGL_V, "dk3adpcm: maxlen too small in decode_audio\n");
    if (!adpcm_read_block(sh, maxlen)) return -1;
    const uint8_t* in = sh.a_in_buffer.data();
    ima_channel sum(read_s16le(in + 10), in[14]), difference(read_s16le(in + 12), in[15]);
    int spread = difference.sample;
    auto* out = reinterpret_cast<int16_t*>(buffer);
    // Sum and difference may leave 16 bits together: 32000 and 1000 give 33000, stored as 32767.
    const auto put = [&] {
        *out++ = int16_t(std::clamp(sum.sample + spread, -32768, 32767));
        *out++ = int16_t(std::clamp(sum.sample - spread, -32768, 32767));
    };
    const int codes = (int(sh.ds->ss_mul) - header) * 2;
    // The low half of a byte comes first.
    const auto code = [&](int i) { return in[header + i / 2] >> (i & 1 ? 4 : 0) & 0xF; };
    // Each group is sum, difference, sum; an incomplete one at the end is dropped.
    for (int i = 0; i + 3 <= codes; i += 3) {
        sum.next_dk3(code(i));
        difference.next_dk3(code(i + 1));
        // Averaged with its previous value, then used for both pairs: a difference of 100 after a
        // spread of 40 gives 70.
        spread = (difference.sample + spread) / 2;
        put();
        sum.next_dk3(code(i + 2));
        put();
    }
    const int length = int(reinterpret_cast<uint8_t*>(out) - buffer);
    sh.pts_bytes += length;
    return length;
}

const mp_codec_info_t info = {
    .name = "Duck Corp. DK3 ADPCM decoder", .short_name = "dk3adpcm", .maintainer = "", .author = "", .comment = ""};

}  // namespace

extern const ad_functions_t mpcodecs_ad_dk3adpcm = {
    .info = &info, .preinit = preinit, .init = init, .control = adpcm_control, .decode_audio = decode_audio};
