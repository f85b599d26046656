// From the header of a sound track to a running decoder and its filters.
#include <algorithm>
#include <set>
#include <tuple>

#include "engine/audio/af.h"
#include "engine/base/mp_msg.h"
#include "engine/codecs/codec_cfg.h"
#include "engine/codecs/dec_audio.h"

extern const ad_functions_t mpcodecs_ad_alaw, mpcodecs_ad_dk3adpcm, mpcodecs_ad_dvdpcm, mpcodecs_ad_ffmpeg,
    mpcodecs_ad_imaadpcm, mpcodecs_ad_mp3lib, mpcodecs_ad_msadpcm, mpcodecs_ad_pcm, mpcodecs_ad_spdif;
extern const ad_functions_t mpcodecs_ad_hwac3, mpcodecs_ad_hwmpa, mpcodecs_ad_libvorbis;

// clang-format off
const ad_functions_t* const mpcodecs_ad_drivers[] = {
    &mpcodecs_ad_mp3lib,
    &mpcodecs_ad_hwac3,
    &mpcodecs_ad_hwmpa,
    &mpcodecs_ad_ffmpeg,
    &mpcodecs_ad_spdif,
    &mpcodecs_ad_pcm,
    &mpcodecs_ad_dvdpcm,
    &mpcodecs_ad_alaw,
    &mpcodecs_ad_imaadpcm,
    &mpcodecs_ad_msadpcm,
    &mpcodecs_ad_dk3adpcm,
    &mpcodecs_ad_libvorbis,
    nullptr};
// clang-format on

std::vector<std::string> audio_codec_list, audio_driver_families;
int heard_channel = 0;
float drc_level = 1;

namespace {

constexpr int decode_ahead = 131072;  // room in the decoded buffer beyond the largest block

// Null when no driver carries the name.
const ad_functions_t* find_audio_driver(const std::string& name) {
    for (const ad_functions_t* const* driver = mpcodecs_ad_drivers; *driver; driver++) {
        if (name == (*driver)->info->short_name) return *driver;
    }
    return nullptr;
}

// The order counts: preinit may set the sizes that the buffers are made from, and init may already
// decode into them. When init fails or no usable format comes out, uninit_audio clears up.
bool open_sound_decoder(sh_audio_t* sh) {
    int format = AF_FORMAT_FLOAT_NE;
    // Settled before preinit, so that the driver finds float as the format to give, with 4 bytes a
    // sample. If it declines, the format stays.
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
    // With an audio_out_minsize of 4608 this makes 135680 bytes, so a block still fits behind
    // 131072 waiting ones.
    const int size = sh->audio_out_minsize + decode_ahead;
    mp_msg(MSGT_DECAUDIO, MSGL_V, "dec_audio: Allocating %d + %d = %d bytes for output buffer.\n",
           sh->audio_out_minsize, decode_ahead, size);
    sh->a_buffer.assign(size_t(size), 0);
    sh->a_buffer_len = 0;

    if (!sh->ad_driver->init(*sh)) {
        mp_msg(MSGT_DECAUDIO, MSGL_WARN, "ADecoder init failed :(\n");
        // uninit_audio frees the driver's context only when this is set.
        sh->initialized = true;  // it may have got half-way
        uninit_audio(sh);
        return false;
    }
    sh->initialized = true;
    // Init can succeed without finding a format; the output rate computed in open_row would then
    // be zero too.
    if (!sh->channels || !sh->samplerate) {
        mp_msg(MSGT_DECAUDIO, MSGL_WARN, "Unknown/missing audio format -> no sound\n");
        uninit_audio(sh);
        return false;
    }
    // Init may have decoded the first samples, so their padding is cut here.
    sh->a_buffer_len = trim_padding(*sh, sh->a_buffer.data(), sh->a_buffer_len);
    return true;
}

// Both rates are bytes per second: 16000 in and 176400 out print as 128.0 kbit and 9.07%. o_bps is
// the divisor, so open_row fills it first.
void report_decoder(const sh_audio_t* sh) {
    mp_msg(MSGT_DECAUDIO, MSGL_INFO, "AUDIO: %d Hz, %d ch, %s, %3.1f kbit/%3.2f%% (ratio: %d->%d)\n", sh->samplerate,
           sh->channels, af_fmt2str_short(sh->sample_format), sh->i_bps * 0.008, double(sh->i_bps) / sh->o_bps * 100,
           sh->i_bps, sh->o_bps);
    mp_msg(MSGT_IDENTIFY, MSGL_INFO, "ID_AUDIO_BITRATE=%lld\nID_AUDIO_RATE=%d\nID_AUDIO_NCH=%d\n", sh->i_bps * 8ll,
           sh->samplerate, sh->channels);
}

// Tries the row that sh->codec points to. Nobody misses a driver that wasn't asked for: another row follows.
bool open_row(sh_audio_t* sh, bool asked_for) {
    const codecs_t& row = *sh->codec;
    sh->ad_driver = find_audio_driver(row.drv);
    if (!sh->ad_driver) {
        mp_msg(MSGT_DECAUDIO, asked_for ? MSGL_ERR : MSGL_V,
               "Requested audio codec family [%s] (afm=%s) not available.\nEnable it at compilation.\n",
               row.name.c_str(), row.drv.c_str());
        return false;
    }
    mp_msg(MSGT_DECAUDIO, MSGL_INFO, "Opening audio decoder: [%s] %s\n", sh->ad_driver->info->short_name,
           sh->ad_driver->info->name);
    // A tuple of references, while `told` is a copy because its type is spelled out. Assigning
    // `told` writes all six fields back, so that the next row starts from what was known before
    // this driver.
    auto format = std::tie(sh->samplerate, sh->channels, sh->sample_format, sh->samplesize, sh->i_bps, sh->o_bps);
    const std::tuple<int, int, int, int, int, int> told = format;
    if (!open_sound_decoder(sh)) {
        format = told;  // the driver may have got half-way
        mp_msg(MSGT_DECAUDIO, MSGL_INFO, "ADecoder init failed :(\n");
        return false;
    }
    // Unless the driver gave a rate: 2 channels * 44100 Hz * 2 bytes = 176400.
    if (!sh->o_bps) sh->o_bps = sh->channels * sh->samplerate * sh->samplesize;
    report_decoder(sh);
    sh->a_out_buffer.clear();
    sh->a_out_buffer_len = 0;
    return true;
}

// Hands the sound on for a receiver to decode. Few devices take that, so somebody must ask for it.
bool is_pass_through(const codecs_t& row) {
    return row.drv == "spdif" || row.drv == "hwac3" || row.drv == "hwmpa";
}

// Tries the rows of the codec table that fit, until a decoder runs. An empty name or family fits all.
bool init_audio(sh_audio_t* sh, std::string name, const std::string& family, int status, std::set<std::string>& tried) {
    const uint16_t tag = sh->wf ? sh->wf->wFormatTag : 0;
    const bool force = name.starts_with('+');
    if (force) name.erase(0, 1);
    const bool asked_for = !name.empty() || !family.empty();
    sh->codec = nullptr;
    for (;;) {
        sh->ad_driver = nullptr;
        uint32_t mapped = tag;
        sh->codec = find_audio_codec(sh->format, sh->wf ? &mapped : nullptr, sh->codec, force);
        // A row may map the tag to another for its driver. When the table is exhausted the header
        // gets its own tag back.
        if (sh->wf) sh->wf->wFormatTag = sh->codec ? uint16_t(mapped) : tag;
        if (!sh->codec) return false;
        // Rows passed over here aren't noted in `tried`, so a round with a lower status, or one
        // that asks for pass-through, can still take them. `force` lifts the status test, but a
        // row in `tried` stays barred.
        if (tried.contains(sh->codec->name) || (!name.empty() && sh->codec->name != name) ||
            (!family.empty() && sh->codec->drv != family) || (!force && sh->codec->status < status) ||
            (!asked_for && is_pass_through(*sh->codec))) {
            continue;
        }
        // Noted before opening, so that a row that fails isn't opened again in a later round.
        tried.insert(sh->codec->name);
        if (open_row(sh, asked_for)) return true;
    }
}

}  // namespace

// Takes the entries in order: a name, '+name' for a row that needn't know the format, '-name' to
// bar a row from what follows, an empty one for free choice. `tried` is shared by all attempts of
// one call.
int init_best_audio_codec(sh_audio_t* sh, const std::vector<std::string>& codecs,
                          const std::vector<std::string>& families) {
    sh->resync = [](sh_common_t& stream) { resync_audio_stream(static_cast<sh_audio_t*>(&stream)); };
    sh->skip_frame = [](sh_common_t& stream) { skip_audio_frame(static_cast<sh_audio_t*>(&stream)); };
    std::set<std::string> tried;
    const auto try_family = [&](const std::string& family) {
        // All rows of status 2 get their turn before any of status 1, wherever they stand in the
        // table.
        for (int status = 2; status >= 0; status--) {
            if (init_audio(sh, "", family, status, tried)) return true;
        }
        return false;
    };
    const auto try_entry = [&](const std::string& entry) {
        if (entry.starts_with('-')) {
            // Counts as tried without having been opened; false lets the search go on to the next
            // entry.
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
        // The table can't keep up with FFmpeg: what no other row opens, one takes.
        return try_family("") || init_audio(sh, "+ffother", "", -1, tried);
    };

    sh->initialized = false;
    // A const vector like `codecs`, so that `entries` can refer to either without a copy.
    static const std::vector<std::string> any = {""};
    const auto& entries = codecs.empty() ? any : codecs;
    // Stops at the first entry that returns true, so nothing more is opened after a success.
    if (std::none_of(entries.begin(), entries.end(), try_entry)) {
        mp_msg(MSGT_DECAUDIO, MSGL_ERR, "Cannot find codec for audio format 0x%X.\n", sh->format);
        return 0;
    }
    mp_msg(MSGT_DECAUDIO, MSGL_INFO, "Selected audio codec: [%s] afm: %s (%s)\n", sh->codec->name.c_str(),
           sh->codec->drv.c_str(), sh->codec->info.c_str());
    return 1;
}

// The three pointers bring the wanted output and take back what the chain settled on. On failure
// they stay as they were, and the stream loses its former chain too.
int init_audio_filters(sh_audio_t* sh, int in_rate, int* out_rate, int* out_channels, int* out_format) {
    auto chain = sh->afilter;
    if (!chain) {
        // The filters are taken down before the struct goes, whoever lets go of the chain last.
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

// Also fit for a stream that is half open or closed: buffers, lengths and times are reset in any
// case, the driver's context only when `initialized` is set.
void uninit_audio(sh_audio_t* sh) {
    if (sh->afilter) {
        mp_msg(MSGT_DECAUDIO, MSGL_V, "Uninit audio filters...\n");
        sh->afilter = nullptr;
    }
    if (sh->initialized) {
        mp_msg(MSGT_DECAUDIO, MSGL_V, "Uninit audio: %s\n", sh->codec->drv.c_str());
        // ad_functions_t has no uninit, so what the driver keeps here is released with the
        // context.
        sh->context.reset();
        sh->initialized = false;
    }
    // Swapping with an empty vector gives the memory back, where clear() would keep it.
    for (auto* buffer : {&sh->a_out_buffer, &sh->a_buffer, &sh->a_in_buffer, &sh->a_history})
        std::vector<uint8_t>().swap(*buffer);
    sh->a_out_buffer_len = sh->a_buffer_len = sh->a_in_buffer_len = 0;
    sh->a_silence = 0;
    sh->pts = MP_NOPTS_VALUE;  // a track may be opened again, elsewhere
    sh->pts_bytes = 0;
}

void afm_help() {
    mp_msg(MSGT_DECAUDIO, MSGL_INFO, "Available (compiled-in) audio codec families/drivers:\n");
    mp_msg(MSGT_IDENTIFY, MSGL_INFO, "ID_AUDIO_DRIVERS\n");
    mp_msg(MSGT_DECAUDIO, MSGL_INFO, "    afm:    info:  (comment)\n");
    for (const ad_functions_t* const* driver = mpcodecs_ad_drivers; *driver; driver++) {
        const mp_codec_info_t& info = *(*driver)->info;
        // The comment must not be null; an empty one just leaves out the brackets.
        if (*info.comment) {
            mp_msg(MSGT_DECAUDIO, MSGL_INFO, "%9s  %s (%s)\n", info.short_name, info.name, info.comment);
        } else {
            mp_msg(MSGT_DECAUDIO, MSGL_INFO, "%9s  %s\n", info.short_name, info.name);
        }
    }
}
