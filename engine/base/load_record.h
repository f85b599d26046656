// What one file is played with. The application works it all out and sends it along with the load command; files of the
// command line begin with what the options say. Each file has a copy of its own, which commands may change, and which
// ends with it; whoever needs something of it gets a reference.
#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "engine/base/web_origin.h"

struct listed_track {
    int id;
    std::string name;  // as the screen is told it
};

struct load_record_t {
    unsigned serial = 0;        // given by next_load_serial()
    std::string settings_key;   // key of the per-file settings, empty when there are none
    uint64_t file_size = 0;     // as the screen found it; 0 for remote media
    int stream_cache_size = 0;  // KiB, 0 no cache, -1 as the source needs it
    float stream_cache_min_percent = 0;
    float stream_cache_seek_min_percent = 0;
    std::string demuxer_name;  // empty: by content; a leading "+" skips the reader's check
    double start = 0;          // start position
    std::string vobsub_name;   // base name of a VobSub set
    int is_mirrored = 0, is_flipped = 0;
    float sub_delay = 0;
    float playback_speed = 1;
    bool only_play_audio = false;
    int one_decoder_thread = 0;  // 1: one thread for the decoder; else as many as there are processors
    // Small MPEG-4 and RealVideo 4 pictures decode on one thread unless the user has fixed the number for this file.
    bool has_fixed_threads = false;
    int decodes_roughly = 0;
    // "none", "default", "nonref", "bidir", "nonkey", "all"; empty for the default.
    std::string skip_loop_filter, skip_frames;
    // The size of the pictures that the last three were chosen for. They don't hold for others. 0: they always hold.
    int skips_for_width = 0, skips_for_height = 0;
    bool rtsp_over_tcp = true;
    bool mms_over_http = false;
    std::string sub_cp;  // encoding of subtitle files, empty for UTF-8
    web_origin origin;
    // No list that lies elsewhere leads there. They are where they really lie, since their disks may sleep.
    std::vector<std::string> closed_folders;
    std::vector<std::string> other_places;                       // of the same thing, should it not open
    float audio_delay = 0;                                       // each film is late in its own way
    std::vector<std::string> subtitle_files;                     // read before the film begins
    std::function<bool()> still_arrives = [] { return false; };  // is it being downloaded? For any thread
    std::function<bool()> lacks_rest = [] { return false; };     // is it that, or was it paused? Likewise
    // Which tracks to begin with; asked again when others begin later. They get all that there are and the one that the
    // file prefers, for subtitles also the name of the sound, and are called on the engine's thread.
    std::function<int(const std::vector<listed_track>& sounds, int preferred)> choose_sound;
    std::function<int(const std::vector<listed_track>& subtitles, int preferred, const std::string& sound)>
        choose_subtitles;
};

// The options that a load record replaces. Only the option table writes it.
extern load_record_t default_load;
