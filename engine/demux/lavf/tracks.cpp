// FFmpeg's streams as our headers.
#include <algorithm>
#include <climits>
#include <numeric>

#include "engine/base/demuxer_type.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/lavf/lavf.h"
#include "engine/demux/lavf/reordering.h"
#include "engine/demux/mpeg/options.h"
#include "engine/demux/riff/codec_tags.h"
#include "engine/demux/riff/riff.h"
#include "platform/decoding/ffmpeg_versions.h"
#include "platform/decoding/track_titles.h"

namespace lavf {

namespace {

// Others than broadcasts have qualities for programs.
bool is_broadcast(const lavf_priv& priv) {
    return !strcmp(priv.avif->name, "mpegts");
}

// Everything is where that program isn't there.
bool is_in_wanted_program(const lavf_priv& priv, int index) {
    const std::span programs(priv.avfc->programs, priv.avfc->nb_programs);
    const auto wanted = std::ranges::find(programs, ts_prog, &AVProgram::id);
    if (!ts_prog || !is_broadcast(priv) || wanted == programs.end()) return true;
    return std::ranges::count(std::span((*wanted)->stream_index, (*wanted)->nb_stream_indexes), unsigned(index));
}

const sh_common_t* header_of(const demuxer_t& demuxer, int index) {
    if (index >= MAX_S_STREAMS) return nullptr;
    if (demuxer.v_streams[index]) return demuxer.v_streams[index];
    if (demuxer.a_streams[index]) return demuxer.a_streams[index];
    return demuxer.s_streams[index];
}

std::string_view language_of(const AVStream& st) {
    const char* const language = tag(st.metadata, "language");
    return language ? language : "";
}

// The list of a program has one name for the layers of MPEG audio.
bool is_same_codec(const AVStream& a, const AVStream& b) {
    const auto codec = [](const AVStream& st) {
        return st.codecpar->codec_id == AV_CODEC_ID_MP3 ? AV_CODEC_ID_MP2 : st.codecpar->codec_id;
    };
    return codec(a) == codec(b);
}

void take_when_free(demux_stream_t* ds, sh_common_t* sh, const lavf_priv& priv, int index) {
    if (ds->id != -1 || !is_in_wanted_program(priv, index)) return;
    ds->id = index;
    ds->sh = sh;
}

float frame_rate(const AVStream& st) {
    for (AVRational rate : {st.r_frame_rate, st.avg_frame_rate})
        if (rate.num > 0 && rate.den > 0) return float(av_q2d(rate));
    return 25;
}

// Bytes per second, 0 when nobody tells. Matroska keeps it in a tag.
int byte_rate(const AVStream& st) {
    if (st.codecpar->bit_rate) return int(st.codecpar->bit_rate / 8);
    const AVDictionaryEntry* bps = av_dict_get(st.metadata, "BPS", nullptr, AV_DICT_IGNORE_SUFFIX);
    return bps ? int(std::clamp<int64_t>(atoll(bps->value) / 8, 0, INT_MAX)) : 0;
}

// Phones film in portrait by telling players to turn the picture, and themselves by telling them to mirror it.
void read_orientation(const AVStream& st, sh_video_t& sh) {
    const uint8_t* data = streamSideData(st, AV_PKT_DATA_DISPLAYMATRIX);
    if (data) set_orientation(sh, reinterpret_cast<const int32_t*>(data));
}

uint32_t raw_video_tag(const AVCodecParameters& par) {
    constexpr std::pair<AVPixelFormat, uint32_t> true_colours[] = {
        {AV_PIX_FMT_RGB24, 0x52474218}, {AV_PIX_FMT_RGBA, 0x52474220},     {AV_PIX_FMT_BGR24, 0x42475218},
        {AV_PIX_FMT_BGRA, 0x42475220},  {AV_PIX_FMT_RGB555LE, 0x4247520F}, {AV_PIX_FMT_RGB565LE, 0x42475210}};
    for (const auto& [format, tag] : true_colours)
        if (par.format == format) return tag;
    // Under the tag of its format, the decoder would expect a byte for each pixel and no padding behind the rows.
    if (par.format == AV_PIX_FMT_PAL8 && !par.codec_tag) return MKTAG('r', 'a', 'w', ' ');
    return par.codec_tag ? par.codec_tag : avcodec_pix_fmt_to_codec_tag(AVPixelFormat(par.format));
}

// What the container calls the codec. Transport streams put their own stream type there, which is no tag.
uint32_t container_tag(const lavf_priv& priv, const AVCodecParameters& par) {
    if (par.codec_id == AV_CODEC_ID_RAWVIDEO) return raw_video_tag(par);
    // Some readers call any sound by the tag of plain samples, which would send it to the wrong decoder.
    if (par.codec_type == AVMEDIA_TYPE_AUDIO && par.codec_tag == 1) return 0;
    return strcmp(priv.avif->name, "mpegts") ? par.codec_tag : 0;
}

// For the codec table. What nobody knows must not be taken for plain samples, which need no tag: it would be noise.
uint32_t tag_of(const lavf_priv& priv, const AVCodecParameters& par) {
    constexpr uint32_t known_to_nobody = ~0u;
    const uint32_t tag = mp_codec_id2tag(par.codec_id, container_tag(priv, par), par.codec_type == AVMEDIA_TYPE_AUDIO);
    return tag ? tag : known_to_nobody;
}

sh_common_t* map_video(demuxer_t& demuxer, lavf_priv& priv, const AVStream& st) {
    const AVCodecParameters& par = *st.codecpar;
    int vid = int(priv.qualities.empty() ? priv.video.size() : priv.quality);
    sh_video_t* sh = new_sh_video_vid(&demuxer, st.index, vid);
    if (!sh) return nullptr;
    if (!std::ranges::count(priv.video, st.index)) priv.video.push_back(st.index);
    sh->format = tag_of(priv, par);
    sh->av_codec = par.codec_id;

    BITMAPINFOHEADER& bih = sh->bih.make(par.extradata_size);
    bih.biSize = sizeof bih + par.extradata_size;
    bih.biWidth = par.width;
    bih.biHeight = par.height;
    bih.biBitCount = par.bits_per_coded_sample;
    bih.biSizeImage = uint32_t(uint64_t(par.width) * par.height * bih.biBitCount / 8);
    bih.biCompression = sh->format;
    if (par.extradata_size) memcpy(sh->bih.extra(), par.extradata, par.extradata_size);

    sh->disp_w = par.width;
    sh->disp_h = par.height;
    sh->video.dwRate = st.time_base.den;
    sh->video.dwScale = st.time_base.num;
    sh->fps = frame_rate(st);
    sh->frametime = 1 / sh->fps;
    AVRational sar = st.sample_aspect_ratio.num ? st.sample_aspect_ratio : par.sample_aspect_ratio;
    if (par.height && sar.den) sh->aspect = float(double(par.width) * sar.num / (double(par.height) * sar.den));
    sh->i_bps = byte_rate(st);
    sh->color_range = par.color_range;
    sh->color_space = par.color_space;
    sh->color_curve = par.color_trc;
    if (par.field_order == AV_FIELD_TT || par.field_order == AV_FIELD_TB) sh->field_order = first_field::top;
    if (par.field_order == AV_FIELD_BB || par.field_order == AV_FIELD_BT) sh->field_order = first_field::bottom;
    read_orientation(st, *sh);
    sh->default_track = st.disposition & AV_DISPOSITION_DEFAULT;
    mp_msg(MSGT_DEMUX, MSGL_DBG2, "aspect= %d*%d/(%d*%d)\n", par.width, sar.num, par.height, sar.den);
    if (mp_msg_test(MSGT_HEADER, MSGL_V)) print_video_header(sh->bih, MSGL_V);
    take_when_free(demuxer.video, sh, priv, st.index);
    return sh;
}

sh_common_t* map_audio(demuxer_t& demuxer, lavf_priv& priv, const AVStream& st) {
    const AVCodecParameters& par = *st.codecpar;
    int aid = int(priv.audio.size());
    sh_audio_t* sh = new_sh_audio_aid(&demuxer, st.index, aid, tag(st.metadata, "language"), titleOf(st).c_str());
    if (!sh) return nullptr;
    priv.audio.push_back(st.index);
    sh->format = tag_of(priv, par);
    sh->av_codec = par.codec_id;

    // Comments with a cover picture make Vorbis headers larger than a RIFF record can say.
    bool fits = par.extradata_size <= 0xFFFF;
    WAVEFORMATEX& wf = sh->wf.make(fits ? par.extradata_size : 0);
    wf.wFormatTag = uint16_t(sh->format);
    wf.nChannels = uint16_t(par.ch_layout.nb_channels);
    wf.nSamplesPerSec = par.sample_rate;
    wf.nAvgBytesPerSec = uint32_t(byte_rate(st));
    wf.nBlockAlign = uint16_t(par.block_align ? par.block_align : 1);
    wf.wBitsPerSample = uint16_t(par.bits_per_coded_sample);
    wf.cbSize = uint16_t(sh->wf.extra_size());
    if (!fits)
        sh->codecdata.assign(par.extradata, par.extradata + par.extradata_size);
    else if (par.extradata_size)
        memcpy(sh->wf.extra(), par.extradata, par.extradata_size);
    else if (par.ch_layout.order == AV_CHANNEL_ORDER_NATIVE && av_get_exact_bits_per_sample(par.codec_id))
        name_speakers(sh->wf, par.ch_layout.u.mask);

    sh->audio.dwSampleSize = par.block_align;
    int64_t scale = par.block_align ? par.block_align * int64_t(8) : 8, rate = par.bit_rate;
    if (par.frame_size && par.sample_rate) {
        scale = par.frame_size;
        rate = par.sample_rate;
    }
    int64_t common = std::max<int64_t>(std::gcd(scale, rate), 1);
    sh->audio.dwScale = uint32_t(scale / common);
    sh->audio.dwRate = uint32_t(rate / common);
    sh->channels = par.ch_layout.nb_channels;
    sh->samplerate = par.sample_rate;
    sh->i_bps = byte_rate(st);
    switch (par.codec_id) {
        case AV_CODEC_ID_PCM_S8:
        case AV_CODEC_ID_PCM_U8:
            sh->samplesize = 1;
            break;
        case AV_CODEC_ID_PCM_MULAW:
            sh->format = 7;
            break;
        case AV_CODEC_ID_PCM_ALAW:
            sh->format = 6;
            break;
        default:
            break;
    }
    const bool leads_disc = !strcmp(priv.avif->name, "mpeg") && !(st.id & 7);  // which numbers its sounds from 0
    sh->default_track = leads_disc || st.disposition & AV_DISPOSITION_DEFAULT;
    if (mp_msg_test(MSGT_HEADER, MSGL_V)) print_wave_header(sh->wf, MSGL_V);
    take_when_free(demuxer.audio, sh, priv, st.index);
    return sh;
}

}  // namespace

char subtitle_letter(const AVCodecParameters& par) {
    if (par.codec_tag == MKTAG('c', '6', '0', '8')) return 'c';
    switch (par.codec_id) {
        case AV_CODEC_ID_DVD_SUBTITLE:
            return 'v';
        case AV_CODEC_ID_DVB_SUBTITLE:
            return 'b';
        case AV_CODEC_ID_TEXT:
        case AV_CODEC_ID_SUBRIP:
        case AV_CODEC_ID_SRT:
        case AV_CODEC_ID_WEBVTT:
            return 't';
        case AV_CODEC_ID_XSUB:
            return 'x';
        case AV_CODEC_ID_SSA:
        case AV_CODEC_ID_ASS:
            return 'a';
        case AV_CODEC_ID_MOV_TEXT:
            return 'm';
        case AV_CODEC_ID_HDMV_PGS_SUBTITLE:
            return 'p';
        case AV_CODEC_ID_DVB_TELETEXT:
            return 'd';
        case AV_CODEC_ID_EIA_608:
            return 'c';
        default:
            return 0;
    }
}

namespace {

sh_common_t* map_subtitle(demuxer_t& demuxer, lavf_priv& priv, const AVStream& st) {
    const AVCodecParameters& par = *st.codecpar;
    char type = subtitle_letter(par);
    if (!type) return nullptr;
    int sid = int(priv.subs.size());
    sh_sub_t* sh = new_sh_sub_sid(&demuxer, st.index, sid, tag(st.metadata, "language"), titleOf(st).c_str());
    if (!sh) return nullptr;
    priv.subs.push_back(st.index);
    sh->type = type;
    sh->is_webvtt = par.codec_id == AV_CODEC_ID_WEBVTT;
    if (par.extradata_size) sh->extradata.assign(par.extradata, par.extradata + par.extradata_size);
    sh->default_track = st.disposition & AV_DISPOSITION_DEFAULT;
    return sh;
}

void attach(demuxer_t& demuxer, const AVStream& st, const char* type, const uint8_t* data, int size) {
    const char* name = tag(st.metadata, "filename");
    if (const char* given = tag(st.metadata, "mimetype")) type = given;
    if (size > 0) demuxer_add_attachment(&demuxer, name ? name : "", type, data, size);
}

// A picture that is shown for the whole file is no film.
bool is_cover(const AVStream& st) {
    return st.disposition & (AV_DISPOSITION_ATTACHED_PIC | AV_DISPOSITION_TIMED_THUMBNAILS);
}

void report_track(const AVStream& st, const sh_common_t& sh, const char* kind, const char* identify, int id) {
    const AVCodec* decoder = avcodec_find_decoder(st.codecpar->codec_id);
    const char* codec = decoder ? decoder->name : "unknown";
    if (!decoder && *kind == 's') codec = sh_sub_type2str(static_cast<const sh_sub_t&>(sh).type);
    std::string rest;
    if (!sh.lang.empty()) rest = std::string(", -") + *kind + "lang " + sh.lang;
    if (!sh.name.empty()) {
        mp_msg(MSGT_IDENTIFY, MSGL_INFO, "ID_%s_%d_NAME=%s\n", identify, id, sh.name.c_str());
        rest += ", " + sh.name;
    }
    mp_msg(MSGT_DEMUX, MSGL_INFO, "[lavf] stream %d: %s (%s), -%cid %d%s\n", st.index, kind, codec, *kind, id,
           rest.c_str());
}

void map_stream(demuxer_t& demuxer, lavf_priv& priv, const AVStream& st) {
    const AVCodecParameters& par = *st.codecpar;
    sh_common_t* sh = nullptr;
    const char *kind = nullptr, *identify = nullptr;
    track_list* tracks = nullptr;
    switch (par.codec_type) {
        case AVMEDIA_TYPE_VIDEO:
            if (is_cover(st)) {
                attach(demuxer, st, "image/jpeg", st.attached_pic.data, st.attached_pic.size);
                return;
            }
            sh = map_video(demuxer, priv, st);
            kind = "video", identify = "VID", tracks = &priv.video;
            break;
        case AVMEDIA_TYPE_AUDIO:
            sh = map_audio(demuxer, priv, st);
            kind = "audio", identify = "AID", tracks = &priv.audio;
            break;
        case AVMEDIA_TYPE_SUBTITLE:
            sh = map_subtitle(demuxer, priv, st);
            kind = "subtitle", identify = "SID", tracks = &priv.subs;
            break;
        case AVMEDIA_TYPE_ATTACHMENT:  // fonts can be large: one copy is enough
            if (par.codec_id == AV_CODEC_ID_TTF)
                attach(demuxer, st, "application/x-truetype-font", par.extradata, par.extradata_size);
            else if (par.codec_id == AV_CODEC_ID_OTF)
                attach(demuxer, st, "application/vnd.ms-opentype", par.extradata, par.extradata_size);
            av_freep(&st.codecpar->extradata);
            st.codecpar->extradata_size = 0;
            break;
        default:
            break;
    }
    if (!sh) return;
    AVProgram* program = nullptr;
    while (is_broadcast(priv) && (program = av_find_program_from_stream(priv.avfc, program, st.index)))
        sh->programs.insert(program->id);
    if (const char* title = tag(st.metadata, "title"); title && sh->name.empty()) sh->name = title;
    report_track(st, *sh, kind, identify, int(tracks->size()) - 1);
}

}  // namespace

void map_video_again(demuxer_t& demuxer, lavf_priv& priv, int index) {
    map_video(demuxer, priv, *priv.avfc->streams[index]);
    map_new_streams(demuxer, priv);
}

int track_of(const lavf_priv& priv, int index) {
    const auto found = priv.moved.find(index);
    return found == priv.moved.end() ? index : found->second;
}

bool has_been_left(const lavf_priv& priv, int index) {
    const auto has_moved = [&](const auto& pair) { return pair.second == track_of(priv, index); };
    return std::ranges::any_of(priv.moved, has_moved) && !av_find_program_from_stream(priv.avfc, nullptr, index);
}

namespace {

// Does this new stream go on with that track? Its program then has it nowhere else any more.
bool continues(const demuxer_t& demuxer, const lavf_priv& priv, int index, int track, bool same_language) {
    const std::span streams(priv.avfc->streams, priv.avfc->nb_streams);
    const sh_common_t* const sh = header_of(demuxer, track);
    const AVProgram* const program = av_find_program_from_stream(priv.avfc, nullptr, index);
    if (!sh || !program || !sh->programs.contains(program->id) || !is_same_codec(*streams[track], *streams[index]) ||
        (same_language && language_of(*streams[track]) != language_of(*streams[index])))
        return false;
    return std::ranges::none_of(streams, [&](const AVStream* other) {
        return track_of(priv, other->index) == track && av_find_program_from_stream(priv.avfc, nullptr, other->index);
    });
}

// Stations move their streams to other PIDs at times, as for regional news.
void follow_moved_streams(const demuxer_t& demuxer, lavf_priv& priv) {
    const int known = int(priv.nb_streams_last), count = int(priv.avfc->nb_streams);
    if (!is_broadcast(priv)) return;
    for (const bool same_language : {true, false})
        for (int i = known; i < count; i++)
            for (int track = 0; track < known && !priv.moved.contains(i); track++)
                if (continues(demuxer, priv, i, track, same_language)) priv.moved[i] = track;
}

}  // namespace

void map_new_streams(demuxer_t& demuxer, lavf_priv& priv) {
    hold(priv);
    follow_moved_streams(demuxer, priv);
    for (unsigned i = priv.nb_streams_last; i < priv.avfc->nb_streams; i++)
        if (!priv.moved.contains(int(i))) map_stream(demuxer, priv, *priv.avfc->streams[i]);
    priv.nb_streams_last = priv.avfc->nb_streams;
    priv.streams.clear();
    for (const AVStream* st : std::span(priv.avfc->streams, priv.avfc->nb_streams))
        priv.streams.push_back({st->time_base, st->codecpar->codec_type});
    // The selected tracks of a broadcast may be empty, and FFmpeg doesn't return until it has a packet that is wanted.
    const bool all = priv.passed_over || (!priv.has_delivered && is_broadcast(priv));
    for (unsigned i = 0; i < priv.avfc->nb_streams; i++) {
        const int track = track_of(priv, int(i));
        bool read = all || track == demuxer.audio->id || track == demuxer.video->id ||
                    (track < MAX_S_STREAMS && demuxer.s_streams[track]);
        priv.avfc->streams[i]->discard = read ? AVDISCARD_DEFAULT : AVDISCARD_ALL;
    }
}

}  // namespace lavf

int reordered_pictures(const sh_video_t& sh) {
    const demuxer_t* const demuxer = sh.ds ? sh.ds->demuxer : nullptr;
    if (!demuxer || (demuxer->type != DEMUXER_TYPE_LAVF && demuxer->type != DEMUXER_TYPE_LAVF_PREFERRED)) return -1;
    const lavf::lavf_priv& priv = lavf::priv_of(*demuxer);
    lavf::hold(priv);
    const bool is_known = !(priv.avfc->flags & AVFMT_FLAG_NOPARSE) || strcmp(priv.avif->name, "matroska,webm");
    return is_known && sh.ds->id >= 0 ? priv.avfc->streams[sh.ds->id]->codecpar->video_delay : -1;
}
