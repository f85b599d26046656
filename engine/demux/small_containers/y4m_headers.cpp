/*
 * Reads the stream a line at a time and tells the line before a picture from a stream header, of
 * which it knows two forms. A header's words fill a y4m_stream_info_t, whose defaults stand where
 * a word is absent. Parsing goes on after a faulty tag, and is_playable then decides whether
 * enough was understood. After a "FRAME" line the stream stands at the picture itself, so the
 * caller must move on by frame_length() bytes before it asks for the next line.
 */
#include "engine/demux/small_containers/y4m_headers.h"

#include <algorithm>
#include <sstream>

#include "engine/base/mp_msg.h"
#include "engine/demux/small_containers/simple_tracks.h"

namespace {

// Stops binary data from being gathered without end. The newline has to come within these 256, so
// a line of 255 letters is the longest that passes.
constexpr size_t LONGEST_LINE = 256;
constexpr double old_rates[] = {25, 23.976, 24, 25, 29.97, 30, 50, 59.94, 60};

y4m_result read_line(stream_t* stream, std::string& line) {
    while (line.size() < LONGEST_LINE) {
        const int letter = stream_read_char(stream);
        if (letter == '\n') return y4m_result::ok;
        // An end before the first letter is a proper one; an end inside a line is not.
        if (letter < 0) return line.empty() ? y4m_result::end_of_file : y4m_result::cut_short;
        line += char(letter);
    }
    return y4m_result::bad_header;
}

// "0:0" stands for unknown, and leaves `ratio` as it is.
y4m_result y4m_parse_ratio(double& ratio, const std::string& text) {
    // The -1 shows a missing number: "30" fails for want of a colon and "30:" for its second part,
    // while "30000:1001" gives 29.97. "30:0" is refused because it would divide by zero.
    int above = -1, below = -1;
    char colon = 0;
    std::istringstream(text) >> above >> colon >> below;
    if (colon != ':' || above < 0 || below < 0 || (above && !below)) return y4m_result::out_of_range;
    if (above) ratio = double(above) / below;
    return y4m_result::ok;
}

y4m_result y4m_parse_stream_tags(std::istream& words, y4m_stream_info_t& info) {
    y4m_result result = y4m_result::ok;
    for (std::string word; words >> word;) {
        const std::string value = word.substr(1);
        switch (word[0]) {
            case 'W':
            case 'H':
                std::istringstream(value) >> (word[0] == 'W' ? info.width : info.height);
                break;
            case 'F':
            case 'A':
                // Relies on the order of y4m_result: ok is the least, so a good ratio doesn't hide
                // an earlier fault, and unknown_tag outlasts out_of_range.
                result = std::max(result, y4m_parse_ratio(word[0] == 'F' ? info.fps : info.sample_aspect, value));
                break;
            case 'C':
                // These names differ in where the colour samples lie, not in the layout of the
                // planes.
                info.is_420 = value == "420" || value == "420jpeg" || value == "420mpeg2" || value == "420paldv";
                if (!info.is_420) result = y4m_result::unknown_tag;
                break;
            case 'X':
                info.has_full_range |= value == "COLORRANGE=FULL";
                break;
            case 'I':
                if (value == "t" || value == "b")
                    info.field_order = value == "t" ? first_field::top : first_field::bottom;
                break;
            default:
                mp_msg(MSGT_DEMUX, MSGL_WARN, "Unknown stream tag encountered:  '%s'\n", word.c_str());
        }
    }
    return result;
}

y4m_result parse_stream_header(const std::string& line, y4m_stream_info_t& info) {
    std::istringstream words(line);
    std::string magic;
    words >> magic;
    y4m_result result = y4m_result::ok;
    if (magic == "YUV4MPEG2") {
        result = y4m_parse_stream_tags(words, info);
    } else if (magic == "YUV4MPEG") {
        unsigned code = 0;
        // The third number is an index: "352 288 4" gives 29.97, and a missing or unlisted code
        // gives 25.
        words >> info.width >> info.height >> code;
        info.fps = old_rates[code < std::size(old_rates) ? code : 0];
    } else {
        return y4m_result::bad_magic;
    }
    // Faultless tags can still lack a size, which becomes bad_header; an earlier fault keeps its
    // own name.
    return result == y4m_result::ok && !info.is_playable() ? y4m_result::bad_header : result;
}

}  // namespace

const char* y4m_strerr(y4m_result result) {
    constexpr const char* texts[] = {"no error",
                                     "parameter out of range",
                                     "stream ended unexpectedly (failed read/write)",
                                     "bad stream or frame header",
                                     "unknown header tag",
                                     "bad header magic",
                                     "end-of-file"};
    // The texts follow the order of y4m_result; new_stream has none and gets the last answer.
    return size_t(result) < std::size(texts) ? texts[size_t(result)] : "unknown error code";
}

bool y4m_stream_info_t::is_playable() const {
    return is_420 && std::min(width, height) > 0 && std::max(width, height) <= MAX_PICTURE_SIDE;
}

y4m_result y4m_read_stream_header(stream_t* stream, y4m_stream_info_t& info) {
    std::string line;
    const y4m_result result = read_line(stream, line);
    return result == y4m_result::ok ? parse_stream_header(line, info) : result;
}

y4m_result y4m_read_frame_header(stream_t* stream, y4m_stream_info_t& joined) {
    std::string line;
    y4m_result result = read_line(stream, line);
    if (result != y4m_result::ok || line.starts_with("FRAME")) return result;
    // Cleared first, so that nothing of an earlier joined header shows through.
    result = parse_stream_header(line, joined = {});
    // A usable size outweighs a fault in another tag. Without one, `result` is a fault and not ok.
    return joined.is_playable() ? y4m_result::new_stream : result;
}
