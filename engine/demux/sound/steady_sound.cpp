#include "engine/demux/sound/steady_sound.h"

#include <algorithm>

namespace {
constexpr double UNKNOWN_RATE = 65536, LARGEST_PACKET = 16 << 20;
constexpr double LIVE_PACKET = 0.05;  // seconds; a live source makes us wait as long for it
}  // namespace

steady_sound::steady_sound(demuxer_t& demuxer, double bytes_per_second, int64_t block_size)
    : rate_(bytes_per_second >= 1 ? bytes_per_second : UNKNOWN_RATE),
      block_(std::max<int64_t>(block_size, 1)),
      ends_with_the_file_(!demuxer.movi_end || demuxer.movi_end == demuxer.stream->end_pos) {
    if (demuxer.movi_end > demuxer.movi_start) demuxer.duration = double(demuxer.movi_end - demuxer.movi_start) / rate_;
}

demux_packet_ptr steady_sound::take(demuxer_t& demuxer, int64_t size) {
    const int64_t pos = demuxer.filepos = demuxer.movi_start + offset_;
    if (!ends_with_the_file_) size = std::min(size, demuxer.movi_end - pos);
    if (size <= 0 || !stream_seek(demuxer.stream, pos)) return nullptr;
    demux_packet_ptr packet = new_demux_packet(size);
    if (!packet) return nullptr;
    resize_demux_packet(*packet, stream_read(demuxer.stream, packet->buffer, packet->len));
    if (!packet->len) return nullptr;
    packet->pts = next_pts();
    packet->pos = pos;
    packet->flags = DP_FLAG_KEY;
    offset_ += packet->len;
    return packet;
}

bool steady_sound::read_packet(demuxer_t& demuxer) {
    const auto wanted = int64_t(std::min(is_local_file(demuxer.stream) ? rate_ : rate_ * LIVE_PACKET, LARGEST_PACKET));
    demux_packet_ptr packet = take(demuxer, std::max(wanted / block_ * block_, block_));
    if (!packet) return false;
    ds_add_packet(demuxer.audio, std::move(packet));
    return true;
}

void steady_sound::seek(demuxer_t&, double time, bool) {
    offset_ = int64_t(std::min(time * rate_, 1e18)) / block_ * block_;
}
