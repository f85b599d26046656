// From rows to packets.
#include <algorithm>
#include <cinttypes>
#include <utility>

#include "engine/base/abort_flag.h"
#include "engine/base/demuxer_type.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/avi/avi.h"
#include "engine/demux/byte_window.h"
#include "engine/demux/riff/riff_tracks.h"

namespace {

// A queue so full shows that the other track is far away. The queues themselves would hold a little more.
constexpr int MOST_PACKETS = 4094;
constexpr int64_t MOST_BYTES = 0x2000000;
// Over a network every change between the tracks' places is a new request: so much is read at one go.
constexpr int BURST_PACKETS = 250, BURST_BYTES = 1 << 20;

// Where chunk and row disagree, one of them is damaged. 0: better do without this chunk.
uint32_t agreed_length(uint32_t stored, uint32_t indexed) {
    if (stored == indexed || stored == indexed - 1) return stored;
    mp_msg(MSGT_DEMUX, MSGL_V, "ChunkSize mismatch! raw=%d idx=%d  \n", int(stored), int(indexed));
    if (stored > 0x200000 && indexed > 0x200000) return 0;
    if (!stored) return indexed <= 0x100000 ? indexed : 0;
    return std::min(stored, indexed);
}

// Moves the track's clock over this row, and queues its chunk if there is a queue. True when there is a new packet.
bool demux_avi_read_packet(demuxer_t& demuxer, avi_priv_t& priv, avi_track& track, size_t number, demux_stream_t* ds) {
    const AVIINDEXENTRY& row = priv.index[number];
    const int64_t units = track.next.units;
    track.next = {number + 1, units + track.units_of(row.dwChunkLength)};
    if (row.dwFlags & AVIIF_LIST && !std::exchange(priv.unaligned_warned, true))
        mp_msg(MSGT_DEMUX, MSGL_WARN, "Looks like unaligned chunk in index, broken AVI file!\n");
    demux_packet_ptr packet = ds ? read_avi_payload(demuxer, priv, row) : nullptr;
    if (!packet) return false;
    priv.last_time = packet->pts = track.time_at(units);
    packet->flags = track.audio || row.dwFlags & AVIIF_KEYFRAME ? DP_FLAG_KEY : 0;
    if (track.ogg)
        track.ogg->unpack(*packet, ds);
    else
        ds_add_packet(ds, std::move(packet));
    return true;
}

// Null for the chunks of tracks that aren't played.
demux_stream_t* demux_avi_select_stream(const demuxer_t& demuxer, uint32_t id) {
    demux_stream_t* ds = queue_of_track(demuxer, avi_stream_number(id));
    if (!ds) mp_msg(MSGT_DEMUX, MSGL_DBG2, "Unknown chunk: %.4s (%X)\n", fourcc_letters(id), id);
    return ds;
}

bool has_row(demuxer_t& demuxer, avi_priv_t& priv, size_t number) {
    return may_wait() && (number < priv.index.size() || add_avi_row(demuxer, priv));
}

// A source that has failed ends the reading; the rows behind the place stay for when it is back.
bool has_failed(const stream_t* stream) {
    return stream_eof(stream) && !stream->error.empty();
}

}  // namespace

demux_packet_ptr read_avi_payload(demuxer_t& demuxer, avi_priv_t& priv, const AVIINDEXENTRY& row) {
    stream_t* stream = demuxer.stream;
    const int64_t position = priv.position_of(row), payload = position + AVI_CHUNK_HEADER;
    if (!row.dwChunkLength) return nullptr;
    if (position < demuxer.movi_start || (demuxer.movi_end && payload >= demuxer.movi_end)) {
        if (demuxer.type == DEMUXER_TYPE_AVI)
            mp_msg(MSGT_DEMUX, MSGL_V, "ChunkOffset out of range!   idx=0x%" PRIX64 "  \n", position);
        else
            mp_msg(MSGT_DEMUX, MSGL_V, "ChunkOffset out of range!  current=0x%" PRIX64 "  idx=0x%" PRIX64 "  \n",
                   demuxer.filepos, position);
        return nullptr;
    }
    int64_t length = row.dwChunkLength;
    int ahead = 0;
    if (priv.head.position == position && stream_tell(stream) == payload + priv.head.size) {
        ahead = priv.head.size;
    } else {
        uint32_t header[2];
        if (!go_to_avi_position(stream, position) || stream_read(stream, header, sizeof header) != sizeof header)
            return nullptr;
        if (uint16_t(header[0]) != uint16_t(row.ckid))
            mp_msg(MSGT_DEMUX, MSGL_V, "ChunkID mismatch! raw=%.4s idx=%.4s  \n", fourcc_letters(header[0]),
                   fourcc_letters(row.ckid));
        length = agreed_length(header[1], row.dwChunkLength);
        if (demuxer.movi_end) length = std::min(length, demuxer.movi_end - payload);
    }
    demux_packet_ptr packet = length ? new_demux_packet(length) : nullptr;
    if (!packet) return nullptr;
    std::copy_n(priv.head.bytes.data(), ahead, packet->buffer);
    const int got = ahead + stream_read(stream, packet->buffer + ahead, packet->len - ahead);
    if (!got) return nullptr;
    resize_demux_packet(*packet, got);
    demuxer.filepos = packet->pos = position;
    return packet;
}

int demux_avi_fill_buffer(demuxer_t& demuxer, demux_stream_t& wanting) {
    auto& priv = demuxer.priv.get<avi_priv_t>();
    while (has_row(demuxer, priv, priv.read_row)) {
        const size_t number = priv.read_row++;
        queue_avi_subtitles(demuxer, priv, number);
        const AVIINDEXENTRY& row = priv.index[number];
        avi_track* track = priv.track_of(row.ckid);
        if (!track || number < track->next.row) continue;
        demux_stream_t* ds = demux_avi_select_stream(demuxer, row.ckid);
        if (ds && ds != &wanting && wanting.sh && demuxer.seekable &&
            (ds->packs > MOST_PACKETS || ds->bytes + row.dwChunkLength >= MOST_BYTES)) {
            mp_msg(MSGT_DEMUX, MSGL_WARN, "\nBadly interleaved AVI file detected - switching to -ni mode...\n");
            read_avi_tracks_apart(demuxer, priv);
            return -1;
        }
        if (demux_avi_read_packet(demuxer, priv, *track, number, ds)) return 1;
        if (ds && has_failed(demuxer.stream)) break;
    }
    return 0;
}

int demux_avi_fill_buffer_ni(demuxer_t& demuxer, demux_stream_t& ds) {
    auto& priv = demuxer.priv.get<avi_priv_t>();
    if (ds.id < 0 || queue_of_track(demuxer, ds.id) != &ds) return 0;
    avi_track& track = priv.tracks[ds.id];
    bool queued = false;
    while (has_row(demuxer, priv, track.next.row)) {
        if (track.video) queue_avi_subtitles(demuxer, priv, track.next.row);
        if (priv.track_of(priv.index[track.next.row].ckid) != &track) {
            track.next.row++;
        } else if (demux_avi_read_packet(demuxer, priv, track, track.next.row, &ds)) {
            queued = true;
            if (is_local_file(demuxer.stream) || ds.packs >= BURST_PACKETS || ds.bytes >= BURST_BYTES) break;
        } else if (has_failed(demuxer.stream)) {
            break;
        }
    }
    return queued;
}
