// AC-3 and DTS frames for a receiver to decode, each in a burst of IEC 61937 that is as long as its samples would be.
#include <algorithm>
#include <utility>

#include "engine/audio/af_format.h"
#include "engine/base/mp_msg.h"
#include "engine/codecs/audio/coded_frames.h"
#include "engine/codecs/audio/dts_frame.h"
#include "engine/codecs/dec_audio.h"
#include "engine/demux/headers/audio_headers.h"

namespace {

constexpr int header_size = 12, preamble_size = 8, ac3_burst_size = 6144;
constexpr int ac3_kilobits[] = {32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 384, 448, 512, 576, 640};

int isdts = -1;  // what was last announced

bool is_dts(const sh_audio_t& sh) {
    return sh.format == 0x2001;
}

int note_frame(sh_audio_t& sh, int length, int samplerate, int bitrate) {
    const char* const name = is_dts(sh) ? "DTS" : "AC3";
    if (std::exchange(isdts, is_dts(sh)) != is_dts(sh))
        mp_msg(MSGT_DECAUDIO, MSGL_STATUS, "hwac3: switched to %s, %d bps, %d Hz\n", name, bitrate, samplerate);
    mp_msg(MSGT_DECAUDIO, MSGL_DBG2, "ac3dts: %s len=%d  flags=0x0  %d Hz %d bit/s\n", name, length, samplerate,
           bitrate);
    sh.samplerate = samplerate;
    sh.i_bps = bitrate / 8;
    return length;
}

int parse_ac3(sh_audio_t& sh, const uint8_t* bytes) {
    const int version = bytes[5] >> 3, size_code = bytes[4] & 0x3F;
    if (version >= 12 || size_code >= 38) return -1;
    // Versions above 8 halve the rates of the same frames.
    const int halvings = std::max(version - 8, 0);
    const uint8_t usual[] = {bytes[0], bytes[1], bytes[2], bytes[3], bytes[4], 8 << 3};
    int samplerate = 0;
    const int length = mp_a52_framesize(usual, &samplerate);
    if (length <= 0) return -1;
    return note_frame(sh, length, samplerate >> halvings, ac3_kilobits[size_code / 2] * 1000 >> halvings);
}

int parse_dts(sh_audio_t& sh, const uint8_t* bytes) {
    dts_header header;
    const int length = dts_decode_header(bytes, header);
    return length > 0 && header.samplerate ? note_frame(sh, length, header.samplerate, header.bitrate) : -1;
}

bool ac3dts_fillbuff(sh_audio_t& sh) {
    return find_coded_frame(sh, header_size, is_dts(sh) ? parse_dts : parse_ac3);
}

// A payload that is too long is cut: the burst's length is the receiver's clock.
int write_burst(uint8_t* out, int size, bool big_endian, int type, size_t bits, std::span<const uint8_t> payload) {
    std::fill_n(out, size, 0);
    for (const int word : {0xF872, 0x4E1F, type, int(bits)}) {
        out[big_endian] = uint8_t(word);
        out[!big_endian] = uint8_t(word >> 8);
        out += 2;
    }
    std::copy_n(payload.data(), std::min(payload.size(), size_t(size - preamble_size)), out);
    return size;
}

int write_dts_burst(uint8_t* out, std::span<const uint8_t> frame) {
    dts_header header;
    if (dts_decode_header(frame.data(), header) < 0) return -1;
    const int type = header.samples == 512 ? 11 : header.samples == 1024 ? 12 : header.samples == 2048 ? 13 : 0;
    if (!type) mp_msg(MSGT_DECAUDIO, MSGL_ERR, "DTS: %d-sample bursts not supported\n", header.samples);
    const size_t room = size_t(header.samples * 4 - preamble_size);
    const bool pack = frame.size() > room && dts_has_14_bit_words(frame.data()) && frame.size() * 14 / 16 <= room;
    const std::vector<uint8_t> words = dts_little_endian_words(frame, pack);
    if (pack)
        mp_msg(MSGT_DECAUDIO, MSGL_DBG3,
               "DTS: shrink 14 bits stream to 16 bits %02x%02x%02x%02x => %02x%02x%02x%02x, new size %zu.\n", frame[0],
               frame[1], frame[2], frame[3], words[0], words[1], words[2], words[3], words.size());
    else if (frame.size() > room)
        mp_msg(MSGT_DECAUDIO, MSGL_ERR, "DTS: more data than fits\n");
    return write_burst(out, header.samples * 4, false, type, (pack ? words.size() : frame.size()) * 8, words);
}

int preinit(sh_audio_t& sh) {
    sh.audio_out_minsize = 16384;
    sh.audio_in_minsize = 8192;
    sh.channels = sh.samplesize = 2;
    sh.sample_format = is_dts(sh) ? AF_FORMAT_IEC61937_LE : AF_FORMAT_IEC61937_BE;
    return 1;
}

int init(sh_audio_t& sh) {
    if (ac3dts_fillbuff(sh)) return 1;
    mp_msg(MSGT_DECAUDIO, MSGL_ERR, "AC3/DTS sync failed\n");
    return 0;
}

int control(sh_audio_t& sh, int command, void*) {
    if (command != ADCTRL_RESYNC_STREAM && command != ADCTRL_SKIP_FRAME) return CONTROL_UNKNOWN;
    ac3dts_fillbuff(sh);
    return CONTROL_TRUE;
}

int decode_audio(sh_audio_t& sh, uint8_t* buffer, int, int) {
    if (!sh.a_in_buffer_len && !ac3dts_fillbuff(sh)) return -1;
    const std::span<const uint8_t> frame(sh.a_in_buffer.data(), size_t(std::exchange(sh.a_in_buffer_len, 0)));
    const int size = is_dts(sh)
                         ? write_dts_burst(buffer, frame)
                         : write_burst(buffer, ac3_burst_size, true, (frame[5] & 7) << 8 | 1, frame.size() * 8, frame);
    sh.pts_bytes += std::max(size, 0);
    return size;
}

const mp_codec_info_t info = {"AC3/DTS pass-through S/PDIF", "hwac3", "", "", ""};

}  // namespace

extern const ad_functions_t mpcodecs_ad_hwac3 = {
    .info = &info, .preinit = preinit, .init = init, .control = control, .decode_audio = decode_audio};
