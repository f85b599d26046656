// Choosing tracks, and changing them while a file plays.
#include <algorithm>
#include <utility>

#include "engine/base/load_record.h"
#include "engine/base/player_bridge.h"
#include "engine/codecs/dec_audio.h"
#include "engine/control/engine.h"
#include "engine/control/player.h"

namespace {

constexpr double longest_silence = 0.7;  // seconds that a change of tracks may cost

// The reader has gone ahead without the new track. Does that leave a gap one would notice?
bool starts_late(mp_context_t& player, double now) {
    const double next = ds_get_next_pts(player.demuxer->audio);
    return player.demuxer->seekable && (next == MP_NOPTS_VALUE || next > now + longest_silence);
}

void change_sound_track(mp_context_t& player, int id) {
    const sh_audio_t* present = player.sh_audio;
    if (present && present->aid == id) return;
    const int before = present ? present->aid : -2;
    const double position = playing_position(player);
    const double delay = player.load.audio_delay;
    double resume_at = player.heard.started() ? player.heard.written() - delay : player.start_pts + position;
    demuxer_switch_audio(player.demuxer, id);
    auto* chosen = static_cast<sh_audio_t*>(player.demuxer->audio->sh);
    if (chosen == present) return;
    // Speed, balance and whatever else the filters do stays.
    if (present) player.audio_filters = present->afilter;
    uninit_player(player, INITIALIZED_ACODEC);
    player.sh_audio = chosen;
    if (chosen) {
        chosen->afilter = player.audio_filters;
        if (starts_late(player, resume_at + delay)) {
            seek_player(player, position, SEEK_TO_SECONDS);
            resume_at = player.place_sound_at;
        }
    }
    if (!reinit_audio_chain(player)) {
        lose_sound(player);
        if (chosen && before != -2) return change_sound_track(player, before);  // better than none
    }
    // What the device still holds of the old track bridges most of the gap until the reader's place.
    player.sound_ended = player.sound_placed = false;
    player.exact_sound = true;
    player.place_sound_at = resume_at;
    audioTrackSelected(player.sh_audio ? player.sh_audio->aid : -2);
}

}  // namespace

int choose_sound(const demuxer_t& demuxer, const load_record_t& load, int preferred) {
    std::vector<listed_track> sounds;
    for (const sh_audio_t* sh : demuxer.a_streams)
        if (sh && is_in_playing_program(demuxer, *sh)) sounds.push_back({sh->aid, name_on_screen(*sh)});
    if (sounds.empty()) return preferred;
    if (preferred >= 0 && !std::ranges::count(sounds, preferred, &listed_track::id)) preferred = sounds[0].id;
    return load.choose_sound ? load.choose_sound(sounds, preferred) : preferred;
}

// As if it had been there from the beginning. Only what begins is asked about: another one may have proved to be empty.
void choose_new_tracks(mp_context_t& player) {
    const demuxer_t& demuxer = *player.demuxer;
    const int known = std::exchange(player.known_tracks, demuxer.tracks_told);
    if (known == player.known_tracks) return;
    for (const sh_audio_t* sh : demuxer.a_streams) {
        if (player.sound_is_chosen || !sh || sh->told_as <= known || !is_in_playing_program(demuxer, *sh)) continue;
        const int present = player.sh_audio ? player.sh_audio->aid : sh->aid;
        if (choose_sound(demuxer, player.load, present) == sh->aid) change_sound_track(player, sh->aid);
    }
    if (!player.subtitles_are_chosen) choose_subtitles(player);
}

void switch_audio(mp_context_t& player, int id) {
    player.sound_is_chosen = true;
    change_sound_track(player, id);
}

void switch_video(mp_context_t& player, int id) {
    const sh_video_t* present = player.sh_video;
    if (present && present->vid == id) return;
    const int before = present ? present->vid : -2;
    const double position = playing_position(player);
    demuxer_switch_video(player.demuxer, id);
    auto* chosen = static_cast<sh_video_t*>(player.demuxer->video->sh);
    if (chosen == present) return;
    uninit_player(player, INITIALIZED_VCODEC);
    player.sh_video = chosen;
    if (!reinit_video_chain(player)) {
        lose_video(player);
        if (chosen && before != -2) return switch_video(player, before);
    }
    engine_has_only_sound = !player.sh_video;
    player.screen.start(fast_mode, player.start_pts + position, player.load.playback_speed);
    if (player.sh_video) seek_player(player, position, SEEK_TO_SECONDS);  // decoding must begin at a key frame
    videoTrackSelected(player.sh_video ? player.sh_video->vid : -2);
    if (player.sh_audio && !is_in_playing_program(*player.demuxer, *player.sh_audio))
        change_sound_track(player,
                           choose_sound(*player.demuxer, player.load, demuxer_default_audio_track(player.demuxer)));
}
