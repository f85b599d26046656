#include "engine/demux/empty_tracks.h"

#include "engine/base/abort_flag.h"
#include "engine/base/mp_msg.h"

namespace {

// How far to look for a track's first packet.
struct reach {
    int other_packets;     // that gather in the other queue meanwhile
    int64_t other_bytes;   // likewise
    int64_t unread_bytes;  // of the file, while no queue gets anything
};
// A track may begin late, so about as far as a queue holds; but what a live source has sent in the meantime is lost.
constexpr reach with_way_back{4000, 250 << 20, 16 << 20}, without_way_back{250, 64 << 20, 256 << 10};

bool has_packets(demuxer_t* demuxer, demux_stream_t* ds) {
    const reach& most = demuxer->seekable ? with_way_back : without_way_back;
    const demux_stream_t& other = ds == demuxer->audio ? *demuxer->video : *demuxer->audio;
    const int packets_before = other.packs;
    const int64_t start = stream_tell(demuxer->stream);
    const auto within_reach = [&] {
        if (!other.packs) return stream_tell(demuxer->stream) - start < most.unread_bytes;
        return other.packs - packets_before < most.other_packets && other.bytes < most.other_bytes;
    };
    while (!ds->packs && !ds->current)
        if (!within_reach() || !may_wait() || !demux_fill_buffer(demuxer, ds)) return ds->packs > 0;
    return true;
}

template <class Table, class Id>
void avoid_empty_track(demuxer_t* demuxer, demux_stream_t* ds, const Table& headers, Id id,
                       int (*switch_to)(demuxer_t*, int)) {
    const auto first = static_cast<typename Table::value_type>(ds->sh);
    std::vector<int> others;
    for (const auto* sh : headers)
        if (sh && sh != first && (ds == demuxer->video || is_in_playing_program(*demuxer, *sh)))
            others.push_back(sh->*id);
    if (!first || others.empty() || has_packets(demuxer, ds)) return;

    const auto begin_with = [&](int track) {
        switch_to(demuxer, track);
        if (demuxer->seekable) demux_seek(demuxer, 0, 0, SEEK_ABSOLUTE | SEEK_BACKWARD);
    };
    for (const int track : others) {
        begin_with(track);
        if (ds->sh == first) return;  // the reader can't switch
        if (!has_packets(demuxer, ds)) continue;
        mp_msg(MSGT_DEMUXER, MSGL_V, "Track %d is empty, taking track %d.\n", first->*id, track);
        return;
    }
    begin_with(first->*id);
}

}  // namespace

void demuxer_avoid_empty_track(demuxer_t* demuxer, demux_stream_t* ds) {
    if (ds == demuxer->audio)
        avoid_empty_track(demuxer, ds, demuxer->a_streams, &sh_audio_t::aid, demuxer_switch_audio);
    else
        avoid_empty_track(demuxer, ds, demuxer->v_streams, &sh_video_t::vid, demuxer_switch_video);
}
