/*
 * Recognises text subtitle formats and reads them entry by entry. Each row of the table at the end
 * pairs a test for one line with a reader, which takes lines from a subtitle_text until it has an
 * entry, and returns nothing when no more can be read. What must outlast an entry, such as a frame
 * rate, the running position of MPSub or the end of the entry before, is kept in the
 * subtitle_text, so one object has to serve for the whole text. Times are in hundredths of a
 * second, or in frames for the rows marked false.
 */
#include "engine/subtitles/text_formats.h"

#include <cmath>
#include <cstdio>
#include <cstring>

#include "engine/base/mp_msg.h"
#include "engine/base/text.h"
#include "engine/subtitles/markup.h"
#include "engine/subtitles/options.h"

// A text without any line feed is split at carriage returns instead.
subtitle_text::subtitle_text(std::string_view utf8)
    : is_webvtt(utf8.starts_with("WEBVTT")), rest_(utf8), line_end_(utf8.find('\n') == utf8.npos ? '\r' : '\n') {}

// The pointer is valid until the next call, which reuses the buffer. An empty line comes as "", so
// null means the end and nothing else.
const char* subtitle_text::next_line() {
    if (rest_.empty()) return nullptr;
    const size_t end = rest_.find(line_end_);
    line_ = rest_.substr(0, end);
    line_.resize(line_.find_last_not_of('\r') + 1);
    skip(end == rest_.npos ? rest_.size() : end + 1);
    return line_.c_str();
}

uint32_t subtitle_time(double value) {
    // Negative times and NaN become 0, and what is too large stops at the highest value. Fractions
    // are cut off, not rounded.
    return value > 0 ? uint32_t(std::min(value, 4294967295.0)) : 0;
}

bool add_line(subtitle_t& entry, std::string_view line) {
    if (entry.text.size() >= SUB_MAX_TEXT) {
        mp_msg(MSGT_SUBREADER, MSGL_WARN, "Too many lines in a subtitle\n");
        return false;
    }
    entry.text.emplace_back(line);
    return true;
}

namespace {

using entry = std::optional<subtitle_t>;

// What follows the fields of a format that ends in "%n". Null when they aren't all there.
template <class... Fields>
const char* scan(const char* line, const char* format, Fields*... fields) {
    // %n is stored only when everything before it has matched. The count that sscanf() returns
    // wouldn't show that a bracket or comma behind the last field is missing.
    int end = -1;
    std::sscanf(line, format, fields..., &end);
    return end < 0 ? nullptr : line + end;
}

// Digits behind a decimal point: "5" and "500" are the same.
double fraction(const char* digits) {
    // The result is in hundredths: "5" gives 50, "05" gives 5, "125" gives 12.5.
    double value = 0, unit = 10;
    for (; *digits >= '0' && *digits <= '9'; digits++, unit /= 10) value += (*digits - '0') * unit;
    return value;
}

void add_parts(subtitle_t& entry, std::string_view text) {
    while (!text.empty()) {
        const size_t end = text.find('|');
        // Empty parts take up no line, so "a||b" gives two.
        if (end != 0 && !add_line(entry, text.substr(0, end))) return;
        text.remove_prefix(end == text.npos ? text.size() : end + 1);
    }
}

subtitle_t make(double start, double end) {
    return {.start = subtitle_time(start), .end = subtitle_time(end)};
}

bool is_blank(const char* line) {
    return !line[strspn(line, " \t\r\n\v\f")];
}

// MicroDVD: {10}{20}Hello|World

bool is_microdvd(const char* line) {
    int n[2];
    return std::sscanf(line, "{%d}{%d}", &n[0], &n[1]) == 2 || std::sscanf(line, "{%d}{}", &n[0]) == 1;
}

entry read_microdvd(subtitle_text& text) {
    while (const char* line = text.next_line()) {
        long start, end = 0;
        // On {10}{20} this stops at the second number and gives null, then the next pattern reads
        // both. With {10}{} the end stays 0.
        const char* words = scan(line, "{%ld}{}%n", &start);
        if (!words) words = scan(line, "{%ld}{%ld}%n", &start, &end);
        if (!words || !*words) continue;
        double fps;
        // A rate rather than an entry: {1}{1}23.976 sets the frames per second of the text and
        // isn't shown.
        if (start <= 1 && end <= 1 && std::sscanf(words, "%lf", &fps) == 1 && fps > 5 && fps < 200) {
            text.fps = fps;
            continue;
        }
        subtitle_t result = make(double(start), double(end));
        add_line(result, subassconvert_microdvd(words));
        return result;
    }
    return {};
}

// MPL2: [10][25]Hello|World, in tenths of a second

bool is_mpl2(const char* line) {
    int n[2];
    return std::sscanf(line, "[%d][%d]", &n[0], &n[1]) == 2;
}

entry read_mpl2(subtitle_text& text) {
    while (const char* line = text.next_line()) {
        long start, end;
        const char* words = scan(line, "[%ld][%ld]%n", &start, &end);
        if (!words || !*words) continue;
        // Tenths to hundredths: [10][25] becomes 100 to 250.
        subtitle_t result = make(double(start) * 10, double(end) * 10);
        add_parts(result, words);
        // Each line with a slash is closed by itself: "/Hello" becomes {\i1}Hello{\i0}.
        for (std::string& part : result.text)  // a slash stands for italics
            if (part.starts_with('/')) part = "{\\i1}" + part.substr(1) + "{\\i0}";
        return result;
    }
    return {};
}

// SubRip's export to SubViewer: the times, and one line with all the text

struct span {
    int h1, m1, s1, f1, h2, m2, s2, f2;
};

bool read_subrip_times(const char* line, span& t) {
    return std::sscanf(line, "%d:%d:%d.%d,%d:%d:%d.%d", &t.h1, &t.m1, &t.s1, &t.f1, &t.h2, &t.m2, &t.s2, &t.f2) == 8;
}

bool is_subrip(const char* line) {
    span t;
    return read_subrip_times(line, t);
}

entry read_subrip(subtitle_text& text) {
    while (const char* line = text.next_line()) {
        span t;
        if (!read_subrip_times(line, t)) continue;
        // This reuses the line's buffer, so the times must have been taken out before.
        const char* words = text.next_line();
        if (!words) return {};
        subtitle_t result = make(hundredths(t.h1, t.m1, t.s1, t.f1), hundredths(t.h2, t.m2, t.s2, t.f2));
        add_parts(result, replaced(words, "[br]", "|"));
        return result;
    }
    return {};
}

// SubRip itself: 00:00:01,500 --> 00:00:03,250, then lines up to an empty one

// Milliseconds and even hours may be missing.
std::optional<double> subviewer_time(const char* text) {
    int h, m, s, f = 0;
    // Up to seven separators may stand before the fraction, which is taken as milliseconds: 500
    // gives 50 hundredths.
    if (std::sscanf(text, "%d:%d:%d%*7[,.:]%d", &h, &m, &s, &f) >= 3) return hundredths(h, m, s, f / 10);
    // For 00:01,500 the pattern above finds only two fields; this one gives 150.
    if (std::sscanf(text, "%d:%d%*7[,.]%d", &m, &s, &f) >= 2) return hundredths(0, m, s, f / 10);
    return {};
}

std::optional<subtitle_t> read_subviewer_times(const char* line) {
    const char* arrow = strstr(line, "-->");
    const std::optional<double> start = arrow ? subviewer_time(line) : std::nullopt;
    const std::optional<double> end = start ? subviewer_time(arrow + 3) : std::nullopt;
    return end ? std::optional(make(*start, *end)) : std::nullopt;
}

bool is_subviewer(const char* line) {
    return read_subviewer_times(line).has_value();
}

// Some files lack the empty line between two entries, others have some inside an entry. What stands behind one, right
// before times, counts the entries, however it is written.
bool is_at_subviewer(const subtitle_text& text, bool behind_blank) {
    if (text.rest().empty()) return false;
    if (behind_blank && text.is_webvtt) return true;
    // A copy looks ahead, so the caller's position doesn't move.
    subtitle_text ahead = text;
    const char* line = ahead.next_line();
    const bool is_number = isdigit(static_cast<unsigned char>(*line)) && is_blank(line + strspn(line, "0123456789"));
    if (is_subviewer(line)) return true;
    // Words right behind words are text. A number might be the count of the next entry, so the
    // line behind it decides.
    if (!behind_blank && !is_number) return false;
    line = ahead.next_line();
    // An arrow there means a new entry. At the end of the text a lone number behind an empty line
    // is a left-over count, not words.
    return line ? strstr(line, "-->") != nullptr : behind_blank && is_number;
}

entry read_subviewer(subtitle_text& text) {
    while (const char* line = text.next_line()) {
        entry result = read_subviewer_times(line);
        if (!result) continue;
        std::string all;
        bool room = true, behind_blank = false;
        while (!is_at_subviewer(text, behind_blank) && (line = text.next_line())) {
            // Empty lines between the times and the first words don't count as the end of an
            // entry.
            behind_blank = is_blank(line) && !all.empty();
            if (is_blank(line)) continue;
            // Once a line doesn't fit, the later ones are dropped too, but still read, so that the
            // next entry is found at its times.
            room = room && all.size() + strlen(line) + 1 <= longest_subtitle;
            if (room) all.append(all.empty() ? "" : "\n").append(line);
        }
        if (all.empty()) continue;
        add_line(*result, subassconvert_subrip(all));
        return result;
    }
    return {};
}

// SubViewer 2.0: {T 00:00:01:50, lines, and a "}"

bool is_subviewer2(const char* line) {
    int n[4];
    return std::sscanf(line, "{T %d:%d:%d:%d", &n[0], &n[1], &n[2], &n[3]) == 4;
}

entry read_subviewer2(subtitle_text& text) {
    while (const char* line = text.next_line()) {
        int h, m, s;
        const char* rest = scan(line, "{T %d:%d:%d:%n", &h, &m, &s);
        if (!rest || !isdigit(static_cast<unsigned char>(*rest))) continue;
        // A time of 00:00:01:50 gives 100 + 50 = 150. The format has no end, so that stays 0.
        subtitle_t result = make(hundredths(h, m, s, fraction(rest)), 0);
        bool room = true;
        while ((line = text.next_line()) && *line && *line != '}') room = room && add_line(result, line);
        if (!result.text.empty()) return result;
    }
    return {};
}

bool is_sami(const char* line) {
    return find_ignoring_case(line, "<SAMI>") != std::string_view::npos;
}

bool is_jacosub(const char* line) {
    int n[8];
    return std::sscanf(line, "%d:%d:%d.%d %d:%d:%d.%d", &n[0], &n[1], &n[2], &n[3], &n[4], &n[5], &n[6], &n[7]) == 8 ||
           std::sscanf(line, "@%d @%d", &n[0], &n[1]) == 2;
}

// VPlayer: 00:00:12:Hello|World

bool is_vplayer(const char* line) {
    int n[3];
    return std::sscanf(line, "%d:%d:%d:", &n[0], &n[1], &n[2]) == 3;
}

entry read_vplayer(subtitle_text& text) {
    while (const char* line = text.next_line()) {
        int h, m, s;
        char separator;
        const char* words = scan(line, "%d:%d:%d%c%n", &h, &m, &s, &separator);
        if (!words || *words == '|') continue;
        subtitle_t result = make(hundredths(h, m, s, 0), 0);
        add_parts(result, words);
        // An entry at 0 is passed over, which also keeps the subtraction below from wrapping
        // round.
        if (!result.start) continue;
        // Without words it marks where the entry before ends: 00:00:12 gives 1199.
        if (result.text.empty()) text.previous_end = result.start - 1;
        return result;
    }
    return {};
}

// RealText: <Time begin="00:00:01.5" end="3"/><clear/>Hello

bool is_rt(const char* line) {
    return starts_ignoring_case(line, "<window");
}

// Seconds, minutes and seconds, or all three, each with or without a fraction. Nothing when it isn't there.
std::optional<double> rt_time(const char* line, const char* attribute) {
    const size_t place = find_ignoring_case(line, attribute);
    if (place == std::string_view::npos) return {};
    const char* at = line + place + strlen(attribute);
    double units[3] = {};
    int count = 0, length = 0;
    for (int value; count < 3 && std::sscanf(at, "%d%n", &value, &length) == 1; count++) {
        units[count] = value;
        at += length;
        if (*at != ':') {
            count++;
            break;
        }
        at++;
    }
    if (!count) return {};
    double seconds = 0;
    // Each further number makes the ones before it 60 times as large: "1:30.5" gives 1 * 60 + 30 =
    // 90 seconds, then 9000 + 50 hundredths.
    for (int i = 0; i < count; i++) seconds = seconds * 60 + units[i];
    return seconds * 100 + (*at == '.' ? fraction(at + 1) : 0);
}

entry read_rt(subtitle_text& text) {
    while (const char* line = text.next_line()) {
        const std::string_view all = line;
        const size_t tag = find_ignoring_case(all, "<time "), clear = find_ignoring_case(all, "<clear/>");
        // Both tags must be there, in this order, with something behind the second, which is 8
        // characters long.
        if (tag == all.npos || clear == all.npos || clear < tag || clear + 8 == all.size()) continue;
        // Only the first tag is searched, so words of the subtitle can't pass for its times.
        const std::string times(all.substr(tag, clear - tag));
        const std::optional<double> start = rt_time(times.c_str(), "begin=\""), end = rt_time(times.c_str(), "end=\"");
        if (!start) continue;
        subtitle_t result = make(*start, end.value_or(0) > 0 ? *end : *start + 200);
        add_parts(result, all.substr(clear + 8));
        for (std::string& part : result.text) part = subassconvert_subrip(part);
        return result;
    }
    return {};
}

// SSA without the headers that the renderer's library needs: only the dialogue

bool is_ssa(const char* line) {
    return strncmp(line, "Dialogue: ", 10) == 0;
}

// The text stands behind a number of commas that depends on the version. A comma with a blank behind it is text.
const char* ssa_words(const char* fields, int& max_comma) {
    const char* comma = strchr(fields, ',');
    if (!comma) return nullptr;
    int count = 4;
    for (; count < max_comma; count++) {
        const char* next = strchr(comma + 1, ',');
        // The text begins no later than here, and `max_comma` keeps that for the entries to come:
        // after "Hello, you" has shown the place, a later "Hello,you" isn't cut at its comma.
        if (next && next[1] == ' ') max_comma = count;
        if (!next || next[1] == ' ') break;
        comma = next;
    }
    // One more comma directly behind ends an empty field and isn't text.
    return comma[1] == ',' ? comma + 2 : comma + 1;
}

// Removes the override tags.
std::string sub_pp_ssa(std::string_view line) {
    std::string result;
    while (!line.empty()) {
        // A tag without its closing brace is kept as text, character by character; so is a brace
        // without a backslash.
        const size_t end = line.starts_with("{\\") ? line.find('}') : line.npos;
        if (end == line.npos) result += line[0];
        line.remove_prefix(end == line.npos ? 1 : end + 1);
    }
    return result;
}

entry read_ssa(subtitle_text& text) {
    while (const char* line = text.next_line()) {
        int marked;
        span t;
        const char* fields = nullptr;
        for (const char* format :
             {"Dialogue: Marked=%d,%d:%d:%d.%d,%d:%d:%d.%d%n", "Dialogue: %d,%d:%d:%d.%d,%d:%d:%d.%d%n"})
            if (!fields) fields = scan(line, format, &marked, &t.h1, &t.m1, &t.s1, &t.f1, &t.h2, &t.m2, &t.s2, &t.f2);
        const char* words = fields ? ssa_words(fields, text.max_comma) : nullptr;
        if (!words) continue;
        subtitle_t result = make(hundredths(t.h1, t.m1, t.s1, t.f1), hundredths(t.h2, t.m2, t.s2, t.f2));
        std::string_view rest = words;
        // An entry is split at one kind of break only; the small letter goes first when both
        // occur.
        const std::string_view separator = rest.find("\\n") == rest.npos ? "\\N" : "\\n";
        while (true) {
            const size_t end = rest.find(separator);
            const std::string_view part = rest.substr(0, end);
            if (!add_line(result, keeps_text_tags ? std::string(part) : sub_pp_ssa(part)) || end == rest.npos) break;
            rest.remove_prefix(end + 2);
        }
        return result;
    }
    return {};
}

// Phoenix Japanimation Society: 10,25,"Hello", in tenths of a second

bool is_pjs(const char* line) {
    int n[2];
    char c;
    return std::sscanf(line, "%d,%d,\"%c", &n[0], &n[1], &c) == 3;
}

entry read_pjs(subtitle_text& text) {
    const char* line = text.next_line();
    while (line && is_blank(line)) line = text.next_line();
    if (!line) return {};
    long start, end;
    const char* words = scan(line, "%ld,%ld,%n", &start, &end);
    // A bad line isn't skipped here: reading ends, with the reason in `error`.
    if (!words || *words != '"') {
        text.error = words ? "a text without quotes" : "an entry without times";
        return {};
    }
    subtitle_t result = make(double(start) * 10, double(end) * 10);
    add_line(result, std::string_view(words + 1, strcspn(words + 1, "\"")));
    return result;
}

// MPSub: pauses and durations instead of times

bool is_mpsub_time(const char* line) {
    return strncmp(line, "FORMAT=TIME", 11) == 0;
}

bool is_mpsub_frames(const char* line) {
    int fps;
    return std::sscanf(line, "FORMAT=%d", &fps) == 1;
}

entry read_mpsub(subtitle_text& text) {
    while (const char* line = text.next_line()) {
        float fps, pause, duration;
        if (std::sscanf(line, "FORMAT=%f", &fps) == 1) text.fps = fps;
        // sscanf() takes "nan" and "inf" as numbers too, and one of them would spoil the running
        // position for the rest of the text.
        if (std::sscanf(line, "%f %f", &pause, &duration) != 2 || !std::isfinite(pause) || !std::isfinite(duration))
            continue;
        // The pause counts from the end of the entry before. At a multiplier of 100, "1.5 2" gives
        // 150 to 350, and "1 2" behind it 450 to 650.
        const double start = text.mpsub_position + double(pause) * text.mpsub_multiplier;
        text.mpsub_position = start + double(duration) * text.mpsub_multiplier;
        // A pause of 0.7 is a little less as a float, and would be cut to 69 without the addition.
        subtitle_t result =
            make(start + 1e-4, text.mpsub_position + 1e-4);  // tenths and the like have no exact binary form
        bool room = true;
        while ((line = text.next_line()) && !is_blank(line))
            room = room && add_line(result, line + strspn(line, " \t"));
        // An entry without words isn't returned, but its time has passed in `mpsub_position`.
        if (!result.text.empty()) return result;
    }
    return {};
}

entry read_mpsub_time(subtitle_text& text) {
    text.mpsub_multiplier = 100;
    return read_mpsub(text);
}

// In the last two formats an entry lasts until the next one starts. One without text only ends the one before.

void end_previous(subtitle_text& text, uint32_t start) {
    // The entry before ends one unit earlier: 120 gives 119. At 0 the subtraction would wrap round
    // to the highest value.
    text.previous_end = start ? start - 1 : 0;
}

// AQTitle: -->> 120, then two lines

bool is_aqt(const char* line) {
    return strstr(line, "-->>");
}

entry read_aqt(subtitle_text& text) {
    while (const char* line = text.next_line()) {
        long frame;
        const char* at = strstr(line, "-->>");
        if (!at || std::sscanf(at, "-->> %ld", &frame) != 1) continue;
        // The end isn't known yet; the start of the next entry tells it, by end_previous().
        subtitle_t result = make(double(frame), double(frame));
        end_previous(text, result.start);
        // A mark that comes early is left unread for the next call.
        for (int i = 0; i < 2 && !text.rest().starts_with("-->>"); i++)
            if ((line = text.next_line())) add_parts(result, line);
        return result;
    }
    return {};
}

// SubRip 0.9: [00:00:01], then one line

bool is_subrip09(const char* line) {
    int n[3];
    return std::sscanf(line, "[%d:%d:%d]", &n[0], &n[1], &n[2]) == 3;
}

entry read_subrip09(subtitle_text& text) {
    while (const char* line = text.next_line()) {
        int h, m, s;
        if (std::sscanf(line, "[%d:%d:%d]", &h, &m, &s) != 3) continue;
        subtitle_t result = make(hundredths(h, m, s, 0), 0);
        end_previous(text, result.start);
        if ((line = text.next_line())) add_parts(result, line);
        return result;
    }
    return {};
}

}  // namespace

// The tests overlap: a line with the times of subrip, subviewer or jacosub can also pass
// is_vplayer(), which asks for no more than three numbers with colons between them. So vplayer has
// to stay behind these for a search from the top. The empty row marks the end.
const text_format_t text_formats[] = {
    {"microdvd", is_microdvd, false, read_microdvd},
    {"mpl2", is_mpl2, true, read_mpl2},
    {"subrip", is_subrip, true, read_subrip},
    {"subviewer", is_subviewer, true, read_subviewer},
    {"subviewer 2.0", is_subviewer2, true, read_subviewer2},
    {"sami", is_sami, true, read_sami},
    {"jacosub", is_jacosub, true, read_jacosub},
    {"vplayer", is_vplayer, true, read_vplayer},
    {"rt", is_rt, true, read_rt},
    {"ssa", is_ssa, true, read_ssa},
    {"pjs", is_pjs, true, read_pjs},
    {"mpsub", is_mpsub_frames, false, read_mpsub},
    {"mpsub", is_mpsub_time, true, read_mpsub_time},
    {"aqt", is_aqt, false, read_aqt},
    {"subrip 0.9", is_subrip09, true, read_subrip09},
    {},
};
