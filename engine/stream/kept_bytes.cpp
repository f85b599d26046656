/*
 * Keeps the start of a stream in two parts that follow each other without a gap: first_ in memory,
 * then a temporary file of further_ bytes. Bytes must be added in stream order, since their place
 * follows from what is already kept.
 */
#include "engine/stream/kept_bytes.h"

#include <fcntl.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>

namespace {

constexpr int64_t in_memory = 2 << 20;
constexpr int64_t on_disk = int64_t(4) << 30;

// Not /tmp, which often is memory, too.
std::string folder() {
    const char* chosen = getenv("TMPDIR");
    return chosen && *chosen ? chosen : "/var/tmp";
}

// It has no name, so it goes with whoever has it open.
int nameless_file() {
    std::string name = folder() + "/vesmira-XXXXXX";
    const int file = mkostemp(name.data(), O_CLOEXEC);
    if (file >= 0) unlink(name.c_str());
    return file;
}

}  // namespace

void kept_bytes::clear() {
    if (file_ >= 0) close(file_);
    file_ = -1;
    first_ = {};
    further_ = 0;
}

// Half of the free disk space, at most 4 GiB, plus the part in memory; only that part when the
// disk can't be asked.
int64_t kept_bytes::room() {
    struct statvfs disk;
    if (statvfs(folder().c_str(), &disk) != 0) return in_memory;
    return in_memory + std::min(on_disk, int64_t(disk.f_bavail) * int64_t(disk.f_frsize) / 2);  // others need some, too
}

void kept_bytes::add(const uint8_t* bytes, int count, bool wants_all) {
    // With 1000 bytes left in memory, a block of 4096 puts 1000 there and 3096 in the file.
    const int first = int(std::min<int64_t>(count, in_memory - int64_t(first_.size())));
    first_.insert(first_.end(), bytes, bytes + first);
    if (first == count || !wants_all) return;
    if (file_ < 0) {
        most_further_ = room() - in_memory;
        file_ = nameless_file();
    }
    const int64_t rest = std::min<int64_t>(count - first, most_further_ - further_);
    const ssize_t written = rest > 0 ? pwrite(file_, bytes + first, size_t(rest), further_) : 0;
    // Only what was really written counts, so a full disk or a missing file just ends the keeping.
    further_ += std::max<ssize_t>(written, 0);
}

int kept_bytes::read(int64_t from, uint8_t* destination, int size) const {
    const int64_t behind_first = from - int64_t(first_.size());
    if (behind_first >= 0) return int(pread(file_, destination, size_t(size), behind_first));
    // Stops where the memory part ends; the caller gets fewer bytes and asks again for the rest.
    const int count = int(std::min<int64_t>(size, -behind_first));
    memcpy(destination, first_.data() + from, size_t(count));
    return count;
}
