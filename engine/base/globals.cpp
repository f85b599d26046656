/*
 * Holds the engine's shared settings with their starting values, and small helpers for time, paths
 * and addresses. The settings are plain variables without a lock; only current_module is atomic,
 * so that another thread can read it. The path helpers work on text alone and never ask the disk
 * whether something exists.
 */
#include "engine/base/globals.h"

#include <chrono>
#include <cstdlib>

#include "engine/base/engine_time.h"
#include "engine/base/mp_msg.h"

int verbose;
int audio_id = -1, video_id = -1, wanted_subtitles = -1;
int vobsub_id = -1;
std::string audio_lang, subtitle_languages;
int index_mode = -1;
int read_tracks_apart;
std::string index_file_save, index_file_load;
double force_fps;
int user_correct_pts = -1;
int auto_quality;
int captions_channel;
int frame_dropping = 1;
double video_time_usage, vout_time_usage;
bool fast_mode;
std::atomic<const char*> current_module = "start";
std::string codec_path = default_codec_path;

uint32_t microseconds_now() {
    const auto now = engine_now().time_since_epoch();
    return uint32_t(std::chrono::duration_cast<std::chrono::microseconds>(now).count());
}

std::string config_file(const std::string& file_name) {
    std::string path;
    if (const char* own = std::getenv("TOVARIN_HOME")) {
        path = own;
    } else if (const char* home = std::getenv("HOME")) {
        path = std::string(home) + "/.tovarin";
    } else {
        return "";
    }
    if (!file_name.empty()) path += "/" + file_name;
    mp_msg(MSGT_GLOBAL, MSGL_V, "get_path('%s') -> '%s'\n", file_name.c_str(), path.c_str());
    return path;
}

void set_codec_path(const char* path) {
    codec_path = path ? path : default_codec_path;
}

std::string mp_basename(const std::string& path) {
    const size_t slash = path.rfind('/');
    return slash == path.npos ? path : path.substr(slash + 1);
}

std::string mp_dirname(const std::string& path) {
    const size_t slash = path.rfind('/');
    return slash == path.npos || slash == 0 ? "./" : path.substr(0, slash + 1);
}

// The base is a file, not a folder: "a/list" and "b" give "a/b".
std::string mp_path_join(const std::string& base, const std::string& path) {
    return path.starts_with('/') ? path : mp_dirname(base) + path;
}

std::string mp_dir_join(const std::string& folder, const std::string& name) {
    return folder.ends_with('/') ? folder + name : folder + "/" + name;
}

std::string masked_url(const std::string& url) {
    const size_t scheme = url.find("://");
    if (scheme == url.npos) return url;
    const size_t host = scheme + 3;
    const size_t at = url.substr(0, url.find_first_of("/?#", host)).rfind('@');
    return at == url.npos || at < host ? url : url.substr(0, host) + "***@" + url.substr(at + 1);
}
