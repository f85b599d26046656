// From pages to the queues.
#include <algorithm>
#include <utility>

#include "engine/base/mp_msg.h"
#include "engine/demux/byte_window.h"
#include "engine/demux/ogg/ogg.h"

namespace {

// Decoders of Vorbis take new headers among the packets.
void pass_on_new_headers(demuxer_t& demuxer, ogg_track& track, demux_stream_t* ds) {
    // Only the tags matter here. The language that comes back is dropped, as the track was
    // announced with that of its first song.
    ogg_read_comments(demuxer, track);
    for (const std::vector<uint8_t>& header : track.format.vorbis_headers)
        if (auto packet = packet_of(header, MP_NOPTS_VALUE, demuxer.filepos)) ds_add_packet(ds, std::move(packet));
}

// A frame that reaches past wanted_from is kept whole: from 9.9 on, one from 9.88 to 9.92 passes.
// One without a time can't be judged by it and passes too, unless a key frame is awaited.
bool comes_too_early(ogg_track& track, const ogg_frame_t& frame) {
    if (frame.pts != MP_NOPTS_VALUE && frame.pts + frame.seconds <= track.wanted_from) return true;
    if (track.awaits_key && !frame.is_key) return true;
    // The first frame to pass ends the wait, so that later ones aren't held back by a time that
    // jumps.
    track.wanted_from = -HUGE_VAL;
    track.awaits_key = false;
    return false;
}

}  // namespace

ogg_track* ogg_demux_priv_t::find(int serial) {
    const auto track = std::ranges::find(tracks, serial, &ogg_track::serial);
    return track == tracks.end() ? nullptr : &*track;
}

demux_stream_t* queue_of(const demuxer_t& demuxer, const ogg_track& track) {
    for (demux_stream_t* ds : {demuxer.video, demuxer.audio, demuxer.sub})
        if (ds->sh && ds->id == track.index) return ds;
    return nullptr;
}

// Only a file with a single track, and that of sound, can go on with a further song. In others an
// unknown serial number gives null.
ogg_track* ogg_find_page_stream(ogg_demux_priv_t& priv, const ogg_found_page& page) {
    ogg_track* track = priv.find(page.serial());
    // Songs may share a serial number, so a first page behind link_pos counts as well. The first
    // page of the present song lies at link_pos itself and doesn't begin it twice when it is read
    // again.
    const bool begins_anew = !track || (page.begins_stream() && page.pos > priv.link_pos);
    if (!begins_anew || priv.tracks.size() != 1 || !priv.tracks[0].format.audio) return track;
    track = &priv.tracks[0];
    // Times go on from where the last song ended. A page from mid-song brings no headers, so the
    // format stays.
    track->begin_link(page.serial(), track->end_time(), page.begins_stream());
    track->has_new_headers = page.begins_stream();
    priv.link_pos = page.pos;
    return track;
}

void demux_ogg_add_packets(demuxer_t& demuxer, ogg_track& track, const std::vector<ogg_frame_t>& frames) {
    auto& priv = demuxer.priv.get<ogg_demux_priv_t>();
    demux_stream_t* ds = queue_of(demuxer, track);
    // The flag is only cleared when there is a queue and a frame. Until then it waits, and since
    // frames come after complete headers, the new ones are there by that time.
    if (ds && !frames.empty() && std::exchange(track.has_new_headers, false)) pass_on_new_headers(demuxer, track, ds);
    for (const ogg_frame_t& frame : frames) {
        if (!ds) {
            // Text that isn't selected is still shown to pass_over_subtitle. Other tracks have no
            // entry here, and their frames are dropped.
            sh_sub_t* text = demuxer.s_streams[track.index];
            if (const auto packet = text ? packet_of(frame) : nullptr) pass_over_subtitle(*demuxer.sub, *text, *packet);
        } else if (!comes_too_early(track, frame)) {
            queue_ogg_frame(ds, frame);
            // Seeks and track switches start from this time. Subtitles don't move it, as they may
            // lie far apart.
            if (ds != demuxer.sub && frame.pts != MP_NOPTS_VALUE) priv.last_time = frame.pts;
        }
    }
}

// Gives 1 when a page was used up, even if it brought no packet, and 0 at the end or at a stream
// that can't be placed.
int demux_ogg_fill_buffer(demuxer_t& demuxer, demux_stream_t&) {
    auto& priv = demuxer.priv.get<ogg_demux_priv_t>();
    auto page = priv.pages.read(demuxer.stream);
    if (!page) {
        mp_msg(MSGT_DEMUX, MSGL_DBG2, "Ogg : Stream EOF !!!!\n");
        return 0;
    }
    if (page->follows_rubbish) mp_msg(MSGT_DEMUX, MSGL_WARN, "Ogg : Page out not synced, we skip some bytes\n");
    // Set before the frames are added, since pass_on_new_headers takes it as the position of its
    // packets.
    demuxer.filepos = page->pos;
    ogg_track* track = ogg_find_page_stream(priv, *page);
    if (!track && priv.tracks.size() == MAX_A_STREAMS) return 1;  // one of those that there was no room for
    if (!track) {
        mp_msg(MSGT_DEMUX, MSGL_ERR, "Ogg demuxer error : we met an unknown stream\n");
        return 0;
    }
    // Pages of tracks that are switched off aren't even taken apart. restart() clears the gap when
    // such a track is switched on.
    if (track->format.is_text || queue_of(demuxer, *track))
        demux_ogg_add_packets(demuxer, *track, track->take_page(*page));
    return 1;
}
