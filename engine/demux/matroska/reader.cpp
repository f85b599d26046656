// Matroska and WebM: opening, and the choice of tracks.
#include <algorithm>

#include "engine/base/demuxer_type.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/byte_window.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/matroska/matroska.h"
#include "engine/demux/track_choice.h"

using namespace mkv;

namespace {

// `wanted` counts the tracks of this type; -1 takes the file's choice, -2 none.
void choose_track(mkv_priv_t& priv, demux_stream_t* ds, track_type type, int wanted) {
    const mkv_track_entry_t* chosen = nullptr;
    // Tracks that can't be played are counted too, so a number means the same whatever is
    // supported.
    int id = 0;
    for (const mkv_track_entry_t& track : priv.tracks) {
        if (track.type != type) continue;
        // The first playable track holds until one marked as default comes, and that one isn't
        // replaced: of plain, default, default the second is taken.
        const bool better = !chosen || (track.is_default && !chosen->is_default);
        // The count must go up for each track of this type, so it stands in front of the other
        // test. A track asked for by number is taken even without a header.
        if (id++ == wanted || (wanted == -1 && track.sh && better)) chosen = &track;
    }
    // From here on the stream goes by the number in the file, not by the count.
    select_slot(ds, chosen ? int(chosen->number) : -2);
    if (!ds->sh)
        mp_msg(MSGT_DEMUX, MSGL_INFO, "[mkv] No %s track found/wanted.\n", type == TRACK_VIDEO ? "video" : "audio");
    else if (type == TRACK_VIDEO)
        mp_msg(MSGT_DEMUX, MSGL_INFO, "[mkv] Will play video track %u.\n", chosen->number);
}

// Zero declines the file. The order matters: reading the segment finds the tracks, these get their
// headers, and only then can one be chosen.
int demux_mkv_open(demuxer_t& demuxer) {
    stream_t* stream = demuxer.stream;
    uint64_t version = 0;
    const auto type = ebml_read_header(stream, version);
    if ((type != "matroska" && type != "webm") || version > 2) {
        mp_msg(MSGT_DEMUX, MSGL_DBG2, "[mkv] no head found\n");
        return 0;
    }
    mp_msg(MSGT_DEMUX, MSGL_V, "[mkv] Found the head...\n");
    // The segment has to follow the head directly, and the stream is left at its contents, where
    // read_segment begins.
    if (const auto segment = ebml_read_element(stream); !segment || segment->id != ID_SEGMENT) {
        mp_msg(MSGT_DEMUX, MSGL_V, "[mkv] but no segment :(\n");
        return 0;
    }
    mp_msg(MSGT_DEMUX, MSGL_V, "[mkv] + a segment...\n");

    auto& priv = demuxer.priv.make<mkv_priv_t>(stream);
    read_segment(demuxer, priv);
    if (priv.first_cluster == NO_END) return 0;  // headers alone are no film
    // The wishes are noted before headers are made, so that nothing done there can change them.
    const int wanted_video = demuxer.video->id, wanted_audio = demuxer.audio->id;
    if (!display_create_tracks(demuxer, priv)) return 0;
    choose_track(priv, demuxer.video, TRACK_VIDEO, wanted_video);
    choose_track(priv, demuxer.audio, TRACK_AUDIO, wanted_audio);
    // Set only on success; demux_mkv_confirm tells by it whether this check went through.
    demuxer.start_time = 0;
    demuxer.duration = priv.duration;
    demuxer.seekable = is_seekable_file(stream);
    return DEMUXER_TYPE_MATROSKA;
}

int demux_mkv_control(demuxer_t& demuxer, int command, void* argument) {
    auto& priv = demuxer.priv.get<mkv_priv_t>();
    if (command == DEMUXER_CTRL_GET_SUBTITLE_START) {
        // Both question and answer: the time asked about goes in, and the start of the subtitle
        // comes out.
        auto& time = *static_cast<double*>(argument);
        const mkv_track_entry_t* const track = priv.track_of(demuxer.sub);
        const auto cue = track ? track->cues.at_or_before(time) : std::nullopt;
        // A cue behind the time asked about is no answer, so it is compared once more.
        if (!cue || cue->time > time) return DEMUXER_CTRL_DONTKNOW;
        time = cue->time;
        return DEMUXER_CTRL_OK;
    }
    // A newly chosen track starts without leftovers and waits for a key frame. The time to skip to
    // stays that of the last seek.
    return control_timed_tracks(demuxer, command, argument, priv.last_time, [&](demux_stream_t* ds) {
        restart_track(*priv.track_of(ds));
        (ds == demuxer.audio ? priv.audio_skips_to_key : priv.video_skips_to_key) = true;
    });
}

// "+mkv" goes on here also when the check has found nothing.
demuxer_t* demux_mkv_confirm(demuxer_t& demuxer) {
    return demuxer.start_time == MP_NOPTS_VALUE ? nullptr : &demuxer;
}

}  // namespace

// The check does all the work of opening, and the open function only confirms its result.
extern const demuxer_desc_t demuxer_desc_matroska = {
    .info = "Matroska demuxer",
    .name = "mkv",
    .shortdesc = "Matroska",
    .author = "",
    .comment = "",
    .type = DEMUXER_TYPE_MATROSKA,
    .safe_check = 1,
    .check_file = demux_mkv_open,
    .fill_buffer = demux_mkv_fill_buffer,
    .open = demux_mkv_confirm,
    .seek = demux_mkv_seek,
    .control = demux_mkv_control,
    .lengths = frame_lengths::since_last,
};
