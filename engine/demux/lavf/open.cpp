// Recognises a container, gives FFmpeg its input and has it read the headers.
#include <climits>

#include "engine/base/abort_flag.h"
#include "engine/base/demuxer_type.h"
#include "engine/base/load_record.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/byte_window.h"
#include "engine/demux/lavf/lavf.h"
#include "engine/demux/matroska/hard_for_ffmpeg.h"
#include "engine/demux/ogg/ogg.h"
#include "engine/stream/cache.h"
#include "engine/stream/closed_places.h"
#include "engine/stream/ffmpeg_io.h"
#include "platform/decoding/list_formats.h"

namespace {

int opt_probesize = 0, opt_analyzeduration = 0;
std::string opt_format, opt_cryptokey, opt_avopt;

}  // namespace

const m_option_t lavfdopts_conf[] = {
    {"probesize", &opt_probesize, &m_type_int, M_OPT_RANGE, 32, INT_MAX},
    {"format", &opt_format, &m_type_string},
    {"analyzeduration", &opt_analyzeduration, &m_type_int, M_OPT_RANGE, 0, INT_MAX},
    {"cryptokey", &opt_cryptokey, &m_type_string},
    {"o", &opt_avopt, &m_type_string},
    {nullptr, nullptr, nullptr},
};

namespace lavf {

namespace {

constexpr int FIRST_PROBE = 2048, PREFERRED_PROBE = 32768, MAX_PROBE = 2 << 20;
constexpr int IO_BUFFER = 32768;

// The automatic choice gives these to FFmpeg before it asks our own readers.
constexpr const char* preferred_list[] = {
    "cdxl", "dxa", "flv", "gxf", "nut", "nuv", "matroska,webm", "mov,mp4,m4a,3gp,3g2,mj2", "mpc", "mpc8", "mxf", "ogg",
    "pva",  "qcp", "swf", "vqf", "w64", "wv",  "yuv4mpegpipe",
};

// Codecs whose packets are whole frames in such containers.
constexpr const char* described_video[] = {"h264", "hevc", "av1", "vp8", "vp9", "mpeg4"};
constexpr const char* described_audio[] = {"aac", "opus", "vorbis", "ac3", "eac3", "dts", "alac"};

// FFmpeg's reader of pictures that it knows by their name.
constexpr const char* photo_format = "image2pipe";

// Input: our stream.

// To FFmpeg they become an empty element, and one that holds nothing.
void hide_attachments(int64_t attachments, int64_t position, std::span<uint8_t> bytes) {
    constexpr uint8_t nothing[] = {0xEC, 0x81, 0, 0xEC};
    for (size_t i = 0; i < sizeof nothing; i++)
        if (const int64_t at = attachments + int64_t(i) - position; at >= 0 && at < std::ssize(bytes))
            bytes[size_t(at)] = nothing[i];
}

int mp_read(void* opaque, uint8_t* buffer, int size) {
    const auto& demuxer = *static_cast<demuxer_t*>(opaque);
    stream_t* stream = demuxer.stream;
    if (const int64_t end = priv_of(demuxer).search_end; end && stream_tell(stream) >= end) return AVERROR_EOF;
    const int64_t position = stream_tell(stream), attachments = priv_of(demuxer).attachments;
    // A live source may take seconds to fill the buffer that FFmpeg offers.
    int read = stream->cache ? stream_read_some(stream, buffer, size) : stream_read(stream, buffer, size);
    mp_msg(MSGT_HEADER, MSGL_DBG2, "%d=mp_read(%p, %p, %d), pos: %lld, eof:%d\n", read, static_cast<void*>(stream),
           static_cast<void*>(buffer), size, static_cast<long long>(stream_tell(stream)), stream->eof);
    if (read > 0 && attachments >= 0) hide_attachments(attachments, position, {buffer, size_t(read)});
    return read > 0 ? read : AVERROR_EOF;
}

int64_t mp_seek(void* opaque, int64_t offset, int whence) {
    if (!may_wait()) return -1;
    const auto& demuxer = *static_cast<demuxer_t*>(opaque);
    stream_t* stream = demuxer.stream;
    mp_msg(MSGT_HEADER, MSGL_DBG2, "mp_seek(%p, %lld, %d)\n", static_cast<void*>(stream),
           static_cast<long long>(offset), whence);
    int64_t position = stream_tell(stream), target = offset;
    switch (whence) {
        case SEEK_SET:
            target += stream->start_pos;
            break;
        case SEEK_CUR:
            target += position;
            break;
        case SEEK_END:
            if (stream->end_pos <= 0) return -1;
            target += stream->end_pos;
            break;
        case AVSEEK_SIZE:
            return stream->end_pos > 0 ? stream->end_pos - stream->start_pos : -1;
        default:
            return -1;
    }
    if (target < 0) return -1;
    if (!stream_seek(stream, target)) {
        stream_reset(stream);
        stream_seek(stream, position);
        priv_of(demuxer).missed_bytes |= target < position;
        return -1;
    }
    return target - stream->start_pos;
}

int64_t mp_read_seek(void* opaque, int stream_index, int64_t timestamp, int) {
    const auto& demuxer = *static_cast<demuxer_t*>(opaque);
    const AVFormatContext* avfc = priv_of(demuxer).avfc;
    if (stream_index >= int(avfc->nb_streams)) return AVERROR(ENOSYS);
    AVRational base = stream_index < 0 ? AV_TIME_BASE_Q : avfc->streams[stream_index]->time_base;
    double time = std::max(double(timestamp) * av_q2d(base), 0.0);
    int answer = stream_control(demuxer.stream, STREAM_CTRL_SEEK_TO_TIME, &time);
    return answer == 1 ? 0 : answer < 0 ? AVERROR(ENOSYS) : AVERROR(EIO);
}

int interrupted(void*) {
    return !may_wait();
}

std::string without_ffmpeg_prefix(const std::string& url) {
    constexpr std::string_view prefix = "ffmpeg://";
    return url.starts_with(prefix) ? url.substr(prefix.size()) : url;
}

// Recognising.

void list_formats() {
    mp_msg(MSGT_DEMUX, MSGL_INFO, "Available lavf input formats:\n");
    void* position = nullptr;
    while (const AVInputFormat* format = av_demuxer_iterate(&position))
        mp_msg(MSGT_DEMUX, MSGL_INFO, "%15s : %s\n", format->name, format->long_name);
}

// A QuickTime movie may be no more than the wrapping of an MPEG system stream.
bool wraps_system_stream(stream_t* stream) {
    constexpr unsigned PACK_START = 0x000001BA;
    stream_seek(stream, stream->start_pos);
    for (chunk_walker atoms(stream, chunk_layout::atom); const auto atom = atoms.next();)
        if (atom->id == fourcc("mdat")) return stream_read_dword(stream) == PACK_START;
    return false;
}

}  // namespace

lavf_priv::~lavf_priv() {
    if (input) input->stop();
    avformat_close_input(&avfc);
    if (pb) av_freep(&pb->buffer);
    avio_context_free(&pb);
    if (list) av_freep(&list->buffer);
    avio_context_free(&list);
    av_packet_free(&packet);
}

bool is_remote(const std::string& url) {
    return url.find("://") != std::string::npos && !url.starts_with("file://");
}

bool is_playlist(const lavf_priv& priv) {
    return priv.avif && is_one_of(listFormats, priv.avif->name);
}

bool is_whole_file(const lavf_priv& priv) {
    return priv.pb && priv.pb->seekable && !is_playlist(priv);
}

bool make_input(demuxer_t& demuxer, lavf_priv& priv) {
    const stream_t* stream = demuxer.stream;
    auto* buffer = static_cast<uint8_t*>(av_malloc(IO_BUFFER));
    priv.pb = avio_alloc_context(buffer, IO_BUFFER, 0, &demuxer, mp_read, nullptr, mp_seek);
    if (!priv.pb) {
        av_free(buffer);
        return false;
    }
    priv.pb->read_seek = mp_read_seek;
    bool seekable = stream->end_pos && (stream->flags & MP_STREAM_SEEK) == MP_STREAM_SEEK;
    priv.pb->seekable = seekable ? AVIO_SEEKABLE_NORMAL : 0;
    priv.avfc->pb = priv.pb;
    return true;
}

int lavf_check_file(demuxer_t& demuxer) {
    if (!demuxer.priv) demuxer.priv.make<lavf_priv>();
    lavf_priv& priv = priv_of(demuxer);
    init_avformat();
    if (!demuxer.stream->avformat_url.empty()) return DEMUXER_TYPE_LAVF;  // FFmpeg looks at it when it opens it
    if (opt_format == "help") {
        list_formats();
        return 0;
    }
    if (!opt_format.empty()) {
        priv.avif = av_find_input_format(opt_format.c_str());
        if (!priv.avif) {
            mp_msg(MSGT_DEMUX, MSGL_FATAL, "Unknown lavf format %s\n", opt_format.c_str());
            return 0;
        }
        mp_msg(MSGT_DEMUX, MSGL_INFO, "Forced lavf %s demuxer\n", priv.avif->long_name);
        return DEMUXER_TYPE_LAVF;
    }

    if (demuxer.stream->url.empty()) mp_msg(MSGT_DEMUX, MSGL_WARN, "Stream url is not set!\n");
    std::string name = without_ffmpeg_prefix(demuxer.stream->url);
    std::vector<uint8_t> bytes;
    int limit = demuxer.type == DEMUXER_TYPE_LAVF_PREFERRED ? PREFERRED_PROBE : MAX_PROBE;
    int probed = 0, wanted = FIRST_PROBE, score;
    do {
        bytes.resize(probed + wanted);
        int read = stream_read(demuxer.stream, bytes.data() + probed, wanted);
        probed += std::max(read, 0);
        bytes.resize(probed);
        bytes.resize(probed + AVPROBE_PADDING_SIZE);  // zeros
        AVProbeData data{name.c_str(), bytes.data(), probed, nullptr};
        score = 0;
        priv.avif = av_probe_input_format2(&data, probed > 0, &score);
        if (priv.avif && !strcmp(priv.avif->name, "tty")) priv.avif = nullptr, score = 0;  // texts are no films
        wanted = std::min(2 * read, MAX_PROBE - probed);
        // A station begins in the middle of a frame. FFmpeg then wants to see 200 others: 4 s of waiting.
        const bool seems_mp3 = priv.avif && !strcmp(priv.avif->name, "mp3") && score == AVPROBE_SCORE_RETRY;
        if (seems_mp3 && probed > 8192 && !demuxer.stream->end_pos) break;
    } while (score <= AVPROBE_SCORE_RETRY && wanted > 0 && probed < limit);

    // This one would open the file itself, which it can't on most servers.
    if (priv.avif && !strcmp(priv.avif->name, "image2")) priv.avif = av_find_input_format(photo_format);
    if (!priv.avif) {
        mp_msg(MSGT_HEADER, MSGL_V, "LAVF_check: no clue about this gibberish!\n");
        return 0;
    }
    mp_msg(MSGT_HEADER, MSGL_V, "LAVF_check: %s\n", priv.avif->long_name);
    return DEMUXER_TYPE_LAVF;
}

int lavf_check_preferred_file(demuxer_t& demuxer) {
    if (!lavf_check_file(demuxer)) return 0;
    const AVInputFormat* format = priv_of(demuxer).avif;
    const bool local = is_local_file(demuxer.stream);
    const auto may_be_ours = [&](std::string_view name) {
        return format && format->name == name && !demuxer.forced && is_seekable_file(demuxer.stream);
    };
    // Of several songs in one file, FFmpeg tells one's length and never finds the others in a seek.
    if (local && may_be_ours("ogg") && ogg_joins_songs(demuxer.stream)) return DEMUXER_TYPE_OGG;
    // The times of such sound count samples. It takes them for microseconds.
    if (may_be_ours("ogg") && ogg_has_directshow_sound(demuxer.stream)) return DEMUXER_TYPE_OGG;
    if (may_be_ours("matroska,webm") &&
        ((local && mkv_begins_before_zero(demuxer.stream)) || mkv_states_no_length(demuxer.stream)))
        return DEMUXER_TYPE_MATROSKA;
    // It takes all of an MPEG system stream for pictures.
    if (local && may_be_ours("mov,mp4,m4a,3gp,3g2,mj2") && wraps_system_stream(demuxer.stream))
        return DEMUXER_TYPE_MPEG_PS;
    return format && is_one_of(preferred_list, format->name) ? DEMUXER_TYPE_LAVF_PREFERRED : 0;
}

namespace {

// Opening.

bool apply_options(AVFormatContext* avfc) {
    if (!opt_cryptokey.empty()) {
        std::vector<uint8_t> key;
        auto digit = [](char c) {
            return c >= '0' && c <= '9' ? c - '0' : isxdigit(uint8_t(c)) ? (c | 32) - 'a' + 10 : 0;
        };
        for (size_t i = 0; i + 1 < opt_cryptokey.size(); i += 2)
            key.push_back(uint8_t(digit(opt_cryptokey[i]) << 4 | digit(opt_cryptokey[i + 1])));
        av_opt_set_bin(avfc, "cryptokey", key.data(), int(key.size()), 0);
    }
    if (user_correct_pts) avfc->flags |= AVFMT_FLAG_GENPTS;
    if (!index_mode) avfc->flags |= AVFMT_FLAG_IGNIDX;
    if (opt_probesize && av_opt_set_int(avfc, "probesize", opt_probesize, 0) < 0)
        mp_msg(MSGT_HEADER, MSGL_ERR, "demux_lavf, couldn't set option probesize to %u\n", opt_probesize);
    if (opt_analyzeduration &&
        av_opt_set_int(avfc, "analyzeduration", int64_t(opt_analyzeduration) * AV_TIME_BASE, 0) < 0)
        mp_msg(MSGT_HEADER, MSGL_ERR, "demux_lavf, couldn't set option analyzeduration to %u\n", opt_analyzeduration);
    if (!opt_avopt.empty() && !parse_avopts(avfc, opt_avopt)) {
        mp_msg(MSGT_HEADER, MSGL_ERR, "Your options /%s/ look like gibberish to me pal\n", opt_avopt.c_str());
        return false;
    }
    return true;
}

// FFmpeg opens the address only where our stream can't serve it. Elsewhere the name says how costly a seek is.
std::string name_for_ffmpeg(const lavf_priv& priv, const stream_t& stream) {
    if (priv.courier) return priv.courier->address();
    if (!stream.avformat_url.empty()) return stream.avformat_url;
    if (is_playlist(priv)) return without_ffmpeg_prefix(stream.url);
    if (stream.url.empty()) return "mp:foobar.dummy";
    return is_remote(stream.url) ? masked_url(stream.url) : "file:" + stream.url;
}

// Does the header say all that is needed? Then nothing of the film must be read and decoded to find out, and the file
// opens at once; over a network that saves seconds.
bool is_complete(const AVStream& st) {
    const AVCodecParameters& par = *st.codecpar;
    switch (par.codec_type) {
        case AVMEDIA_TYPE_VIDEO:
            if (st.disposition & AV_DISPOSITION_ATTACHED_PIC) return true;
            return is_one_of(described_video, avcodec_get_name(par.codec_id)) && par.width && par.height &&
                   (st.r_frame_rate.num || st.avg_frame_rate.num);
        case AVMEDIA_TYPE_AUDIO:
            return is_one_of(described_audio, avcodec_get_name(par.codec_id)) && par.sample_rate &&
                   par.ch_layout.nb_channels;
        default:
            return par.codec_type != AVMEDIA_TYPE_UNKNOWN;
    }
}

bool is_complete(const AVFormatContext& avfc) {
    if (!is_one_of(described_formats, avfc.iformat->name) || avfc.duration <= 0) return false;
    const bool matroska = !strcmp(avfc.iformat->name, "matroska,webm");
    bool playable = false;
    for (const AVStream* st : std::span(avfc.streams, avfc.nb_streams)) {
        // Matroska tags are those of streams taken over from AVI, whose packets don't tell when they are shown.
        if (!is_complete(*st) || (matroska && st->codecpar->codec_tag)) return false;
        playable |= st->codecpar->codec_type == AVMEDIA_TYPE_VIDEO || st->codecpar->codec_type == AVMEDIA_TYPE_AUDIO;
    }
    return playable;
}

// Headers may tell at which rate Opus was recorded, but it comes out at one only.
void correct_opus_rates(const AVFormatContext& avfc) {
    for (const AVStream* st : std::span(avfc.streams, avfc.nb_streams))
        if (st->codecpar->codec_id == AV_CODEC_ID_OPUS) st->codecpar->sample_rate = 48000;
}

// For the length of an MPEG stream FFmpeg looks at its end.
bool find_stream_info(const stream_t& stream, const lavf_priv& priv) {
    std::optional<stream_glance> glance;
    if (priv.pb && is_one_of(searched_formats, priv.avif->name)) glance.emplace(stream);
    const bool found = avformat_find_stream_info(priv.avfc, nullptr) >= 0;
    if (glance && glance->went_unanswered()) priv.avfc->duration = AV_NOPTS_VALUE;  // it is that of what has come
    return found;
}

// When the film begins, as far as headers and the first packet tell.
int64_t first_time(const lavf_priv& priv) {
    const AVFormatContext& avfc = *priv.avfc;
    int64_t start = AV_NOPTS_VALUE;
    auto consider = [&](const AVStream& st, int64_t time) {
        if (time == AV_NOPTS_VALUE) return;
        time = av_rescale_q(time, st.time_base, AV_TIME_BASE_Q);
        if (start == AV_NOPTS_VALUE || time < start) start = time;
    };
    if (!(priv.packet->flags & AV_PKT_FLAG_DISCARD))
        consider(*avfc.streams[priv.packet->stream_index], priv.packet->pts);
    for (const AVStream* st : std::span(avfc.streams, avfc.nb_streams)) consider(*st, st->start_time);
    return start;
}

}  // namespace

bool open_input(demuxer_t& demuxer, lavf_priv& priv) {
    stream_t* stream = demuxer.stream;
    // A film would wait until all its fonts have come, which no screen draws with.
    if (priv.avif && !strcmp(priv.avif->name, "matroska,webm") && is_seekable_file(stream) && !is_local_file(stream))
        priv.attachments = mkv_attachments(stream).value_or(-1);
    stream_seek(stream, 0);
    priv.avfc = avformat_alloc_context();
    priv.packet = av_packet_alloc();
    if (!priv.avfc || !priv.packet || !apply_options(priv.avfc)) return false;
    priv.avfc->opaque = &demuxer;
    priv.avfc->interrupt_callback = {interrupted, nullptr};
    priv.open_default = priv.avfc->io_open;
    priv.avfc->io_open = open_further;
    bool own_input = stream->avformat_url.empty() && !(priv.avif && priv.avif->flags & AVFMT_NOFILE);
    if (own_input && !make_input(demuxer, priv)) return false;
    const double list_begin = priv_of(demuxer).list_begin;
    if (const auto list = own_input && list_begin > 0 ? shortened_list(priv.pb, list_begin) : std::nullopt)
        priv.avfc->pb = priv.list = input_of(*list);
    // Phones append smaller copies to a photo, which aren't its next pictures.
    if (is_whole_file(priv) && !strcmp(priv.avif->name, photo_format)) priv.avfc->flags |= AVFMT_FLAG_NOPARSE;
    AVDictionary* options = nullptr;
    if (!stream->avformat_url.empty() || (is_playlist(priv) && is_remote(stream->url))) {
        if (!stream->avformat_url.empty()) {
            priv.input = std::make_unique<avformat_input>(*stream, *priv.avfc);
            choose_quality(*stream, priv);
        }
        av_dict_set(&options, "protocol_whitelist", remote_protocols, 0);
        add_network_options(stream->avformat_url, &options, stream->origin.site);
        if (stream->rtsp_over_tcp) av_dict_set(&options, "rtsp_transport", "tcp", 0);  // other protocols ignore it
        // Asking for the next piece of HLS early would hold up the present one until the answer has come.
        av_dict_set(&options, "http_multiple", "0", 0);
        // Sites call the pieces of HLS what they like.
        av_dict_set(&options, "extension_picky", "0", 0);
        if (priv.courier) {
            priv.courier->introduce(&options);
            priv.avfc->io_open = priv.open_default;
        }
    } else if (!own_input || is_playlist(priv)) {
        // Only for pieces of HLS does FFmpeg ask open_further().
        const bool asks = priv.avif && !strcmp(priv.avif->name, "hls");
        const bool may_read = asks || closed_places(demuxer.load->closed_folders, stream->url).empty();
        const std::string protocols = "http,https,tcp,tls,crypto,data";
        av_dict_set(&options, "protocol_whitelist", (protocols + (may_read ? ",file" : "")).c_str(), 0);
    }
    // It would ask for the next list over the connection of the one that we have replaced.
    if (list_begin > 0) av_dict_set(&options, "http_persistent", "0", 0);
    const std::string name = name_for_ffmpeg(priv, *stream);
    const int result = avformat_open_input(&priv.avfc, name.c_str(), priv.avif, &options);
    av_dict_free(&options);
    if (result < 0) {
        const int failure = priv.courier && priv.courier->failure() ? priv.courier->failure() : result;
        if (!stream->avformat_url.empty())
            stream->error = network_failure(failure, address_t::parse(stream->avformat_url));
        mp_msg(MSGT_HEADER, MSGL_ERR, "LAVF_header: av_open_input_stream() failed\n");
        return false;
    }
    priv.avif = priv.avfc->iformat;
    const bool complete = is_complete(*priv.avfc);
    if (complete) {
        // Packets are as the container describes them; nobody has to look into them.
        priv.avfc->flags &= ~AVFMT_FLAG_GENPTS;
        priv.avfc->flags |= AVFMT_FLAG_NOPARSE | AVFMT_FLAG_NOFILLIN;
        correct_opus_rates(*priv.avfc);
    } else if (!find_stream_info(*stream, priv)) {
        mp_msg(MSGT_HEADER, MSGL_ERR, "LAVF_header: av_find_stream_info() failed\n");
        return false;
    }
    priv.packet_waits = av_read_frame(priv.avfc, priv.packet) >= 0;
    if (!priv.packet_waits) {
        mp_msg(MSGT_HEADER, MSGL_ERR, "LAVF_header: there is nothing behind the headers\n");
        if (priv.missed_bytes) stream->error = FailureCode::notStreamable;
        return false;
    }
    const int64_t start = complete ? first_time(priv) : priv.avfc->start_time;
    if (start != AV_NOPTS_VALUE) priv.start_time = start;
    return true;
}

void reopen_input(demuxer_t& demuxer, lavf_priv& priv) {
    const int64_t position = stream_tell(demuxer.stream);
    stream_reset(demuxer.stream);
    lavf_priv fresh;
    fresh.avif = priv.avif;
    if (!open_input(demuxer, fresh) || fresh.avfc->nb_streams < priv.nb_streams_last) {
        stream_reset(demuxer.stream);
        stream_seek(demuxer.stream, position);
        return;
    }
    fresh.avfc->duration = priv.avfc->duration;
    std::swap(priv.avfc, fresh.avfc);
    std::swap(priv.pb, fresh.pb);
    std::swap(priv.packet, fresh.packet);
    priv.packet_waits = true;
    map_new_streams(demuxer, priv);
}

}  // namespace lavf
