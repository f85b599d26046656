// The playing of one file, from its stream to its end. Engine thread only.
#pragma once
#include <cstdio>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/audio/audio_out.h"
#include "engine/audio/mixer.h"
#include "engine/base/load_record.h"
#include "engine/control/commands.h"
#include "engine/control/picture_spacing.h"
#include "engine/control/play_tree.h"
#include "engine/control/presenter.h"
#include "engine/control/sound_clock.h"
#include "engine/demux/demuxer.h"
#include "engine/video/comb_mender.h"
#include "engine/video/video_out.h"
#include "platform/decoding/lag_watch.h"
#include "platform/failures/failure.h"

struct external_subtitle;

// What has been brought up, and is taken down by uninit_player().
enum initialized_part : unsigned {
    INITIALIZED_VO = 1,
    INITIALIZED_AO = 2,
    INITIALIZED_VCODEC = 4,
    INITIALIZED_ACODEC = 8,
    INITIALIZED_DEMUXER = 16,
    INITIALIZED_STREAM = 32,
    INITIALIZED_SUBTITLES = 64,
    INITIALIZED_ALL = ~0u
};

enum class file_end { none, finished, stopped, failed, quit };

struct timed_picture {
    mp_image_t image;
    double pts;
};

// Begins anew with each file.
struct file_state_t {
    std::string filename;
    load_record_t load;  // what it is played with; commands change it
    unsigned initialized = 0;
    file_end eof = file_end::none;
    Failure error;  // why it failed
    stream_t* stream = nullptr;
    int file_format = 0;
    demuxer_t* demuxer = nullptr;
    const vo_functions_t* video_out = nullptr;
    const ao_functions_t* audio_out = nullptr;
    mixer_t mixer;
    bool paused = false;
    bool is_starved = false;   // the film stands still because its source is too slow
    bool is_arriving = false;  // the file is being downloaded, or was when its reader looked for more
    // Its growth is watched by a handle, since it may get another name. Only for such files.
    std::shared_ptr<FILE> growing_file;
    struct missing_part {
        double place;            // where the film stands until it is there
        int64_t size;            // that the file probably has by then
        bool by_others = false;  // who write it, not by our download
    };
    std::optional<missing_part> awaited;
    bool may_end = false;  // without giving more: some of it has been played, or somebody sought past its end
    double start_pts = 0;  // time stamp that counts as position 0

    sh_video_t* sh_video = nullptr;
    bool video_ended = false;
    bool packet_times_are_good = false;  // the reader gives each packet its time; otherwise frames are counted
    double reader_pts = 0, packet_pts = MP_NOPTS_VALUE;
    double picture_pts = MP_NOPTS_VALUE;  // of the last picture handed on; none after a start or seek
    double decoded_pts = MP_NOPTS_VALUE;  // of the last that went into the filters; likewise
    double pictures_reach() const { return std::max(picture_pts, decoded_pts); }
    int swallowed_in_row = 0;  // by the filters
    picture_spacing spacing;
    double picture_duration = 0.04;
    double pictures_end = 0;                        // when the last one has been seen for its time
    double skip_pictures_to = MP_NOPTS_VALUE;       // the place of a seek, until the pictures are there
    double nearest_packet = MP_NOPTS_VALUE;         // time of the latest one that isn't behind that place
    std::optional<timed_picture> earlier_picture;   // the latest before it
    std::optional<timed_picture> next_picture;      // decoded already
    std::optional<timed_picture> filtered_picture;  // the filters' input, for as long as they may come back to it
    struct {
        double from = 0;
        uint32_t started = 0;
    } way;                                      // from the key frame to that place
    bool way_shown = false;                     // its first picture, to whoever waits
    uint32_t waits_since = microseconds_now();  // for something new on the screen
    int dropped_in_row = 0;
    double slow_until = MP_NOPTS_VALUE;  // pictures have been late, so each may take long
    LagWatch lag;
    bool takes_shorter_way = false;  // the decoder gives what it holds before it goes on from a later key frame
    comb_mender combs;
    int quality = 0, best_quality = 0;  // of the post-processing, when it is adjusted automatically

    sh_audio_t* sh_audio = nullptr;
    bool sound_ended = false;
    bool sound_placed = false;               // its first sample after a start, seek or switch is where it belongs
    double place_sound_at = MP_NOPTS_VALUE;  // time stamp of the pictures where it has to begin
    bool exact_sound = false;                // drop what lies before that; otherwise only a gap is filled
    int64_t silence = 0;                     // bytes to play before the next sample
    sound_clock heard;
    std::optional<uint32_t> device_full_since;
    std::shared_ptr<af_stream_t> audio_filters;  // of the track before this one

    std::vector<std::shared_ptr<external_subtitle>> text_subtitles;
    int selected_subtitles = -1;
    int known_tracks = 0;                                        // the demuxer's `tracks_told` when the choice was made
    bool sound_is_chosen = false, subtitles_are_chosen = false;  // by somebody, in this file
    // The last that the screen was told. It expects the beginning, unless somebody has sought that.
    double reported_position = -0.5;
};

struct mp_context_t : file_state_t {
    play_tree_t playtree;
    play_tree_entry entry;  // what plays
    presenter screen;
};

// Takes down the named parts, as far as they are up.
void uninit_player(mp_context_t& player, unsigned parts);

// The chains, from decoder to output. False when there is nothing to see or hear of that stream.
bool reinit_video_chain(mp_context_t& player);
bool reinit_audio_chain(mp_context_t& player);
// Rebuilds the filters behind the decoder, after a change of speed, format or filters. On failure there is no chain.
bool rebuild_audio_filters(mp_context_t& player);
// The file goes on without, and its reader drops that track.
void lose_video(mp_context_t& player);
void lose_sound(mp_context_t& player);

// Does something to the filters, or to the speed, and lets it be heard at once: what waits in the sound device is taken
// back and filtered again.
void change_sound(mp_context_t& player, const std::function<void()>& change);

// Decodes up to one more picture and hands it to the screen. False at the end of the video.
bool play_picture(mp_context_t& player);
// What the on-screen display lays over this picture; null when nothing, or a filter has drawn it.
osd_layer osd_layer_for(mp_context_t& player, const shown_picture& picture);
// The screen has none left to show, and the next can be decoded.
bool is_picture_due(const mp_context_t& player);
// Gives the sound device what it takes now, or a part of it while a picture is due. False at the end of the sound.
bool play_sound(mp_context_t& player);
void restart_sound(mp_context_t& player, double from_pts);  // after a start or seek
void picture_arrived(mp_context_t& player, double pts);     // the first one after a start or seek

enum seek_kind { SEEK_BY_SECONDS = 0, SEEK_TO_PERCENT = 1, SEEK_TO_SECONDS = 2 };
void seek_player(mp_context_t& player, double amount, int kind);
double playing_position(const mp_context_t& player);
int64_t bytes_for(const mp_context_t& player, double seconds);  // that last for so long, as far as that is known
void set_pause(mp_context_t& player, bool paused);

inline constexpr int automatic_cache_size = 2048;  // KiB, for slow and linear sources
// Opens player.filename as far as it can be played; false, with `eof` and `error`, when there is nothing to play.
bool open_file(mp_context_t& player);
// Plays one place of an entry. The player's `eof` and `error` say how it ended.
void play_file(mp_context_t& player, const std::string& place);

void run_command(mp_context_t& player, const mp_cmd_t& cmd);

// Tracks, by the ids that the screen was told.
int choose_sound(const demuxer_t& demuxer, const load_record_t& load, int preferred);  // among those of the pictures
void choose_new_tracks(mp_context_t& player);  // that the reader has told of since; what somebody has chosen stays
void switch_audio(mp_context_t& player, int id);
void switch_video(mp_context_t& player, int id);
void select_subtitles(mp_context_t& player, int id);  // -1 none, -2 the next one
bool load_subtitles_from(mp_context_t& player, const std::string& path, bool selects);
void open_subtitles(mp_context_t& player);
void choose_subtitles(mp_context_t& player);
void read_subtitles_before(mp_context_t& player, double position);  // those that begin before the place of a seek
void refresh_subtitles(mp_context_t& player, bool reset);  // something about them has changed; with `reset`, everything
void close_subtitles(mp_context_t& player);

// What a play of a file came to, for `tovarin`'s reports. Called when it ends, while everything is still up.
extern std::function<void(const mp_context_t& player)> file_listener;
extern std::chrono::steady_clock::time_point file_started;
extern std::function<void(const void* samples, int length)> sound_listener;
