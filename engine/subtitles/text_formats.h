// The text formats of subtitle files: how each is recognised, and how one entry after the other is read from it.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "engine/subtitles/subtitles.h"

// The text of one file while it is read, and all that its reader remembers from one entry to the next.
class subtitle_text {
  public:
    explicit subtitle_text(std::string_view utf8);

    // The next line without its end. It stays valid until the next call. Null at the end of the text.
    const char* next_line();
    std::string_view rest() const { return rest_; }
    void skip(size_t length) { rest_.remove_prefix(std::min(length, rest_.size())); }

    uint32_t previous_end = 0;    // when the entry before the last one ends, because the last one says so; 0: as it is
    const char* error = nullptr;  // set by a reader: the file makes no sense

    const bool is_webvtt;  // else an empty line may stand inside an entry
    int max_comma = 10;    // SSA
    double mpsub_multiplier = 1, mpsub_position = 0;
    double jacosub_resolution = 30, jacosub_shift = 0;
    double slack_time = 20000;  // SAMI
    double fps = 0;             // named by the file; else 0

  private:
    std::string_view rest_;
    char line_end_;
    std::string line_;
};

struct text_format_t {
    const char* name;
    bool (*matches)(const char* line);
    bool uses_time;                                          // else its numbers are frames
    std::optional<subtitle_t> (*read)(subtitle_text& text);  // nothing at the end, or with `error` set
};
extern const text_format_t text_formats[];  // in the order in which a line is tried with them; ended by a null name

// For the readers. Times are hundredths of a second.
uint32_t subtitle_time(double value);  // as far as it fits
inline double hundredths(double h, double m, double s, double fraction) {
    return h * 360000 + m * 6000 + s * 100 + fraction;
}
bool add_line(subtitle_t& entry, std::string_view line);  // false, after a warning, when it is full

std::optional<subtitle_t> read_sami(subtitle_text& text);
std::optional<subtitle_t> read_jacosub(subtitle_text& text);
