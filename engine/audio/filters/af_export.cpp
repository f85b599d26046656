// Lets another process watch the sound, through a file that both map into memory. export=FILE:SAMPLES
#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cstring>

#include "engine/audio/filters/filter_support.h"
#include "engine/base/globals.h"
#include "engine/base/mp_msg.h"

namespace {

// Behind it stand the last complete samples of each channel, one channel after the other.
struct shared_header {
    int32_t channels, data_size;
    uint64_t counter;  // raised when they are new
};

struct export_priv {
    std::string file_name;       // empty for the one in our own folder
    int size = 512, filled = 0;  // samples of each channel
    std::vector<int16_t> samples;
    std::shared_ptr<shared_header> shared;
};

std::string own_file() {
    mkdir(config_file("").c_str(), 0755);
    return config_file("tovarin-af_export");
}

// Emptied, and closed to other filters and programs: a mapped file that one of them shortens ends the process.
int open_alone(const char* name) {
    const int file = open(name, O_RDWR | O_CREAT | O_CLOEXEC, 0640);
    const bool is_taken = file >= 0 && flock(file, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
    if (!is_taken && ftruncate(file, 0) == 0) return file;
    if (file >= 0) close(file);
    return -1;
}

std::shared_ptr<shared_header> map_file(const char* name, size_t length) {
    mp_msg(MSGT_AFILTER, MSGL_INFO, "[export] Exporting to file: %s\n", name);
    const int file = open_alone(name);
    if (file < 0) {
        mp_msg(MSGT_AFILTER, MSGL_FATAL, "[export] Could not open/create file: %s\n", name);
        return nullptr;
    }
    // Writing to mapped pages that a full disk has no room for would end the process.
    const bool has_room = posix_fallocate(file, 0, off_t(length)) == 0;
    void* const area = has_room ? mmap(nullptr, length, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0) : MAP_FAILED;
    if (area == MAP_FAILED) {
        close(file);
        mp_msg(MSGT_AFILTER, MSGL_FATAL, "[export] Could not mmap file %s\n", name);
        return nullptr;
    }
    mp_msg(MSGT_AFILTER, MSGL_INFO, "[export] Memory mapped to file: %s (%p)\n", name, area);
    return {static_cast<shared_header*>(area), [length, file](void* mapped) {
                munmap(mapped, length);
                close(file);
            }};
}

void start_file(export_priv& s, int channels) {
    s.shared.reset();
    s.samples.assign(size_t(s.size * channels), 0);
    s.filled = 0;
    const size_t data_size = s.samples.size() * sizeof(int16_t);
    s.shared = map_file((s.file_name.empty() ? own_file() : s.file_name).c_str(), sizeof(shared_header) + data_size);
    if (s.shared) *s.shared = {channels, int32_t(data_size), 0};
}

int set_size(export_priv& s, int size) {
    constexpr int absurd = 1 << 24;
    if (size < 1 || size > 2048) mp_msg(MSGT_AFILTER, MSGL_ERR, "[export] Buffer size must be between 1 and 2048\n");
    if (size > 0 && size < absurd) s.size = size;
    return AF_OK;
}

int control(af_instance_t& af, unsigned command, void* argument) {
    auto& s = af.setup.get<export_priv>();
    switch (command) {
        case AF_CONTROL_REINIT: {
            const int result = af_work_in(af, argument, AF_FORMAT_S16_NE);
            if (result == AF_OK) start_file(s, af.data.nch);
            return result;
        }
        case AF_CONTROL_COMMAND_LINE: {
            int size = s.size;
            af_read_arguments(af, argument, {&s.file_name, &size});
            return set_size(s, size);
        }
        case AF_CONTROL_EXPORT_SZ:
            return set_size(s, *static_cast<int*>(argument));
        case AF_CONTROL_EXPORT_SZ | AF_CONTROL_GET:
            return af_set_or_get(command, argument, s.size);
    }
    return AF_UNKNOWN;
}

af_data_t* play(af_instance_t& af, af_data_t* data) {
    auto& s = af.setup.get<export_priv>();
    if (!s.shared) return data;
    const int size = int(s.samples.size()) / data->nch;  // as the file has it
    af_each_frame<int16_t>(data, [&](const int16_t* frame) {
        if (s.filled == size) return;
        for (int channel = 0; channel < data->nch; channel++)
            s.samples[size_t(channel * size + s.filled)] = frame[channel];
        s.filled++;
    });
    if (s.filled < size) return data;
    s.filled = 0;
    memcpy(s.shared.get() + 1, s.samples.data(), s.samples.size() * sizeof(int16_t));
    std::atomic_ref(s.shared->counter).fetch_add(1, std::memory_order_release);
    return data;
}

}  // namespace

extern const af_info_t af_info_export = {.info = "Sound export filter",
                                         .name = "export",
                                         .author = "",
                                         .comment = "",
                                         .flags = AF_FLAGS_REENTRANT,
                                         .open = af_open_with<export_priv, control, play>};
