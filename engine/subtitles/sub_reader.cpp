/*
 * Turns the bytes of a subtitle file into a sorted list of timed entries, in two steps.
 * subtitle_file_text() settles the charset and gives UTF-8, which sub_read_file() expects. That
 * finds the format by the first lines, reads the entries, sorts them and then mends their times,
 * which relies on the sorting. Times are hundredths of a second or frames, as the format has it,
 * and the set says which.
 */
#include "engine/subtitles/sub_reader.h"

#include <iconv.h>

#include <algorithm>
#include <utility>

#include "engine/base/mp_msg.h"
#include "engine/base/text.h"
#include "engine/subtitles/options.h"
#include "engine/subtitles/text_formats.h"
#include "platform/text/charset.h"

namespace {

constexpr int detection_lines = 100;
constexpr uint32_t longest = 600;       // hundredths of a second that an entry without an end stays
constexpr uint32_t short_overlap = 20;  // one that two entries share

bool names_utf8(const std::string& name) {
    for (const std::string_view end : {".utf-8", ".utf8", ".utf"})
        if (name.size() > end.size() &&
            equals_ignoring_case(std::string_view(name).substr(name.size() - end.size()), end))
            return true;
    return false;
}

std::string subcp_recode(const std::string& bytes, const std::string& charset) {
    // With an unknown charset the bytes go on as they are, so that the file may still be read.
    if (!is_known_charset(charset)) {
        mp_msg(MSGT_SUBREADER, MSGL_ERR, "SUB: error opening iconv descriptor.\n");
        return bytes;
    }
    mp_msg(MSGT_SUBREADER, MSGL_V, "SUB: opened iconv descriptor.\n");
    std::string text = convert_text(bytes, charset, "UTF-8");
    mp_msg(MSGT_SUBREADER, MSGL_V, "SUB: closed iconv descriptor.\n");
    return text;
}

const text_format_t* find_format(std::string_view text) {
    subtitle_text lines(text);
    for (int i = 0; i < detection_lines; i++) {
        const char* line = lines.next_line();
        if (!line) return nullptr;
        // The earliest line that fits decides, and for one line the order of the table. The table
        // ends with an entry that has no name.
        for (const text_format_t* format = text_formats; format->name; format++)
            if (format->matches(line)) return format;
    }
    return nullptr;
}

std::vector<subtitle_t> read_entries(const text_format_t& format, subtitle_text& text) {
    std::vector<subtitle_t> entries;
    bool lasts = false;  // does the last one, until the next one says otherwise?
    while (std::optional<subtitle_t> entry = format.read(text)) {
        // The format's reader may leave here when the entry before ended; 0 means that it said
        // nothing. Taking the value out makes it count once. If an empty entry ends A at 500, A is
        // closed, and a later 700 doesn't touch it.
        if (const uint32_t end = std::exchange(text.previous_end, 0); end && lasts) entries.back().end = end;
        lasts = !entry->text.empty();
        if (lasts) entries.push_back(std::move(*entry));
    }
    const auto by_start = [](const subtitle_t& a, const subtitle_t& b) { return a.start < b.start; };
    // Only now, because the loop needs the last entry read at the back. Entries with the same
    // start keep their order.
    std::stable_sort(entries.begin(), entries.end(), by_start);
    return entries;
}

// Gives an end to entries without one and, unless they may overlap, lets each end before the next one begins. `second`
// is the unit of their times.
void adjust_subs_time(std::vector<subtitle_t>& entries, double second, bool may_overlap) {
    // For times, `second` is 100 and these are 600 and 20. At 25 frames per second they are 150
    // and 5.
    const auto most = uint32_t(longest * second / 100), window = uint32_t(short_overlap * second / 100);
    int adjusted = 0;
    size_t next = 0;
    for (size_t i = 0; i < entries.size(); i++) {
        subtitle_t& entry = entries[i];
        const subtitle_t before = entry;
        // The smaller of the two keeps a start near the greatest number from wrapping round.
        if (entry.end <= entry.start) entry.end = entry.start + std::min(most, UINT32_MAX - entry.start);
        // Entries with the same start are meant to be seen together.
        while (next < entries.size() && entries[next].start <= entry.start) next++;
        if (!may_overlap && next < entries.size()) {
            uint32_t following = entries[next].start;
            if (entry.end > following && entry.end - following <= window) {
                // A small overlap is shared: if one ends at 110 and the next begins at 100, the
                // first now ends at 104 and the next begins at 105. All entries with that same
                // start move together.
                const uint32_t delta = entry.end - following, half = delta / 2;
                entry.end -= half + 1;
                for (size_t k = next; k < entries.size() && entries[k].start == following; k++)
                    entries[k].start += delta - half;
                following += delta - half;
            }
            // A larger overlap is simply cut off. `following` is greater than this entry's start,
            // so it is at least 1 and the subtraction can't wrap.
            entry.end = std::min(entry.end, following - 1);
        }
        adjusted += entry.end != before.end;
    }
    if (adjusted) mp_msg(MSGT_SUBREADER, MSGL_V, "SUB: Adjusted %d subtitle(s).\n", adjusted);
}

void scale_times(std::vector<subtitle_t>& entries, double factor) {
    for (subtitle_t& entry : entries) {
        entry.start = subtitle_time(entry.start * factor);
        entry.end = subtitle_time(entry.end * factor);
    }
}

}  // namespace

bool is_known_charset(const std::string& name) {
    // Opened only to ask whether iconv knows the name, and closed at once.
    const iconv_t converter = iconv_open("UTF-8", name.c_str());
    if (converter == iconv_t(-1)) return false;
    iconv_close(converter);
    return true;
}

std::string subtitle_file_text(const std::string& bytes, const std::string& name, const std::string& encoding) {
    std::string charset = statedCharset(bytes);
    // What the bytes state themselves comes first, then the file's name, then the caller's
    // encoding. Guessing is the last resort.
    if (charset.empty())
        charset = names_utf8(name) ? "UTF-8" : encoding.empty() ? guessCharset(bytes).charset : encoding;
    std::string text = equals_ignoring_case(charset, "UTF-8") ? bytes : subcp_recode(bytes, charset);
    if (text.starts_with("\uFEFF")) text.erase(0, 3);  // the mark that Unicode texts may start with
    return text;
}

std::shared_ptr<sub_data_t> sub_read_file(const std::string& text, double fps) {
    const text_format_t* format = find_format(text);
    if (!format) {
        mp_msg(MSGT_SUBREADER, MSGL_WARN, "SUB: Could not determine file format\n");
        return nullptr;
    }
    mp_msg(MSGT_SUBREADER, MSGL_V, "SUB: Detected subtitle file format: %s\n", format->name);
    // A new reader, because find_format() has used up lines of its own, and the entries must be
    // read from the top.
    subtitle_text reader(text);
    std::vector<subtitle_t> entries = read_entries(*format, reader);
    // Damage refuses the whole file, including the entries read before it.
    if (reader.error) {
        mp_msg(MSGT_SUBREADER, MSGL_ERR, "SUB: This file of the format %s is damaged: there is %s.\n", format->name,
               reader.error);
        return nullptr;
    }
    mp_msg(MSGT_SUBREADER, MSGL_V, "SUB: Read %zu subtitles, 0 bad line(s).\n", entries.size());
    if (entries.empty()) return nullptr;

    auto set = std::make_shared<sub_data_t>();
    set->sub_uses_time = format->uses_time;
    // The first rate above zero wins: the user's option, the file's own, the film's, then 25.
    for (const double known : {double(sub_fps), reader.fps, fps, 25.})
        if (known > 0) {
            set->fps = known;
            break;
        }
    const bool has_places = format->read == read_jacosub || format->name == std::string_view("ssa");
    // The value 2 stacks overlapping entries in any format, other values but 0 only in those that
    // have places.
    const bool stacked = suboverlap_enabled == 2 || (suboverlap_enabled && has_places);
    adjust_subs_time(entries, set->sub_uses_time ? 100 : set->fps, stacked);
    // Only times are stretched: with a `sub_fps` of 24 and a film at 25, 1000 becomes 960. Frames
    // follow from the rate in the set instead.
    if (set->sub_uses_time && sub_fps > 0 && fps > 0) scale_times(entries, double(sub_fps) / fps);
    set->subtitles = stacked ? merge_overlapping(std::move(entries)) : std::move(entries);
    return set;
}
