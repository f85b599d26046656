/*
 * Serves packets by walking a list of rows made when the file was opened. Both functions share
 * `next`, the row to read next: filling advances it, seeking sets it anew.
 */
#include "engine/demux/older/packet_table.h"

#include "engine/demux/chunks.h"
#include "engine/demux/seek_points.h"

int packet_table_fill_buffer(demuxer_t& demuxer, demux_stream_t&) {
    auto& table = demuxer.priv.get<packet_table>();
    if (table.next >= table.rows.size()) return 0;
    const packet_table::row& row = table.rows[table.next++];
    demux_stream_t* ds = row.is_sound ? demuxer.audio : demuxer.video;
    // A row without a stream or data is passed over; 1 asks the caller to go on, 0 ends the file.
    if (!ds->sh || !row.size) return 1;
    if (!stream_seek(demuxer.stream, row.pos) || !stream_holds(demuxer.stream, uint64_t(row.size))) return 0;
    auto packet = new_demux_packet(row.size);
    if (!packet || stream_read(demuxer.stream, packet->buffer, packet->len) != packet->len) return 0;
    packet->pts = row.pts;
    packet->pos = demuxer.filepos = row.pos;
    packet->flags = row.is_key ? DP_FLAG_KEY : 0;
    if (table.repack) table.repack(row, *packet);
    ds_add_packet(ds, std::move(packet));
    return 1;
}

void packet_table_seek(demuxer_t& demuxer, float x, float, int flags) {
    auto& table = demuxer.priv.get<packet_table>();
    const double target = seek_target(demuxer, x, flags, table.next ? table.rows[table.next - 1].pts : 0);
    const bool by_sound = !demuxer.video->sh;
    table.next = 0;
    // Rows needn't be in order of time, so all are tried and the last match wins. Without one,
    // playback restarts at row 0.
    for (size_t i = 0; i < table.rows.size(); i++) {
        const packet_table::row& row = table.rows[i];
        if (row.is_sound == by_sound && row.is_key && row.pts > 0 && row.pts <= target) table.next = i;
    }
}
