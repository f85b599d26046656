// QuickTime, MP4 and 3GP: opening, and the choice of tracks.
#include <algorithm>
#include <map>

#include "engine/base/demuxer_type.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/compound.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/mov/mov.h"
#include "engine/demux/riff/codec_tags.h"
#include "engine/demux/seek_points.h"
#include "engine/demux/track_choice.h"
#include "platform/decoding/track_titles.h"

using namespace mov;

// Opens a QuickTime or MP4 file and decides which of its tracks are played. mov_read_header parses
// the headers kept in priv, describes the sound and video tracks aside, and only then indexes and
// announces them, so that demux_decline can still turn the file down while no track has been
// announced. The choice of the longest track comes last, because it compares the sample lists that
// indexing fills. When neither sound nor video ends up selected, a track that holds an MPEG system
// stream may be handed to a nested demuxer.
extern const demuxer_desc_t demuxer_desc_mpeg_ps;

namespace {

// Headers by track, before any is announced.
struct descriptions {
    std::map<int, sh_video_t> videos;
    std::map<int, sh_audio_t> sounds;
    // Stays true only while each sound and video track gets both a header and a codec id;
    // otherwise mov_read_header offers to decline the file.
    bool all_known = true;
};

bool is_system_stream(const mov_track_t& track) {
    return track.media_handler == fourcc("MPEG");
}

// Besides filling the headers it changes the tracks: chapter tracks lose their type, and
// gen_sh_audio stores the packing that mov_build_index uses later. So it has to run before the
// indexing loop.
descriptions describe_tracks(mov_priv_t& priv) {
    descriptions all;
    for (mov_track_t& track : priv.tracks) {
        // Done before the type is tested, so a chapter track gets no header here and is announced
        // as neither sound nor video.
        if (std::ranges::count(priv.chapter_tracks, track.number)) track.type = track_type::unknown;
        if (track.type == track_type::video) {
            sh_video_t& sh = all.videos[track.id];
            // &= doesn't stop at a failure, so the remaining tracks are still described, while &&
            // skips the codec lookup if the header couldn't be made.
            all.all_known &= gen_sh_video(sh, track) && mp_stream_codec_id(sh, false);
        } else if (track.type == track_type::audio) {
            sh_audio_t& sh = all.sounds[track.id];
            all.all_known &= gen_sh_audio(sh, track) && mp_stream_codec_id(sh, true);
            // index_edits starts the track at this media time when its edit list has no edit that
            // shows media.
            if (track.fourcc == fourcc("mp4a")) track.priming = priv.priming;
        }
    }
    return all;
}

// The move leaves the entry in `all` spent, so a track must be announced just once. The title is
// completed first because the sound header takes its name from it.
void announce(demuxer_t& demuxer, mov_track_t& track, descriptions& all) {
    const int id = track.id;
    track.title = titleWithFlags(track.title, track.disposition);
    if (track.type == track_type::video) {
        track.sh = announce_video(&demuxer, id, id, std::move(all.videos[id]));
        mp_msg(MSGT_DEMUX, MSGL_INFO, "[mov] Video stream found, -vid %d\n", id);
    } else if (track.type == track_type::audio) {
        all.sounds[id].name = track.title;
        track.sh = announce_audio(&demuxer, id, id, std::move(all.sounds[id]), track.language);
        mp_msg(MSGT_DEMUX, MSGL_INFO, "[mov] Audio stream found, -aid %d\n", id);
    } else if (is_subtitles(track)) {
        track.sh = announce_subtitles(demuxer, track);
    } else if (track.type == track_type::generic) {
        mp_msg(MSGT_DEMUX, MSGL_V, "Generic track - not completely understood! (id: %d)\n", id);
    } else {
        mp_msg(MSGT_DEMUX, MSGL_V, "Unknown track type found (type: %d)\n", int(track.type));
    }
    if (track.sh) track.sh->default_track = track.enabled;
}

struct longest_track {
    int id = -1;
    size_t samples = 0;
};

// The comparison is strict, so the first of equal tracks wins and a track without samples isn't
// chosen. If none qualifies the id is -1.
longest_track longest_of(const mov_priv_t& priv, track_type type) {
    longest_track longest;
    for (const mov_track_t& track : priv.tracks)
        if (track.type == type && track.samples.size() > longest.samples) longest = {track.id, track.samples.size()};
    return longest;
}

// An id of -1 asks for the longest track; another value is passed on as it stands.
void choose_tracks(demuxer_t& demuxer, const mov_priv_t& priv, int audio_id, int video_id) {
    const longest_track audio = longest_of(priv, track_type::audio), video = longest_of(priv, track_type::video);
    mp_msg(MSGT_DEMUX, MSGL_V, "MOV: longest streams: A: #%d (%zu samples)  V: #%d (%zu samples)\n", audio.id,
           audio.samples, video.id, video.samples);
    select_slot(demuxer.audio, audio_id == -1 ? audio.id : audio_id);
    select_slot(demuxer.video, video_id == -1 ? video.id : video_id);
    // Tests the number that was asked for, not the one chosen, so a file without sound is an error
    // only if a sound track was requested. The slot then gets -2, which differs from the -1 that
    // asks for a choice.
    const auto check = [](demux_stream_t* ds, int wanted, const char* kind) {
        if (wanted < 0 || ds->sh) return;
        mp_msg(MSGT_DEMUX, MSGL_ERR, "MOV: selected %s stream (%d) does not exist\n", kind, wanted);
        ds->id = -2;
    };
    check(demuxer.audio, audio_id, "audio");
    check(demuxer.video, video_id, "video");
    check(demuxer.sub, demuxer.sub->id, "subtitle");
}

// Some movies only wrap an MPEG system stream, whose bytes are the samples of one track.
demuxer_t* open_system_stream(demuxer_t& demuxer, const mov_priv_t& priv) {
    const auto track = std::ranges::find_if(priv.tracks, is_system_stream);
    if (track == priv.tracks.end()) return &demuxer;
    // The nested demuxer reads through the video slot, so the slot has to name the track before it
    // is created. If that fails, the slot goes to -2 and the outer demuxer is returned.
    demuxer.video->id = track->id;
    if (demuxer_t* nested = new_nested_demuxer(&demuxer, demuxer.video, demuxer_desc_mpeg_ps)) return nested;
    demuxer.video->id = -2;
    return &demuxer;
}

demuxer_t* mov_read_header(demuxer_t& demuxer) {
    if (!demuxer.priv) return nullptr;  // "+mov", and the check has found nothing
    auto& priv = demuxer.priv.get<mov_priv_t>();
    lschunks(demuxer, priv, byte_reader(priv.headers[0]), 0);
    descriptions all = describe_tracks(priv);
    if (priv.has_fragments && demux_decline(demuxer, "fragments")) return nullptr;
    if (!all.all_known && demux_decline(demuxer, "a track that it can't read")) return nullptr;

    // Kept from before the tracks are announced, so that choose_tracks works with the ids that
    // were set on entry.
    const int wanted_audio = demuxer.audio->id, wanted_video = demuxer.video->id;
    for (mov_track_t& track : priv.tracks) {
        const bool is_main =
            track.type == track_type::video || track.type == track_type::audio || is_system_stream(track);
        if (is_main || is_subtitles(track))
            mov_build_index(priv, track);
        else
            track.editlist.clear();
        // mov_build_index works out the length anew, so it is read only afterwards. The longest of
        // the main tracks gives the duration.
        if (is_main) demuxer.duration = std::max(demuxer.duration, track.seconds(track.length));
        announce(demuxer, track, all);
    }
    choose_tracks(demuxer, priv, wanted_audio, wanted_video);
    demuxer.start_time = 0;
    // Every bit of MP_STREAM_SEEK has to be set, not just one of them.
    demuxer.seekable = (demuxer.stream->flags & MP_STREAM_SEEK) == MP_STREAM_SEEK;
    return demuxer.video->sh || demuxer.audio->sh ? &demuxer : open_system_stream(demuxer, priv);
}

int demux_mov_control(demuxer_t& demuxer, int command, void* argument) {
    if (!demuxer.priv) return DEMUXER_CTRL_NOTIMPL;  // a list of references
    auto& priv = demuxer.priv.get<mov_priv_t>();
    return control_timed_tracks(demuxer, command, argument, priv.last_time,
                                [&](demux_stream_t* ds) { mov_seek_track(*priv.track_of(ds), priv.last_time); });
}

}  // namespace

extern const demuxer_desc_t demuxer_desc_mov = {
    .info = "Quicktime/MP4 demuxer",
    .name = "mov",
    .shortdesc = "Quicktime/MOV",
    .author = "",
    .comment = "Handles Quicktime, MP4, 3GP",
    .type = DEMUXER_TYPE_MOV,
    .safe_check = 0,
    .check_file = mov_check_file,
    .fill_buffer = demux_mov_fill_buffer,
    .open = mov_read_header,
    .seek = demux_seek_mov,
    .control = demux_mov_control,
    .lengths = frame_lengths::until_next,
};
