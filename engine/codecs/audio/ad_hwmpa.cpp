// MPEG audio frames for a decoder outside, each padded to the size of the samples that it stands for.
#include <algorithm>
#include <utility>

#include "engine/audio/af_format.h"
#include "engine/base/mp_msg.h"
#include "engine/codecs/audio/coded_frames.h"
#include "engine/codecs/dec_audio.h"
#include "engine/demux/headers/audio_headers.h"

namespace {

bool find_frame(sh_audio_t& sh) {
    if (find_coded_frame(sh, 4, [](sh_audio_t&, const uint8_t* bytes) { return mp_get_mp3_header(bytes, nullptr); }))
        return true;
    mp_msg(MSGT_DECAUDIO, MSGL_INFO, "Cannot sync MPA frame: %d\r\n", 0);
    return false;
}

mp3_header held_header(const sh_audio_t& sh) {
    mp3_header header{};
    mp_get_mp3_header(sh.a_in_buffer.data(), &header);
    return header;
}

int preinit(sh_audio_t& sh) {
    sh.audio_out_minsize = sh.audio_in_minsize = 4608;
    sh.sample_format = AF_FORMAT_MPEG2;
    return 1;
}

int init(sh_audio_t& sh) {
    if (!find_frame(sh)) return 0;
    const mp3_header header = held_header(sh);
    sh.channels = header.channels;
    sh.samplerate = header.samplerate;
    sh.i_bps = header.bitrate * 125;
    sh.samplesize = 2;
    mp_msg(MSGT_DECAUDIO, MSGL_V, "AC_HWMPA initialized, bitrate: %d kb/s\r\n", header.bitrate);
    return 1;
}

int control(sh_audio_t& sh, int command, void*) {
    if (command != ADCTRL_RESYNC_STREAM && command != ADCTRL_SKIP_FRAME) return CONTROL_UNKNOWN;
    if (command == ADCTRL_SKIP_FRAME && !sh.a_in_buffer_len && !find_frame(sh)) return CONTROL_FALSE;
    return find_frame(sh);
}

int decode_audio(sh_audio_t& sh, uint8_t* buffer, int, int maxlen) {
    if (maxlen <= 0 || (!sh.a_in_buffer_len && !find_frame(sh))) return 0;
    const mp3_header header = held_header(sh);
    const int size = header.channels * header.samples_per_frame * 2;
    if (size > maxlen) return 0;
    std::fill_n(buffer, size, 0);
    std::copy_n(sh.a_in_buffer.data(), std::min(size, std::exchange(sh.a_in_buffer_len, 0)), buffer);
    sh.pts_bytes += size;
    return size;
}

const mp_codec_info_t info = {"MPEG audio pass-through (fake decoder)", "hwmpa", "", "", "For hardware decoders"};

}  // namespace

extern const ad_functions_t mpcodecs_ad_hwmpa = {
    .info = &info, .preinit = preinit, .init = init, .control = control, .decode_audio = decode_audio};
