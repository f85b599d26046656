// Data for stream tests.
#pragma once
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <random>
#include <string>
#include <vector>

#include "engine/stream/stream.h"

inline std::vector<uint8_t> random_bytes(size_t size) {
    // The fixed seed gives the same bytes on every run, and a shorter result is the beginning of a
    // longer one.
    std::mt19937 random(7);
    std::vector<uint8_t> bytes(size);
    for (auto& byte : bytes) byte = uint8_t(random());
    return bytes;
}

// A file in a folder of its own; both go with the object.
class temporary_file {
  public:
    explicit temporary_file(const std::vector<uint8_t>& data, const std::string& name = "data.bin") {
        // mkdtemp writes the chosen name over the six X characters, so it needs a string it can
        // modify.
        std::string pattern = std::filesystem::temp_directory_path() / "streamXXXXXX";
        folder_ = mkdtemp(pattern.data());
        // The unnamed ofstream is destroyed at the end of this statement, which flushes and closes
        // the file before a test opens it.
        std::ofstream(path_ = folder_ + "/" + name, std::ios::binary)
            .write(reinterpret_cast<const char*>(data.data()), std::streamsize(data.size()));
    }
    ~temporary_file() { std::filesystem::remove_all(folder_); }
    // A copy would remove the same folder a second time, and too early for the other object.
    temporary_file(const temporary_file&) = delete;
    const std::string& path() const { return path_; }
    const std::string& folder() const { return folder_; }

  private:
    std::string folder_, path_;
};

// Does the same to a stream and to the bytes that it should hold.
inline void compare_random_reads(stream_t& stream, const std::vector<uint8_t>& data, unsigned seed, int steps) {
    std::mt19937 random(seed);
    auto below = [&](int64_t limit) { return int64_t(random() % uint64_t(limit)); };
    const auto size = int64_t(data.size());
    // From here on, at is the position the stream should have; each step moves both, and the next
    // step compares them.
    int64_t at = stream_tell(&stream);
    std::vector<uint8_t> got;
    for (int i = 0; i < steps; i++) {
        ASSERT_EQ(stream_tell(&stream), at) << "step " << i;
        switch (random() % 6) {
            case 0:  // anywhere
                at = below(size + 1);
                ASSERT_TRUE(stream_seek(&stream, at));
                break;
            case 1: {  // near
                // The offset runs from -20000 to 19999 and is cut to the data: 5000 with an offset
                // of -12000 gives 0.
                const int64_t target = std::clamp<int64_t>(at + below(40000) - 20000, 0, size);
                ASSERT_TRUE(stream_seek(&stream, target));
                at = target;
                break;
            }
            case 2: {
                const int64_t length = below(9000);
                // A skip may end exactly at size but not beyond it.
                ASSERT_EQ(stream_skip(&stream, length), at + length <= size) << "step " << i;
                at = at + length <= size ? at + length : size;
                // After a skip that fails, this brings the stream to the same place as at.
                if (at == size) stream_seek(&stream, at);
                break;
            }
            case 3: {
                const int c = stream_read_char(&stream);
                // -256 lies outside the range of a byte, so the end can't be confused with data.
                ASSERT_EQ(c, at < size ? data[size_t(at)] : -256);
                ASSERT_EQ(stream_eof(&stream), at >= size);
                at = std::min(at + 1, size);
                stream_reset(&stream);
                break;
            }
            default: {
                // Two of the six draws land here. About three reads in four stay below 3000 bytes,
                // the others may reach 49,999, and a length of 0 is possible.
                got.assign(size_t(below(random() % 4 ? 3000 : 50000)), 0);
                // Near the end a read is short: with 100 bytes left, asking for 3000 must return
                // 100.
                const int64_t expected = std::min<int64_t>(int64_t(got.size()), size - at);
                ASSERT_EQ(stream_read(&stream, got.data(), int(got.size())), expected) << "step " << i;
                ASSERT_TRUE(std::equal(got.begin(), got.begin() + expected, data.begin() + at)) << "step " << i;
                at += expected;
                if (stream_eof(&stream)) stream_seek(&stream, at);
            }
        }
    }
}
