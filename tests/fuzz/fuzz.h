// Programs that throw mutated bytes at our parsers until one breaks. Each other file here is one of them; ./run beside
// it builds and runs them.
#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <span>
#include <string>

using fuzz_parser = std::function<void(std::span<const uint8_t> bytes)>;
// What a program can try, by the names that its command line takes: "fuzz_lists --playlist FOLDER". Called once.
std::map<std::string, fuzz_parser> fuzz_parsers();

// Puts the bytes into a file, the same one each time, for parsers that open theirs by name.
std::string fuzz_file(std::span<const uint8_t> bytes);

inline std::string text_of(std::span<const uint8_t> bytes) {
    return {bytes.begin(), bytes.end()};
}
// Looks at both ends of what a parser has given out: the sanitizer tells when they lie outside.
inline void touch(const uint8_t* bytes, int64_t size) {
    volatile uint8_t seen = 0;
    if (size > 0) seen = seen ^ bytes[0] ^ bytes[size - 1];
}
