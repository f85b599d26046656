// From an address to a running chain of stream, container, decoders and outputs.
#include <algorithm>

#include "engine/base/demuxer_type.h"
#include "engine/base/load_record.h"
#include "engine/base/mp_msg.h"
#include "engine/codecs/dec_audio.h"
#include "engine/codecs/dec_video.h"
#include "engine/control/engine.h"
#include "engine/control/file_settings.h"
#include "engine/control/player.h"
#include "engine/demux/empty_tracks.h"
#include "engine/demux/mpeg/options.h"
#include "engine/demux/mpeg/tivo.h"
#include "engine/stream/cache.h"
#include "engine/stream/source.h"
#include "engine/subtitles/subtitles.h"
#include "engine/subtitles/tivo/tivo_captions.h"

namespace {

void fail(mp_context_t& player, const Failure& reason) {
    player.eof = may_wait() ? file_end::failed : file_end::stopped;
    player.error = reason;
    if (player.eof == file_end::failed)
        mp_msg(MSGT_CPLAYER, MSGL_ERR, "%s: %s\n", masked_url(player.filename).c_str(), reason.text().c_str());
}

bool open_source(mp_context_t& player) {
    current_module = "open_stream";
    int file_format = 0;
    Failure error;
    player.stream = open_stream(player.filename, &file_format, &error, engine_abort_token(), player.load);
    if (!player.stream) {
        fail(player, error);
        return false;
    }
    player.initialized |= INITIALIZED_STREAM;
    player.file_format = player.stream->type == STREAMTYPE_PLAYLIST ? int(DEMUXER_TYPE_PLAYLIST) : file_format;
    return true;
}

// `missing` says why there are only the first ones.
void add_list(mp_context_t& player, std::vector<play_tree_entry> entries, const Failure& missing = {}) {
    if (!missing.empty())
        mp_msg(MSGT_CPLAYER, MSGL_ERR, "%s: %s\n", masked_url(player.filename).c_str(), missing.text().c_str());
    if (player.entry.load) {
        leave_out_closed_places(entries, player.entry.load->closed_folders, player.filename);
        std::vector<playlist_entry> offered;
        for (const play_tree_entry& entry : entries) offered.push_back({entry.title, entry.places});
        if (!offered.empty() && takePlaylist(offered, missing)) {
            player.eof = file_end::stopped;
            return;
        }
    }
    const Failure problem = player.playtree.play_tree_add_list(std::move(entries), player.entry);
    if (problem.empty())
        player.eof = file_end::finished;
    else
        fail(player, problem);
}

// A playlist takes the place of its entry. True when this was one.
bool read_playlist(mp_context_t& player) {
    stream_t* stream = player.stream;
    bool is_playlist = player.entry.is_playlist || player.file_format == DEMUXER_TYPE_PLAYLIST;
    if (!is_playlist && !player.file_format && stream->avformat_url.empty()) {
        char start[1024];
        const int length = stream_read(stream, start, sizeof start);
        is_playlist = looks_like_playlist(player.filename, std::string(start, size_t(std::max(length, 0))));
        stream_reset(stream);
        stream_seek(stream, stream->start_pos);
    }
    if (!is_playlist) return false;
    current_module = "handle_playlist";
    std::vector<play_tree_entry> entries;
    const Failure missing = read_playlist(stream, entries);
    add_list(player, std::move(entries), missing);
    return true;
}

bool start_cache(mp_context_t& player) {
    if (!player.stream->avformat_url.empty()) return true;
    const int automatic = player.stream->keeps_head ? automatic_cache_size : 0;
    const int64_t size = int64_t(player.load.stream_cache_size < 0 ? automatic : player.load.stream_cache_size) * 1024;
    if (size <= 0) return true;
    current_module = "enable_cache";
    const auto seek_limit = int64_t(double(size) * player.load.stream_cache_seek_min_percent / 100);
    if (stream_enable_cache(player.stream, size, 0, seek_limit)) return true;  // filled once the headers are read
    fail(player, player.stream->error.empty() ? FailureCode::connectionLost : player.stream->error);
    return false;
}

bool has_streams(const demuxer_t* demuxer) {
    return demuxer && (demuxer->video->sh || demuxer->audio->sh);
}

// The way through the file is known, and what has gone by won't be needed again.
void stop_keeping_all(const stream_t& stream) {
    stream.source->stop_keeping();
    if (stream.cache && stream.fill_buffer) stream.cache->stop_keeping();
}

// Which tracks are ours to choose: nobody named one, or the id names none, such as one that another reader gave out.
struct open_choice {
    bool video = false, audio = false;
};

open_choice choose_usual_tracks(demuxer_t* demuxer, const load_record_t& load) {
    open_choice open;
    const auto is_open = [](int wanted, const demux_stream_t* ds) {
        const bool replaced = ds->demuxer->desc->replaces_tracks && ds->id != wanted;
        return wanted == -1 || (wanted >= 0 && (!ds->sh || replaced));
    };
    const auto keeps_to_program = [&](int wanted, const demux_stream_t* ds) {
        return demuxer->desc->chooses_tracks && wanted == -1 && (ds->sh || ts_prog);
    };
    open.video = is_open(video_id, demuxer->video);
    open.audio = is_open(audio_id, demuxer->audio);
    if (open.video && !demuxer->video->sh && !keeps_to_program(video_id, demuxer->video)) {
        const auto first = std::ranges::find_if(demuxer->v_streams, [](const sh_video_t* sh) { return sh; });
        if (first != demuxer->v_streams.end()) demuxer_switch_video(demuxer, (*first)->vid);
    }
    if (open.audio) {
        const auto* present = static_cast<const sh_audio_t*>(demuxer->audio->sh);
        int id = audio_lang.empty() ? -1 : demuxer_audio_track_by_lang(demuxer, audio_lang);
        if (id == -1) id = demuxer_default_audio_track(demuxer);
        if (keeps_to_program(audio_id, demuxer->audio)) id = present ? present->aid : -1;
        id = choose_sound(*demuxer, load, id);
        if (id >= 0 && (!present || present->aid != id)) demuxer_switch_audio(demuxer, id);
    }
    return open;
}

bool open_container(mp_context_t& player, open_choice& open) {
    for (int attempt = 0; attempt < 2; attempt++) {
        current_module = "demux_open";
        keep_unselected_subtitle = keep_subtitle;
        tivo_captions = {tivo_caption_bytes, ty_clear_captions, ty_end_captions};
        if (attempt) {
            player.load.demuxer_name = player.load.demuxer_name == "lavf" ? "" : "lavf";
            stream_reset(player.stream);
            stream_seek(player.stream, player.stream->start_pos);
        }
        player.demuxer = demux_open(player.stream, player.file_format, audio_id, video_id, wanted_subtitles,
                                    player.filename, player.load);
        if (!may_wait()) break;
        if (player.demuxer && player.demuxer->type == DEMUXER_TYPE_PLAYLIST) {
            player.initialized |= INITIALIZED_DEMUXER;
            std::vector<std::string> names;
            uint8_t* name = nullptr;
            while (player.demuxer->video->packs)  // it isn't open, so there is no reading on
                if (const int length = ds_get_packet(player.demuxer->video, &name); length > 0)
                    names.emplace_back(std::string(reinterpret_cast<char*>(name), size_t(length)).c_str());
            add_list(player, referenced_entries(names, player.filename));
            return false;
        }
        player.known_tracks = player.demuxer ? player.demuxer->tracks_told : 0;
        if (player.demuxer) open = choose_usual_tracks(player.demuxer, player.load);
        if (has_streams(player.demuxer)) {
            stop_keeping_all(*player.stream);
            player.initialized |= INITIALIZED_DEMUXER;
            player.packet_times_are_good = player.demuxer->video->correct_pts;
            return true;
        }
        if (player.demuxer) free_demuxer(player.demuxer);
        player.demuxer = nullptr;
        if (!player.stream->avformat_url.empty()) break;  // FFmpeg has been there, and asking a server again takes time
    }
    if (player.demuxer) free_demuxer(player.demuxer);
    player.demuxer = nullptr;
    fail(player, player.stream->error.empty() ? FailureCode::unknownFormat : player.stream->error);
    return false;
}

void choose_tracks(mp_context_t& player, open_choice open) {
    demuxer_t* demuxer = player.demuxer;
    player.sound_is_chosen = !open.audio;
    if (player.load.only_play_audio) demuxer_switch_video(demuxer, -2);  // or its packets would pile up
    if (open.video && !player.load.only_play_audio) demuxer_avoid_empty_track(demuxer, demuxer->video);
    if (open.audio) demuxer_avoid_empty_track(demuxer, demuxer->audio);
    player.sh_video = player.load.only_play_audio ? nullptr : static_cast<sh_video_t*>(demuxer->video->sh);
    player.sh_audio = static_cast<sh_audio_t*>(demuxer->audio->sh);
}

// When nobody can decode the sound that the file begins with, perhaps another track will do.
void start_sound(mp_context_t& player, bool may_choose) {
    demuxer_t& demuxer = *player.demuxer;
    const sh_audio_t* const first = player.sh_audio;
    if (reinit_audio_chain(player)) return;
    for (const sh_audio_t* sh : demuxer.a_streams) {
        if (!first || !may_choose || player.initialized & INITIALIZED_ACODEC) break;  // it was the device
        if (!sh || sh == first || !is_in_playing_program(demuxer, *sh)) continue;
        demuxer_switch_audio(&demuxer, sh->aid);
        if (demuxer.seekable) demux_seek(&demuxer, 0, 0, SEEK_ABSOLUTE | SEEK_BACKWARD);
        player.sh_audio = static_cast<sh_audio_t*>(demuxer.audio->sh);
        if (reinit_audio_chain(player)) return;
    }
    lose_sound(player);
}

// The time stamp of position 0.
double first_pts(const mp_context_t& player) {
    double start = 0;
    if (demux_control(player.demuxer, DEMUXER_CTRL_GET_START_TIME, &start) == DEMUXER_CTRL_OK) return start;
    // The sound's first packet has been decoded already.
    const double sound = player.sh_audio ? player.sh_audio->pts : MP_NOPTS_VALUE;
    const double picture = player.sh_video ? ds_get_next_pts(player.demuxer->video) : MP_NOPTS_VALUE;
    if (sound == MP_NOPTS_VALUE || picture == MP_NOPTS_VALUE) return std::max({sound, picture, 0.0});
    return std::max(std::min(sound, picture), 0.0);
}

}  // namespace

bool open_file(mp_context_t& player) {
    open_choice open;
    if (!open_source(player) || read_playlist(player) || !start_cache(player) || !open_container(player, open))
        return false;
    if (player.load.only_play_audio && player.demuxer->joined) {
        // Whoever shows the pictures goes by the file's own times.
        fail(player, FailureCode::unknownFormat);
        return false;
    }
    if (mp_msg_test(MSGT_DEMUX, MSGL_INFO)) demux_info_print(player.demuxer);
    choose_tracks(player, open);
    if (!reinit_video_chain(player)) lose_video(player);
    start_sound(player, open.audio);
    if (!player.sh_video && !player.sh_audio) {
        fail(player, FailureCode::noDecoder);
        return false;
    }
    if (player.sh_video) videoTrackSelected(player.sh_video->vid);
    if (player.sh_audio) audioTrackSelected(player.sh_audio->aid);
    report_codecs(player);
    player.start_pts = first_pts(player);
    return true;
}
