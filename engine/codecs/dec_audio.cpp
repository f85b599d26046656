#include "engine/codecs/dec_audio.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstring>
#include <set>
#include <tuple>

#include "engine/audio/af.h"
#include "engine/codecs/codec_cfg.h"
#include "engine/control/mp_msg.h"
#include "engine/demux/demuxer.h"

extern const ad_functions_t mpcodecs_ad_alaw, mpcodecs_ad_dk3adpcm, mpcodecs_ad_dvdpcm, mpcodecs_ad_ffmpeg,
    mpcodecs_ad_imaadpcm, mpcodecs_ad_msadpcm, mpcodecs_ad_pcm, mpcodecs_ad_spdif;

const ad_functions_t* const mpcodecs_ad_drivers[] = {
    &mpcodecs_ad_ffmpeg,  &mpcodecs_ad_spdif,    &mpcodecs_ad_pcm,
    &mpcodecs_ad_dvdpcm,  &mpcodecs_ad_alaw,     &mpcodecs_ad_imaadpcm,
    &mpcodecs_ad_msadpcm, &mpcodecs_ad_dk3adpcm, nullptr,
};

std::vector<std::string> audio_codec_list, audio_fm_list;
int audio_output_channels = 2, fakemono = 0;
float drc_level = 1;

namespace {

constexpr int decode_ahead = 131072;  // room in the decoded buffer beyond the largest block
constexpr int remembered = 2;         // seconds of decoded sound
// Seconds. What is shorter may be a coarse time stamp; what is longer, the beginning of another recording.
constexpr double shortest_gap = 0.1, longest_gap = 30;

const ad_functions_t* find_driver(const std::string& name) {
    for (const ad_functions_t* const* driver = mpcodecs_ad_drivers; *driver; driver++) {
        if (name == (*driver)->info->short_name) return *driver;
    }
    return nullptr;
}

bool open_decoder(sh_audio_t* sh) {
    int format = AF_FORMAT_FLOAT_NE;
    if (af_cfg.force & AF_FORCE_FLOAT && sh->ad_driver->control(*sh, ADCTRL_QUERY_FORMAT, &format) == CONTROL_TRUE) {
        sh->sample_format = AF_FORMAT_FLOAT_NE;
        sh->samplesize = 4;
    }
    if (!sh->ad_driver->preinit(*sh)) {
        mp_msg(MSGT_DECAUDIO, MSGL_ERR, "ADecoder preinit failed :(\n");
        return false;
    }
    if (sh->audio_in_minsize > 0) {
        mp_msg(MSGT_DECAUDIO, MSGL_V, "dec_audio: Allocating %d bytes for input buffer.\n", sh->audio_in_minsize);
        sh->a_in_buffer.assign(size_t(sh->audio_in_minsize), 0);
        sh->a_in_buffer_len = 0;
    }
    const int size = sh->audio_out_minsize + decode_ahead;
    mp_msg(MSGT_DECAUDIO, MSGL_V, "dec_audio: Allocating %d + %d = %d bytes for output buffer.\n",
           sh->audio_out_minsize, decode_ahead, size);
    sh->a_buffer.assign(size_t(size), 0);
    sh->a_buffer_len = 0;

    if (!sh->ad_driver->init(*sh)) {
        mp_msg(MSGT_DECAUDIO, MSGL_WARN, "ADecoder init failed :(\n");
        sh->initialized = true;  // it may have got half-way
        uninit_audio(sh);
        return false;
    }
    sh->initialized = true;
    if (!sh->channels || sh->channels > AF_NCH || !sh->samplerate) {
        mp_msg(MSGT_DECAUDIO, MSGL_WARN, "Unknown/missing audio format -> no sound\n");
        uninit_audio(sh);
        return false;
    }
    return true;
}

void report_decoder(const sh_audio_t* sh) {
    mp_msg(MSGT_DECAUDIO, MSGL_INFO, "AUDIO: %d Hz, %d ch, %s, %3.1f kbit/%3.2f%% (ratio: %d->%d)\n", sh->samplerate,
           sh->channels, af_fmt2str_short(sh->sample_format), sh->i_bps * 8 * 0.001,
           double(sh->i_bps) / sh->o_bps * 100, sh->i_bps, sh->o_bps);
    mp_msg(MSGT_IDENTIFY, MSGL_INFO, "ID_AUDIO_BITRATE=%d\nID_AUDIO_RATE=%d\nID_AUDIO_NCH=%d\n", sh->i_bps * 8,
           sh->samplerate, sh->channels);
}

// Tries the row that sh->codec points to. Nobody misses a driver that wasn't asked for: another row follows.
bool open_row(sh_audio_t* sh, bool asked_for) {
    const codecs_t& row = *sh->codec;
    sh->ad_driver = find_driver(row.drv);
    if (!sh->ad_driver) {
        mp_msg(MSGT_DECAUDIO, asked_for ? MSGL_ERR : MSGL_V,
               "Requested audio codec family [%s] (afm=%s) not available.\nEnable it at compilation.\n",
               row.name.c_str(), row.drv.c_str());
        return false;
    }
    mp_msg(MSGT_DECAUDIO, MSGL_INFO, "Opening audio decoder: [%s] %s\n", sh->ad_driver->info->short_name,
           sh->ad_driver->info->name);
    auto format = std::tie(sh->samplerate, sh->channels, sh->sample_format, sh->samplesize, sh->i_bps, sh->o_bps);
    const std::tuple<int, int, int, int, int, int> told = format;
    if (!open_decoder(sh)) {
        format = told;  // the driver may have got half-way
        mp_msg(MSGT_DECAUDIO, MSGL_INFO, "ADecoder init failed :(\n");
        return false;
    }
    if (!sh->o_bps) sh->o_bps = sh->channels * sh->samplerate * sh->samplesize;
    report_decoder(sh);
    sh->a_out_buffer.clear();
    sh->a_out_buffer_len = 0;
    return true;
}

// The table can't keep up with FFmpeg: what no row decodes, FFmpeg may know by itself.
bool open_unlisted(sh_audio_t* sh) {
    static const codecs_t other = [] {
        codecs_t row{};
        row.name = "ffother";
        row.info = "Whatever else FFmpeg decodes";
        row.drv = "ffmpeg";
        return row;
    }();
    sh->codec = &other;
    return open_row(sh, true);
}

// Tries the rows of the codec table that fit, until a decoder runs. An empty name or family fits all.
bool init_audio(sh_audio_t* sh, std::string name, const std::string& family, int status, std::set<std::string>& tried) {
    const uint16_t tag = sh->wf ? sh->wf->wFormatTag : 0;
    const bool force = name.starts_with('+');
    if (force) name.erase(0, 1);
    sh->codec = nullptr;
    for (;;) {
        sh->ad_driver = nullptr;
        uint32_t mapped = tag;
        sh->codec = find_audio_codec(sh->format, sh->wf ? &mapped : nullptr, sh->codec, force);
        if (sh->wf) sh->wf->wFormatTag = sh->codec ? uint16_t(mapped) : tag;
        if (!sh->codec) return false;
        if (tried.contains(sh->codec->name) || (!name.empty() && sh->codec->name != name) ||
            (!family.empty() && sh->codec->drv != family) || (!force && sh->codec->status < status)) {
            continue;
        }
        tried.insert(sh->codec->name);
        if (open_row(sh, !name.empty() || !family.empty())) return true;
    }
}

}  // namespace

int init_best_audio_codec(sh_audio_t* sh, const std::vector<std::string>& codecs,
                          const std::vector<std::string>& families) {
    std::set<std::string> tried;
    const auto try_family = [&](const std::string& family) {
        for (int status = 2; status >= 0; status--) {
            if (init_audio(sh, "", family, status, tried)) return true;
        }
        return false;
    };
    const auto try_entry = [&](const std::string& entry) {
        if (entry.starts_with('-')) {
            tried.insert(entry.substr(1));
            return false;
        }
        if (!entry.empty()) {
            mp_msg(MSGT_DECAUDIO, MSGL_INFO, "Forced audio codec: %s\n", entry.c_str());
            return init_audio(sh, entry, "", -1, tried);
        }
        for (const std::string& family : families) {
            mp_msg(MSGT_DECAUDIO, MSGL_INFO, "Trying to force audio codec driver family %s...\n", family.c_str());
            if (try_family(family)) return true;
        }
        return try_family("");
    };

    sh->initialized = false;
    static const std::vector<std::string> any = {""};
    const auto& entries = codecs.empty() ? any : codecs;
    const bool anything = std::find(entries.begin(), entries.end(), "") != entries.end();
    if (!std::any_of(entries.begin(), entries.end(), try_entry) && !(anything && open_unlisted(sh))) {
        mp_msg(MSGT_DECAUDIO, MSGL_ERR, "Cannot find codec for audio format 0x%X.\n", sh->format);
        return 0;
    }
    mp_msg(MSGT_DECAUDIO, MSGL_INFO, "Selected audio codec: [%s] afm: %s (%s)\n", sh->codec->name.c_str(),
           sh->codec->drv.c_str(), sh->codec->info.c_str());
    return 1;
}

int init_audio_filters(sh_audio_t* sh, int in_rate, int* out_rate, int* out_channels, int* out_format) {
    auto chain = sh->afilter;
    if (!chain) {
        chain = std::shared_ptr<af_stream_t>(new af_stream_t, [](af_stream_t* chain) {
            af_uninit(chain);
            delete chain;
        });
    }
    chain->input = {.rate = in_rate, .nch = sh->channels, .format = sh->sample_format};
    chain->output = {.rate = *out_rate, .nch = *out_channels, .format = *out_format};
    af_fix_parameters(&chain->input);
    af_fix_parameters(&chain->output);
    chain->cfg = af_cfg;

    mp_msg(MSGT_DECAUDIO, MSGL_V, "Building audio filter chain for %dHz/%dch/%s -> %dHz/%dch/%s...\n",
           chain->input.rate, chain->input.nch, af_fmt2str_short(chain->input.format), chain->output.rate,
           chain->output.nch, af_fmt2str_short(chain->output.format));
    if (af_init(chain.get()) != 0) {
        sh->afilter = nullptr;
        return 0;
    }
    *out_rate = chain->output.rate;
    *out_channels = chain->output.nch;
    *out_format = chain->output.format;
    sh->afilter = chain;
    return 1;
}

void uninit_audio(sh_audio_t* sh) {
    if (sh->afilter) {
        mp_msg(MSGT_DECAUDIO, MSGL_V, "Uninit audio filters...\n");
        sh->afilter = nullptr;
    }
    if (sh->initialized) {
        mp_msg(MSGT_DECAUDIO, MSGL_V, "Uninit audio: %s\n", sh->codec->drv.c_str());
        sh->context.reset();
        sh->initialized = false;
    }
    for (auto* buffer : {&sh->a_out_buffer, &sh->a_buffer, &sh->a_in_buffer, &sh->a_history})
        std::vector<uint8_t>().swap(*buffer);
    sh->a_out_buffer_len = sh->a_buffer_len = sh->a_in_buffer_len = sh->a_silence = 0;
    sh->pts = MP_NOPTS_VALUE;  // a track may be opened again, elsewhere
    sh->pts_bytes = 0;
}

bool audio_gap(sh_audio_t& sh, double pts) {
    if (pts == MP_NOPTS_VALUE || sh.pts == MP_NOPTS_VALUE || sh.o_bps <= 0) return false;
    const double gap = pts - sh.pts - double(sh.pts_bytes) / sh.o_bps;
    if (gap < shortest_gap || gap > longest_gap) return false;
    sh.a_silence = int(std::min<int64_t>(std::llround(gap * sh.samplerate) * sh.channels * sh.samplesize, INT_MAX));
    return true;
}

bool begin_audio_packet(sh_audio_t& sh) {
    if (sh.ds->buffer_pos < sh.ds->buffer_size) return true;
    const double pts = ds_get_next_pts(sh.ds);
    if (audio_gap(sh, pts)) return false;
    if (pts != MP_NOPTS_VALUE) {
        sh.pts = pts;
        sh.pts_bytes = 0;
    }
    ds_fill_buffer(sh.ds);
    return true;
}

// Like a driver's decode_audio.
static int put_silence(sh_audio_t* sh, uint8_t* buffer, int maxlen) {
    const int frame = sh->channels * sh->samplesize, length = std::min(sh->a_silence, maxlen / frame * frame);
    const uint8_t value = sh->sample_format == AF_FORMAT_U8       ? 0x80
                          : sh->sample_format == AF_FORMAT_MU_LAW ? 0xFF
                          : sh->sample_format == AF_FORMAT_A_LAW  ? 0xD5
                                                                  : 0;
    std::fill_n(buffer, length, value);
    sh->a_silence -= length;
    sh->pts_bytes += length;
    return length;
}

static void remember(sh_audio_t* sh, const uint8_t* samples, int length) {
    const size_t most = size_t(sh->o_bps) * remembered;
    sh->a_history.insert(sh->a_history.end(), samples, samples + length);
    if (sh->a_history.size() > 2 * most) sh->a_history.erase(sh->a_history.begin(), sh->a_history.end() - long(most));
}

bool rewind_audio(sh_audio_t* sh, double seconds) {
    const auto length = std::llround(seconds * sh->samplerate) * sh->channels * sh->samplesize;
    if (length < 0 || length > int64_t(sh->a_history.size())) return false;
    sh->a_buffer.resize(std::max(sh->a_buffer.size(), size_t(sh->a_buffer_len + length)));
    std::copy_backward(sh->a_buffer.begin(), sh->a_buffer.begin() + sh->a_buffer_len,
                       sh->a_buffer.begin() + sh->a_buffer_len + length);
    std::copy(sh->a_history.end() - length, sh->a_history.end(), sh->a_buffer.begin());
    sh->a_history.resize(sh->a_history.size() - size_t(length));
    sh->a_buffer_len += int(length);
    sh->a_out_buffer_len = 0;
    return true;
}

// Decodes until `length` bytes wait in a_buffer, and passes them through the filters to the end of a_out_buffer.
static int filter_n_bytes(sh_audio_t* sh, int length) {
    af_data_t block = {.rate = sh->samplerate, .nch = sh->channels, .format = sh->sample_format};
    af_fix_parameters(&block);
    const int frame = sh->channels * sh->samplesize;
    int error = 0;
    while (sh->a_buffer_len < length) {
        uint8_t* end = &sh->a_buffer[sh->a_buffer_len];
        const int room = int(sh->a_buffer.size()) - sh->a_buffer_len;
        int got = sh->a_silence ? put_silence(sh, end, std::min(room, length - sh->a_buffer_len))
                                : sh->ad_driver->decode_audio(*sh, end, length - sh->a_buffer_len, room);
        if (got > 0) got -= got % frame;  // a file may end in the middle of one
        if (got <= 0 && sh->a_silence) continue;
        const bool changed =
            sh->samplerate != block.rate || sh->channels != block.nch || sh->sample_format != block.format;
        if (got <= 0 || changed) {
            error = changed ? -2 : -1;
            length = sh->a_buffer_len;
            break;
        }
        sh->a_buffer_len += got;
    }

    block.audio = sh->a_buffer.data();
    block.len = length;
    remember(sh, block.audio, length);  // filters may work on the block itself
    if (error == -2) sh->a_history.clear();
    const af_data_t* filtered = af_play(sh->afilter.get(), &block);
    if (!filtered) return -1;
    const size_t needed = size_t(sh->a_out_buffer_len) + size_t(filtered->len);
    if (sh->a_out_buffer.size() < needed) {
        mp_msg(MSGT_DECAUDIO, MSGL_V, "Increasing filtered audio buffer size from %d to %d\n",
               int(sh->a_out_buffer.size()), int(needed));
        sh->a_out_buffer.resize(needed);
    }
    std::copy_n(filtered->audio, filtered->len, sh->a_out_buffer.data() + sh->a_out_buffer_len);
    sh->a_out_buffer_len = int(needed);

    sh->a_buffer_len -= length;
    memmove(sh->a_buffer.data(), sh->a_buffer.data() + length, size_t(sh->a_buffer_len));
    return error;
}

int mp_decode_audio(sh_audio_t* sh, int minlen) {
    // Decoded sound is cut between frames, and in pieces that filters can work on quickly.
    const int unit = sh->channels * sh->samplesize * 16;
    if (!unit || !sh->initialized || !sh->afilter) return -1;
    const double multiplier = af_calc_filter_multiplier(sh->afilter.get());
    const int most = (int(sh->a_buffer.size()) - sh->audio_out_minsize) / unit * unit;

    bool holding_back = false;  // the filters keep more than expected: go on in small steps
    while (sh->a_out_buffer_len < minlen) {
        double wanted = (minlen - sh->a_out_buffer_len) / multiplier + unit * 32;
        if (holding_back) wanted = 2000;
        int length = int(std::min(wanted, double(most))) / unit * unit;
        if (wanted < most) holding_back = true;
        const int error = filter_n_bytes(sh, std::max(length, unit));
        if (error < 0) return error;
    }
    return 0;
}

void resync_audio_stream(sh_audio_t* sh) {
    sh->a_in_buffer_len = sh->a_buffer_len = sh->a_out_buffer_len = sh->a_silence = 0;
    sh->a_history.clear();
    sh->pts = MP_NOPTS_VALUE;
    sh->pts_bytes = 0;
    if (sh->initialized) sh->ad_driver->control(*sh, ADCTRL_RESYNC_STREAM, nullptr);
}

void skip_audio_frame(sh_audio_t* sh) {
    if (!sh->initialized) return;
    if (sh->ad_driver->control(*sh, ADCTRL_SKIP_FRAME, nullptr) != CONTROL_TRUE) ds_fill_buffer(sh->ds);
}

void afm_help() {
    mp_msg(MSGT_DECAUDIO, MSGL_INFO, "Available (compiled-in) audio codec families/drivers:\n");
    mp_msg(MSGT_IDENTIFY, MSGL_INFO, "ID_AUDIO_DRIVERS\n");
    mp_msg(MSGT_DECAUDIO, MSGL_INFO, "    afm:    info:  (comment)\n");
    for (const ad_functions_t* const* driver = mpcodecs_ad_drivers; *driver; driver++) {
        const mp_codec_info_t& info = *(*driver)->info;
        if (*info.comment) {
            mp_msg(MSGT_DECAUDIO, MSGL_INFO, "%9s  %s (%s)\n", info.short_name, info.name, info.comment);
        } else {
            mp_msg(MSGT_DECAUDIO, MSGL_INFO, "%9s  %s\n", info.short_name, info.name);
        }
    }
}
