// JACOsub: "@50 @100 D Hello", with directives for the place of a text and codes for its look.
#include <cstdio>
#include <cstring>

#include "engine/base/text.h"
#include "engine/subtitles/text_formats.h"

namespace {

// Lines that start with "#" set the units and the shift of all that follow.
void read_setting(subtitle_text& text, const char* line) {
    // Finds where the value begins: behind "#S" or "#T", or behind the long name when a third
    // letter follows. The length of the line bounds this, so that a shortened name doesn't lead
    // past its end.
    const auto value = [&](size_t long_name) {
        return line + (isalpha(line[2]) ? std::min(strlen(line), long_name) : 2);
    };
    if (line[1] == 's' || line[1] == 'S') {
        const char* at = value(6);
        at += strspn(at, " \t");
        // The sign is read on its own because "-0:30.0" would lose it: the first number there is
        // 0. It then holds for the whole sum.
        const double sign = *at == '-' ? -1 : 1;
        if (*at == '-' || *at == '+') at++;
        int h = 0, m = 0, s = 0, f = 0;
        // Goes from the longest form to the shortest. A failed attempt leaves what it had read,
        // hence the zeroes: "1:30.5" first puts 1 into h and 30 into m, then gives m = 1, s = 30,
        // f = 5. At a resolution of 30 that is 90 * 30 + 5 = 2705 units.
        if (std::sscanf(at, "%d:%d:%d.%d", &h, &m, &s, &f) != 4) {
            h = 0;
            if (std::sscanf(at, "%d:%d.%d", &m, &s, &f) != 3) {
                m = 0;
                if (std::sscanf(at, "%d.%d", &s, &f) != 2) return;
            }
        }
        text.jacosub_shift = sign * ((h * 3600. + m * 60. + s) * text.jacosub_resolution + f);
    } else if (line[1] == 't' || line[1] == 'T') {
        unsigned resolution = 0;
        // Zero is refused, as read_times() divides by the resolution.
        if (std::sscanf(value(8), "%u", &resolution) == 1 && resolution) text.jacosub_resolution = resolution;
    }
}

// The words behind the times, when this line is an entry.
const char* read_times(const subtitle_text& text, const char* line, subtitle_t& entry) {
    unsigned h1, m1, s1, f1, h2, m2, s2, f2;
    int end = -1;
    const double r = text.jacosub_resolution;
    // Turns units into hundredths of a second: 50 units at a resolution of 25, without a shift,
    // are 50 * 100 / 25 = 200.
    const auto time = [&](double units) { return subtitle_time((text.jacosub_shift + units) * 100 / r); };
    // The %n is reached when all eight numbers have matched. Otherwise `end` stays -1 and the form
    // with "@" gets its turn.
    std::sscanf(line, "%u:%u:%u.%u %u:%u:%u.%u %n", &h1, &m1, &s1, &f1, &h2, &m2, &s2, &f2, &end);
    if (end >= 0) {
        entry.start = time(f1 + r * (h1 * 3600. + m1 * 60. + s1));
        entry.end = time(f2 + r * (h2 * 3600. + m2 * 60. + s2));
        return line + end;
    }
    std::sscanf(line, "@%u @%u %n", &f1, &f2, &end);
    if (end < 0) return nullptr;
    entry.start = time(f1);
    entry.end = time(f2);
    return line + end;
}

// "{...}", with others inside it. Its text may go on in the next lines.
void skip_comment(std::string_view& words) {
    // The "}" that brings the depth back to 0 ends the comment; one that isn't closed takes the
    // rest of the words. A space behind it goes too, so that "a {x} b" becomes "a b" with a single
    // space.
    int depth = 0;
    while (!words.empty()) {
        depth += words[0] == '{' ? 1 : words[0] == '}' ? -1 : 0;
        words.remove_prefix(1);
        if (!depth) break;
    }
    if (words.starts_with(' ')) words.remove_prefix(1);
}

void read_words(subtitle_text& text, std::string held, subtitle_t& entry) {
    std::string line;
    // Points into `held`, so it has to be set anew when `held` takes the next line.
    std::string_view words = held;
    while (!words.empty()) {
        const char c = words[0];
        if (c == '{') {
            skip_comment(words);
            continue;
        }
        words.remove_prefix(1);
        if (c == '~' || c == ' ' || c == '\t') {
            // A run of blanks becomes one space, whereas each "~" gives a space of its own.
            if (c != '~') words.remove_prefix(std::min(words.find_first_not_of(" \t"), words.size()));
            line += ' ';
            continue;
        }
        if (c != '\\') {
            line += c;
            continue;
        }
        if (words.empty()) {  // the next line belongs to this one
            const char* next = text.next_line();
            held = next ? std::string(trimmed(next)) : "";
            words = held;
            continue;
        }
        const char code = words[0];
        if (strchr("CF", code)) {
            // These two codes have one more character behind them, which is dropped with them
            // unless the line ends first.
            words.remove_prefix(std::min<size_t>(2, words.size()));
        } else if (strchr("nBbDIiNTUu\\~{", code)) {
            words.remove_prefix(1);
            if (code == 'n') {
                if (!add_line(entry, line)) return;
                line.clear();
            } else if (strchr("\\~{", code)) {
                line += code;
            }
        } else {
            // The code is unknown: the backslash stays, and the next round reads the character
            // behind it like others.
            line += c;
        }
    }
    add_line(entry, line);
}

}  // namespace

std::optional<subtitle_t> read_jacosub(subtitle_text& text) {
    while (const char* line = text.next_line()) {
        // Such a line matches neither form of the times, so read_times() returns null and the loop
        // goes on.
        if (*line == '#') read_setting(text, line);
        subtitle_t entry;
        const char* words = read_times(text, line, entry);
        if (!words || !*words) continue;
        entry.alignment = 2;
        // A first word that begins with a letter or "[" is taken for the directive: of "D Hello"
        // the text is "Hello".
        if (isalpha(static_cast<unsigned char>(*words)) || *words == '[') {
            const size_t length = strcspn(words, " \t");
            const std::string directive = lower_case({words, length});
            words += length;
            words += strspn(words, " \t");
            if (!*words) {
                // The error tells this apart from the end of the file, which returns nothing as
                // well.
                text.error = "a directive without text";
                return {};
            }
            const auto has = [&](const char* code) { return directive.find(code) != directive.npos; };
            if (has("rdb") || has("rdc") || has("rlb") || has("rlg")) continue;
            entry.alignment = has("jl") ? 1 : has("jr") ? 3 : 2;
        }
        read_words(text, words, entry);
        return entry;
    }
    return {};
}
