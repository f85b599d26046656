// Samples without any header: the options say what they are.
#include "engine/base/demuxer_type.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/sound/steady_sound.h"

namespace {

int channels = 2, samplerate = 44100, samplesize = 2, bitrate = 0, format = 1;

int byte_rate() {
    if (!bitrate) return samplerate * samplesize * channels;
    return bitrate < 1000 ? bitrate * 125 : bitrate / 8;  // small numbers are kbit/s
}

demuxer_t* demux_rawaudio_open(demuxer_t& demuxer) {
    const auto file = std::make_shared<steady_sound>(demuxer, byte_rate(), channels * samplesize);
    sh_audio_t& sh = begin_sound_file(demuxer, file, uint32_t(format));
    sh.channels = channels;
    sh.samplerate = samplerate;
    sh.samplesize = samplesize;
    sh.i_bps = byte_rate();
    sh.needs_parsing = 1;
    sh.wf.make() = {.wFormatTag = uint16_t(format),
                    .nChannels = uint16_t(channels),
                    .nSamplesPerSec = uint32_t(samplerate),
                    .nAvgBytesPerSec = uint32_t(byte_rate()),
                    .nBlockAlign = uint16_t(channels * samplesize),
                    .wBitsPerSample = uint16_t(8 * samplesize),
                    .cbSize = 0};
    return &demuxer;
}

}  // namespace

const m_option_t demux_rawaudio_opts[] = {
    {"channels", &channels, &m_type_int, M_OPT_RANGE, 1, 8},
    {"rate", &samplerate, &m_type_int, M_OPT_RANGE, 1000, 384000},
    {"samplesize", &samplesize, &m_type_int, M_OPT_RANGE, 1, 8},
    {"bitrate", &bitrate, &m_type_int, M_OPT_RANGE, 0, INT32_MAX},
    {"format", &format, &m_type_int, M_OPT_RANGE, 0, INT32_MAX},
    {nullptr, nullptr, nullptr},
};

extern const demuxer_desc_t demuxer_desc_rawaudio = {
    .info = "Raw audio demuxer",
    .name = "rawaudio",
    .shortdesc = "rawaudio",
    .author = "",
    .comment = "",
    .type = DEMUXER_TYPE_RAWAUDIO,
    .safe_check = 0,
    .fill_buffer = sound_file_fill_buffer,
    .open = demux_rawaudio_open,
    .seek = sound_file_seek,
    .control = sound_file_control,
};
