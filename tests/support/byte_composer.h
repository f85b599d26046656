// Bytes of a file that no program here writes: bytes().text("RIFF").le32(4).add(other).
#pragma once
#include <cstdint>
#include <string_view>
#include <vector>

#include "engine/stream/stream.h"

// Being a vector itself, a finished composer can be the body of another's riff_chunk() or atom(),
// so nested structures are built from the inside out.
struct byte_composer : std::vector<uint8_t> {
    using vector::vector;

    byte_composer& add(const std::vector<uint8_t>& more) {
        insert(end(), more.begin(), more.end());
        return *this;
    }
    byte_composer& text(std::string_view letters) { return add({letters.begin(), letters.end()}); }
    byte_composer& fill(size_t count, uint8_t value = 0) { return add(std::vector<uint8_t>(count, value)); }
    // The value wraps from 255 to 0, so runs longer than 256 bytes repeat.
    byte_composer& counting(size_t count, uint8_t first = 0) {  // bytes that show where they have gone
        while (count--) push_back(first++);
        return *this;
    }

    // The loop test has already lowered `size` when the shift uses it, so be(0x1234, 2) shifts by
    // 8, then 0, and appends 0x12, 0x34. Higher bytes are dropped; `size` may be at most 8.
    byte_composer& be(uint64_t value, int size) {
        while (size--) push_back(uint8_t(value >> 8 * size));
        return *this;
    }
    byte_composer& le(uint64_t value, int size) {
        for (int i = 0; i < size; i++) push_back(uint8_t(value >> 8 * i));
        return *this;
    }
    byte_composer& u8(uint64_t value) { return be(value, 1); }
    byte_composer& be16(uint64_t value) { return be(value, 2); }
    byte_composer& be32(uint64_t value) { return be(value, 4); }
    byte_composer& le16(uint64_t value) { return le(value, 2); }
    byte_composer& le32(uint64_t value) { return le(value, 4); }

    // An odd body gets one zero byte that the length leaves out: 3 bytes are stored as length 3
    // and fill 4.
    byte_composer& riff_chunk(std::string_view name, const std::vector<uint8_t>& body) {
        return text(name).le32(body.size()).add(body).fill(body.size() % 2);
    }
    // Unlike in riff_chunk(), the length includes its own 8 bytes of header: a body of 5 gives 13.
    byte_composer& atom(std::string_view name, const std::vector<uint8_t>& body) {
        return be32(body.size() + 8).text(name).add(body);
    }

    stream_t* stream() const { return new_memory_stream(data(), int(size())); }  // the caller's, or an opened_file's
};

inline byte_composer bytes() {
    return {};
}
