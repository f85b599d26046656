// The length of a file that states none, as recorders leave them: where its last time stamps are.
#include <algorithm>
#include <bit>
#include <optional>

#include "engine/demux/lavf/lavf.h"

namespace lavf {

namespace {

constexpr int64_t FIRST_LOOK = 256 << 10;  // bytes at the end of the file
constexpr int64_t MOST_READ = 32 << 20;    // opening mustn't take long

// Matroska. FFmpeg can't begin in the middle of a file without an index, so we look at the last cluster ourselves.

using bytes = std::span<const uint8_t>;

constexpr uint8_t cluster_id[] = {0x1F, 0x43, 0xB6, 0x75};
enum element_id { CHECKSUM = 0xBF, TIMESTAMP = 0xE7, SIMPLE_BLOCK = 0xA3, BLOCK_GROUP = 0xA0, BLOCK = 0xA1 };

uint64_t big_endian(bytes digits) {
    uint64_t value = 0;
    for (const uint8_t digit : digits) value = value << 8 | digit;
    return value;
}

// Takes a number whose first byte tells its length.
std::optional<uint64_t> take_number(bytes& rest) {
    const size_t length = rest.empty() ? 0 : size_t(std::countl_zero(rest[0])) + 1;
    if (!length || length > std::min<size_t>(rest.size(), 8)) return {};
    const uint64_t value = big_endian(rest.first(length)) ^ uint64_t(1) << 7 * length;
    rest = rest.subspan(length);
    return value;
}

// Time of the latest block in what follows a cluster's id, in the file's ticks. None when that is no cluster.
std::optional<int64_t> latest_block(bytes rest) {
    std::optional<int64_t> cluster_time, latest;
    if (!take_number(rest)) return {};
    while (!rest.empty() && rest[0] >= 0x80) {  // the ids of a cluster's parts have one byte
        const uint8_t id = rest[0];
        rest = rest.subspan(1);
        const auto size = take_number(rest);
        if (!size || *size > rest.size()) break;
        bytes content = rest.first(*size);
        if (id == TIMESTAMP && *size <= 6) {
            cluster_time = big_endian(content);
        } else if (!cluster_time && id != CHECKSUM) {
            break;
        } else if ((id == SIMPLE_BLOCK || id == BLOCK) && take_number(content) && content.size() >= 2) {
            latest = std::max(latest.value_or(0), *cluster_time + int16_t(big_endian(content.first(2))));
        }
        if (id != BLOCK_GROUP) rest = rest.subspan(*size);
    }
    return latest;
}

int64_t end_of_last_cluster(stream_t* stream, const AVFormatContext& avfc) {
    const int64_t size = stream->end_pos - stream->start_pos;
    for (int64_t look = FIRST_LOOK; look <= MOST_READ; look *= 2) {
        std::vector<uint8_t> tail(size_t(std::min(look, size)));
        if (!stream_seek(stream, stream->end_pos - int64_t(tail.size()))) break;
        tail.resize(size_t(std::max(stream_read(stream, tail.data(), int(tail.size())), 0)));
        for (bytes before = tail;;) {
            const auto found = std::ranges::find_end(before, cluster_id);
            if (found.empty()) break;
            before = before.first(size_t(found.begin() - before.begin()));
            if (const auto time = latest_block(bytes(tail).subspan(before.size() + sizeof cluster_id)))
                return av_rescale_q(*time, avfc.streams[0]->time_base, AV_TIME_BASE_Q);
        }
        if (look >= size) break;
    }
    return AV_NOPTS_VALUE;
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
