// The length of a file that states none, as recorders leave them: where its last time stamps are.
#include <algorithm>
#include <utility>

#include "engine/demux/byte_window.h"
#include "engine/demux/lavf/lavf.h"
#include "engine/demux/matroska/block_walker.h"
#include "engine/demux/sound/aac.h"
#include "engine/demux/sound/frame_walk.h"
#include "engine/stream/cache.h"

namespace lavf {

namespace {

constexpr int64_t MOST_READ = 32 << 20;  // opening mustn't take long
constexpr int64_t SAMPLE = 4 << 20, TAIL = 2 << 20;
constexpr int64_t AVI_PLACEHOLDER = 1 << 30;  // frames, when the writer couldn't go back to count them

bool is_matroska(const lavf_priv& priv) {
    return !strcmp(priv.avif->name, "matroska,webm");
}

bool states_length(const AVFormatContext& avfc) {
    // FFmpeg's guess goes by the first few frames of sound, which may be silence.
    if (avfc.duration_estimation_method == AVFMT_DURATION_FROM_BITRATE) return false;
    for (const AVStream* st : std::span(avfc.streams, avfc.nb_streams))
        if (st->codecpar->codec_type == AVMEDIA_TYPE_VIDEO && st->nb_frames >= AVI_PLACEHOLDER) return false;
    return has_duration(&avfc);
}

// Matroska. FFmpeg can't begin in the middle of a file without an index, so we look at the last cluster ourselves.
int64_t end_of_last_cluster(stream_t* stream, const AVFormatContext& avfc) {
    const auto time = mkv::last_block_time(stream);
    return time ? av_rescale_q(*time, avfc.streams[0]->time_base, AV_TIME_BASE_Q) : AV_NOPTS_VALUE;
}

bool is_length_end_of_last_cluster(stream_t* stream, const lavf_priv& priv) {
    const auto ticks = [&](int64_t time) {
        return av_rescale_q(time, AV_TIME_BASE_Q, priv.avfc->streams[0]->time_base);
    };
    const int64_t position = stream_tell(stream);
    const stream_glance glance(*stream);
    const bool result = mkv::states_end_as_length(stream, ticks(priv.start_time), ticks(priv.avfc->duration));
    stream_reset(stream);
    stream_seek(stream, position);
    return result;
}

// The latest time up to a position, and where its packet lies.
struct reached {
    int64_t time = AV_NOPTS_VALUE, position = 0;
};

reached read_to(lavf_priv& reader, int64_t limit) {
    reached last;
    int64_t counted = 0;  // bare streams may only say how long each packet lasts
    for (AVPacket* packet = reader.packet; last.position < limit && av_read_frame(reader.avfc, packet) >= 0;) {
        int64_t time = packet->pts == AV_NOPTS_VALUE ? packet->dts : packet->pts;
        if (time == AV_NOPTS_VALUE && reader.avfc->nb_streams == 1)
            time = std::exchange(counted, counted + packet->duration);
        const AVRational base = reader.avfc->streams[packet->stream_index]->time_base;
        if (time != AV_NOPTS_VALUE)
            last.time = std::max(last.time, av_rescale_q(av_sat_add64(time, packet->duration), base, AV_TIME_BASE_Q));
        last.position = packet->pos >= 0 ? packet->pos + packet->size : avio_tell(reader.pb);
        av_packet_unref(packet);
    }
    return last;
}

// By a reader of its own: not every one finds back to its beginning.
bool open_second(demuxer_t& demuxer, const lavf_priv& priv, lavf_priv& second) {
    stream_reset(demuxer.stream);
    second.avfc = avformat_alloc_context();
    second.packet = av_packet_alloc();
    if (!second.avfc || !second.packet || !stream_seek(demuxer.stream, demuxer.stream->start_pos) ||
        !make_input(demuxer, second) || avformat_open_input(&second.avfc, priv.avfc->url, priv.avif, nullptr) < 0)
        return false;
    // Frames of bare sound get times once its rate is known.
    const bool is_bare =
        second.avfc->nb_streams == 1 && second.avfc->streams[0]->codecpar->codec_type == AVMEDIA_TYPE_AUDIO;
    return !is_bare || avformat_find_stream_info(second.avfc, nullptr) >= 0;
}

// When a file of that size would end if it went on as it begins.
int64_t projected(const reached& known, int64_t start_time, int64_t size) {
    if (known.time <= start_time || known.position <= 0) return AV_NOPTS_VALUE;
    return av_sat_add64(start_time, av_rescale(av_sat_sub64(known.time, start_time), size, known.position));
}

// Where packets can be found from anywhere and tell their own times. Elsewhere a reader goes on counting from where it
// was, which comes out far too low.
int64_t end_in_tail(demuxer_t& demuxer, const lavf_priv& priv, int64_t size) {
    lavf_priv second;
    if (!open_second(demuxer, priv, second)) return AV_NOPTS_VALUE;
    const int64_t expected = projected(read_to(second, SAMPLE), priv.start_time, size);
    if (expected == AV_NOPTS_VALUE || av_seek_frame(second.avfc, -1, size - TAIL, AVSEEK_FLAG_BYTE) < 0)
        return AV_NOPTS_VALUE;
    const int64_t end = read_to(second, INT64_MAX).time;
    const double ratio = (double(end) - double(priv.start_time)) / (double(expected) - double(priv.start_time));
    return ratio > 0.25 && ratio < 16 ? end : AV_NOPTS_VALUE;
}

int64_t end_of_aac(stream_t* stream, lavf_priv& priv) {
    const auto frames = aac_frames(stream);
    const double length = frames->measure(stream, stream->end_pos);
    if (frames->is_counting()) priv.unfinished_count = frames;
    return length > 0 ? av_sat_add64(priv.start_time, int64_t(length * AV_TIME_BASE)) : AV_NOPTS_VALUE;
}

// Other containers are read through. Of a large one only the end is, or failing that the beginning.
int64_t end_of_last_packet(demuxer_t& demuxer, const lavf_priv& priv) {
    const int64_t size = demuxer.stream->end_pos - demuxer.stream->start_pos;
    if (size > MOST_READ)
        if (const int64_t end = end_in_tail(demuxer, priv, size); end != AV_NOPTS_VALUE) return end;
    lavf_priv second;
    if (!open_second(demuxer, priv, second)) return AV_NOPTS_VALUE;
    if (size <= MOST_READ) return read_to(second, INT64_MAX).time;
    return projected(read_to(second, MOST_READ), priv.start_time, size);
}

}  // namespace

void find_length(demuxer_t& demuxer, lavf_priv& priv) {
    stream_t* stream = demuxer.stream;
    if (!is_whole_file(priv)) return;
    if (states_length(*priv.avfc)) {
        const bool is_flash = !strcmp(priv.avif->name, "flv");
        const bool is_worth_a_look = is_local_file(stream) || priv.start_time > AV_TIME_BASE;
        if (is_flash && is_worth_a_look && is_length_last_flash_time(priv))
            priv.avfc->duration -= priv.start_time;  // recordings of live streams begin late
        else if (is_flash || is_one_of(described_formats, priv.avif->name))
            demuxer.measured_size = 0;
        if (is_matroska(priv) && priv.start_time > AV_TIME_BASE && is_length_end_of_last_cluster(stream, priv))
            priv.avfc->duration -= priv.start_time;
        return;
    }
    const bool is_aac = !strcmp(priv.avif->name, "aac");  // whose frames are counted without being read
    if (is_remote(stream->url) && !is_aac) return;
    const int64_t position = stream_tell(stream);
    priv.search_end = stream->end_pos;  // or it would follow a recording that goes on
    const int64_t end = is_aac              ? end_of_aac(stream, priv)
                        : is_matroska(priv) ? end_of_last_cluster(stream, *priv.avfc)
                                            : end_of_last_packet(demuxer, priv);
    priv.search_end = 0;
    stream_reset(stream);
    stream_seek(stream, position);
    if (end > priv.start_time) priv.avfc->duration = av_sat_sub64(end, priv.start_time);
}

void go_on_counting(const demuxer_t& demuxer, lavf_priv& priv) {
    if (!priv.unfinished_count) return;
    const int64_t position = stream_tell(demuxer.stream);
    if (const double length = priv.unfinished_count->count_on()) {
        priv.avfc->duration = int64_t(length * AV_TIME_BASE);
        priv.unfinished_count = nullptr;
    }
    stream_reset(demuxer.stream);
    stream_seek(demuxer.stream, position);
}

}  // namespace lavf
