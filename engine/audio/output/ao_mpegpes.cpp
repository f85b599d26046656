// Writes the sound as PES packets: to a file of its own, or else between the pictures of the video output "mpegpes".
// mpegpes:file=FILE
#include <algorithm>
#include <cerrno>
#include <cstring>

#include "engine/audio/af_format.h"
#include "engine/audio/output/file_outputs.h"
#include "engine/base/m_option.h"
#include "engine/base/mp_msg.h"
#include "engine/base/pes_writer.h"
#include "engine/base/picture_time.h"

namespace {

constexpr int lpcm_rates[] = {48000, 96000, 44100, 32000};  // by their codes
constexpr int most_at_once = 32000;
int freq_id = 0;

bool open_file() {
    int card = 1;
    std::string file;
    const m_option_t options[] = {{"card", &card, &m_type_int}, {"file", &file, &m_type_string}, {}};
    if (!m_option_set(options, ao_subdevice))
        mp_msg(MSGT_VIDEOOUT, MSGL_ERR, "AO_MPEGPES, Unrecognized options\n");
    else if (card < 1 || card > 4)
        mp_msg(MSGT_VIDEOOUT, MSGL_ERR, "DVB card number must be between 1 and 4\n");
    else if (file.empty())
        return bool(mpegpes_pictures);
    else if (mpegpes_sound.open(file))
        return true;
    else
        mp_msg(MSGT_VIDEOOUT, MSGL_ERR, "ao_mpegpes: %s\n", strerror(errno));
    return false;
}

int init(int rate, int, int format, int) {
    if (audio_driver_list.empty() || !open_file()) return 0;  // it stands before the sound device
    if (format == AF_FORMAT_AC3_LE) format = AF_FORMAT_AC3_BE;
    if (is_for_receiver(format))
        format = AF_FORMAT_IEC61937_BE;
    else if (format != AF_FORMAT_MPEG2 && format != AF_FORMAT_AC3_BE)
        format = AF_FORMAT_S16_BE;
    freq_id = int(std::ranges::find(lpcm_rates, rate) - lpcm_rates) % 4;
    const int freq = lpcm_rates[freq_id];
    if (freq != rate) mp_msg(MSGT_AUDIOOUT, MSGL_ERR, "[AO MPEGPES] %d Hz not supported, try to resample.\n", rate);
    ao_data = {.samplerate = freq, .channels = 2, .format = format, .bps = freq * 4, .outburst = 2000};
    return 1;
}

int get_space() {
    if (!mpegpes_pictures || !vo_pts) return most_at_once;
    const int64_t behind = int64_t(ao_data.bps) * picture_lead(ao_data.pts) / 90000;
    return int(std::clamp<int64_t>(behind, 0, most_at_once)) / ao_data.outburst * ao_data.outburst;
}

int my_ao_write(const uint8_t* data, int len) {
    return (mpegpes_sound ? mpegpes_sound : mpegpes_pictures).write(data, size_t(len)) ? len : 0;
}

int play(const void* data, int len, int) {
    const auto* const bytes = static_cast<const uint8_t*>(data);
    const auto pts = uint64_t(std::max(ao_data.pts, 0));
    if (ao_data.format == AF_FORMAT_MPEG2)
        send_mpeg_pes_packet(bytes, len, 0x1C0, pts, 1, my_ao_write);
    else
        send_mpeg_lpcm_packet(bytes, len, 0xA0, pts, freq_id, my_ao_write);
    return len;
}

constexpr ao_info_t info = {"MPEG-PES audio output", "mpegpes", "", ""};

}  // namespace

extern const ao_functions_t audio_out_mpegpes = sound_writer(
    &info, init, [](int) { mpegpes_sound.close(); }, get_space, play);
