// AVI files: opening, seeking and switching of tracks.
#include <algorithm>
#include <cinttypes>
#include <climits>
#include <cmath>

#include "engine/base/demuxer_type.h"
#include "engine/base/ffmpeg.h"
#include "engine/base/mp_msg.h"
#include "engine/demux/avi/avi.h"
#include "engine/demux/byte_window.h"
#include "engine/demux/demuxer.h"
#include "engine/demux/riff/riff_tracks.h"
#include "engine/demux/seek_points.h"
#include "engine/demux/track_choice.h"

namespace {

constexpr double PREROLL = 0.2;         // seconds: sound decoders need some frames before theirs is right
constexpr double OGG_PAGE_SECONDS = 1;  // a page that is entered in the middle is lost
// Tracks that begin further apart are read each by itself. Over a network that costs more than a full queue does.
constexpr int64_t LOCAL_DISTANCE = 0x100000, REMOTE_DISTANCE = 8 << 20;
constexpr uint32_t LARGEST_SOUND_CHUNK = 8 << 20;
constexpr uint32_t AVISF_VIDEO_PALCHANGES = 0x10000;

int avi_check_file(demuxer_t& demuxer) {
    const uint32_t id = stream_read_dword_le(demuxer.stream);
    if (id != fourcc("RIFF") && id != fourcc("ON2 ")) return 0;
    stream_skip(demuxer.stream, 4);
    const uint32_t form = stream_read_dword_le(demuxer.stream);
    if (form == fourcc("ON2f")) mp_msg(MSGT_DEMUXER, MSGL_INFO, "ON2 AVI format\n");
    return form == fourcc("AVI ") || form == fourcc("AVI\x19") || form == fourcc("ON2f") ? DEMUXER_TYPE_AVI : 0;
}

// Raw pictures with a palette, or with masks for their colours.
bool has_rare_pixels(const sh_video_t& picture) {
    constexpr uint32_t BI_BITFIELDS = 3;
    const int depth = picture.bih->biBitCount;
    const bool is_bitmap = (picture.format == 0 && depth != 12) || picture.bih->biHeight < 0;  // 12 bits are YV12
    return picture.av_codec == AV_CODEC_ID_RAWVIDEO &&
           (picture.format == BI_BITFIELDS || (is_bitmap && depth != 16 && depth != 24 && depth != 32));
}

// Why FFmpeg's reader makes more of this track; null when it doesn't.
const char* foreign_trait(const avi_track& track) {
    if (track.audio) return track.audio->av_codec ? nullptr : "unknown sound";
    if (track.subtitles) return nullptr;
    if (!track.video) {
        const uint32_t type = track.header.fccType;
        return type == fourcc("mids") || type == fourcc("dats") ? nullptr : "texts, or DV in one stream";
    }
    const sh_video_t& picture = *track.video;
    if (!picture.av_codec) return "unknown pictures";
    if (track.header.dwFlags & AVISF_VIDEO_PALCHANGES) return "a changing palette";
    if (picture.format == fourcc("VSSH")) return "chunks that aren't frames";
    return has_rare_pixels(picture) ? "a rare layout of pixels" : nullptr;
}

bool declines_headers(demuxer_t& demuxer, const avi_priv_t& priv) {
    for (const avi_track& track : priv.tracks)
        if (const char* why = foreign_trait(track); why && demux_decline(demuxer, why)) return true;
    const auto pictures = std::ranges::count_if(priv.tracks, [](auto& track) { return bool(track.video); });
    const auto sounds = std::ranges::count_if(priv.tracks, [](auto& track) { return bool(track.audio); });
    if (std::max(pictures, sounds) > 1 && !demuxer.seekable && demux_decline(demuxer, "no way back to another track"))
        return true;
    if (demuxer.movi_start && pictures) return false;
    if (!demux_decline(demuxer, "no picture")) mp_msg(MSGT_DEMUX, MSGL_ERR, "AVI_NI: No video stream found.\n");
    return true;
}

bool declines_chunks(demuxer_t& demuxer, avi_priv_t& priv) {
    if (priv.index.empty() && !add_avi_row(demuxer, priv)) {
        if (!demux_decline(demuxer, "no chunks"))
            mp_msg(MSGT_DEMUX, MSGL_ERR, "AVI: Missing video stream!? Contact the author, it may be a bug :(\n");
        return true;
    }
    const auto is_lump = [](const avi_track& track) {
        return track.audio && track.largest_chunk > LARGEST_SOUND_CHUNK;
    };
    return std::ranges::any_of(priv.tracks, is_lump) && demux_decline(demuxer, "all sound in one chunk");
}

// Waiting for sound that only the headers have would read the whole film into the queue.
void forget_missing_sound(avi_priv_t& priv) {
    const auto sounds = [](const avi_track& track) { return track.audio && track.indexed_bytes; };
    if (priv.finds_rows_on_the_way() || std::ranges::any_of(priv.tracks, sounds)) return;
    for (avi_track& track : priv.tracks) track.audio.reset();
}

void check_wanted_tracks(demuxer_t& demuxer, const avi_priv_t& priv) {
    const auto count = int(priv.tracks.size());
    if (int& id = demuxer.audio->id; id >= 0 && (id >= count || !priv.tracks[id].audio)) {
        mp_msg(MSGT_DEMUX, MSGL_WARN, "AVI: invalid audio stream ID: %d - ignoring (using default)\n", id);
        id = -1;
    }
    if (int& id = demuxer.video->id; id >= 0 && (id >= count || !priv.tracks[id].video)) {
        mp_msg(MSGT_DEMUX, MSGL_WARN, "AVI: invalid video stream ID: %d - ignoring (using default)\n", id);
        id = -1;
    }
}

int indexed_byte_rate(const avi_track& track, double otherwise) {
    const double seconds = track.indexed_time() - track.time_at(0);
    return int(std::clamp<double>(seconds > 1 ? double(track.indexed_bytes) / seconds : otherwise, 0, INT_MAX));
}

void announce_tracks(demuxer_t& demuxer, avi_priv_t& priv) {
    const int sound_id = demuxer.audio->id;
    for (int number = 0; avi_track & track : priv.tracks) {
        if (track.video) {
            // The player reckons with it how much to read ahead.
            const auto size = double(demuxer.movi_end - demuxer.movi_start);
            track.video->i_bps = indexed_byte_rate(track, demuxer.duration > 0 ? size / demuxer.duration : 0);
            announce_track(demuxer, number, *track.video);
        }
        if (track.audio) {
            if (!track.audio->i_bps) track.audio->i_bps = indexed_byte_rate(track, 0);
            announce_track(demuxer, number, *track.audio);
        }
        number++;
    }
    announce_avi_subtitles(demuxer, priv);
    if (sound_id == -2) return;
    mp_msg(MSGT_DEMUX, MSGL_V, "AVI: Searching for audio stream (id:%d)\n", sound_id);
    if (!demuxer.audio->sh) mp_msg(MSGT_DEMUX, MSGL_INFO, "AVI: No audio stream found -> no sound.\n");
}

void report_sizes(const demuxer_t& demuxer, const avi_priv_t& priv) {
    if (!demuxer.video->sh || !mp_msg_test(MSGT_DEMUX, MSGL_V)) return;
    const avi_track none, &film = priv.tracks[demuxer.video->id];
    const avi_track& sound = demuxer.audio->sh ? priv.tracks[demuxer.audio->id] : none;
    if (priv.finds_rows_on_the_way()) {
        const auto sound_size = int64_t(sound.audio ? std::min(sound.audio->i_bps * demuxer.duration, 1e18) : 0);
        const uint32_t frames = film.header.dwLength;
        const int64_t size = demuxer.movi_end - demuxer.movi_start - sound_size - AVI_CHUNK_HEADER * int64_t(frames);
        mp_msg(MSGT_DEMUX, MSGL_V, "AVI video size=%" PRId64 " (%u)  audio size=%" PRId64 "\n", size, frames,
               sound_size);
    } else {
        mp_msg(MSGT_DEMUX, MSGL_V, "AVI video size=%" PRId64 " (%" PRId64 ") audio size=%" PRId64 " (%" PRId64 ")\n",
               film.indexed_bytes, film.indexed_units, sound.indexed_bytes,
               sound.indexed_units / std::max(sound.sample_size, 1u));
    }
}

bool tracks_begin_apart(const demuxer_t& demuxer, const avi_priv_t& priv) {
    if (!demuxer.audio->sh || !demuxer.video->sh) return false;
    const auto &sound = priv.tracks[demuxer.audio->id].entries, &picture = priv.tracks[demuxer.video->id].entries;
    if (sound.empty() || picture.empty()) return false;
    const int64_t distance = priv.position_of(priv.index[sound[0].row]) - priv.position_of(priv.index[picture[0].row]);
    return std::abs(distance) > (is_local_file(demuxer.stream) ? LOCAL_DISTANCE : REMOTE_DISTANCE);
}

// Ogg may have the headers for its decoder in its first chunks. Without them the sound is switched off.
void read_ogg_headers(demuxer_t& demuxer, avi_priv_t& priv) {
    demux_stream_t* ds = demuxer.audio;
    avi_track* track = ds->id >= 0 ? &priv.tracks[ds->id] : nullptr;
    if (!track || !track->ogg || track->ogg->has_headers()) return;
    if (demuxer.seekable) {
        track->next = {};
        priv.read_row = 0;
    }
    ds_get_next_pts(ds);
    if (track->ogg->has_headers()) return;
    mp_msg(MSGT_DEMUXER, MSGL_ERR, "Unable to open the Ogg demuxer.\n");
    select_slot(ds, -2);
}

demuxer_t* demux_open_hack_avi(demuxer_t& demuxer) {
    auto& priv = demuxer.priv.make<avi_priv_t>();
    demuxer.seekable = is_seekable_file(demuxer.stream);
    const int mode = !demuxer.seekable ? AVI_INDEX_UNREACHABLE : index_file_save.empty() ? index_mode : 2;
    const avi_layout layout = read_avi_header(demuxer, priv, mode);
    if (declines_headers(demuxer, priv)) return nullptr;
    demuxer.start_time = HUGE_VAL;
    for (const avi_track& track : priv.tracks)
        if (track.video || track.audio) demuxer.start_time = std::min(demuxer.start_time, track.time_at(0));
    priv.last_time = demuxer.start_time;
    build_avi_index(demuxer, priv, layout);
    if (declines_chunks(demuxer, priv)) return nullptr;

    forget_missing_sound(priv);
    check_wanted_tracks(demuxer, priv);
    announce_tracks(demuxer, priv);
    report_sizes(demuxer, priv);
    if (demuxer.seekable && (read_tracks_apart || tracks_begin_apart(demuxer, priv))) {
        if (read_tracks_apart && priv.finds_rows_on_the_way())
            mp_msg(MSGT_DEMUX, MSGL_INFO, "Using NON-INTERLEAVED broken AVI file format.\n");
        else
            mp_msg(MSGT_DEMUX, MSGL_INFO, "%s NON-INTERLEAVED AVI file format.\n",
                   read_tracks_apart ? "Forced" : "Detected");
        read_avi_tracks_apart(demuxer, priv);
    }
    read_ogg_headers(demuxer, priv);
    return &demuxer;
}

// Tools that repair an index call every picture a key frame. Then the picture itself tells.
bool is_key_frame(const demuxer_t& demuxer, const avi_priv_t& priv, const avi_track& track, const avi_mark& entry) {
    if (!track.video || 2 * int64_t(track.entries.size()) < track.indexed_units || !demuxer.seekable) return true;
    const AVIINDEXENTRY& row = priv.index[entry.row];
    std::array<uint8_t, 128> head;
    const int size = int(std::min<size_t>(head.size(), row.dwChunkLength));
    return !go_to_avi_position(demuxer.stream, priv.position_of(row) + AVI_CHUNK_HEADER) ||
           stream_read(demuxer.stream, head.data(), size) < size ||
           is_avi_key_frame(*track.video, std::span(head).first(size_t(size)));
}

// Sets the track to its last entry at or before the time, and tells that entry's time.
double place_track(demuxer_t& demuxer, avi_priv_t& priv, avi_track& track, double time) {
    time += 0.0005;  // it came as a float
    if (track.ogg) {
        track.ogg->restart();
        time -= OGG_PAGE_SECONDS;
    }
    while (track.indexed_time() <= time && add_avi_row(demuxer, priv)) continue;
    auto later = std::ranges::partition_point(
        track.entries, [&](const avi_mark& entry) { return track.time_at(entry.units) <= time; });
    while (later != track.entries.begin() && !is_key_frame(demuxer, priv, track, later[-1])) --later;
    track.next = later == track.entries.begin() ? avi_mark{} : later[-1];
    return track.time_at(track.next.units);
}

void resume_at_selected_tracks(const demuxer_t& demuxer, avi_priv_t& priv) {
    priv.read_row = priv.index.size();
    for (const demux_stream_t* ds : {demuxer.video, demuxer.audio})
        if (ds->id >= 0) priv.read_row = std::min(priv.read_row, priv.tracks[ds->id].next.row);
}

void report_seek(const demuxer_t& demuxer, const avi_priv_t& priv) {
    if (demuxer.video->id < 0) return;
    const avi_mark& picture = priv.tracks[demuxer.video->id].next;
    mp_msg(MSGT_SEEK, MSGL_DBG2, "V_SEEK:  pack=%d  pts=%5.3f  chunk=%d  \n", int(picture.units), priv.last_time,
           int(picture.row));
    if (demuxer.audio->id < 0 || !mp_msg_test(MSGT_SEEK, MSGL_V)) return;
    const avi_track& sound = priv.tracks[demuxer.audio->id];
    const double early = priv.last_time - sound.time_at(sound.next.units);  // the player leaves it out
    const auto early_bytes = int(std::clamp(early * sound.audio->i_bps, 0.0, 1e9));
    if (sound.sample_size)
        mp_msg(MSGT_SEEK, MSGL_V, "SEEK: i=%d (max:%d) dpos=%d (wanted:%d)  \n", int(sound.next.row),
               int(priv.index.size()), int(sound.next.units), int(sound.next.units + early_bytes));
    const auto passed =
        std::count_if(priv.index.begin() + long(priv.read_row), priv.index.begin() + long(picture.row),
                      [&](const AVIINDEXENTRY& row) { return avi_stream_number(row.ckid) == demuxer.video->id; });
    mp_msg(MSGT_SEEK, MSGL_V, "SEEK: idx=%d  (a:%d v:%d)  v.skip=%d  a.skip=%d/%4.3f  \n", int(priv.read_row),
           int(sound.next.row), int(picture.row), int(passed), early_bytes, early);
}

void demux_seek_avi(demuxer_t& demuxer, float x, float audio_delay, int flags) {
    auto& priv = demuxer.priv.get<avi_priv_t>();
    while (priv.index_is_whole && add_avi_row(demuxer, priv)) continue;  // what has come since
    double time = seek_target(demuxer, x, flags, priv.last_time);
    if (demuxer.video->id >= 0) time = place_track(demuxer, priv, priv.tracks[demuxer.video->id], time);
    if (demuxer.audio->id >= 0)
        place_track(demuxer, priv, priv.tracks[demuxer.audio->id], time + std::min(audio_delay, 0.f) - PREROLL);
    priv.last_time = time;
    resume_at_selected_tracks(demuxer, priv);
    if (demuxer.video->id >= 0) place_avi_subtitles(priv, priv.tracks[demuxer.video->id].next.row);
    report_seek(demuxer, priv);
}

int switch_track(demuxer_t& demuxer, avi_priv_t& priv, demux_stream_t& ds, int& number) {
    const double now = ds.current ? ds.pts : priv.last_time;
    if (!switch_to_track(&ds, number)) return DEMUXER_CTRL_OK;
    if (&ds == demuxer.audio) read_ogg_headers(demuxer, priv);
    number = ds.id;
    if (number >= 0 && demuxer.seekable) {
        ds_free_packs(&ds);
        place_track(demuxer, priv, priv.tracks[number], now - PREROLL);
        resume_at_selected_tracks(demuxer, priv);
    }
    return DEMUXER_CTRL_OK;
}

int demux_avi_control(demuxer_t& demuxer, int command, void* argument) {
    auto& priv = demuxer.priv.get<avi_priv_t>();
    switch (command) {
        case DEMUXER_CTRL_GET_PERCENT_POS:
            return percent_by_time(demuxer, priv.last_time, *static_cast<int*>(argument));
        case DEMUXER_CTRL_SWITCH_AUDIO:
            return switch_track(demuxer, priv, *demuxer.audio, *static_cast<int*>(argument));
        case DEMUXER_CTRL_SWITCH_VIDEO:
            return switch_track(demuxer, priv, *demuxer.video, *static_cast<int*>(argument));
        case DEMUXER_CTRL_CORRECT_PTS:  // in the order of decoding, which the decoding front end sorts out
            return DEMUXER_CTRL_OK;
        default:
            return DEMUXER_CTRL_NOTIMPL;
    }
}

constexpr demuxer_desc_t way_of_reading(const char* info, const char* name, int (*fill)(demuxer_t&, demux_stream_t&)) {
    return {
        .info = info,
        .name = name,
        .shortdesc = "AVI",
        .author = "",
        .comment = "AVI files, including non interleaved files",
        .type = DEMUXER_TYPE_AVI,
        .safe_check = 1,
        .check_file = avi_check_file,
        .fill_buffer = fill,
        .open = demux_open_hack_avi,
        .seek = demux_seek_avi,
        .control = demux_avi_control,
        .times_in_decoding_order = true,
        .replaces_tracks = true,
        .why_unseekable = "Cannot seek in raw AVI streams. (Index required, try with the -idx switch.)",
    };
}

constexpr demuxer_desc_t demuxer_desc_avi_ni =
    way_of_reading("AVI demuxer, non-interleaved", "avini", demux_avi_fill_buffer_ni);
constexpr demuxer_desc_t demuxer_desc_avi_nini =
    way_of_reading("AVI demuxer, non-interleaved and no index", "avinini", demux_avi_fill_buffer_ni);

}  // namespace

void read_avi_tracks_apart(demuxer_t& demuxer, const avi_priv_t& priv) {
    demuxer.type = priv.finds_rows_on_the_way() ? DEMUXER_TYPE_AVI_NINI : DEMUXER_TYPE_AVI_NI;
    demuxer.desc = priv.finds_rows_on_the_way() ? &demuxer_desc_avi_nini : &demuxer_desc_avi_ni;
}

extern const demuxer_desc_t demuxer_desc_avi = way_of_reading("AVI demuxer", "avi", demux_avi_fill_buffer);
