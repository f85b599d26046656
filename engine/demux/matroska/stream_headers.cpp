// Matroska's tracks as our headers. All are described before the first is announced, so that the file can be declined.
#include <algorithm>

#include "engine/base/mp_msg.h"
#include "engine/demux/byte_window.h"
#include "engine/demux/matroska/codec_ids.h"
#include "engine/demux/matroska/matroska.h"
#include "engine/demux/riff/codec_tags.h"
#include "engine/demux/track_choice.h"

namespace mkv {

namespace {

using byte_span = std::span<const uint8_t>;

template <class Row, size_t Count>
const Row* find_codec(const Row (&table)[Count], std::string_view id) {
    for (const Row& row : table)
        if (id.starts_with(row.id) && (id.size() == row.id.size() || id[row.id.size()] == '/')) return &row;
    return nullptr;
}

bool describe_windows_video(mkv_track_entry_t& track, sh_video_t& sh) {
    const auto& data = track.private_data;
    if (data.size() < sizeof(BITMAPINFOHEADER)) return false;
    memcpy(&sh.bih.make(data.size() - sizeof(BITMAPINFOHEADER)), data.data(), data.size());
    if (!track.width) track.width = uint32_t(sh.bih->biWidth);
    if (!track.height) track.height = uint32_t(sh.bih->biHeight);
    return true;
}

bool describe_native_video(mkv_track_entry_t& track, sh_video_t& sh) {
    constexpr size_t REAL_VERSIONS = 26, REAL_PROPERTIES = 34;
    const codec_row* row = find_codec(vinfo, track.codec_id);
    byte_span extra = track.private_data;
    track.is_real_video = track.codec_id.starts_with("V_REAL/");
    if (!row || (track.is_real_video && extra.size() < REAL_PROPERTIES)) {
        mp_msg(MSGT_DEMUX, MSGL_WARN,
               "[mkv] Unknown/unsupported CodecID (%s) or missing/bad CodecPrivate\n[mkv] data (track %u).\n",
               track.codec_id.c_str(), track.number);
        return false;
    }
    uint32_t tag = row->tag;
    if (track.is_real_video) {
        extra = extra.subspan(REAL_VERSIONS);
        if ((byte_reader(extra.subspan(4)).be32() | 1) == 0x10003001) tag = fourcc("RV13");
    }
    track.reorders_times = !track.is_real_video && !user_correct_pts;
    sh.av_codec = row->codec;
    BITMAPINFOHEADER& bih = sh.bih.make(extra.size());
    bih.biSize = uint32_t(sizeof bih + extra.size());
    bih.biWidth = int32_t(track.width);
    bih.biHeight = int32_t(track.height);
    bih.biPlanes = track.is_real_video;
    bih.biBitCount = 24;
    bih.biCompression = tag;
    bih.biSizeImage = track.width * track.height * 3;
    std::ranges::copy(extra, sh.bih.extra());
    return true;
}

bool describe_video(mkv_track_entry_t& track, sh_video_t& sh) {
    const bool windows = track.codec_id == "V_MS/VFW/FOURCC";
    if (!(windows ? describe_windows_video(track, sh) : describe_native_video(track, sh))) return false;
    sh.format = sh.bih->biCompression;
    sh.frametime = track.default_duration > 1e-6 ? float(track.default_duration) : 1 / 25.f;
    sh.fps = 1 / sh.frametime;
    sh.disp_w = int(track.width);
    sh.disp_h = int(track.height);
    if (track.display_width || track.display_height) {
        const uint32_t height = track.display_height ? track.display_height : track.height;
        if (height) sh.aspect = float(track.display_width ? track.display_width : track.width) / float(height);
    }
    sh.field_order = first_field_of(track.field_order);
    if (track.color_space < AVCOL_SPC_NB) sh.color_space = int(track.color_space);
    if (track.color_range < AVCOL_RANGE_NB) sh.color_range = int(track.color_range);
    if (track.color_curve < AVCOL_TRC_NB) sh.color_curve = int(track.color_curve);
    mp_msg(MSGT_DEMUX, MSGL_V, "[mkv] Aspect: %f\n", sh.aspect);
    return true;
}

// Old files tell in the codec's name what the decoder wants in two bytes, or five.
std::vector<uint8_t> aac_setup(const std::string& id, sh_audio_t& sh) {
    const auto index_of = [](int rate) {
        return int(std::ranges::find_if(srates, [&](int lowest) { return rate >= lowest; }) - srates);
    };
    const auto has = [&](const char* word) { return id.find(word) != id.npos; };
    const int profile = has("/MAIN") ? 1 : has("/LC") ? 2 : has("/SSR") ? 3 : 4, index = index_of(sh.samplerate);
    std::vector<uint8_t> setup{uint8_t(profile << 3 | index >> 1), uint8_t(index << 7 | sh.channels << 3)};
    if (has("SBR")) {
        sh.samplerate *= 2;
        for (const int byte : {0x56, 0xE5, 0x80 | index_of(sh.samplerate) << 3}) setup.push_back(uint8_t(byte));
    }
    return setup;
}

bool describe_real_audio(demuxer_t& demuxer, mkv_track_entry_t& track, sh_audio_t& sh) {
    byte_reader bytes(track.private_data);
    bytes.skip(sizeof REAL_AUDIO_MAGIC);
    real_audio_header header = read_real_audio_header(demuxer, bytes, real_audio_place::container);
    header.codec = sh.format;
    const auto take_rate = [&](std::span<const int> by_flavor) {
        if (size_t(header.flavor) < by_flavor.size()) header.byte_rate = by_flavor[size_t(header.flavor)];
    };
    if (sh.av_codec == AV_CODEC_ID_ATRAC3) take_rate(atrc_fl2bps);
    if (sh.av_codec == AV_CODEC_ID_COOK) take_rate(cook_fl2bps);
    if (sh.av_codec == AV_CODEC_ID_RA_288) header.byte_rate = 3600;
    header.interleaver = sh.av_codec == AV_CODEC_ID_RA_288 ? fourcc("Int4")
                         : sh.av_codec == AV_CODEC_ID_SIPR ? fourcc("sipr")
                         : sh.av_codec == AV_CODEC_ID_AC3  ? 0
                                                           : fourcc("genr");
    if (bytes.failed() || !header.is_playable()) return false;
    if (const auto layout = header.layout()) track.rows.emplace(*layout);
    header.describe(sh);
    track.real_audio = std::move(header);
    return true;
}

bool describe_windows_audio(const mkv_track_entry_t& track, sh_audio_t& sh) {
    const auto& data = track.private_data;
    if (data.size() < sizeof(WAVEFORMATEX)) return false;
    if (data.size() > sizeof(WAVEFORMATEX) + 0xFFFF) {
        mp_msg(MSGT_DEMUX, MSGL_ERR, "[mkv] Integer overflow!\n");
        return false;
    }
    WAVEFORMATEX& wf = sh.wf.make(data.size() - sizeof wf);
    memcpy(&wf, data.data(), data.size());
    wf.cbSize = uint16_t(sh.wf.extra_size());
    if (track.channels) wf.nChannels = uint16_t(track.channels);
    if (sh.samplerate) wf.nSamplesPerSec = uint32_t(sh.samplerate);
    sh.channels = wf.nChannels;
    sh.samplerate = int(wf.nSamplesPerSec);
    sh.format = wf.wFormatTag == 0xF1AC ? fourcc("fLaC") : wf.wFormatTag;
    sh.needs_parsing = sh.format == 0x50 || sh.format == 0x55 || sh.format == 0x2000;  // cut as for AVI: anywhere
    return true;
}

void describe_big_endian_samples(int bits, sh_audio_t& sh) {
    sh.av_codec = bits == 8    ? AV_CODEC_ID_PCM_U8
                  : bits == 24 ? AV_CODEC_ID_PCM_S24BE
                  : bits == 32 ? AV_CODEC_ID_PCM_S32BE
                               : AV_CODEC_ID_PCM_S16BE;
    sh.format = mp_codec_id2tag(AVCodecID(sh.av_codec), 0, true);
}

bool describe_native_audio(demuxer_t& demuxer, mkv_track_entry_t& track, sh_audio_t& sh) {
    const codec_row* row = find_codec(audio_codecs, track.codec_id);
    if (!row) return false;
    sh.format = row->tag;
    sh.av_codec = row->codec;
    if (track.codec_id.starts_with("A_REAL/") && row->codec != AV_CODEC_ID_RA_144)
        return describe_real_audio(demuxer, track, sh);

    const int bits = track.bit_depth ? int(track.bit_depth) : 16;
    uint32_t block_align = 0, byte_rate = 0;
    sh.codecdata = track.private_data;
    switch (row->codec) {
        case AV_CODEC_ID_NONE:
            if (track.codec_id == "A_PCM/INT/BIG") describe_big_endian_samples(bits, sh);
            block_align = track.channels * uint32_t((bits + 7) / 8);
            byte_rate = block_align * uint32_t(sh.samplerate);
            break;
        case AV_CODEC_ID_FLAC:
            if (!sh.codecdata.empty()) return true;
            mp_msg(MSGT_DEMUX, MSGL_WARN, "[mkv] FLAC track does not contain valid headers.\n");
            return false;
        case AV_CODEC_ID_AC3:
        case AV_CODEC_ID_EAC3:
        case AV_CODEC_ID_DTS:
            return true;  // their frames say all
        case AV_CODEC_ID_AAC:
            if (!sh.codecdata.empty()) break;
            if (sh.samplerate) track.default_duration = 1024.0 / sh.samplerate;
            sh.codecdata = aac_setup(track.codec_id, sh);
            break;
        case AV_CODEC_ID_VORBIS:
            if (sh.codecdata.empty()) return false;
            break;
        case AV_CODEC_ID_OPUS:
            sh.samplerate = 48000;  // the track may tell what went into the encoder
            break;
        case AV_CODEC_ID_ALAC: {
            const uint8_t atom[] = {0, 0, 0, 36, 'a', 'l', 'a', 'c', 0, 0, 0, 0};
            sh.codecdata.insert(sh.codecdata.begin(), std::begin(atom), std::end(atom));
            break;
        }
        case AV_CODEC_ID_QDMC:
        case AV_CODEC_ID_QDM2:
            byte_rate = 16000;
            track.estimates_bitrate = true;
            break;
        case AV_CODEC_ID_RA_144:
            block_align = 20;
            break;
        default:
            break;
    }
    const size_t extra = row->codec == AV_CODEC_ID_VORBIS && sh.codecdata.size() <= 0xFFFF ? sh.codecdata.size() : 0;
    sh.wf.make(extra) = {.wFormatTag = uint16_t(sh.format),
                         .nChannels = uint16_t(sh.channels),
                         .nSamplesPerSec = uint32_t(sh.samplerate),
                         .nAvgBytesPerSec = byte_rate,
                         .nBlockAlign = uint16_t(block_align),
                         .wBitsPerSample = uint16_t(bits),
                         .cbSize = uint16_t(extra)};
    std::copy_n(sh.codecdata.begin(), extra, sh.wf.extra());
    return true;
}

bool describe_audio(demuxer_t& demuxer, mkv_track_entry_t& track, sh_audio_t& sh) {
    sh.name = track.name;
    sh.channels = int(track.channels);
    sh.samplerate = int(track.sampling_frequency);
    if (track.bit_depth >= 8) sh.samplesize = int(track.bit_depth / 8);
    if (track.codec_id == "A_MS/ACM" ? describe_windows_audio(track, sh) : describe_native_audio(demuxer, track, sh))
        return true;
    mp_msg(MSGT_DEMUX, MSGL_WARN,
           "[mkv] Unknown/unsupported audio codec ID '%s' for track %u or missing/faulty\n[mkv] private codec data.\n",
           track.codec_id.c_str(), track.number);
    return false;
}

sh_sub_t* demux_mkv_open_sub(demuxer_t& demuxer, const mkv_track_entry_t& track, int sid) {
    const subtitle_row* row = find_codec(subtitle_codecs, track.codec_id);
    if (!row) {
        mp_msg(MSGT_DEMUX, MSGL_ERR, "[mkv] Subtitle type '%s' is not supported.\n", track.codec_id.c_str());
        return nullptr;
    }
    sh_sub_t* sh = new_sh_sub_sid(&demuxer, int(track.number), sid, track.language.c_str(), track.name.c_str());
    if (!sh) return nullptr;
    sh->type = row->type;
    sh->is_webvtt = row->id.ends_with("WEBVTT");
    sh->extradata = track.private_data;
    return sh;
}

void report_track(const mkv_track_entry_t& track, int id) {
    const char *kind = "unknown", *identify = nullptr;
    char hint[32] = "";
    if (track.type == TRACK_VIDEO) {
        kind = "video", identify = "VID";
        snprintf(hint, sizeof hint, "-vid %u", id);
    } else if (track.type == TRACK_AUDIO) {
        kind = "audio", identify = "AID";
        snprintf(hint, sizeof hint, "-aid %u, -alang %.5s", id, track.language.c_str());
    } else if (track.type == TRACK_SUBTITLE) {
        kind = "subtitles", identify = "SID";
        snprintf(hint, sizeof hint, "-sid %u, -slang %.5s", id, track.language.c_str());
    }
    if (identify && !track.name.empty())
        mp_msg(MSGT_IDENTIFY, MSGL_INFO, "ID_%s_%d_NAME=%s\n", identify, id, track.name.c_str());
    if (track.type == TRACK_SUBTITLE && (!track.sh || track.sh->lang.empty()))  // else its header has told it
        mp_msg(MSGT_IDENTIFY, MSGL_INFO, "ID_SID_%d_LANG=%s\n", id, track.language.c_str());
    const std::string name = track.name.empty() ? "" : " \"" + track.name + '"';
    mp_msg(MSGT_DEMUX, MSGL_INFO, "[mkv] Track ID %u: %s (%s)%s, %s\n", track.number, kind, track.codec_id.c_str(),
           name.c_str(), hint);
}

void decode_private_data(mkv_track_entry_t& track) {
    if (track.encodings.empty() || track.private_data.empty()) return;
    const auto plain = demux_mkv_decode(track, packet_of(track.private_data, 0, 0), SCOPE_PRIVATE_DATA);
    if (plain)
        track.private_data.assign(plain->buffer, plain->buffer + plain->len);
    else
        track.is_readable = false;
}

}  // namespace

bool display_create_tracks(demuxer_t& demuxer, mkv_priv_t& priv) {
    std::map<uint32_t, sh_video_t> videos;
    std::map<uint32_t, sh_audio_t> sounds;
    bool all_known = true;
    for (mkv_track_entry_t& track : priv.tracks) {
        if (track.is_readable) decode_private_data(track);
        const bool video = track.type == TRACK_VIDEO;
        if (!video && track.type != TRACK_AUDIO) continue;
        const uint32_t number = track.number;
        if (track.is_readable &&
            (video ? describe_video(track, videos[number]) : describe_audio(demuxer, track, sounds[number]))) {
            all_known &= number < MAX_V_STREAMS;
            continue;
        }
        all_known = false;
        videos.erase(number);
        sounds.erase(number);
    }
    if (!all_known && demux_decline(demuxer, "a track that it can't read")) return false;

    std::erase_if(priv.tracks, [](const mkv_track_entry_t& track) { return !track.is_readable; });
    std::map<uint32_t, int> counts;  // by type
    for (mkv_track_entry_t& track : priv.tracks) {
        const int id = counts[track.type]++, slot = int(track.number);
        if (videos.contains(track.number)) {
            track.sh = announce_video(&demuxer, slot, id, std::move(videos[track.number]));
        } else if (sounds.contains(track.number)) {
            track.sh = announce_audio(&demuxer, slot, id, std::move(sounds[track.number]), track.language);
        } else if (track.type == TRACK_SUBTITLE) {
            track.sh = demux_mkv_open_sub(demuxer, track, id);
        }
        if (track.sh) {
            track.sh->name = track.name;
            track.sh->default_track = track.is_default;
        }
        report_track(track, id);
    }
    return true;
}

}  // namespace mkv
