// The length of a file that states none, as recorders leave them: where its last time stamps are.
#include <algorithm>

#include "engine/demux/lavf/lavf.h"
#include "engine/demux/matroska/block_walker.h"

namespace lavf {

namespace {

constexpr int64_t MOST_READ = 32 << 20;  // opening mustn't take long

// Matroska. FFmpeg can't begin in the middle of a file without an index, so we look at the last cluster ourselves.
int64_t end_of_last_cluster(stream_t* stream, const AVFormatContext& avfc) {
    const auto time = mkv::last_block_time(stream);
    return time ? av_rescale_q(*time, avfc.streams[0]->time_base, AV_TIME_BASE_Q) : AV_NOPTS_VALUE;
}

// Other containers are read through, by a second reader: not every one finds back to its beginning.
int64_t end_of_last_packet(demuxer_t& demuxer, const lavf_priv& priv) {
    stream_t* stream = demuxer.stream;
    int64_t end = AV_NOPTS_VALUE;
    if (stream->end_pos - stream->start_pos > MOST_READ || !stream_seek(stream, stream->start_pos)) return end;
    lavf_priv second;
    second.avfc = avformat_alloc_context();
    second.packet = av_packet_alloc();
    if (!second.avfc || !second.packet || !make_input(demuxer, second) ||
        avformat_open_input(&second.avfc, priv.avfc->url, priv.avif, nullptr) < 0)
        return end;
    for (AVPacket* packet = second.packet; av_read_frame(second.avfc, packet) >= 0; av_packet_unref(packet)) {
        if (packet->pts == AV_NOPTS_VALUE) continue;
        const AVRational base = second.avfc->streams[packet->stream_index]->time_base;
        end = std::max(end, av_rescale_q(av_sat_add64(packet->pts, packet->duration), base, AV_TIME_BASE_Q));
    }
    return end;
}

}  // namespace

void find_length(demuxer_t& demuxer, lavf_priv& priv) {
    stream_t* stream = demuxer.stream;
    if (has_duration(priv.avfc) || !is_whole_file(priv) || is_remote(stream->url)) return;
    const int64_t position = stream_tell(stream);
    const int64_t end = strcmp(priv.avif->name, "matroska,webm") ? end_of_last_packet(demuxer, priv)
                                                                 : end_of_last_cluster(stream, *priv.avfc);
    stream_reset(stream);
    stream_seek(stream, position);
    if (end > priv.start_time) priv.avfc->duration = av_sat_sub64(end, priv.start_time);
}

}  // namespace lavf
