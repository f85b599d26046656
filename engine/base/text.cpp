/*
 * Converts texts between charsets with iconv, and compares, searches, trims and splits them byte
 * by byte. to_utf8 leaves valid UTF-8 alone and sends the rest through convert_text with a guessed
 * charset. Ignoring case rests on the lower_case of a single char, which changes A to Z only, so
 * bytes of other letters match just themselves.
 */
#include "engine/base/text.h"

#include <iconv.h>

#include <algorithm>
#include <cerrno>

#include "platform/text/charset.h"

namespace {

char lower_case(char c) {
    return c >= 'A' && c <= 'Z' ? char(c + ('a' - 'A')) : c;
}

}  // namespace

std::string convert_text(std::string_view text, const std::string& from, const std::string& to) {
    iconv_t converter = iconv_open(to.c_str(), from.c_str());
    if (converter == iconv_t(-1)) return std::string(text);
    std::string result;
    const auto convert = [&](char** in, size_t* left) {
        char block[1024];
        char* out = block;
        size_t room = sizeof block;
        // E2BIG only says that the block is full: what is in it gets appended, and the loop goes
        // on with the rest.
        const bool good = iconv(converter, in, left, &out, &room) != size_t(-1) || errno == E2BIG;
        result.append(block, size_t(out - block));
        return good;
    };
    char* in = const_cast<char*>(text.data());
    size_t left = text.size();
    while (left > 0) {
        if (convert(&in, &left)) continue;
        result += '?';  // for a bad or unfinished character
        // The text may end inside a unit, hence the minimum. In UTF-8 the continuation bytes
        // behind are skipped too, so that one bad character gives one "?" and not several.
        const size_t bad = std::min(left, unitOf(from.c_str()));
        in += bad, left -= bad;
        while (from == "UTF-8" && left > 0 && (*in & 0xC0) == 0x80) in++, left--;
    }
    convert(nullptr, nullptr);  // the last letter may have waited for an accent
    iconv_close(converter);
    return result;
}

bool is_utf8(std::string_view text) {
    return isUtf8(text);
}

std::string to_utf8(std::string_view text) {
    return is_utf8(text) ? std::string(text) : convert_text(text, guessCharset(text).charset, "UTF-8");
}

bool equals_ignoring_case(std::string_view a, std::string_view b) {
    // With both ends given, std::equal also compares the lengths: "ab" isn't "abc".
    return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                      [](char one, char other) { return lower_case(one) == lower_case(other); });
}

bool starts_ignoring_case(std::string_view text, std::string_view start) {
    return text.size() >= start.size() && equals_ignoring_case(text.substr(0, start.size()), start);
}

size_t find_ignoring_case(std::string_view text, std::string_view word) {
    const auto place = std::search(text.begin(), text.end(), word.begin(), word.end(),
                                   [](char one, char other) { return lower_case(one) == lower_case(other); });
    // An empty word is found at 0, even in an empty text, where that place is also the end.
    return place == text.end() && !word.empty() ? text.npos : size_t(place - text.begin());
}

std::string lower_case(std::string_view text) {
    std::string result(text);
    for (char& c : result) c = lower_case(c);
    return result;
}

std::string_view trimmed(std::string_view text) {
    const size_t first = text.find_first_not_of(" \t\r\n");
    // For nothing but blanks; substr would throw at npos.
    if (first == text.npos) return {};
    return text.substr(first, text.find_last_not_of(" \t\r\n") - first + 1);
}

// One pass, however often it is there: a damaged file may be a single line of megabytes.
std::string replaced(std::string_view text, std::string_view what, std::string_view with) {
    // What was put in isn't searched again: "aaa" with "aa" replaced by "a" gives "aa". `what`
    // must not be empty, as it would be found at 0 forever.
    std::string result;
    for (size_t at; (at = text.find(what)) != text.npos; text.remove_prefix(at + what.size()))
        result.append(text, 0, at).append(with);
    return result.append(text);
}

std::vector<std::string> split(std::string_view text, char separator) {
    std::vector<std::string> parts;
    // Empty parts are kept: "a,,b" gives three, "a," two, and an empty text a single empty one.
    while (true) {
        const size_t end = text.find(separator);
        parts.emplace_back(text.substr(0, end));
        if (end == text.npos) return parts;
        text.remove_prefix(end + 1);
    }
}
