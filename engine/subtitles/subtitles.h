// Subtitles: what the main loop, the demuxers and the screen use of them. Engine thread only, unless a line says
// otherwise.
#pragma once
#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/globals.h"

class cancel_token;
struct demux_packet_t;
struct demux_stream_t;
struct demuxer_t;
struct sh_sub_t;
class subtitle_track;

inline constexpr int SUB_MAX_TEXT = 12;  // lines of one entry
struct subtitle_t {
    uint32_t start = 0, end = 0;    // hundredths of a second, or frames
    std::vector<std::string> text;  // lines, in UTF-8
    uint8_t alignment = 0;          // 0 none, else 1-9 as on a number pad
    std::vector<double> endpts;     // of the lines that sub_add_text() has added, in seconds
};
// Adds the lines of a text, which stay until `endpts`. With `strip` its markup goes, else it becomes that of ASS.
void sub_add_text(subtitle_t& entry, std::string_view text, double endpts, bool strip);
// Removes the lines that have ended by then, all for MP_NOPTS_VALUE. False when there were none.
bool sub_clear_text(subtitle_t& entry, double pts);

struct sub_data_t {
    std::vector<subtitle_t> subtitles;  // in the order of their starts
    bool sub_uses_time = true;          // else frames
    double fps = 25;                    // of these frames
};

// One event that the screen shows.
struct ass_event_t {
    int64_t Start = 0, Duration = 0;  // milliseconds
    int ReadOrder = 0, Layer = 0, Style = 0, MarginL = 0, MarginR = 0, MarginV = 0;
    std::string Text;  // with its override tags, see ass_plain_text() in markup.h
    bool operator==(const ass_event_t&) const = default;
};
std::vector<ass_event_t> visible_subtitles();  // all that are visible now, in the order of their track; any thread
extern std::atomic<int> subtitles_shown;       // counts each one, text or picture, when it becomes visible

extern int ass_enabled;  // the filter "ass" is part of every video chain
extern float sub_fps;    // the user's, for files that count frames; 0: not given

void subtitles_init();  // start and end of the engine
void subtitles_uninit();

// One subtitle file, read and kept for a film's playing time.
struct external_subtitle {
    std::string path;
    std::shared_ptr<subtitle_track> track;
    std::shared_ptr<const sub_data_t> set;  // for the on-screen display without `ass_enabled`, and for dumps
};
// Reads one in any format, from anywhere. `encoding` is a charset name; empty: the text tells. Null when it can't,
// after a message unless `quiet`. `cancel` is as for open_stream(). Any thread.
std::shared_ptr<external_subtitle> load_subtitle_file(const std::string& path, double fps, const std::string& encoding,
                                                      std::shared_ptr<cancel_token> cancel = nullptr,
                                                      bool quiet = false);

// Which subtitles are on: those of a file, those of an embedded stream, or none. Times in files count from
// `file_start`.
void use_subtitles(std::shared_ptr<external_subtitle> file, sh_sub_t* stream, double file_start);
// A packet of a stream that isn't selected: when it is later, the present text is there at once.
void keep_subtitle(sh_sub_t& stream, const demux_packet_t& packet);
// Takes in what has been read of the selected stream. With each picture (each turn without video), and after a seek or
// a switch of subtitles with `reset`: then the screen is told again what it may have cleared.
void update_subtitles(double refpts, demux_stream_t* d_dvdsub, bool reset);
// Puts what is drawn into the picture of this time stamp on the on-screen display.
void update_osd_subtitles(demuxer_t& demuxer, double pts);
// The delay with which the entry so many steps away is shown now; `sub_delay` when there is none.
float step_sub(double pts, int movement, float sub_delay);

// Tells the screen what is visible at this time stamp, when that has changed. Returns when it may change next. Called
// by whoever keeps the clock, on any thread.
double show_subtitles(double pts);
