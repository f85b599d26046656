// Settings of the engine that options and load records write. Engine thread only.
#pragma once
#include <atomic>
#include <cstdint>
#include <string>
#include <vector>

inline constexpr double MP_NOPTS_VALUE = -9223372036854775808.0;

extern int verbose;
extern int audio_id, video_id, wanted_subtitles;  // -1 automatic, -2 none
extern int vobsub_id;                             // -1 none
extern std::string audio_lang, subtitle_languages;
extern int index_mode;  // -1 as the file says, 0 ignore, 1 build when missing, 2 always build
extern int read_tracks_apart;
extern std::string index_file_save, index_file_load;
extern double force_fps;
extern int user_correct_pts;
extern int auto_quality;
extern int captions_channel;  // channel of the captions, 0 none
extern int frame_dropping;    // leave out pictures when the machine is too slow
extern double video_time_usage, vout_time_usage;
extern bool fast_mode;                           // no waiting for clocks; sound goes nowhere
extern std::atomic<const char*> current_module;  // label of the running step, for whoever waits for its end

inline constexpr const char* default_codec_path = "/usr/local/lib/codecs";
extern std::string codec_path;          // folder of external codec modules
void set_codec_path(const char* path);  // null: the default again

// Small helpers that everybody uses.
uint32_t microseconds_now();  // microseconds, wraps
std::string config_file(
    const std::string& file_name);  // inside the engine's configuration folder; empty without a home
std::string mp_basename(const std::string& path);
std::string mp_dirname(const std::string& path);
std::string mp_path_join(const std::string& base, const std::string& path);
std::string mp_dir_join(const std::string& folder, const std::string& name);
std::string masked_url(const std::string& url);  // without its user and password, for messages
