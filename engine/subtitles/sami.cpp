// SAMI: a kind of HTML in which every <SYNC Start=1500> ends the text before it and begins the next one.
#include <cctype>
#include <cstdlib>
#include <cstring>

#include "engine/base/text.h"
#include "engine/subtitles/markup.h"
#include "engine/subtitles/options.h"
#include "engine/subtitles/text_formats.h"

namespace {

// The number behind a word, in hundredths of a second. Both may be in quotes.
std::optional<double> milliseconds_behind(std::string_view text, std::string_view word) {
    size_t at = find_ignoring_case(text, word);
    if (at == text.npos) return {};
    at += word.size();
    if (at < text.size() && (text[at] == '"' || text[at] == '\'')) at++;
    const std::string digits(text.substr(at, 20));
    char* end = nullptr;
    const long long value = std::strtoll(digits.c_str(), &end, 10);
    return end == digits.c_str() ? std::nullopt : std::optional(double(value) / 10);
}

// The alignment that a block such as "{\an8}" or "{\a6}" asks for, counted as on a number pad. 0: none.
uint8_t alignment_of(std::string_view block) {
    static constexpr uint8_t pad[] = {0, 1, 2, 3, 7, 7, 8, 9, 7, 4, 5, 6};
    if (!block.starts_with("{\\a") || block.size() < 4 || !isdigit(static_cast<unsigned char>(block[3]))) return 0;
    size_t code = size_t(block[3] - '0');
    if (block.size() > 4 && isdigit(static_cast<unsigned char>(block[4])) && code == 1)
        code = 10 + size_t(block[4] - '0');
    return code < std::size(pad) ? pad[code] : 0;
}

class sami_entry {
  public:
    subtitle_t result;
    bool full = false;

    // White space means as little as in HTML.
    void add(std::string_view text) {
        for (const char c : text) {
            const bool blank = strchr(" \t\r\n", c);
            if (!blank || (!line_.empty() && line_.back() != ' ')) line_ += blank ? ' ' : c;
        }
    }
    void end_line() {
        // Such blanks stand for no text at all, often without their semicolon.
        line_ = replaced(replaced(line_, "&nbsp;", " "), "&nbsp", " ");
        decode_entities(line_);
        const std::string_view words = trimmed(line_);
        if (!words.empty() && !full) full = !add_line(result, words);
        line_.clear();
    }

  private:
    std::string line_;
};

// How long the last entry stays. The header says so, often in a comment.
void read_slack_time(subtitle_text& text, std::string_view header) {
    if (const auto slack = milliseconds_behind(header, "Slacktime:")) text.slack_time = *slack;
}

}  // namespace

std::optional<subtitle_t> read_sami(subtitle_text& text) {
    std::optional<double> start;
    sami_entry entry;
    entry.result.alignment = 2;
    while (!text.rest().empty()) {
        const std::string_view rest = text.rest();
        if (rest[0] == '{' && start && !keeps_text_tags) {
            const size_t end = std::min(rest.find('}'), rest.size() - 1);
            if (const uint8_t alignment = alignment_of(rest.substr(0, end))) entry.result.alignment = alignment;
            text.skip(end + 1);
            continue;
        }
        if (rest[0] != '<') {
            const size_t end = std::min(rest.find_first_of(keeps_text_tags ? "<" : "<{", 1), rest.size());
            if (start)
                entry.add(rest.substr(0, end));
            else
                read_slack_time(text, rest.substr(0, end));
            text.skip(end);
            continue;
        }
        const std::string_view tag = rest.substr(0, rest.find('>'));
        const std::optional<double> next = milliseconds_behind(tag, "Start=");
        if (next && start) {
            entry.end_line();
            // This tag begins the next entry, unless it has the same words in another language.
            if (!entry.result.text.empty() && *next != *start) {
                entry.result.start = subtitle_time(*start);
                entry.result.end = subtitle_time(*next - 1);
                return entry.result;
            }
        }
        if (next) start = next;
        if (!start) read_slack_time(text, tag);
        if (start && (starts_ignoring_case(tag, "<br") || starts_ignoring_case(tag, "<p"))) entry.end_line();
        text.skip(tag.size() + 1);
    }
    entry.end_line();
    if (!start || *start <= 0 || entry.result.text.empty()) return {};
    entry.result.start = subtitle_time(*start);
    entry.result.end = subtitle_time(*start + text.slack_time);
    return entry.result;
}
