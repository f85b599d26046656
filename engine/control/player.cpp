#include "engine/control/player.h"

#include <sys/stat.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "engine/base/load_record.h"
#include "engine/base/mp_msg.h"
#include "engine/base/output_file.h"
#include "engine/codecs/dec_audio.h"
#include "engine/codecs/dec_video.h"
#include "engine/control/engine.h"
#include "engine/stream/address.h"
#include "engine/stream/cache.h"
#include "engine/subtitles/subtitles.h"
#include "engine/video/vf.h"

std::function<void(const mp_context_t& player)> file_listener;
std::chrono::steady_clock::time_point file_started;

using namespace std::chrono_literals;

namespace {

bool sound_is_out(const mp_context_t& player) {
    return !player.sh_audio || (player.sound_ended && player.audio_out->get_delay() <= 0);
}

bool pictures_are_out(const mp_context_t& player) {
    if (!player.sh_video) return true;
    if (!player.video_ended || !player.screen.empty()) return false;
    return fast_mode || player.picture_pts == MP_NOPTS_VALUE || !sound_is_out(player) ||
           player.screen.position() >= player.pictures_end;
}

// The pictures can't go on before some sound has been played.
bool pictures_are_held_up(const mp_context_t& player) {
    return player.sh_video && player.sh_video->ds->held_up;
}

// Until it has come, nobody knows where exactly the sound has to begin.
bool awaits_first_picture(const mp_context_t& player) {
    return player.sh_video && !player.video_ended && player.picture_pts == MP_NOPTS_VALUE &&
           !pictures_are_held_up(player);
}

// When a source stalls, the sound device runs dry. The clock stands there until more comes, or subtitles would flicker.
double end_of_sound(const mp_context_t& player) {
    float queued;
    const bool may_run_dry = player.sh_audio && player.heard.started() && !player.sound_ended &&
                             player.audio_out->control(AOCONTROL_GET_QUEUED, &queued) == 1;
    return may_run_dry ? player.heard.written() - player.load.audio_delay : std::numeric_limits<double>::infinity();
}

// Whoever sets the pace: the sound while there is some, else the clock goes by itself from the first picture on.
void keep_time(mp_context_t& player) {
    if (fast_mode || player.paused) return;
    if (player.heard.started() && !sound_is_out(player)) {
        const double delay = player.audio_out->get_delay();
        if (delay <= 0) mp_msg(MSGT_AVSYNC, MSGL_V, "\nThe sound ran dry at %.2f s.\n", player.heard.written());
        const double heard = player.heard.heard(delay);
        player.screen.follow(heard - player.load.audio_delay, player.heard.speed());
    } else if (awaits_first_picture(player) || (player.sh_audio && !player.sound_ended && !player.heard.started())) {
        return;  // not yet
    } else {
        player.screen.set_speed(player.load.playback_speed);
    }
    player.screen.run(true, end_of_sound(player));
}

// While the filters drop every picture the screen never fills up. Reading on regardless would pile up the sound's
// packets until the reader gives up.
bool outruns_sound(const mp_context_t& player) {
    constexpr double lead = 1;  // seconds
    if (player.swallowed_in_row * player.picture_duration < lead || awaits_first_picture(player)) return false;
    return player.sh_audio && !player.sound_ended && player.heard.started() &&
           player.decoded_pts > std::max(player.heard.written(), player.screen.position()) + lead;
}

bool wants_picture(const mp_context_t& player) {
    return player.sh_video && !player.video_ended && player.screen.has_room() && !outruns_sound(player);
}

void watch_growth(mp_context_t& player) {
    if (player.growing_file) return;
    if (FILE* const file = std::fopen(local_path(player.filename).c_str(), "rbe"))
        player.growing_file = {file, std::fclose};
}

// Zeros when the disk doesn't tell.
struct stat file_so_far(mp_context_t& player) {
    watch_growth(player);  // nobody may have known of the download when the film began
    struct stat info {};
    if (player.growing_file) fstat(fileno(player.growing_file.get()), &info);
    return info;
}

// By somebody else: whoever copies or records a film here writes every few seconds.
bool is_being_written(mp_context_t& player) {
    constexpr time_t longest_pause = 10;
    return std::abs(time(nullptr) - file_so_far(player).st_mtime) < longest_pause;
}

// Bytes per second of what has been read since the film's beginning.
double rate_so_far(const mp_context_t& player) {
    return double(stream_tell(player.stream)) / std::max(playing_position(player), 1.0);
}

// Whoever reads up to the end of a download gets torn frames there. After a seek there is no other way to find out
// whether its place has come.
bool has_come(mp_context_t& player, double seconds) {
    if (!player.is_arriving || player.skip_pictures_to != MP_NOPTS_VALUE) return true;
    constexpr double most = 4 << 20;  // a film may begin with large pictures or fonts
    const int64_t needed = stream_tell(player.stream) + int64_t(std::min(rate_so_far(player) * seconds, most));
    if (player.stream->end_pos >= needed || file_so_far(player).st_size >= needed) return true;
    player.is_arriving = player.load.still_arrives();
    return !player.is_arriving;
}

// Since the last start or seek.
bool gave_something(const mp_context_t& player) {
    return player.decoded_pts != MP_NOPTS_VALUE || player.heard.started();
}

// While a source is slower than the film, nobody asks it for more: a read would wait, and no command be heard. What is
// decoded already plays on; when nothing is left, the film stands still until some more has gathered.
bool waits_for_source(mp_context_t& player) {
    if (fast_mode || (player.video_ended && player.sound_ended)) return false;
    if (player.paused && !wants_picture(player)) return false;
    // A read for the next sound goes on until that has come, and holds up the pictures: it can wait while there is
    // some.
    const double unheard = player.sh_audio && player.heard.started() ? player.audio_out->get_delay() : 0;
    const double supply = player.is_starved ? 1.5 : unheard > 0.3 ? 0.3 : 0.1;
    // What comes in pieces begins at once, but had better stand still for a while than every moment.
    const double of_pieces = player.is_starved && gave_something(player) ? 1.5 : 0.3;
    if (has_come(player, supply + 1) && stream_is_ready(player.stream, bytes_for(player, supply), of_pieces)) {
        player.is_starved = false;
        return false;
    }
    const bool ran_dry = player.screen.position() >= end_of_sound(player);  // pictures wait for it
    if (!player.is_starved && unheard <= 0 && (ran_dry || player.screen.empty())) {
        mp_msg(MSGT_CACHE, MSGL_V, "\nThe source is too slow: waiting at %.2f s.\n", playing_position(player));
        player.is_starved = true;
        player.screen.run(false);
    }
    return true;
}

// While nobody asks the source for more, the sound device has some left to play. Its pictures were read with it. The
// last of them stays in the queue: whoever asks for the time of the next one would read on.
bool play_read_picture(mp_context_t& player) {
    if (player.is_starved || !player.packet_times_are_good || !wants_picture(player)) return false;
    return player.sh_video->ds->packs > 1 && play_picture(player);
}

// Where a film ends that still arrives, it isn't over. It stands there, or at the place that somebody has sought, until
// that is likely to have come. False when nothing is missing.
bool misses_rest(mp_context_t& player) {
    constexpr double rest = 1, supply = 1.5;  // seconds
    if (fast_mode || !player.demuxer->seekable) return false;
    const double place = playing_position(player);
    const bool arrives = player.load.still_arrives(), is_short = place <= engine_length - rest;
    player.is_arriving |= arrives;
    if (!arrives && !is_short) return false;
    const bool by_others = !player.is_arriving;
    // A disk that has failed may keep whoever asks it for anything waiting.
    if (by_others && (!player.stream->error.empty() || !is_being_written(player))) return false;
    const int64_t size = file_so_far(player).st_size;
    if (!size) return false;
    const double reached = player.sh_video ? player.pictures_end - player.start_pts : place;
    const double growth = (place + supply) / std::clamp(reached, rest, std::max(place, rest));
    const auto wanted = int64_t(double(size) * std::min(growth, 2.0));  // in time if that was a bad guess
    player.awaited = {place, wanted, by_others};
    player.is_starved = true;
    player.screen.run(false);
    mp_msg(MSGT_CPLAYER, MSGL_V, "\nThe rest is still to come: waiting at %.2f s.\n", place);
    return true;
}

// Readers take half a frame for the last one, so they begin anew at that place.
bool awaits_rest(mp_context_t& player) {
    if (!player.awaited || player.paused) return false;
    player.is_arriving = player.load.still_arrives();
    const bool arrives = player.awaited->by_others ? is_being_written(player) : player.is_arriving;
    if (arrives && file_so_far(player).st_size < player.awaited->size) return true;
    const double place = std::exchange(player.awaited, {})->place;
    seek_player(player, place, SEEK_TO_SECONDS);
    player.reported_position = place;  // it hasn't moved yet
    return false;
}

// Of a recording, since its length was measured.
double growth(const mp_context_t& player) {
    const int64_t size = player.stream->end_pos, measured = player.demuxer->measured_size;
    return measured > 0 && size > measured ? double(size) / double(measured) : 1;
}

void report_position(mp_context_t& player) {
    const double position = playing_position(player);
    engine_position = position;
    const bool sounds = !player.paused && !player.is_starved && player.heard.started();
    publish_clock({player.screen.position() - player.start_pts, sounds ? player.heard.speed() : 0,
                   end_of_sound(player) - player.start_pts});
    double length;  // some readers only find out while they play
    if (demux_control(player.demuxer, DEMUXER_CTRL_GET_TIME_LENGTH, &length) > 0) {
        engine_length = length * growth(player);
    }
    if (std::abs(position - player.reported_position) <= 0.5) return;
    player.reported_position = position;
    if (engine_length <= 0) engine_length = demuxer_get_time_length(player.demuxer);
    position_moved();
}

// How long the engine may sleep when it has nothing to do, negative: until something happens.
std::chrono::microseconds patience(const mp_context_t& player) {
    if (player.paused) return -1us;
    if (player.sh_audio && !sound_is_out(player))
        return std::chrono::duration_cast<std::chrono::microseconds>(
            std::chrono::duration<double>(std::clamp(player.audio_out->get_delay() * 0.4, 0.01, 0.2)));
    if (player.sh_video && player.video_ended) return 10ms;
    return 200ms;
}

// Some readers can't be told to leave a track out, and would stop for good once its queue is full.
void drop_unplayed_packets(const mp_context_t& player) {
    for (auto [ds, played] : {std::pair(player.demuxer->audio, bool(player.sh_audio)),
                              std::pair(player.demuxer->video, bool(player.sh_video))}) {
        if (played) continue;
        ds->queue.clear();
        ds->bytes = ds->packs = 0;
    }
}

// Decodes what there is room for. True when there is more to do at once.
bool decode_ahead(mp_context_t& player) {
    drop_unplayed_packets(player);
    if (player.sh_video && player.sh_video->ds->packs) player.video_ended = false;  // the reader had been wrong
    bool busy = wants_picture(player) && play_picture(player);
    choose_new_tracks(player);
    // Without a clock the sound would run away from the pictures, until the reader can't hold them any more.
    const bool runs_away = fast_mode && player.sh_video && !player.video_ended && player.heard.started() &&
                           player.heard.written() > player.pictures_reach() + 1 && !pictures_are_held_up(player);
    if (!player.paused && !awaits_first_picture(player) && !runs_away) {
        const bool sounds = play_sound(player);
        if (fast_mode) busy |= sounds;
        busy |= is_picture_due(player);
    }
    return busy;
}

// A server that tells no length closes the connection behind the film's last byte, as if it were lost.
bool is_whole(const mp_context_t& player) {
    constexpr double rest = 1;  // second, since pictures and sound seldom end together
    const stream_t& stream = *player.stream;
    if (stream.error.empty() || stream.end_pos > 0) return stream.error.empty();
    const double length = engine_length, heard = player.heard.started() ? player.heard.written() - player.start_pts : 0;
    if (length > rest) return std::max(playing_position(player), heard) > length - rest;
    return stream.cache && stream.cache->begins_anew();
}

// Everything is out. A file that gave neither picture nor sound hasn't been played.
void end_file(mp_context_t& player) {
    player.error = is_whole(player) ? Failure() : player.stream->error;
    if (player.error.empty() && !player.may_end && !gave_something(player)) player.error = FailureCode::nothingInside;
    player.eof = player.error.empty() ? file_end::finished : file_end::failed;
    if (player.eof == file_end::failed)
        mp_msg(MSGT_CPLAYER, MSGL_ERR, "\nThe file ends too early: %s\n", player.error.text().c_str());
}

void play_loop(mp_context_t& player) {
    while (player.eof == file_end::none) {
        const bool waits = awaits_rest(player) || waits_for_source(player);
        const bool busy = waits ? play_read_picture(player) : decode_ahead(player);
        if (!player.is_starved) keep_time(player);
        if (!player.sh_video && player.sh_audio) refresh_subtitles(player, false);
        report_position(player);
        if (!may_wait()) player.eof = file_end::stopped;
        if (player.eof != file_end::none || !output_failure.empty()) break;
        const bool is_over = !player.paused && !player.awaited && pictures_are_out(player) && sound_is_out(player);
        const std::chrono::microseconds pause = busy || is_over ? 0us
                                                : waits         ? (player.is_starved ? 100ms : 20ms)
                                                                : patience(player);
        if (const auto cmd = mp_input_get_cmd(pause))  // a seek, perhaps, that came while the source was silent
            run_command(player, *cmd);
        else if (is_over && !misses_rest(player))
            end_file(player);
    }
}

// The first picture is there at once. The film begins when it won't soon have to stand still.
void fill_cache(mp_context_t& player) {
    const stream_t& stream = *player.stream;
    if (fast_mode || !stream.fill_buffer || !stream.cache || player.load.stream_cache_size == 0) return;
    current_module = "fill_cache";
    while (awaits_first_picture(player) && may_wait()) play_picture(player);
    const double size =
        1024.0 * (player.load.stream_cache_size < 0 ? automatic_cache_size : player.load.stream_cache_size);
    stream.cache->prefill(int64_t(size * player.load.stream_cache_min_percent / 100), bytes_for(player, 1));
}

}  // namespace

bool is_picture_due(const mp_context_t& player) {
    return wants_picture(player) && player.picture_pts != MP_NOPTS_VALUE && !pictures_are_held_up(player) &&
           player.screen.empty();
}

int64_t bytes_for(const mp_context_t& player, double seconds) {
    auto rate = double(bytes_per_second(player.sh_video, player.sh_audio));
    const double size = double(player.stream->end_pos), length = engine_length;
    if (!rate && size > 0 && length >= 1) rate = size / length;
    if (!rate && !player.demuxer->seekable) rate = rate_so_far(player);
    return rate > 0 ? int64_t(rate * seconds) + 1 : 65536;
}

double playing_position(const mp_context_t& player) {
    return std::max(player.screen.position() - player.start_pts, 0.0);
}

void picture_arrived(mp_context_t& player, double pts) {
    if (player.heard.started()) return;
    // After a seek to a moment between two pictures the sound begins right there, if there is any.
    const double place = player.place_sound_at;
    const auto has_sound = [&] {
        return player.sh_audio && player.sh_audio->ds->packs &&
               player.sh_audio->ds->queue.front()->pts < place + player.load.audio_delay + 0.5;
    };
    if (player.exact_sound && pts >= place && (pts < place + 0.5 || has_sound())) return;
    player.screen.restart(pts);
    player.place_sound_at = pts;
}

void set_pause(mp_context_t& player, bool paused) {
    if (player.paused == paused) return;
    player.paused = paused;
    player.device_full_since.reset();
    if (player.audio_out) paused ? player.audio_out->pause() : player.audio_out->resume();
    if (paused) player.screen.run(false);
    mp_msg(MSGT_IDENTIFY, MSGL_INFO, paused ? "ID_PAUSED\n" : "ID_UNPAUSED\n");
}

void seek_player(mp_context_t& player, double amount, int kind) {
    const double length = demuxer_get_time_length(player.demuxer) * growth(player);
    double target = amount;
    if (kind == SEEK_BY_SECONDS) {
        target += playing_position(player);
        // From within the hole in a recording it would go on behind that, and nobody could step back over it.
        const demuxer_t& file = *player.demuxer;
        const double from = file.hole_start - player.start_pts, to = file.hole_end - player.start_pts;
        if (amount < 0 && target > from && target < to) target -= to - from;
    }
    if (kind == SEEK_TO_PERCENT) target *= length / 100;
    player.may_end |= length <= 0 || target >= length || gave_something(player);
    if (length > 0 && target >= length) target = length - 0.5;
    target = std::max(target, 0.0);

    current_module = "seek";
    read_subtitles_before(player, target);
    if (!demux_seek(player.demuxer, float(target), player.load.audio_delay, SEEK_ABSOLUTE | SEEK_BACKWARD)) return;
    const double pts = target + player.start_pts;
    player.awaited.reset();
    player.video_ended = player.way_shown = player.takes_shorter_way = false;
    player.slow_until = MP_NOPTS_VALUE;
    if (player.picture_pts != MP_NOPTS_VALUE) player.waits_since = microseconds_now();
    player.picture_pts = player.decoded_pts = player.packet_pts = MP_NOPTS_VALUE;
    player.spacing = {};
    player.reader_pts = pts;
    player.skip_pictures_to = pts;
    player.nearest_packet = MP_NOPTS_VALUE;
    player.earlier_picture.reset();
    player.next_picture.reset();
    player.screen.restart(pts);
    engine_position = target;
    player.exact_sound = true;
    restart_sound(player, pts);
    refresh_subtitles(player, true);
    player.reported_position = -1;
}

void uninit_player(mp_context_t& player, unsigned parts) {
    parts &= player.initialized;
    player.initialized &= ~parts;
    if (parts & INITIALIZED_VCODEC) {
        current_module = "uninit_vcodec";
        player.screen.stop();
        player.earlier_picture.reset();
        player.next_picture.reset();
        player.filtered_picture.reset();
        uninit_video(player.sh_video);
        player.sh_video->vfilter = nullptr;
    }
    if (parts & INITIALIZED_VO) {
        current_module = "uninit_vo";
        player.video_out->uninit();
        player.video_out = nullptr;
    }
    if (parts & INITIALIZED_AO) {
        current_module = "uninit_ao";
        if (player.mixer.muted) mixer_mute(&player.mixer);
        player.audio_out->uninit(player.eof != file_end::finished);
        player.audio_out = nullptr;
        player.mixer = {};
    }
    if (parts & INITIALIZED_ACODEC) {
        current_module = "uninit_acodec";
        uninit_audio(player.sh_audio);
        player.mixer.afilter = nullptr;
    }
    if (parts & INITIALIZED_SUBTITLES) {
        current_module = "uninit_subtitles";
        close_subtitles(player);
    }
    if (parts & INITIALIZED_DEMUXER) {
        current_module = "free_demuxer";
        free_demuxer(player.demuxer);
        player.demuxer = nullptr;
        player.sh_video = nullptr;
        player.sh_audio = nullptr;
    }
    if (parts & INITIALIZED_STREAM) {
        current_module = "free_stream";
        free_stream(player.stream);
        player.stream = nullptr;
        player.growing_file.reset();
    }
}

void play_file(mp_context_t& player, const std::string& place) {
    file_started = std::chrono::steady_clock::now();
    static_cast<file_state_t&>(player) = {};
    output_failure.clear();
    vo_pts = 0;
    player.filename = place;
    player.load = player.entry.load ? *player.entry.load : default_load;
    if (player.entry.load && !player.entry.is_first) player.load.start = 0;
    shown_width = shown_height = view_width = view_height = -1;
    shown_aspect = -1;
    engine_position = engine_length = 0;
    publish_clock({});
    engine_balance = 0;
    engine_draws_subtitles = false;
    mp_msg(MSGT_CPLAYER, MSGL_INFO, "\nPlaying %s.\n", masked_url(place).c_str());

    if (open_file(player)) {
        player.playtree.file_found();
        player.is_arriving = player.load.still_arrives();
        if (player.is_arriving || player.load.lacks_rest()) watch_growth(player);
        open_subtitles(player);
        engine_has_only_sound = !player.sh_video;
        engine_can_seek = player.demuxer->seekable;
        engine_length = demuxer_get_time_length(player.demuxer);
        player.screen.start(fast_mode, player.start_pts, player.load.playback_speed);
        restart_sound(player, player.load.only_play_audio ? player.start_pts : MP_NOPTS_VALUE);
        if (player.load.start > 0) seek_player(player, player.load.start, SEEK_TO_SECONDS);
        fill_cache(player);
        tell_player(player_notice::MovieLoadedDone, engine_load);
        play_loop(player);
    }
    publish_clock({engine_position, 0});
    if (!output_failure.empty()) {
        player.eof = file_end::failed;
        player.error = output_failure;
        mp_msg(MSGT_CPLAYER, MSGL_ERR, "\n%s\n", player.error.text().c_str());
    }
    if (file_listener) file_listener(player);
    uninit_player(player, INITIALIZED_ALL);
}
