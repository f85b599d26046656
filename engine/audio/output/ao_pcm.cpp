// Writes the sound to a WAVE file, or as bare samples. pcm:file=FILE:nowaveheader:fast
#include <algorithm>

#include "engine/audio/af_format.h"
#include "engine/audio/output/file_outputs.h"
#include "engine/audio/reorder_ch.h"
#include "engine/base/m_option.h"
#include "engine/base/mp_msg.h"
#include "engine/base/output_file.h"
#include "engine/base/picture_time.h"

namespace {

constexpr uint32_t unknown_length = 0x7FFFF000, longest_length = 0xFFFFF000;

output_file fp;
std::string ao_outputfilename;
int ao_pcm_waveheader = 1, fast = 0;
uint64_t data_length = 0;

int sample_bytes() {
    return af_fmt2bits(ao_data.format) / 8;
}

std::string wave_header(uint32_t length) {
    constexpr uint32_t channel_masks[] = {0x0607, 0x060F, 0x0727, 0x063F};  // of 5 to 8 channels
    const int channels = ao_data.channels, tag = ao_data.format == AF_FORMAT_FLOAT_LE ? 3 : 1;
    const bool extensible = channels >= 5 && channels <= 8;
    const uint32_t format_size = extensible ? 40 : 16;
    std::string header = "RIFF";
    const auto put = [&](int bytes, auto... values) {
        for (const uint32_t value : {uint32_t(values)...})
            for (int i = 0; i < bytes; i++) header += char(value >> 8 * i);
    };
    put(4, length + 20 + format_size);
    header += "WAVEfmt ";
    put(4, format_size);
    put(2, extensible ? 0xFFFE : tag, channels);
    put(4, ao_data.samplerate, ao_data.bps);
    put(2, channels * sample_bytes(), 8 * sample_bytes());
    if (extensible) {
        put(2, 22, 8 * sample_bytes());
        put(4, channel_masks[channels - 5], tag, 0x00100000, 0xAA000080, 0x719B3800);
    }
    header += "data";
    put(4, length);
    return header;
}

int init(int rate, int channels, int format, int) {
    constexpr int wave_formats[] = {AF_FORMAT_U8,       AF_FORMAT_S16_LE, AF_FORMAT_S24_LE, AF_FORMAT_S32_LE,
                                    AF_FORMAT_FLOAT_LE, AF_FORMAT_AC3_BE, AF_FORMAT_AC3_LE, AF_FORMAT_IEC61937_LE};
    ao_pcm_waveheader = 1, fast = 0, data_length = 0;
    ao_outputfilename.clear();
    const m_option_t options[] = {{"waveheader", &ao_pcm_waveheader, &m_type_switch},
                                  {"file", &ao_outputfilename, &m_type_string},
                                  {"fast", &fast, &m_type_switch},
                                  {}};
    // A machine without a sound device mustn't find its folders filling up with sound.
    if (audio_driver_list.empty() || !m_option_set(options, ao_subdevice)) return 0;
    if (ao_outputfilename.empty()) ao_outputfilename = ao_pcm_waveheader ? "audiodump.wav" : "audiodump.pcm";
    if (ao_pcm_waveheader && !std::ranges::count(wave_formats, format))
        format = is_for_receiver(format) ? AF_FORMAT_IEC61937_LE : AF_FORMAT_S16_LE;
    ao_data = {.samplerate = rate, .channels = channels, .format = format, .buffersize = 131072};
    const int frame = channels * sample_bytes();
    if (frame <= 0 || int64_t(rate) * frame > INT32_MAX) return 0;
    ao_data.bps = rate * frame;
    ao_data.outburst = 65536 / frame * frame;

    mp_msg(MSGT_AUDIOOUT, MSGL_INFO, "[AO PCM] File: %s (%s)\nPCM: Samplerate: %iHz Channels: %s Format %s\n",
           ao_outputfilename.c_str(), ao_pcm_waveheader ? "WAVE" : "RAW PCM", rate, channels > 1 ? "Stereo" : "Mono",
           af_fmt2str_short(format));
    mp_msg(MSGT_AUDIOOUT, MSGL_INFO,
           "[AO PCM] Info: Faster dumping is achieved with --fast -novideo -ao pcm\n"
           "[AO PCM] Info: To write WAVE files use -ao pcm:waveheader (default).\n");
    if (fp.open(ao_outputfilename) && (!ao_pcm_waveheader || fp.write(wave_header(unknown_length)))) return 1;
    mp_msg(MSGT_AUDIOOUT, MSGL_ERR, "[AO PCM] Failed to open %s for writing!\n", ao_outputfilename.c_str());
    fp.close();
    return 0;
}

void correct_header() {
    if (!fp.rewind())
        return mp_msg(MSGT_AUDIOOUT, MSGL_ERR, "Could not seek to start, WAV size headers not updated!\n");
    if (data_length > longest_length)
        mp_msg(MSGT_AUDIOOUT, MSGL_ERR, "File larger than allowed for WAV files, may play truncated!\n");
    fp.write(wave_header(uint32_t(std::min<uint64_t>(data_length, longest_length))));
}

void uninit(int) {
    if (ao_pcm_waveheader) correct_header();
    fp.close();
}

int get_space() {
    return !vo_pts || picture_lead(ao_data.pts) + fast * 30000 > 0 ? ao_data.outburst : 0;
}

int play(const void* data, int len, int) {
    std::string samples(static_cast<const char*>(data), size_t(len));
    if (ao_data.format != AF_FORMAT_IEC61937_LE)
        reorder_channel_nch(samples.data(), AF_CHANNEL_LAYOUT_ENGINE, AF_CHANNEL_LAYOUT_WAVE, ao_data.channels,
                            len / sample_bytes(), sample_bytes());
    if (fp.write(samples)) data_length += samples.size();
    return len;
}

constexpr ao_info_t info = {"RAW PCM/WAVE file writer audio output", "pcm", "", ""};

}  // namespace

extern const ao_functions_t audio_out_pcm = sound_writer(&info, init, uninit, get_space, play);
