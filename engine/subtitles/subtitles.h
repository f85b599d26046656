// Subtitles: what the main loop, the demuxers and the screen use of them.
#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "engine/control/globals.h"

struct ass_library;
struct ass_track;
struct demux_stream_t;
struct demuxer_t;
struct sh_sub_t;
struct sh_video_t;
struct stream_t;

inline constexpr int SUB_MAX_TEXT = 12;
struct subtitle_t {
    int lines = 0;
    unsigned long start = 0, end = 0;  // hundredths of a second, or frames
    std::string text[SUB_MAX_TEXT];
    double endpts[SUB_MAX_TEXT] = {};
    uint8_t alignment = 0;  // 0 none, else 1-9 as on a number pad
};
struct sub_data_t {
    std::vector<subtitle_t> subtitles;
    std::string filename;
    bool sub_uses_time = true;
    int sub_errors = 0;
};

// The visible subtitle event that the screen draws. Written by the engine thread before updateSubtitle(); read it with
// visible_subtitles() from any other thread.
struct ass_event_t {
    int64_t Start = 0, Duration = 0;  // milliseconds
    int ReadOrder = 0, Layer = 0, Style = 0, MarginL = 0, MarginR = 0, MarginV = 0;
    char Text[2048] = {};
};
extern ass_event_t ass_event;
std::vector<ass_event_t> visible_subtitles();  // a copy of all that are visible now, in drawing order

extern int ass_enabled;
extern ass_library* ass_library_handle;
extern ass_track* current_ass_track;
extern std::shared_ptr<sub_data_t> subdata;  // the selected text subtitle file
extern float sub_fps;                        // the user's; 0 not given
extern std::string sub_cp;
extern int sub_visibility;

// Start and end of the engine.
void subtitles_init();
void subtitles_uninit();
// One subtitle file, read and kept for a file's playing time.
struct external_subtitle {
    std::string path;
    std::shared_ptr<sub_data_t> text;
    ass_track* track = nullptr;  // owned
    ~external_subtitle();
};
// Reads one in any format. `encoding` is a charset name, empty for the option's. Null, after a message, when it can't.
std::shared_ptr<external_subtitle> load_subtitle_file(const std::string& path, float fps, const std::string& encoding);

// A track for an embedded stream, from its codec data when it is ASS, else the default one.
ass_track* ass_default_track(ass_library* library);
ass_track* new_ass_track_for(const sh_sub_t& sh);

// Each frame, after a seek and after a switch of subtitles (reset).
void update_subtitles(sh_video_t* sh_video, double refpts, demux_stream_t* d_dvdsub, bool reset);
void step_sub(sub_data_t* set, float pts, int movement);
