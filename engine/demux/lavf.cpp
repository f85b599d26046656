// Containers that FFmpeg reads. It gets our stream for its input; its packets go on to the decoders without a copy.

#include <cmath>
#include <numeric>
#include <span>

#include "engine/codecs/lavc.h"
#include "engine/control/engine.h"
#include "engine/control/mp_msg.h"
#include "engine/demux/readers.h"
#include "engine/demux/riff.h"
#include "engine/stream/ffmpeg_io.h"

namespace {

// These count bytes. lavf_check_file starts with FIRST_PROBE and reads more while the answer is
// doubtful. PREFERRED_PROBE bounds the early check and MAX_PROBE, 2 MiB, the full one.
constexpr int FIRST_PROBE = 2048, PREFERRED_PROBE = 32768, MAX_PROBE = 2 << 20;
constexpr int IO_BUFFER = 32768;

// Zero here and an empty string below mean that the option was not given; apply_options and
// lavf_check_file then leave FFmpeg's own choice alone.
int opt_probesize = 0, opt_analyzeduration = 0;
std::string opt_format, opt_cryptokey, opt_avopt;

// The automatic choice gives these to FFmpeg before it asks our own readers.
constexpr const char* preferred_list[] = {
    "cdxl", "dxa", "flv", "gxf", "nut", "nuv", "matroska,webm", "mov,mp4,m4a,3gp,3g2,mj2", "mpc", "mpc8", "mxf", "ogg",
    "pva",  "qcp", "swf", "vqf", "w64", "wv",  "yuv4mpegpipe",
};

// Playlists, whose entries FFmpeg opens by itself.
constexpr const char* playlist_formats[] = {"hls", "dash", "concat"};

// Every packet tells when it is shown, so FFmpeg needn't read on to find out. In Matroska that excepts streams with a
// tag, which are those taken over from AVI.
constexpr const char* timed_formats[] = {"matroska,webm", "mov,mp4,m4a,3gp,3g2,mj2", "flv"};

// Without an index: times are found by looking into the file here and there.
constexpr const char* searched_formats[] = {"mpegts", "mpeg"};

// Compares whole names. FFmpeg lists the aliases of one format in a single string such as
// "matroska,webm", so the tables must hold that string exactly.
bool is_one_of(std::span<const char* const> names, const char* name) {
    for (const char* one : names)
        if (!strcmp(one, name)) return true;
    return false;
}

// Streams of one kind. A track's number (what users select) is its place here, the value FFmpeg's stream index.
using track_list = std::vector<int>;

// Lives from the first check of a demuxer until it is closed. The check fills in avif, open_input
// makes the FFmpeg objects, and reading, seeking and track switching share last_pts and the track
// lists.
struct lavf_priv {
    const AVInputFormat* avif = nullptr;  // null: FFmpeg finds out while it opens the input
    AVFormatContext* avfc = nullptr;
    AVIOContext* pb = nullptr;  // over our stream; null when FFmpeg opened the address itself
    decltype(AVFormatContext::io_open) open_default = nullptr;
    AVPacket* packet = nullptr;
    track_list audio, video, subs;
    // Relative seeks start from here, and the position in percent is worked out from it. A seek
    // sets it to its target at once, before a packet from there has been read.
    int64_t last_pts = 0;  // of the packet read last, in microseconds
    // The id of the program chosen last, from which a request for the next program goes on.
    int cur_program = 0;
    // How many of FFmpeg's streams have been mapped already. A difference from nb_streams means
    // that new ones turned up while reading.
    unsigned nb_streams_last = 0;

    lavf_priv() = default;
    lavf_priv(const lavf_priv&) = delete;
    // The order matters: closing the input may still use pb, so pb goes after it. FFmpeg may have
    // replaced the buffer given to avio_alloc_context, so the one to free is whatever pb holds
    // now, and avio_context_free doesn't free it by itself.
    ~lavf_priv() {
        avformat_close_input(&avfc);
        if (pb) av_freep(&pb->buffer);
        avio_context_free(&pb);
        av_packet_free(&packet);
    }
};

// Before the input is open this rests on the probed or forced format. It is false while avif is
// null, that is when FFmpeg gets the address to open by itself.
bool is_playlist(const lavf_priv& priv) {
    return priv.avif && is_one_of(playlist_formats, priv.avif->name);
}

lavf_priv& priv_of(const demuxer_t& demuxer) {
    return demuxer.priv.get<lavf_priv>();
}

// Null when the key is missing. The text belongs to the dictionary, so it must be copied if it has
// to outlive the dictionary.
const char* tag(const AVDictionary* metadata, const char* key) {
    const AVDictionaryEntry* entry = av_dict_get(metadata, key, nullptr, 0);
    return entry ? entry->value : nullptr;
}

// Input: our stream, and for playlists whatever they name.

int mp_read(void* opaque, uint8_t* buffer, int size) {
    stream_t* stream = static_cast<demuxer_t*>(opaque)->stream;
    int read = stream_read(stream, buffer, size);
    mp_msg(MSGT_HEADER, MSGL_DBG2, "%d=mp_read(%p, %p, %d), pos: %lld, eof:%d\n", read, static_cast<void*>(stream),
           static_cast<void*>(buffer), size, static_cast<long long>(stream_tell(stream)), stream->eof);
    // FFmpeg wants an error code at the end and not 0. A failed read is also reported as the end.
    return read > 0 ? read : AVERROR_EOF;
}

// FFmpeg counts from the start of the container, our stream from its own beginning, and start_pos
// lies between the two. With start_pos 1000, SEEK_SET to 500 goes to 1500 in the stream and the
// answer is 500 again.
int64_t mp_seek(void* opaque, int64_t offset, int whence) {
    // Once the user has asked to stop, a seek fails at once instead of waiting for a slow stream.
    if (!ContinueCacheLoop()) return -1;
    stream_t* stream = static_cast<demuxer_t*>(opaque)->stream;
    mp_msg(MSGT_HEADER, MSGL_DBG2, "mp_seek(%p, %lld, %d)\n", static_cast<void*>(stream),
           static_cast<long long>(offset), whence);
    int64_t position = stream_tell(stream), target = offset;
    switch (whence) {
        case SEEK_SET:
            target += stream->start_pos;
            break;
        case SEEK_CUR:
            // Position already includes start_pos, as stream_tell counts from the stream's own
            // beginning, so nothing is added for it here.
            target += position;
            break;
        case SEEK_END:
            // Without a known end there is nothing to count back from.
            if (stream->end_pos <= 0) return -1;
            target += stream->end_pos;
            break;
        // Here FFmpeg asks only for the length, so the stream must not move. A negative answer
        // means unknown.
        case AVSEEK_SIZE:
            return stream->end_pos > 0 ? stream->end_pos - stream->start_pos : -1;
        default:
            return -1;
    }
    if (target < 0) return -1;
    // After a failed seek the stream is reset and put back where it was, so that FFmpeg's idea of
    // the position still holds when it goes on reading.
    if (!stream_seek(stream, target)) {
        stream_reset(stream);
        stream_seek(stream, position);
        return -1;
    }
    return target - stream->start_pos;
}

// Lets a stream that can seek by time itself do so for FFmpeg. The flags in the last argument are
// not used.
int64_t mp_read_seek(void* opaque, int stream_index, int64_t timestamp, int) {
    const auto& demuxer = *static_cast<demuxer_t*>(opaque);
    const AVFormatContext* avfc = priv_of(demuxer).avfc;
    if (stream_index >= int(avfc->nb_streams)) return AVERROR(ENOSYS);
    // A negative index means that the timestamp is in microseconds, otherwise it is in units of
    // that stream. For example 180000 in a time base of 1/90000 becomes 2.0 seconds.
    AVRational base = stream_index < 0 ? AV_TIME_BASE_Q : avfc->streams[stream_index]->time_base;
    double time = double(timestamp) * av_q2d(base);
    int answer = stream_control(demuxer.stream, STREAM_CTRL_SEEK_TO_TIME, &time);
    // ENOSYS tells FFmpeg that seeking by time isn't available here.
    return answer < 0 ? AVERROR(ENOSYS) : answer;
}

// FFmpeg calls this while it waits for input; any answer but 0 makes it give up.
int interrupted(void*) {
    return !ContinueCacheLoop();
}

// Further addresses that a playlist names.
int open_further(AVFormatContext* avfc, AVIOContext** pb, const char* url, int flags, AVDictionary** options) {
    // This relies on open_input having put the demuxer into avfc->opaque and FFmpeg's own function
    // into open_default.
    const auto& demuxer = *static_cast<demuxer_t*>(avfc->opaque);
    AVDictionary* all = nullptr;
    // Works on a copy, since opening takes the options it knows out of the dictionary and the
    // caller's own should stay as it is.
    if (options) av_dict_copy(&all, *options, 0);
    add_network_options(url, &all);
    int result = priv_of(demuxer).open_default(avfc, pb, url, flags, &all);
    av_dict_free(&all);
    return result;
}

// Any scheme but file counts as remote; a plain path has no scheme and is local.
bool is_remote(const std::string& url) {
    return url.find("://") != std::string::npos && !url.starts_with("file://");
}

std::string without_ffmpeg_prefix(const std::string& url) {
    constexpr std::string_view prefix = "ffmpeg://";
    return url.starts_with(prefix) ? url.substr(prefix.size()) : url;
}

// Recognising.

void list_formats() {
    mp_msg(MSGT_DEMUX, MSGL_INFO, "Available lavf input formats:\n");
    void* position = nullptr;
    // The iterator keeps its place in position, which must start as null, and returns null after
    // the last format.
    while (const AVInputFormat* format = av_demuxer_iterate(&position))
        mp_msg(MSGT_DEMUX, MSGL_INFO, "%15s : %s\n", format->name, format->long_name);
}

// Decides on the format and leaves it in priv.avif for open_input. An address meant for FFmpeg is
// accepted unseen, then a forced format is taken without a look at the data, and only then are
// bytes probed. The stream stays wherever probing ended; open_input goes back to the start.
int lavf_check_file(demuxer_t& demuxer) {
    // The state may be there from an earlier check of the same demuxer, in which case it is used
    // again.
    if (!demuxer.priv) demuxer.priv.make<lavf_priv>();
    lavf_priv& priv = priv_of(demuxer);
    init_avformat();
    if (!demuxer.stream->avformat_url.empty()) return DEMUXER_TYPE_LAVF;  // FFmpeg looks at it when it opens it
    // Asking for help prints the list and then refuses the file.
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
    // The limit is tested before a read, not after, so probing can go beyond it. With full reads
    // the total grows to 2048, 6144, 14336 and 30720 bytes; that is still below 32768, so the
    // preferred check may read once more and end at 63488.
    int limit = demuxer.type == DEMUXER_TYPE_LAVF_PREFERRED ? PREFERRED_PROBE : MAX_PROBE;
    int probed = 0, wanted = FIRST_PROBE, score;
    do {
        bytes.resize(probed + wanted);
        int read = stream_read(demuxer.stream, bytes.data() + probed, wanted);
        probed += std::max(read, 0);
        // First cut to what was really read, then grow again: growing fills with zeros, while a
        // short read would otherwise leave other bytes where FFmpeg expects the padding.
        bytes.resize(probed);
        bytes.resize(probed + AVPROBE_PADDING_SIZE);  // zeros
        AVProbeData data{name.c_str(), bytes.data(), probed, nullptr};
        // FFmpeg takes the score as the mark to beat and writes the new one back, so it must start
        // from 0 in every round.
        score = 0;
        // With data at hand only formats that read from an open input are considered; with none,
        // only those that do without one.
        priv.avif = av_probe_input_format2(&data, probed > 0, &score);
        // Each round asks for twice what the last one got, up to MAX_PROBE in all. At the end of
        // the stream, or after a failed read, this is 0 or less and ends the loop. A format with a
        // low score still counts then.
        wanted = std::min(2 * read, MAX_PROBE - probed);
    } while (score <= AVPROBE_SCORE_RETRY && wanted > 0 && probed < limit);

    if (!priv.avif) {
        mp_msg(MSGT_HEADER, MSGL_V, "LAVF_check: no clue about this gibberish!\n");
        return 0;
    }
    mp_msg(MSGT_HEADER, MSGL_V, "LAVF_check: %s\n", priv.avif->long_name);
    return DEMUXER_TYPE_LAVF;
}

// Runs the full check with the smaller limit, then accepts only formats on the preferred list.
// Where FFmpeg opens the address itself no format is known yet, so this refuses and leaves the
// file to the ordinary entry.
int lavf_check_preferred_file(demuxer_t& demuxer) {
    if (!lavf_check_file(demuxer)) return 0;
    const AVInputFormat* format = priv_of(demuxer).avif;
    return format && is_one_of(preferred_list, format->name) ? DEMUXER_TYPE_LAVF_PREFERRED : 0;
}

// Streams become headers.

void take_when_free(demux_stream_t* ds, sh_common_t* sh, int index) {
    // Only -1 means that nothing is chosen yet. A stream already chosen and -2, which stands for
    // none, are both left alone, so the first mapped stream wins.
    if (ds->id != -1) return;
    ds->id = index;
    ds->sh = sh;
}

// The result is always above zero, which map_video needs for dividing by it. A rate of 24000/1001
// gives about 23.976; with neither rate usable it is 25.
float frame_rate(const AVStream& st) {
    for (AVRational rate : {st.r_frame_rate, st.avg_frame_rate})
        if (rate.num > 0 && rate.den > 0) return float(av_q2d(rate));
    return 25;
}

// The two 24-bit layouts get fixed tags whatever the container says. For other layouts the
// container's tag goes first and FFmpeg's tag for the pixel format fills in when there is none.
uint32_t raw_video_tag(const AVCodecParameters& par) {
    if (par.format == AV_PIX_FMT_RGB24) return 0x52474218;
    if (par.format == AV_PIX_FMT_BGR24) return 0x42475218;
    return par.codec_tag ? par.codec_tag : avcodec_pix_fmt_to_codec_tag(AVPixelFormat(par.format));
}

// What the container calls the codec. Transport streams put their own stream type there, which is no tag.
uint32_t container_tag(const lavf_priv& priv, const AVCodecParameters& par) {
    // Needs priv.avif to be set, which open_input sees to before any stream is mapped.
    if (par.codec_id == AV_CODEC_ID_RAWVIDEO) return raw_video_tag(par);
    return strcmp(priv.avif->name, "mpegts") ? par.codec_tag : 0;
}

sh_common_t* map_video(demuxer_t& demuxer, lavf_priv& priv, const AVStream& st) {
    const AVCodecParameters& par = *st.codecpar;
    // The number is the list's length before the stream joins it. The stream is added only once
    // its header exists, so a failure leaves no gap in the numbering.
    int vid = int(priv.video.size());
    sh_video_t* sh = new_sh_video_vid(&demuxer, st.index, vid);
    if (!sh) return nullptr;
    priv.video.push_back(st.index);
    sh->format = mp_codec_id2tag(par.codec_id, container_tag(priv, par), false);

    // The codec's extra data follows directly behind the header in one block, and biSize covers
    // both: 40 bytes of header and 30 of extra data make 70.
    BITMAPINFOHEADER& bih = sh->bih.make(par.extradata_size);
    bih.biSize = sizeof bih + par.extradata_size;
    bih.biWidth = par.width;
    bih.biHeight = par.height;
    bih.biBitCount = par.bits_per_coded_sample;
    // Multiplied in 64 bits because the size in bits can be too large for 32: 16384 by 16384 at 24
    // bits is 6442450944 bits, though only 805306368 bytes.
    bih.biSizeImage = uint32_t(uint64_t(par.width) * par.height * bih.biBitCount / 8);
    bih.biCompression = sh->format;
    if (par.extradata_size) memcpy(sh->bih.extra(), par.extradata, par.extradata_size);

    sh->disp_w = par.width;
    sh->disp_h = par.height;
    // Rate over scale is the number of time units in a second, so a time base of 1/90000 gives
    // rate 90000 and scale 1. The frame rate is kept apart in fps.
    sh->video.dwRate = st.time_base.den;
    sh->video.dwScale = st.time_base.num;
    sh->fps = frame_rate(st);
    sh->frametime = 1 / sh->fps;
    // The container's pixel shape goes before the codec's. 720 by 576 with pixels of 16:15 gives
    // 11520 / 8640, or about 1.33. An unknown shape has 0 as its numerator, and the aspect then
    // becomes 0.
    AVRational sar = st.sample_aspect_ratio.num ? st.sample_aspect_ratio : par.sample_aspect_ratio;
    if (par.height && sar.den) sh->aspect = float(double(par.width) * sar.num / (double(par.height) * sar.den));
    sh->i_bps = int(par.bit_rate / 8);
    sh->color_range = par.color_range;
    sh->color_space = par.color_space;
    sh->default_track = st.disposition & AV_DISPOSITION_DEFAULT;
    mp_msg(MSGT_DEMUX, MSGL_DBG2, "aspect= %d*%d/(%d*%d)\n", par.width, sar.num, par.height, sar.den);
    if (mp_msg_test(MSGT_HEADER, MSGL_V)) print_video_header(sh->bih, MSGL_V);
    take_when_free(demuxer.video, sh, st.index);
    return sh;
}

sh_common_t* map_audio(demuxer_t& demuxer, lavf_priv& priv, const AVStream& st) {
    const AVCodecParameters& par = *st.codecpar;
    // Numbered as in map_video: the place is taken before the stream is added, and it is added
    // only when the header could be made.
    int aid = int(priv.audio.size());
    sh_audio_t* sh = new_sh_audio_aid(&demuxer, st.index, aid, tag(st.metadata, "language"));
    if (!sh) return nullptr;
    priv.audio.push_back(st.index);
    sh->format = mp_codec_id2tag(par.codec_id, container_tag(priv, par), true);

    // Comments with a cover picture make Vorbis headers larger than a RIFF record can say.
    bool fits = par.extradata_size <= 0xFFFF;
    // The record's cbSize has 16 bits. Larger extra data goes whole into codecdata instead, and
    // the record then has none.
    WAVEFORMATEX& wf = sh->wf.make(fits ? par.extradata_size : 0);
    wf.wFormatTag = uint16_t(sh->format);
    wf.nChannels = uint16_t(par.ch_layout.nb_channels);
    wf.nSamplesPerSec = par.sample_rate;
    wf.nAvgBytesPerSec = uint32_t(par.bit_rate / 8);
    // Never 0 here, while dwSampleSize below keeps the 0 of a codec without fixed blocks.
    wf.nBlockAlign = uint16_t(par.block_align ? par.block_align : 1);
    wf.wBitsPerSample = uint16_t(par.bits_per_coded_sample);
    wf.cbSize = uint16_t(sh->wf.extra_size());
    if (!fits)
        sh->codecdata.assign(par.extradata, par.extradata + par.extradata_size);
    else if (par.extradata_size)
        memcpy(sh->wf.extra(), par.extradata, par.extradata_size);

    sh->audio.dwSampleSize = par.block_align;
    // Rate over scale is the number of units in a second. Without a frame size a unit is one
    // block: 4-byte blocks at 1411200 bits per second give 1411200 / 32, shortened to 44100 / 1.
    // With a frame size it is one frame: 1152 samples at 44100 Hz shorten by 36 to 1225 / 32.
    int64_t scale = par.block_align ? par.block_align * int64_t(8) : 8, rate = par.bit_rate;
    if (par.frame_size && par.sample_rate) {
        scale = par.frame_size;
        rate = par.sample_rate;
    }
    // Shortening helps both numbers fit into 32 bits. With an unknown bit rate of 0 the divisor is
    // the scale itself, which gives 0 / 1. The lower bound of 1 rules out a division by zero.
    int64_t common = std::max<int64_t>(std::gcd(scale, rate), 1);
    sh->audio.dwScale = uint32_t(scale / common);
    sh->audio.dwRate = uint32_t(rate / common);
    sh->channels = par.ch_layout.nb_channels;
    sh->samplerate = par.sample_rate;
    sh->i_bps = int(par.bit_rate / 8);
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
    sh->default_track = st.disposition & AV_DISPOSITION_DEFAULT;
    if (mp_msg_test(MSGT_HEADER, MSGL_V)) print_wave_header(sh->wf, MSGL_V);
    take_when_free(demuxer.audio, sh, st.index);
    return sh;
}

// Gives the letter for the kind of subtitle, or 0 for one we don't handle. Besides map_subtitle,
// identify_program uses it to find a program's text subtitles.
char subtitle_letter(const AVCodecParameters& par) {
    // This tag decides before the codec id is looked at.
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

sh_common_t* map_subtitle(demuxer_t& demuxer, lavf_priv& priv, const AVStream& st) {
    const AVCodecParameters& par = *st.codecpar;
    char type = subtitle_letter(par);
    // An unknown kind is left before it gets a number, so the numbers of the other subtitles don't
    // depend on it.
    if (!type) return nullptr;
    int sid = int(priv.subs.size());
    sh_sub_t* sh = new_sh_sub_sid(&demuxer, st.index, sid, tag(st.metadata, "language"));
    if (!sh) return nullptr;
    priv.subs.push_back(st.index);
    sh->type = type;
    sh->from_ffmpeg = true;
    if (par.extradata_size) sh->extradata.assign(par.extradata, par.extradata + par.extradata_size);
    sh->default_track = st.disposition & AV_DISPOSITION_DEFAULT;
    return sh;
}

// The type passed in is only a fallback for files that don't state one. Attachments without data
// are skipped, and those without a name get an empty one.
void attach(demuxer_t& demuxer, const AVStream& st, const char* type, const uint8_t* data, int size) {
    const char* name = tag(st.metadata, "filename");
    if (const char* given = tag(st.metadata, "mimetype")) type = given;
    if (size > 0) demuxer_add_attachment(&demuxer, name ? name : "", type, data, size);
}

// A picture that is shown for the whole file is no film.
bool is_cover(const AVStream& st) {
    return st.disposition & (AV_DISPOSITION_ATTACHED_PIC | AV_DISPOSITION_TIMED_THUMBNAILS);
}

// The first letter of kind also builds the option to show: "audio" with number 1 gives -aid 1 and
// -alang, "subtitle" gives -sid and -slang. New kinds must keep this in mind.
void report_track(const AVStream& st, const sh_common_t& sh, const char* kind, const char* identify, int id) {
    const AVCodec* decoder = avcodec_find_decoder(st.codecpar->codec_id);
    const char* codec = decoder ? decoder->name : "unknown";
    // The cast holds because only map_subtitle's headers come with a kind that begins with s.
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

// Sends each stream to the function for its type. Covers and fonts become attachments and get no
// track number; other types are passed over. Where sh stays null there is nothing to name or
// report.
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
        case AVMEDIA_TYPE_ATTACHMENT:
            if (par.codec_id == AV_CODEC_ID_TTF)
                attach(demuxer, st, "application/x-truetype-font", par.extradata, par.extradata_size);
            else if (par.codec_id == AV_CODEC_ID_OTF)
                attach(demuxer, st, "application/vnd.ms-opentype", par.extradata, par.extradata_size);
            break;
        default:
            break;
    }
    if (!sh) return;
    if (const char* title = tag(st.metadata, "title")) sh->name = title;
    // The stream was just added at the end of its list, so the last place is its number.
    report_track(st, *sh, kind, identify, int(tracks->size()) - 1);
}

// Maps what came since the last call. FFmpeg drops the packets of every stream that nobody reads.
void map_new_streams(demuxer_t& demuxer, lavf_priv& priv) {
    // Only the new ones are mapped, since mapping one twice would give it two numbers. Below, the
    // choice of what to read is made again for all, because a new stream may just have been taken
    // for audio or video.
    for (unsigned i = priv.nb_streams_last; i < priv.avfc->nb_streams; i++)
        map_stream(demuxer, priv, *priv.avfc->streams[i]);
    priv.nb_streams_last = priv.avfc->nb_streams;
    for (unsigned i = 0; i < priv.avfc->nb_streams; i++) {
        // Subtitles are read whenever they have a header, even if not selected. The bound comes
        // first so that the table isn't read beyond its end.
        bool read =
            int(i) == demuxer.audio->id || int(i) == demuxer.video->id || (i < MAX_S_STREAMS && demuxer.s_streams[i]);
        priv.avfc->streams[i]->discard = read ? AVDISCARD_DEFAULT : AVDISCARD_ALL;
    }
}

// Opening.

bool apply_options(AVFormatContext* avfc) {
    if (!opt_cryptokey.empty()) {
        std::vector<uint8_t> key;
        // Setting bit 32 makes letters lower case, so F and f both give 15. Anything that isn't a
        // hexadecimal digit counts as 0.
        auto digit = [](char c) {
            return c >= '0' && c <= '9' ? c - '0' : isxdigit(uint8_t(c)) ? (c | 32) - 'a' + 10 : 0;
        };
        // Two digits make a byte, so "7f" becomes 127. A single digit left over at the end is
        // ignored.
        for (size_t i = 0; i + 1 < opt_cryptokey.size(); i += 2)
            key.push_back(uint8_t(digit(opt_cryptokey[i]) << 4 | digit(opt_cryptokey[i + 1])));
        // FFmpeg copies the bytes, so the vector may go afterwards.
        av_opt_set_bin(avfc, "cryptokey", key.data(), int(key.size()), 0);
    }
    if (user_correct_pts) avfc->flags |= AVFMT_FLAG_GENPTS;
    if (!index_mode) avfc->flags |= AVFMT_FLAG_IGNIDX;
    if (opt_probesize && av_opt_set_int(avfc, "probesize", opt_probesize, 0) < 0)
        mp_msg(MSGT_HEADER, MSGL_ERR, "demux_lavf, couldn't set option probesize to %u\n", opt_probesize);
    // The option is in seconds and FFmpeg wants microseconds. 64 bits are needed because 2148
    // seconds would already overflow an int.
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
    if (!stream.avformat_url.empty()) return stream.avformat_url;
    if (is_playlist(priv)) return without_ffmpeg_prefix(stream.url);
    if (stream.url.empty()) return "mp:foobar.dummy";
    return is_remote(stream.url) ? masked_url(stream.url) : "file:" + stream.url;
}

bool make_input(demuxer_t& demuxer, lavf_priv& priv) {
    const stream_t* stream = demuxer.stream;
    // FFmpeg requires memory from av_malloc here, because it may free or replace this buffer
    // itself. Until the context exists it is still ours, hence the av_free on failure.
    auto* buffer = static_cast<uint8_t*>(av_malloc(IO_BUFFER));
    priv.pb = avio_alloc_context(buffer, IO_BUFFER, 0, &demuxer, mp_read, nullptr, mp_seek);
    if (!priv.pb) {
        av_free(buffer);
        return false;
    }
    priv.pb->read_seek = mp_read_seek;
    // FFmpeg may seek only if the end is known and the stream has all the bits of MP_STREAM_SEEK;
    // one direction alone isn't enough.
    bool seekable = stream->end_pos && (stream->flags & MP_STREAM_SEEK) == MP_STREAM_SEEK;
    priv.pb->seekable = seekable ? AVIO_SEEKABLE_NORMAL : 0;
    priv.avfc->pb = priv.pb;
    return true;
}

// Can be asked only after opening, when the format and its first streams are known. The letters
// "ma" single out Matroska, since the mov family starts with "mo"; its tags are normal and must
// not count here.
bool tells_times(const AVFormatContext& avfc) {
    if (!is_one_of(timed_formats, avfc.iformat->name)) return false;
    for (unsigned i = 0; i < avfc.nb_streams; i++)
        if (avfc.iformat->name[0] == 'm' && avfc.iformat->name[1] == 'a' && avfc.streams[i]->codecpar->codec_tag)
            return false;
    return true;
}

// Prepares the context, opens the input and collects the stream headers. What is made on the way
// stays in priv, so each early return leaves the cleaning up to its destructor.
bool open_input(demuxer_t& demuxer, lavf_priv& priv) {
    stream_t* stream = demuxer.stream;
    // The check has read from the stream, and FFmpeg must see the container from its first byte.
    stream_seek(stream, 0);
    priv.avfc = avformat_alloc_context();
    priv.packet = av_packet_alloc();
    if (!priv.avfc || !priv.packet || !apply_options(priv.avfc)) return false;
    priv.avfc->opaque = &demuxer;
    priv.avfc->interrupt_callback = {interrupted, nullptr};
    // Keep FFmpeg's own function before replacing it, as open_further passes the work on to it.
    priv.open_default = priv.avfc->io_open;
    priv.avfc->io_open = open_further;
    // Our stream serves as input unless FFmpeg has been given an address or the format does its
    // own file access. A playlist may well be read through our stream while its entries go through
    // open_further.
    bool own_input = stream->avformat_url.empty() && !(priv.avif && priv.avif->flags & AVFMT_NOFILE);
    if (own_input && !make_input(demuxer, priv)) return false;
    std::string name = name_for_ffmpeg(priv, *stream);
    AVDictionary* options = nullptr;
    if (!stream->avformat_url.empty() || (is_playlist(priv) && is_remote(stream->url))) {
        prepare_avformat_input(*stream, *priv.avfc, &options);
    } else if (!own_input || is_playlist(priv)) {
        // Limits which protocols FFmpeg may use for the addresses that a local playlist, or a
        // format doing its own file access, names.
        av_dict_set(&options, "protocol_whitelist", "file,http,https,tcp,tls,crypto,data", 0);
    }
    // On failure FFmpeg frees the context and sets avfc to null, so the destructor won't free it
    // twice. pb is ours and stays in either case.
    const int result = avformat_open_input(&priv.avfc, name.c_str(), priv.avif, &options);
    av_dict_free(&options);
    if (result < 0) {
        if (!stream->avformat_url.empty()) stream->error = network_error_text(result, address_t::parse(name));
        mp_msg(MSGT_HEADER, MSGL_ERR, "LAVF_header: av_open_input_stream() failed\n");
        return false;
    }
    // From here on avif is set even if it was null before; container_tag counts on that.
    priv.avif = priv.avfc->iformat;
    // Has to come after opening, which tells the format, and before the search for stream
    // information, which already reads packets.
    if (tells_times(*priv.avfc)) priv.avfc->flags &= ~AVFMT_FLAG_GENPTS;
    if (avformat_find_stream_info(priv.avfc, nullptr) < 0) {
        mp_msg(MSGT_HEADER, MSGL_ERR, "LAVF_header: av_find_stream_info() failed\n");
        return false;
    }
    return true;
}

void add_clip_info(demuxer_t& demuxer, const AVDictionary* metadata) {
    const AVDictionaryEntry* entry = nullptr;
    // An empty key together with this flag matches every entry, and passing the last entry back in
    // goes on to the next.
    while ((entry = av_dict_get(metadata, "", entry, AV_DICT_IGNORE_SUFFIX)))
        demux_info_add(&demuxer, entry->key, entry->value);
}

// Opens the input and hands over tags, chapters and streams. It returns null if opening fails or
// there is neither audio nor video, so a file with subtitles alone is refused.
demuxer_t* demux_open_lavf(demuxer_t& demuxer) {
    lavf_priv& priv = priv_of(demuxer);
    if (!open_input(demuxer, priv)) return nullptr;
    const AVFormatContext& avfc = *priv.avfc;
    add_clip_info(demuxer, avfc.metadata);
    for (unsigned i = 0; i < avfc.nb_chapters; i++) {
        const AVChapter& chapter = *avfc.chapters[i];
        // Converts from the chapter's own units: 5000000 at 1/1000000 becomes 5000 ms. Times below
        // zero become 0, as the result has no sign.
        auto ms = [&](int64_t time) {
            return uint64_t(std::max<int64_t>(av_rescale_q(time, chapter.time_base, {1, 1000}), 0));
        };
        const char* title = tag(chapter.metadata, "title");
        demuxer_add_chapter(&demuxer, title ? title : "", ms(chapter.start), ms(chapter.end));
    }
    // The lists of audio and video that the tests below look at are filled here.
    map_new_streams(demuxer, priv);
    // Ogg keeps the tags of a song with its stream.
    if (!avfc.metadata && priv.video.empty() && priv.audio.size() == 1)
        add_clip_info(demuxer, avfc.streams[priv.audio[0]]->metadata);
    for (unsigned i = 0; i < avfc.nb_programs; i++) {
        const char* title = tag(avfc.programs[i]->metadata, "title");
        mp_msg(MSGT_HEADER, MSGL_INFO, "LAVF: Program %d %s\n", avfc.programs[i]->id, title ? title : "");
        mp_msg(MSGT_IDENTIFY, MSGL_V, "PROGRAM_ID=%d\n", avfc.programs[i]->id);
    }
    mp_msg(MSGT_HEADER, MSGL_V, "LAVF: %zu audio and %zu video streams found\n", priv.audio.size(), priv.video.size());
    mp_msg(MSGT_HEADER, MSGL_V, "LAVF: build %d\n", LIBAVFORMAT_BUILD);
    if (avfc.ctx_flags & AVFMTCTX_UNSEEKABLE) demuxer.seekable = false;
    if (priv.audio.empty() && priv.video.empty()) {
        mp_msg(MSGT_HEADER, MSGL_ERR, "LAVF: no audio or video headers found - broken file?\n");
        return nullptr;
    }
    // With -2 instead of -1 take_when_free won't pick a stream of this kind that turns up later,
    // and no stream index ever matches it in queue_for.
    if (priv.audio.empty()) demuxer.audio->id = -2;
    if (priv.video.empty()) demuxer.video->id = -2;
    return &demuxer;
}

// Reading.

// Are there zeros behind the payload, as decoders expect? Frames cut out of a larger block lack them.
bool is_padded(const AVPacket& packet) {
    static constexpr uint8_t zeros[MP_INPUT_BUFFER_PADDING_SIZE] = {};
    const uint8_t* end = packet.data + packet.size;
    return packet.buf && packet.buf->data + packet.buf->size - end >= MP_INPUT_BUFFER_PADDING_SIZE &&
           !memcmp(end, zeros, sizeof zeros);
}

// Takes FFmpeg's packet over; only a badly padded one is copied. Null when there is no memory.
demux_packet_ptr adopt(AVPacket* packet) {
    if (!packet->size) return new_demux_packet(0);
    std::shared_ptr<AVPacket> kept(av_packet_alloc(), [](AVPacket* owned) { av_packet_free(&owned); });
    if (!kept) return nullptr;
    if (is_padded(*packet)) {
        av_packet_move_ref(kept.get(), packet);
    } else {
        // av_new_packet adds the zeroed padding and resets the other fields, so the properties can
        // only be copied after it.
        if (av_new_packet(kept.get(), packet->size) < 0) return nullptr;
        memcpy(kept->data, packet->data, packet->size);
        av_packet_copy_props(kept.get(), packet);
    }
    auto result = std::make_unique<demux_packet_t>();
    result->buffer = kept->data;
    result->len = kept->size;
    // Only a plain pointer; memory is the owner that keeps both the packet and its data alive.
    result->av = kept.get();
    result->memory = std::move(kept);
    return result;
}

// The queue that wants packets of this stream.
demux_stream_t* queue_for(demuxer_t& demuxer, int index) {
    if (index == demuxer.audio->id && demuxer.a_streams[index]) {
        if (!demuxer.audio->sh) {
            demuxer.audio->sh = demuxer.a_streams[index];
            mp_msg(MSGT_DEMUX, MSGL_V, "Auto-selected LAVF audio ID = %d\n", index);
        }
        return demuxer.audio;
    }
    if (index == demuxer.video->id && demuxer.v_streams[index]) {
        if (!demuxer.video->sh) {
            demuxer.video->sh = demuxer.v_streams[index];
            mp_msg(MSGT_DEMUX, MSGL_V, "Auto-selected LAVF video ID = %d\n", index);
        }
        return demuxer.video;
    }
    return index == demuxer.sub->id && demuxer.s_streams[index] ? demuxer.sub : nullptr;
}

// Reads one packet from FFmpeg and queues it if its stream is in use. 0 means that FFmpeg has
// nothing more or failed; 1 only means that reading can go on, since the packet may have been
// dropped or have belonged to another queue than the one asked for.
int demux_lavf_fill_buffer(demuxer_t& demuxer, demux_stream_t&) {
    lavf_priv& priv = priv_of(demuxer);
    mp_msg(MSGT_DEMUX, MSGL_DBG2, "demux_lavf_fill_buffer()\n");
    // Taken before the read. FFmpeg reads ahead in blocks of its buffer, so this is close to the
    // packet's place but not exact.
    demuxer.filepos = stream_tell(demuxer.stream);
    AVPacket* packet = priv.packet;
    if (av_read_frame(priv.avfc, packet) < 0) return 0;
    // Must come before queue_for: the packet can belong to a stream that has only just turned up
    // and has no header until it is mapped.
    if (priv.nb_streams_last != priv.avfc->nb_streams) map_new_streams(demuxer, priv);

    int index = packet->stream_index;
    // queue_for uses the index for its tables without testing it, so the bound is checked first.
    demux_stream_t* ds = index < MAX_V_STREAMS ? queue_for(demuxer, index) : nullptr;
    // Copied out now because adopt may move the packet's contents away.
    int64_t pts = packet->pts, duration = packet->duration;
    bool key = packet->flags & AV_PKT_FLAG_KEY;
    demux_packet_ptr dp = ds ? adopt(packet) : nullptr;
    // Frees what a copied or unwanted packet still holds. After a move the packet is blank and
    // this does nothing.
    av_packet_unref(packet);
    if (!dp) return 1;

    if (pts != AV_NOPTS_VALUE) {
        double base = av_q2d(priv.avfc->streams[index]->time_base);
        // From the stream's units to seconds: 90000 at 1/90000 is 1.0, and last_pts becomes
        // 1000000. A packet without a time leaves last_pts as it was.
        dp->pts = double(pts) * base;
        priv.last_pts = int64_t(dp->pts * AV_TIME_BASE);
        // An end time is set only for subtitles and key frames, and only when the container gives
        // a duration.
        if ((ds == demuxer.sub || key) && duration > 0) dp->endpts = dp->pts + double(duration) * base;
    }
    dp->pos = demuxer.filepos;
    dp->flags = key;
    ds_add_packet(ds, std::move(dp));
    return 1;
}

// In microseconds; 0 if the container doesn't say.
int64_t start_time(const AVFormatContext* avfc) {
    return avfc->start_time == AV_NOPTS_VALUE ? 0 : avfc->start_time;
}

// Callers divide by the duration, so an unknown one and 0 must both be refused.
bool has_duration(const AVFormatContext* avfc) {
    return avfc->duration != AV_NOPTS_VALUE && avfc->duration > 0;
}

// Decoding begins before the first picture is shown, so "not before the start" would miss it; and where FFmpeg has to
// search for a time, it misses the first frames.
void seek_to_start(AVFormatContext* avfc) {
    // For these formats byte 0 is tried first, and the start time is used only if FFmpeg refuses
    // to seek by bytes.
    bool searches = is_one_of(searched_formats, avfc->iformat->name);
    if (!searches || av_seek_frame(avfc, -1, 0, AVSEEK_FLAG_BYTE) < 0)
        av_seek_frame(avfc, -1, start_time(avfc), AVSEEK_FLAG_BACKWARD);
}

// Works out the target in last_pts, in microseconds. Relative seeks add to the time of the last
// queued packet: from 5000000 with x = 10 the target is 15000000. Absolute ones count from the
// start time. With SEEK_FACTOR x is a share of the duration, so 0.5 of 100 seconds is 50 seconds.
void demux_seek_lavf(demuxer_t& demuxer, float x, float audio_delay, int flags) {
    lavf_priv& priv = priv_of(demuxer);
    mp_msg(MSGT_DEMUX, MSGL_DBG2, "demux_seek_lavf(%p, %f, %f, %d)\n", static_cast<void*>(&demuxer), x, audio_delay,
           flags);
    // Without the backward flag FFmpeg looks for a key frame at or after the target, with it for
    // one at or before. A relative step back always needs the flag, or it could land where it
    // began.
    int direction = flags & SEEK_BACKWARD ? AVSEEK_FLAG_BACKWARD : 0;
    if (flags & SEEK_ABSOLUTE)
        priv.last_pts = start_time(priv.avfc);
    else if (x < 0)
        direction = AVSEEK_FLAG_BACKWARD;
    if (flags & SEEK_FACTOR) {
        if (!has_duration(priv.avfc)) return;
        priv.last_pts += int64_t(double(x) * double(priv.avfc->duration));
    } else {
        priv.last_pts += int64_t(double(x) * AV_TIME_BASE);
    }
    // Targets at or before the start get the special handling there.
    if (priv.last_pts <= start_time(priv.avfc)) {
        seek_to_start(priv.avfc);
    } else if (av_seek_frame(priv.avfc, -1, priv.last_pts, direction) < 0) {
        // If there is no key frame on the wanted side, try the other one. Near the end, for
        // instance, none may follow.
        av_seek_frame(priv.avfc, -1, priv.last_pts, direction ^ AVSEEK_FLAG_BACKWARD);
    }
}

// On entry id is a track number, -1 for the next track or -2 for none; on success it becomes
// FFmpeg's stream index, or -2. If the choice changes nothing, id stays as it was and the answer
// is NOTIMPL.
int switch_track(lavf_priv& priv, demux_stream_t* ds, const track_list& tracks, int& id) {
    // If the current stream isn't in the list, current ends as count, which stands for none.
    int count = int(tracks.size()), current = 0;
    while (current < count && tracks[current] != ds->id) current++;
    int position = current;
    // The next track goes round through none. With two tracks, 0 leads to (0 + 2) % 3 - 1 = 1,
    // then 1 leads to -1, which is none, and from there current is 2 and leads to 0. A number
    // beyond the list keeps the present track.
    if (id == -2)
        position = -1;
    else if (id == -1)
        position = (current + 2) % (count + 1) - 1;
    else if (id >= 0 && id < count)
        position = id;
    int wanted = position >= 0 && position < count ? tracks[position] : -2;
    if (wanted == ds->id) return DEMUXER_CTRL_NOTIMPL;
    // Packets still waiting belong to the old track and must not be decoded as the new one.
    ds_free_packs(ds);
    auto discard = [&](int index, AVDiscard how) {
        // The test also lets -1 and -2 pass without touching a stream.
        if (index >= 0 && index < int(priv.avfc->nb_streams)) priv.avfc->streams[index]->discard = how;
    };
    discard(ds->id, AVDISCARD_ALL);
    discard(wanted, AVDISCARD_NONE);
    ds->id = id = wanted;
    return DEMUXER_CTRL_OK;
}

// A progid of -1 asks for the program after cur_program, anything else for the one with that id.
// If nothing is found the track fields stay at -2 and cur_program doesn't change.
int identify_program(const demuxer_t& demuxer, lavf_priv& priv, demux_program_t& wanted) {
    const AVFormatContext& avfc = *priv.avfc;
    int count = int(avfc.nb_programs), first = 0;
    bool next = wanted.progid == -1;
    wanted.aid = wanted.vid = wanted.sid = -2;
    while (first < count && avfc.programs[first]->id != (next ? priv.cur_program : wanted.progid)) first++;
    if (!count || (!next && first == count)) return DEMUXER_CTRL_DONTKNOW;

    // Going on to the next tries each program at most once and wraps around: with three programs
    // and the current one at place 2 it tries 0, 1 and then 2 itself. A program asked for by id
    // gets a single try.
    for (int tries = 0; tries < (next ? count : 1); tries++) {
        const AVProgram& program = *avfc.programs[(first + next + tries) % count];
        int audio = -2, video = -2, text = -2;
        for (unsigned i = 0; i < program.nb_stream_indexes; i++) {
            int index = int(program.stream_index[i]);
            const AVCodecParameters& par = *avfc.streams[index]->codecpar;
            // The first stream of each kind wins, and of the subtitles only plain text counts.
            if (par.codec_type == AVMEDIA_TYPE_VIDEO && video == -2) video = index;
            if (par.codec_type == AVMEDIA_TYPE_AUDIO && audio == -2) audio = index;
            if (par.codec_type == AVMEDIA_TYPE_SUBTITLE && text == -2 && subtitle_letter(par) == 't') text = index;
        }
        // When moving on, programs without audio and video are skipped. One asked for by id is
        // accepted even so.
        if (next && audio == -2 && video == -2) continue;
        // Program lists hold FFmpeg's stream indexes, while callers select by track number, so the
        // header is looked up for it. A stream without a header leaves -2.
        if (audio >= 0 && audio < MAX_A_STREAMS && demuxer.a_streams[audio]) wanted.aid = demuxer.a_streams[audio]->aid;
        if (video >= 0 && video < MAX_V_STREAMS && demuxer.v_streams[video]) wanted.vid = demuxer.v_streams[video]->vid;
        wanted.sid = text;
        wanted.progid = priv.cur_program = program.id;
        return DEMUXER_CTRL_OK;
    }
    return DEMUXER_CTRL_DONTKNOW;
}

// The type behind argument depends on the command: double for the length, int for position and
// tracks, demux_program_t for programs. DONTKNOW means that the command is known but this file has
// no answer.
int demux_lavf_control(demuxer_t& demuxer, int command, void* argument) {
    lavf_priv& priv = priv_of(demuxer);
    switch (command) {
        case DEMUXER_CTRL_GET_TIME_LENGTH:
            if (!has_duration(priv.avfc)) return DEMUXER_CTRL_DONTKNOW;
            *static_cast<double*>(argument) = double(priv.avfc->duration) / AV_TIME_BASE;
            return DEMUXER_CTRL_OK;
        case DEMUXER_CTRL_GET_PERCENT_POS:
            // For example, 30 seconds after the start of a file of 120 seconds gives 25.
            if (!has_duration(priv.avfc)) return DEMUXER_CTRL_DONTKNOW;
            *static_cast<int*>(argument) = int((priv.last_pts - start_time(priv.avfc)) * 100 / priv.avfc->duration);
            return DEMUXER_CTRL_OK;
        case DEMUXER_CTRL_SWITCH_AUDIO:
            return switch_track(priv, demuxer.audio, priv.audio, *static_cast<int*>(argument));
        case DEMUXER_CTRL_SWITCH_VIDEO:
            return switch_track(priv, demuxer.video, priv.video, *static_cast<int*>(argument));
        case DEMUXER_CTRL_IDENTIFY_PROGRAM:
            return identify_program(demuxer, priv, *static_cast<demux_program_t*>(argument));
        case DEMUXER_CTRL_CORRECT_PTS:
            return DEMUXER_CTRL_OK;
        default:
            return DEMUXER_CTRL_NOTIMPL;
    }
}

void demux_close_lavf(demuxer_t& demuxer) {
    // The cleaning up is done in lavf_priv's destructor.
    demuxer.priv.reset();
}

}  // namespace

// The options land in the variables at the top of the file. The entry of nulls ends the list.
const m_option_t lavfdopts_conf[] = {
    {"probesize", &opt_probesize, &m_type_int, M_OPT_RANGE, 32, INT_MAX},
    {"format", &opt_format, &m_type_string},
    {"analyzeduration", &opt_analyzeduration, &m_type_int, M_OPT_RANGE, 0, INT_MAX},
    {"cryptokey", &opt_cryptokey, &m_type_string},
    {"o", &opt_avopt, &m_type_string},
    {nullptr, nullptr, nullptr},
};

// The ordinary entry, which probes up to MAX_PROBE and takes whatever FFmpeg recognises.
const demuxer_desc_t demuxer_desc_lavf = {
    .info = "libavformat demuxer",
    .name = "lavf",
    .shortdesc = "libavformat",
    .author = "",
    .comment = "supports many formats, requires libavformat",
    .type = DEMUXER_TYPE_LAVF,
    .safe_check = 0,
    .check_file = lavf_check_file,
    .fill_buffer = demux_lavf_fill_buffer,
    .open = demux_open_lavf,
    .close = demux_close_lavf,
    .seek = demux_seek_lavf,
    .control = demux_lavf_control,
};

// Shares everything with the ordinary entry but the type and the check. The type matters to
// lavf_check_file too, which takes its smaller probing limit from it.
const demuxer_desc_t demuxer_desc_lavf_preferred = {
    .info = "libavformat preferred demuxer",
    .name = "lavfpref",
    .shortdesc = "libavformat",
    .author = "",
    .comment = "supports many formats, requires libavformat",
    .type = DEMUXER_TYPE_LAVF_PREFERRED,
    .safe_check = 1,
    .check_file = lavf_check_preferred_file,
    .fill_buffer = demux_lavf_fill_buffer,
    .open = demux_open_lavf,
    .close = demux_close_lavf,
    .seek = demux_seek_lavf,
    .control = demux_lavf_control,
};
