// Small files that belong to subtitles and fonts, read in one go. Any thread.
#pragma once
#include <cstdint>
#include <span>
#include <string>

struct stream_t;

std::string read_whole_stream(stream_t* stream, size_t limit);  // stops when it has `limit` bytes or more
// Nothing, silently, when it can't be opened.
std::string read_whole_file(const std::string& path, size_t limit);

inline std::span<const uint8_t> bytes_of(const std::string& text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}
