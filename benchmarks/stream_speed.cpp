// Reads a file of 1 GiB through a stream and its cache, and side by side with plain read() calls.
//   bench_stream_speed [FILE]      without a file it makes one
// On a busy machine, "chrt -f 50" in front keeps the others out of the figures.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <string>
#include <vector>

#include "engine/stream/stream.h"

namespace {

constexpr int64_t file_size = int64_t(1) << 30;
constexpr int64_t cache_size = 8 << 20;
constexpr int rounds = 9;

// Everybody looks at every eighth byte, so that nobody wins by not touching what was read.
uint64_t look(const std::vector<uint8_t>& bytes, size_t count) {
    uint64_t sum = 0;
    for (size_t i = 0; i < count; i += 8) sum += bytes[i];
    return sum;
}

uint64_t with_read(const std::string& path, std::vector<uint8_t>& buffer) {
    const int fd = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    uint64_t sum = 0;
    for (ssize_t count; (count = read(fd, buffer.data(), buffer.size())) > 0;) sum += look(buffer, size_t(count));
    close(fd);
    return sum;
}

uint64_t with_stream(const std::string& path, std::vector<uint8_t>& buffer, int64_t cache) {
    const stream_ptr stream(open_stream(path));
    if (cache && !stream_enable_cache(stream.get(), cache, cache / 2, 0)) return 0;
    uint64_t sum = 0;
    for (int count; (count = stream_read(stream.get(), buffer.data(), int(buffer.size()))) > 0;) {
        sum += look(buffer, size_t(count));
    }
    return sum;
}

double peak_memory() {  // MiB
    std::ifstream status("/proc/self/status");
    double kilobytes = 0;
    for (std::string line; std::getline(status, line);) {
        if (line.starts_with("VmHWM:")) kilobytes = atof(line.c_str() + 6);
    }
    return kilobytes / 1024;
}

double seconds_for(const std::function<uint64_t()>& read) {
    const auto start = std::chrono::steady_clock::now();
    read();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

}  // namespace

int main(int count, char** arguments) {
    std::string path = count > 1 ? arguments[1] : "/tmp/stream_speed.bin";
    if (count < 2) {
        std::ofstream file(path, std::ios::binary);
        std::vector<char> block(1 << 20);
        for (int i = 0; i < 1024; i++) {
            for (size_t j = 0; j < block.size(); j += 8) block[j] = char(i * 31 + int(j / 8));
            file.write(block.data(), std::streamsize(block.size()));
        }
    }
    const double before = peak_memory();
    std::printf("%10s %12s %12s %12s\n", "at once", "read()", "stream", "with cache");
    for (const size_t size : {size_t(2) << 10, size_t(32) << 10, size_t(256) << 10}) {
        std::vector<uint8_t> buffer(size);
        const uint64_t expected = with_read(path, buffer);
        if (with_stream(path, buffer, cache_size) != expected) std::puts("The stream delivers something else!");
        double plain = 1e9, stream = 1e9, cached = 1e9;  // the best of rounds in turn: others disturb all alike
        for (int i = 0; i < rounds; i++) {
            plain = std::min(plain, seconds_for([&] { return with_read(path, buffer); }));
            stream = std::min(stream, seconds_for([&] { return with_stream(path, buffer, 0); }));
            cached = std::min(cached, seconds_for([&] { return with_stream(path, buffer, cache_size); }));
        }
        std::printf("%6zu KiB %7.2f GB/s %5.2f of it %5.2f of it\n", size >> 10, double(file_size) / 1e9 / plain,
                    plain / stream, plain / cached);
    }
    std::printf("A cache of %d MiB took %.1f MiB of memory.\n", int(cache_size >> 20), peak_memory() - before);
    if (count < 2) unlink(path.c_str());
}
