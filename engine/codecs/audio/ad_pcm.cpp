// Uncompressed sound, as the many containers write it.
#include <algorithm>

#include "engine/audio/af_format.h"
#include "engine/audio/reorder_ch.h"
#include "engine/base/ffmpeg.h"
#include "engine/codecs/audio/frame_samples.h"
#include "engine/codecs/audio/plain_samples.h"
#include "engine/demux/demuxer.h"

namespace {

int preinit(sh_audio_t& sh) {
    sh.audio_out_minsize = 2048;
    return 1;
}

struct encoding {
    int format, size;  // size 0: as the container says
};

encoding find_encoding(uint32_t tag, int size) {
    switch (tag) {
        case 0x0:
        case 0x1:
        case 0xFFFE:
            // Sizes other than 1, 3 and 4 end up as 16 bits here, even 0 or 8; init compares the
            // widths afterwards and turns down what doesn't agree.
            return {size == 1   ? AF_FORMAT_U8
                    : size == 3 ? AF_FORMAT_S24_LE
                    : size == 4 ? AF_FORMAT_S32_LE
                                : AF_FORMAT_S16_LE,
                    0};
        case 0x3:
            return {AF_FORMAT_FLOAT_LE, 0};
        case 0x6:
            return {AF_FORMAT_A_LAW, 0};
        case 0x7:
            return {AF_FORMAT_MU_LAW, 0};
        case 0x11:
            return {AF_FORMAT_IMA_ADPCM, 0};
        case 0x50:
            return {AF_FORMAT_MPEG2, 0};
        case MKTAG('r', 'a', 'w', ' '):
            return {size == 1 ? AF_FORMAT_U8 : AF_FORMAT_S16_BE, 0};
        case MKTAG('t', 'w', 'o', 's'):
            return {size == 1 ? AF_FORMAT_S8 : AF_FORMAT_S16_BE, 0};
        case MKTAG('s', 'o', 'w', 't'):
            return {size == 1 ? AF_FORMAT_S8 : AF_FORMAT_S16_LE, 0};
        case MKTAG('F', 'L', '3', '2'):
        case MKTAG('f', 'l', '3', '2'):
            return {AF_FORMAT_FLOAT_BE, 4};
        case MKTAG('2', '3', 'l', 'f'):
        case MKTAG('l', 'p', 'c', 'm'):
            return {AF_FORMAT_FLOAT_LE, 4};
        case MKTAG('i', 'n', '2', '4'):
            return {AF_FORMAT_S24_BE, 3};
        case MKTAG('4', '2', 'n', 'i'):
            return {AF_FORMAT_S24_LE, 3};
        case MKTAG('i', 'n', '3', '2'):
            return {AF_FORMAT_S32_BE, 4};
        case MKTAG('2', '3', 'n', 'i'):
            return {AF_FORMAT_S32_LE, 4};
        default:
            // For an unknown tag only the size is left to go by: two bytes are taken as signed
            // little-endian, anything else as unsigned bytes.
            return {size == 2 ? AF_FORMAT_S16_LE : AF_FORMAT_U8, 0};
    }
}

int init(sh_audio_t& sh) {
    if (!take_container_format(sh)) return 0;
    // Speakers elsewhere than usual are for FFmpeg's decoder, whose samples are put in their places.
    const uint32_t speakers = speakers_of(sh);
    // Where the container names no speakers the count has to do, and seven channels are turned
    // down.
    if (speakers ? !is_engine_layout(speakers) : sh.channels == 7) return 0;
    // Rounds up to whole bytes, so 12 bits take 2 and 20 bits take 3. It stays 0 when the
    // container gives no width.
    const int size = (sh.wf->wBitsPerSample + 7) / 8;
    const encoding found = find_encoding(sh.format, size);
    // Some containers give others the same tags.
    if (sh.av_codec && av_get_bits_per_sample(AVCodecID(sh.av_codec)) != af_fmt2bits(found.format)) return 0;
    sh.i_bps = int(sh.wf->nAvgBytesPerSec);
    sh.sample_format = found.format;
    // The size that belongs to the tag wins over the container's, and 2 is used when neither gives
    // one.
    sh.samplesize = found.size ? found.size : size ? size : 2;
    // Refuses a stream whose format and sample size disagree, as decode_audio would cut its frames
    // at the wrong places. Tag 0x1 with 64 bits, for example, finds a 16-bit format but a size of
    // 8 bytes. With no width at all it finds 16 bits and 2 bytes, and passes.
    return af_fmt2bits(sh.sample_format) == 8 * sh.samplesize;
}

int decode_audio(sh_audio_t& sh, uint8_t* buffer, int minlen, int maxlen) {
    const int unit = sh.samplesize * sh.channels;
    // Rounds up to whole frames, so that no read ends between two channels: for 4096 bytes wanted
    // and a unit of 6, it asks for 4098. The rounding can go beyond maxlen, hence the test that
    // follows.
    const int length = (minlen + unit - 1) / unit * unit;
    if (length > maxlen) return -1;
    const int got = read_plain_samples(sh, buffer, length, unit);
    sh.pts_bytes += got;
    // Puts the channels into the engine's order in place. The count is in samples over all
    // channels, not in frames, hence the division by samplesize alone.
    reorder_channel_nch(buffer, AF_CHANNEL_LAYOUT_WAVE, AF_CHANNEL_LAYOUT_ENGINE, sh.channels, got / sh.samplesize,
                        sh.samplesize);
    return got;
}

const mp_codec_info_t info = {
    .name = "Uncompressed PCM audio decoder", .short_name = "pcm", .maintainer = "", .author = "", .comment = ""};

}  // namespace

extern const ad_functions_t mpcodecs_ad_pcm = {
    .info = &info, .preinit = preinit, .init = init, .control = plain_samples_control, .decode_audio = decode_audio};
