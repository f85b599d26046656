// The index of a file that is being opened: OpenDML's, the old one, one from a file, or one made by scanning.
#include <algorithm>
#include <cinttypes>

#include "engine/base/abort_flag.h"
#include "engine/base/load_record.h"
#include "engine/base/mp_msg.h"
#include "engine/base/player_bridge.h"
#include "engine/demux/avi/avi.h"
#include "engine/demux/byte_window.h"

namespace {

// A file that doesn't tell its length is scanned for it up to this size. Opening mustn't take long.
constexpr int64_t SCANNED_LOCAL = 256 << 20, SCANNED_REMOTE = 8 << 20;
constexpr uint32_t PLACEHOLDER_LENGTH = 1 << 30;

auto avi_idx_cmp(const AVIINDEXENTRY& a, const AVIINDEXENTRY& b) {
    return a.position() <=> b.position();
}

uint32_t id_at(stream_t* stream, int64_t position) {
    return stream_seek(stream, position) ? stream_read_dword_le(stream) : 0;
}

bool add_standard_index(stream_t* stream, uint64_t place, std::vector<AVIINDEXENTRY>& rows) {
    constexpr uint32_t NOT_KEY = 1u << 31;
    avistdindex_chunk header;
    if (place >= uint64_t(stream->end_pos) || !may_wait() || !stream_seek(stream, int64_t(place)) ||
        stream_read(stream, &header, sizeof header) != sizeof header || !header.nEntriesInUse)
        return false;
    if (mp_msg_test(MSGT_HEADER, MSGL_V)) print_avistdindex_chunk(header, MSGL_V);
    const uint64_t entry_size = header.wLongsPerEntry == 3 ? 12 : 8;  // with the place of the second field
    // Every row has a chunk, which also keeps an index that is named again and again from filling the memory.
    const auto most_rows = std::min<uint64_t>(stream->end_pos / AVI_CHUNK_HEADER, MAX_PACKET_SIZE / 16);
    if (rows.size() + header.nEntriesInUse > most_rows) return false;
    const auto bytes = read_block(stream, header.nEntriesInUse * entry_size);
    if (!bytes) return false;
    for (byte_reader entries(*bytes); entries.left(); entries.skip(entry_size - 8)) {
        const uint32_t offset = entries.le32(), size = entries.le32();
        rows.push_back({header.dwChunkId, size & NOT_KEY ? 0 : AVIIF_KEYFRAME, 0, size & ~NOT_KEY});
        rows.back().set_position(header.qwBaseOffset + offset - AVI_CHUNK_HEADER);
    }
    return true;
}

// False, and nothing changes, when it isn't all there.
bool read_odml_index(demuxer_t& demuxer, avi_priv_t& priv, const avi_layout& layout) {
    mp_msg(MSGT_HEADER, MSGL_INFO, "AVI: ODML: Building ODML index (%d superindexchunks).\n",
           int(layout.super_indexes.size()));
    std::vector<uint64_t> places;
    for (const auto& of_track : layout.super_indexes) places.insert(places.end(), of_track.begin(), of_track.end());
    std::ranges::sort(places);  // one pass through the file
    std::vector<AVIINDEXENTRY> rows;
    for (const uint64_t place : places) {
        if (add_standard_index(demuxer.stream, place, rows)) continue;
        mp_msg(MSGT_HEADER, MSGL_WARN, "AVI: ODML: Broken (incomplete?) file detected. Will use traditional index.\n");
        return false;
    }
    // Rows of dropped frames may have no place of their own; they must stay between their neighbours.
    for (size_t i = 1; i < rows.size(); i++)
        if (!rows[i].dwChunkLength && rows[i].ckid == rows[i - 1].ckid) rows[i].set_position(rows[i - 1].position());
    std::ranges::stable_sort(rows, [](const auto& a, const auto& b) { return avi_idx_cmp(a, b) < 0; });
    priv.index = std::move(rows);
    demuxer.movi_end = demuxer.stream->end_pos;
    return true;
}

// Rows count from the start of the file or from the "movi" list. False when neither leads to their chunks.
bool find_offset_base(demuxer_t& demuxer, avi_priv_t& priv) {
    const auto first = std::ranges::find_if(
        priv.index, [&](const AVIINDEXENTRY& row) { return row.dwChunkLength && priv.track_of(row.ckid); });
    if (first == priv.index.end()) return false;
    for (const int64_t base : {int64_t(0), demuxer.movi_start - 4}) {
        priv.offset_base = base;
        const int64_t position = priv.position_of(*first);
        if (position >= demuxer.movi_start &&
            avi_stream_number(id_at(demuxer.stream, position)) == avi_stream_number(first->ckid))
            return true;
    }
    return false;
}

void drop_index(const demuxer_t& demuxer, avi_priv_t& priv) {
    priv.index.clear();
    priv.offset_base = 0;
    priv.unindexed = demuxer.movi_start;
    for (avi_track& track : priv.tracks) {
        track.entries.clear();
        track.indexed_units = track.indexed_bytes = track.largest_chunk = 0;
    }
}

// False when the rows can't be believed.
bool adopt_index(demuxer_t& demuxer, avi_priv_t& priv) {
    if (!find_offset_base(demuxer, priv)) return false;
    if (priv.index.size() > 1)
        mp_msg(MSGT_DEMUX, MSGL_V, "AVI index offset: 0x%X (movi=0x%X idx0=0x%X idx1=0x%X)\n",
               unsigned(priv.offset_base), unsigned(demuxer.movi_start), priv.index[0].dwChunkOffset,
               priv.index[1].dwChunkOffset);
    priv.unindexed = demuxer.movi_start;
    for (size_t i = 0; i < priv.index.size(); i++) {
        count_avi_row(priv, i);
        const AVIINDEXENTRY& row = priv.index[i];
        const int64_t end = priv.position_of(row) + AVI_CHUNK_HEADER + row.dwChunkLength + row.dwChunkLength % 2;
        if (end <= demuxer.movi_end + 1) priv.unindexed = std::max(priv.unindexed, end);
    }
    return std::ranges::none_of(priv.tracks, [](const avi_track& track) {
        return (track.video || track.audio) && track.header.dwLength && track.entries.empty();
    });
}

// 0 when the headers were written before the film was.
double stated_length(const demuxer_t& demuxer, const avi_priv_t& priv, const avi_layout& layout) {
    double end = 0;
    for (const avi_track& track : priv.tracks) {
        const uint32_t ticks = track.header.dwLength;
        if (track.video && ticks > 1 && ticks < PLACEHOLDER_LENGTH) end = std::max(end, track.time_at(ticks));
    }
    return layout.stated_end && end ? end - demuxer.start_time : 0;
}

bool wants_repair(const demuxer_t& demuxer, const avi_layout& layout) {
    if (!demuxer.load->file_size) return true;  // no screen has opened the file
    const uint64_t size = demuxer.load->file_size;
    if (size >= uint64_t(layout.stated_end)) return false;
    mp_msg(MSGT_HEADER, MSGL_ERR, "\n custom_calculate_length=%" PRId64 "\n", layout.stated_end);
    mp_msg(MSGT_HEADER, MSGL_ERR, "\n my_actual_filesize=%" PRIu64 "\n", size);
    const bool repair = ask_for_repair();
    mp_msg(MSGT_HEADER, MSGL_ERR, "\n my_actual_filesize < custom_calculate_length \n");
    return repair;
}

}  // namespace

void count_avi_row(avi_priv_t& priv, size_t number) {
    const AVIINDEXENTRY& row = priv.index[number];
    avi_track* track = priv.track_of(row.ckid);
    if (!track) return;
    if (track->entries.empty() || (row.dwChunkLength && (!track->video || row.dwFlags & AVIIF_KEYFRAME)))
        track->entries.push_back({number, track->indexed_units});
    track->indexed_units += track->units_of(row.dwChunkLength);
    track->indexed_bytes += row.dwChunkLength;
    track->largest_chunk = std::max(track->largest_chunk, row.dwChunkLength);
}

void build_avi_index(demuxer_t& demuxer, avi_priv_t& priv, const avi_layout& layout) {
    stream_t* stream = demuxer.stream;
    bool covers_all = !layout.has_segments && !priv.index.empty();
    if (!covers_all && !layout.super_indexes.empty()) covers_all = read_odml_index(demuxer, priv, layout);
    if (!index_file_load.empty() && demuxer.seekable) {
        if (auto rows = load_avi_index(index_file_load)) {
            priv.index = std::move(*rows);
            covers_all = true;
        }
    }
    if (layout.mode == 2 || !adopt_index(demuxer, priv)) {
        drop_index(demuxer, priv);
        covers_all = false;
    }

    const bool is_cut = demuxer.seekable && layout.stated_end > stream->end_pos;
    const double stated = is_cut ? 0 : stated_length(demuxer, priv, layout);
    const double indexed = indexed_avi_length(demuxer, priv);
    if (covers_all) {
        // An index may itself be cut short, or leave a tail of the film out.
        const bool has_tail = demuxer.movi_end - priv.unindexed > demuxer.movi_end / 20;
        demuxer.duration = has_tail ? std::max(indexed, stated) : indexed;
    } else if (!demuxer.seekable) {
        demuxer.duration = stated;
    } else {
        const bool is_small = stream->end_pos <= (is_local_file(stream) ? SCANNED_LOCAL : SCANNED_REMOTE);
        const bool may_ask = is_cut && layout.mode == -1 && is_local_file(stream);
        if (layout.mode >= 1 || (may_ask ? wants_repair(demuxer, layout) : !stated && is_small))
            scan_avi(demuxer, priv);
        else
            demuxer.duration = stated ? stated : estimate_avi_length(demuxer, priv);
        if (!index_file_save.empty() && priv.index_is_whole) save_avi_index(index_file_save, priv.index);
    }
    if (demuxer.duration <= 0)
        mp_msg(MSGT_SEEK, MSGL_WARN, "Could not determine number of frames (for absolute seek).\n");
    if (mp_msg_test(MSGT_HEADER, MSGL_DBG2)) print_index(priv.index, MSGL_DBG2);
}
