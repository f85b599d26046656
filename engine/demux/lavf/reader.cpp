// The reader: packets, seeking and switching.
extern "C" {
#include <libavutil/parseutils.h>
}

#include <algorithm>
#include <utility>

#include "engine/base/byte_reader.h"
#include "engine/base/demuxer_type.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/lavf/lavf.h"

using namespace lavf;

namespace {

// Bare streams of video or pictures have no times to seek to, and in Flash films FFmpeg loses its way.
constexpr const char* seekless_formats[] = {"h264", "hevc", "h263",      "m4v", "mpegvideo", "mjpeg",
                                            "vc1",  "obu",  "cavsvideo", "swf", "image2pipe"};

// Seconds of a film in pieces. Where no seek fetches it anew, another sound track begins so much later.
constexpr double READ_AHEAD = 15, READ_AHEAD_LIVE = 2;
constexpr int64_t MISSING_END = 10 * AV_TIME_BASE;  // more is no track that is a little shorter than the others
constexpr int64_t MOST_PASSED_OVER = 64 << 20;
constexpr double LONGEST_REORDERING = 2;  // seconds
constexpr int MOST_REORDERED = 16;        // pictures; those of a lecture may stand for seconds each
constexpr int64_t LIVE_SILENCE = 2 * AV_TIME_BASE;

void add_clip_info(demuxer_t& demuxer, const AVDictionary* metadata) {
    const AVDictionaryEntry* entry = nullptr;
    while ((entry = av_dict_get(metadata, "", entry, AV_DICT_IGNORE_SUFFIX)))
        demux_info_add(&demuxer, entry->key, entry->value);
}

bool can_seek(const demuxer_t& demuxer, const lavf_priv& priv) {
    // Some servers that only go forward jump to a time by themselves.
    if (priv.pb && !priv.pb->seekable && !demuxer.stream->control) return false;
    std::string_view name = priv.avif->name;
    return !(priv.avfc->ctx_flags & AVFMTCTX_UNSEEKABLE) && !is_one_of(seekless_formats, priv.avif->name) &&
           !name.ends_with("_pipe");
}

}  // namespace

void lavf::read_ahead(const demuxer_t& demuxer, const lavf_priv& priv) {
    if (priv.input && is_playlist(priv)) priv.input->read_ahead(demuxer.seekable ? READ_AHEAD : READ_AHEAD_LIVE);
}

namespace {

demuxer_t* demux_open_lavf(demuxer_t& demuxer) {
    lavf_priv& priv = priv_of(demuxer);
    if (!open_input(demuxer, priv)) return nullptr;
    const AVFormatContext& avfc = *priv.avfc;
    add_clip_info(demuxer, avfc.metadata);
    for (unsigned i = 0; i < avfc.nb_chapters; i++) {
        const AVChapter& chapter = *avfc.chapters[i];
        auto ms = [&](int64_t time) {
            return uint64_t(std::max<int64_t>(av_rescale_q(time, chapter.time_base, {1, 1000}), 0));
        };
        const char* title = tag(chapter.metadata, "title");
        demuxer_add_chapter(&demuxer, title ? title : "", ms(chapter.start), ms(chapter.end));
    }
    if (priv.pb && !priv.pb->seekable && !is_playlist(priv)) priv.passed_over.emplace();
    map_new_streams(demuxer, priv);
    name_qualities(priv);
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
    priv.seeks_by_list = is_hls_of_mp4(avfc);
    demuxer.seekable = can_seek(demuxer, priv);
    const bool only_subtitles = demuxer.audio->id == -2 && demuxer.video->id == -2 && !priv.subs.empty();
    if (priv.audio.empty() && priv.video.empty() && !only_subtitles) {
        mp_msg(MSGT_HEADER, MSGL_ERR, "LAVF: no audio or video headers found - broken file?\n");
        return nullptr;
    }
    find_length(demuxer, priv);
    if (priv.audio.empty()) demuxer.audio->id = -2;
    if (priv.video.empty()) demuxer.video->id = -2;
    read_ahead(demuxer, priv);
    return &demuxer;
}

// Are there zeros behind the payload, as decoders expect? Frames cut out of a larger block lack them.
bool is_padded(const AVPacket& packet) {
    static constexpr uint8_t zeros[MP_INPUT_BUFFER_PADDING_SIZE] = {};
    const uint8_t* end = packet.data + packet.size;
    return packet.buf && packet.buf->data + packet.buf->size - end >= MP_INPUT_BUFFER_PADDING_SIZE &&
           !memcmp(end, zeros, sizeof zeros);
}

// Takes FFmpeg's packet over; only a badly padded one is copied. Null when there is no memory.
demux_packet_ptr adopt(const lavf_priv& priv, AVPacket* packet) {
    if (!packet->size) return new_demux_packet(0);
    AVPacket* fresh = priv.pool->take();
    if (!fresh) return nullptr;
    std::shared_ptr<AVPacket> kept(fresh, [pool = priv.pool](AVPacket* used) { pool->give_back(used); });
    if (is_padded(*packet)) {
        av_packet_move_ref(kept.get(), packet);
    } else {
        if (av_new_packet(kept.get(), packet->size) < 0) return nullptr;
        memcpy(kept->data, packet->data, packet->size);
        av_packet_copy_props(kept.get(), packet);
    }
    auto result = std::make_unique<demux_packet_t>();
    result->buffer = kept->data;
    result->len = kept->size;
    result->av = kept.get();
    size_t size = 0;
    if (const uint8_t* data = av_packet_get_side_data(kept.get(), AV_PKT_DATA_SKIP_SAMPLES, &size)) {
        byte_reader padding({data, size});
        result->skip_start = int(padding.le32());
        result->skip_end = int(padding.le32());
    }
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

bool read_next(stream_t& stream, lavf_priv& priv) {
    if (!priv.input) return av_read_frame(priv.avfc, priv.packet) >= 0;
    stream.error.clear();
    if (priv.input->read(*priv.packet)) return true;
    if (!priv.refusal.empty()) stream.error = priv.refusal;
    // Its DASH reader takes a server that has gone for the end of the film.
    const bool early = has_duration(priv.avfc) && priv.last_pts < priv.start_time + priv.avfc->duration - MISSING_END;
    if (early && stream.error.empty() && !strcmp(priv.avif->name, "dash")) stream.error = FailureCode::connectionLost;
    return false;
}

// QuickTime's comes with the first picture only, where a film that begins elsewhere never gets to.
void keep_palette(const demuxer_t& demuxer, const AVPacket& packet) {
    size_t size = 0;
    const uint8_t* const palette = av_packet_get_side_data(&packet, AV_PKT_DATA_PALETTE, &size);
    sh_video_t* const sh =
        palette && packet.stream_index < MAX_V_STREAMS ? demuxer.v_streams[packet.stream_index] : nullptr;
    if (!sh || sh->bih.extra_size()) return;
    const BITMAPINFOHEADER record = *sh->bih;
    sh->bih.make(size) = record;
    std::copy_n(palette, size, sh->bih.extra());
}

}  // namespace

bool lavf::read_packet(demuxer_t& demuxer, lavf_priv& priv) {
    demuxer.filepos = stream_tell(demuxer.stream);
    if (priv.passed_over && (demuxer.audio->pack_no || demuxer.video->pack_no)) {
        priv.passed_over.reset();
        map_new_streams(demuxer, priv);
    }
    while (!priv.packet_waits) {
        if (!read_next(*demuxer.stream, priv)) return false;
        priv.packet_waits = !has_been_left(priv, priv.packet->stream_index);
        if (!priv.packet_waits) av_packet_unref(priv.packet);
    }
    priv.packet_waits = false;
    const bool ahead = priv.input && priv.input->reads_ahead();
    const unsigned streams = ahead ? unsigned(priv.packet->stream_index) + 1 : priv.avfc->nb_streams;
    if (streams > priv.nb_streams_last) map_new_streams(demuxer, priv);
    priv.packet->stream_index = track_of(priv, priv.packet->stream_index);
    keep_palette(demuxer, *priv.packet);
    return true;
}

namespace {

// Seconds to add to the packet's times. In files they stay as they are, since seeks go by them.
double correction(const demuxer_t& demuxer, lavf_priv& priv, const AVPacket& packet) {
    const bool in_pieces = priv.avif->flags & AVFMT_TS_DISCONT;
    if (!in_pieces || (demuxer.seekable && strcmp(priv.avif->name, "hls"))) return 0;
    const auto [base, kind] = priv.streams[packet.stream_index];
    // Where the container tells only when a picture is shown, FFmpeg derives the other time from the pictures before:
    // at the beginning of a new piece, from those of the old one.
    const double distance = std::abs(double(packet.pts) - double(packet.dts));
    const auto microseconds = [base = base](int64_t value) { return av_rescale_q(value, base, AV_TIME_BASE_Q); };
    // What a broadcast has dropped meanwhile would be waited for.
    const int64_t silence = demuxer.seekable ? joined_times::gap : LIVE_SILENCE;
    const int64_t longest = packet.flags & AV_PKT_FLAG_KEY ? silence : joined_times::gap;  // a piece begins with one
    const auto continues = [&](int64_t time) {
        return priv.joined.continues(packet.stream_index, microseconds(time), longest);
    };
    const bool is_wrong = packet.dts != AV_NOPTS_VALUE && packet.pts != AV_NOPTS_VALUE &&
                          distance * av_q2d(base) > LONGEST_REORDERING &&
                          distance > MOST_REORDERED * double(packet.duration) &&
                          // Or a picture stood for long.
                          !(packet.dts < packet.pts && continues(packet.dts) && continues(packet.pts));
    const int64_t time = packet.dts == AV_NOPTS_VALUE || is_wrong ? packet.pts : packet.dts;
    if (time == AV_NOPTS_VALUE || (kind != AVMEDIA_TYPE_VIDEO && kind != AVMEDIA_TYPE_AUDIO))
        return double(priv.joined.offset()) / AV_TIME_BASE;
    return double(priv.joined.offset(packet.stream_index, microseconds(time), microseconds(packet.duration), silence)) /
           AV_TIME_BASE;
}

}  // namespace

void lavf::deliver_packet(demuxer_t& demuxer, lavf_priv& priv) {
    AVPacket* packet = priv.packet;
    int index = packet->stream_index;
    demux_stream_t* ds = index < MAX_V_STREAMS ? queue_for(demuxer, index) : nullptr;
    sh_sub_t* unselected = !ds && index < MAX_S_STREAMS ? demuxer.s_streams[index] : nullptr;
    int64_t pts = packet->pts, duration = packet->duration;
    double added = correction(demuxer, priv, *packet);
    // Each piece of a DASH film has the header of the whole. FFmpeg 7 skips the film's beginning in each of them.
    if (pts > 0 && !strcmp(priv.avfc->iformat->name, "dash"))
        if (uint8_t* const skipped = av_packet_get_side_data(packet, AV_PKT_DATA_SKIP_SAMPLES, nullptr))
            memset(skipped, 0, sizeof(uint32_t));  // those at the end stay
    bool key = packet->flags & AV_PKT_FLAG_KEY, hidden = packet->flags & AV_PKT_FLAG_DISCARD;
    const bool kept = !ds && !unselected && priv.passed_over && priv.passed_over->bytes < MOST_PASSED_OVER;
    demux_packet_ptr dp = ds || unselected || kept ? adopt(priv, packet) : nullptr;
    av_packet_unref(packet);
    if (!dp) return;

    if (pts != AV_NOPTS_VALUE) {
        double base = av_q2d(priv.streams[index].time_base);
        dp->pts = double(pts) * base + added;
        priv.last_pts = int64_t(dp->pts * AV_TIME_BASE);
        if (ds == demuxer.video) priv.last_picture = priv.last_pts;
        if ((ds == demuxer.sub || unselected || key) && duration > 0) dp->endpts = dp->pts + double(duration) * base;
    }
    dp->pos = demuxer.filepos;
    dp->flags = key | (hidden ? DP_FLAG_HIDDEN : 0);
    if (unselected) return pass_over_subtitle(*demuxer.sub, *unselected, *dp);
    if (kept) {
        priv.passed_over->bytes += dp->len + int64_t(sizeof *dp);
        return priv.passed_over->by_stream[index].push_back(std::move(dp));
    }
    ds_add_packet(ds, std::move(dp));
    if (ds != demuxer.sub && !std::exchange(priv.has_delivered, true)) map_new_streams(demuxer, priv);
}

namespace {

// When the track ends, as the container tells it. AV_NOPTS_VALUE when it doesn't.
int64_t end_of(const AVStream& st) {
    int64_t end = AV_NOPTS_VALUE;
    if (st.duration > 0)
        end = av_rescale_q(st.duration + (st.start_time == AV_NOPTS_VALUE ? 0 : st.start_time), st.time_base,
                           AV_TIME_BASE_Q);
    else if (const char* matroska = tag(st.metadata, "DURATION"); matroska && av_parse_time(&end, matroska, 1) < 0)
        end = AV_NOPTS_VALUE;
    return end;
}

// A song may have a single picture. Whoever waited for the next one would read all of it.
bool pictures_are_over(const demuxer_t& demuxer, const lavf_priv& priv) {
    constexpr int64_t CERTAIN = 10 * AV_TIME_BASE;
    if (!is_whole_file(priv) || priv.last_picture == AV_NOPTS_VALUE || priv.last_pts < priv.last_picture + CERTAIN)
        return false;
    const int64_t end = end_of(*priv.avfc->streams[demuxer.video->id]);
    return end != AV_NOPTS_VALUE && priv.last_pts > end + CERTAIN;
}

int demux_lavf_fill_buffer(demuxer_t& demuxer, demux_stream_t& ds) {
    lavf_priv& priv = priv_of(demuxer);
    mp_msg(MSGT_DEMUX, MSGL_DBG2, "demux_lavf_fill_buffer()\n");
    if (&ds == demuxer.video && ds.id >= 0 && pictures_are_over(demuxer, priv)) return 0;
    if (!read_packet(demuxer, priv)) return 0;
    deliver_packet(demuxer, priv);
    go_on_counting(demuxer, priv);
    return 1;
}

int switch_track(lavf_priv& priv, demux_stream_t* ds, const track_list& tracks, int& id) {
    int count = int(tracks.size()), current = 0;
    while (current < count && tracks[current] != ds->id) current++;
    int position = current;
    if (id == -2)
        position = -1;
    else if (id == -1)
        position = (current + 2) % (count + 1) - 1;
    else if (id >= 0 && id < count)
        position = id;
    int wanted = position >= 0 && position < count ? tracks[position] : -2;
    if (wanted == ds->id) return DEMUXER_CTRL_NOTIMPL;
    ds_free_packs(ds);
    hold(priv);
    auto discard = [&](int index, AVDiscard how) {
        for (int i = 0; i < int(priv.avfc->nb_streams); i++)
            if (track_of(priv, i) == index) priv.avfc->streams[i]->discard = how;
    };
    discard(ds->id, AVDISCARD_ALL);
    discard(wanted, AVDISCARD_NONE);
    ds->id = id = wanted;
    ds->eof = false;
    if (priv.passed_over)
        for (demux_packet_ptr& packet : std::exchange(priv.passed_over->by_stream[wanted], {}))
            ds_add_packet(ds, std::move(packet));
    return DEMUXER_CTRL_OK;
}

// Each quality is a track to whoever chooses.
int switch_quality(demuxer_t& demuxer, lavf_priv& priv, int& id) {
    if (id == -2 || demuxer.video->id == -2) {
        int track = id == -2 ? -2 : 0;
        if (switch_track(priv, demuxer.video, priv.video, track) != DEMUXER_CTRL_OK || id == -2)
            return id = track, DEMUXER_CTRL_OK;
    }
    const int count = int(priv.qualities.size()), wanted = id == -1 ? int(priv.quality + 1) % count : id;
    if (wanted < 0 || wanted >= count || wanted == int(priv.quality)) return DEMUXER_CTRL_NOTIMPL;
    if (!change_quality(demuxer, priv, size_t(wanted))) return DEMUXER_CTRL_NOTIMPL;
    demux_flush(&demuxer);
    read_ahead(demuxer, priv);
    id = demuxer.video->id;
    return DEMUXER_CTRL_OK;
}

int identify_program(const demuxer_t& demuxer, lavf_priv& priv, demux_program_t& wanted) {
    hold(priv);
    const AVFormatContext& avfc = *priv.avfc;
    int count = int(avfc.nb_programs), first = 0;
    bool next = wanted.progid == -1;
    wanted.aid = wanted.vid = wanted.sid = -2;
    while (first < count && avfc.programs[first]->id != (next ? priv.cur_program : wanted.progid)) first++;
    if (!count || (!next && first == count)) return DEMUXER_CTRL_DONTKNOW;

    for (int tries = 0; tries < (next ? count : 1); tries++) {
        const AVProgram& program = *avfc.programs[(first + next + tries) % count];
        int audio = -2, video = -2, text = -2;
        for (unsigned i = 0; i < program.nb_stream_indexes; i++) {
            const int index = track_of(priv, int(program.stream_index[i]));
            const AVCodecParameters& par = *avfc.streams[index]->codecpar;
            if (par.codec_type == AVMEDIA_TYPE_VIDEO && video == -2) video = index;
            if (par.codec_type == AVMEDIA_TYPE_AUDIO && audio == -2) audio = index;
            if (par.codec_type == AVMEDIA_TYPE_SUBTITLE && text == -2 && subtitle_letter(par) == 't') text = index;
        }
        if (next && audio == -2 && video == -2) continue;
        if (audio >= 0 && audio < MAX_A_STREAMS && demuxer.a_streams[audio]) wanted.aid = demuxer.a_streams[audio]->aid;
        if (video >= 0 && video < MAX_V_STREAMS && demuxer.v_streams[video]) wanted.vid = demuxer.v_streams[video]->vid;
        wanted.sid = text;
        wanted.progid = priv.cur_program = program.id;
        return DEMUXER_CTRL_OK;
    }
    return DEMUXER_CTRL_DONTKNOW;
}

int find_subtitle_start(const demuxer_t& demuxer, const lavf_priv& priv, double& time) {
    const int index = demuxer.sub->id;
    if (index < 0 || index >= int(priv.streams.size()) || strcmp(priv.avif->name, "matroska,webm") != 0)
        return DEMUXER_CTRL_DONTKNOW;
    hold(priv);
    const double unit = av_q2d(priv.streams[index].time_base);
    const AVIndexEntry* const entry =
        avformat_index_get_entry_from_timestamp(priv.avfc->streams[index], int64_t(time / unit), AVSEEK_FLAG_BACKWARD);
    if (!entry) return DEMUXER_CTRL_DONTKNOW;
    time = double(entry->timestamp) * unit;
    return DEMUXER_CTRL_OK;
}

int demux_lavf_control(demuxer_t& demuxer, int command, void* argument) {
    lavf_priv& priv = priv_of(demuxer);
    switch (command) {
        case DEMUXER_CTRL_GET_TIME_LENGTH:
            if (!has_duration(priv.avfc)) return DEMUXER_CTRL_DONTKNOW;
            *static_cast<double*>(argument) = double(priv.avfc->duration) / AV_TIME_BASE;
            return DEMUXER_CTRL_OK;
        case DEMUXER_CTRL_GET_PERCENT_POS:
            if (!has_duration(priv.avfc)) return DEMUXER_CTRL_DONTKNOW;
            *static_cast<int*>(argument) = int((priv.last_pts - priv.start_time) * 100 / priv.avfc->duration);
            return DEMUXER_CTRL_OK;
        case DEMUXER_CTRL_SWITCH_AUDIO:
            return switch_track(priv, demuxer.audio, priv.audio, *static_cast<int*>(argument));
        case DEMUXER_CTRL_SWITCH_VIDEO:
            if (!priv.qualities.empty()) return switch_quality(demuxer, priv, *static_cast<int*>(argument));
            return switch_track(priv, demuxer.video, priv.video, *static_cast<int*>(argument));
        case DEMUXER_CTRL_IDENTIFY_PROGRAM:
            return identify_program(demuxer, priv, *static_cast<demux_program_t*>(argument));
        case DEMUXER_CTRL_CORRECT_PTS:
            return DEMUXER_CTRL_OK;
        case DEMUXER_CTRL_GET_START_TIME:
            *static_cast<double*>(argument) = double(priv.start_time) / AV_TIME_BASE;
            return DEMUXER_CTRL_OK;
        case DEMUXER_CTRL_GET_SUBTITLE_START:
            return find_subtitle_start(demuxer, priv, *static_cast<double*>(argument));
        default:
            return DEMUXER_CTRL_NOTIMPL;
    }
}

void demux_close_lavf(demuxer_t& demuxer) {
    demuxer.priv.reset();
}

}  // namespace

extern const demuxer_desc_t demuxer_desc_lavf = {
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
    .seek = lavf::seek,
    .control = demux_lavf_control,
    .lengths = frame_lengths::until_next_if_odd,
    .seeks_alone = true,
};

extern const demuxer_desc_t demuxer_desc_lavf_preferred = {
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
    .seek = lavf::seek,
    .control = demux_lavf_control,
    .lengths = frame_lengths::until_next_if_odd,
    .seeks_alone = true,
};
