#include "engine/base/text.h"

#include <iconv.h>
#include <strings.h>

#include <cerrno>

std::string convert_text(std::string_view text, const std::string& from, const std::string& to) {
    iconv_t converter = iconv_open(to.c_str(), from.c_str());
    if (converter == iconv_t(-1)) return std::string(text);
    std::string result;
    char* in = const_cast<char*>(text.data());
    size_t left = text.size();
    char block[1024];
    while (left > 0) {
        char* out = block;
        size_t room = sizeof block;
        const size_t done = iconv(converter, &in, &left, &out, &room);
        result.append(block, size_t(out - block));
        if (done == size_t(-1) && errno != E2BIG) {  // a bad or unfinished character
            result += '?';
            in++, left--;
            while (from == "UTF-8" && left > 0 && (*in & 0xC0) == 0x80) in++, left--;
        }
    }
    iconv_close(converter);
    return result;
}

bool is_utf8(std::string_view text) {
    for (size_t i = 0; i < text.size();) {
        const unsigned char lead = static_cast<unsigned char>(text[i]);
        const int more = lead < 0x80                   ? 0
                         : lead >= 0xC2 && lead < 0xE0 ? 1
                         : lead >= 0xE0 && lead < 0xF0 ? 2
                         : lead >= 0xF0 && lead < 0xF5 ? 3
                                                       : -1;
        if (more < 0 || i + size_t(more) >= text.size()) return false;
        for (int k = 1; k <= more; k++)
            if ((text[i + size_t(k)] & 0xC0) != 0x80) return false;
        if (more >= 2) {  // overlong forms, surrogates, beyond Unicode
            const unsigned char second = static_cast<unsigned char>(text[i + 1]);
            if ((lead == 0xE0 && second < 0xA0) || (lead == 0xED && second >= 0xA0) ||
                (lead == 0xF0 && second < 0x90) || (lead == 0xF4 && second >= 0x90))
                return false;
        }
        i += size_t(more) + 1;
    }
    return true;
}

std::string to_utf8(std::string_view text) {
    return is_utf8(text) ? std::string(text) : convert_text(text, "WINDOWS-1252", "UTF-8");
}

bool equals_ignoring_case(std::string_view a, std::string_view b) {
    return a.size() == b.size() && strncasecmp(a.data(), b.data(), a.size()) == 0;
}

bool starts_ignoring_case(std::string_view text, std::string_view start) {
    return text.size() >= start.size() && equals_ignoring_case(text.substr(0, start.size()), start);
}

std::string_view trimmed(std::string_view text) {
    const size_t first = text.find_first_not_of(" \t\r\n");
    if (first == text.npos) return {};
    return text.substr(first, text.find_last_not_of(" \t\r\n") - first + 1);
}

std::vector<std::string> split(std::string_view text, char separator) {
    std::vector<std::string> parts;
    while (true) {
        const size_t end = text.find(separator);
        parts.emplace_back(text.substr(0, end));
        if (end == text.npos) return parts;
        text.remove_prefix(end + 1);
    }
}
