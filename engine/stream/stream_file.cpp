// Files, and whatever else has a file name: pipes, devices, standard input ("-").
#include <fcntl.h>
#include <poll.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "engine/base/cancel_token.h"
#include "engine/stream/address.h"
#include "engine/stream/backends.h"

namespace {

struct file_priv {
    int fd = -1;
    bool close = true;
    ~file_priv() {
        if (fd >= 0 && close) ::close(fd);
    }
};

// Files that are still being written grow.
void note_size(stream_t& stream) {
    struct stat info;
    if (fstat(stream.priv.get<file_priv>().fd, &info) == 0 && S_ISREG(info.st_mode)) stream.end_pos = info.st_size;
}

int file_fill_buffer(stream_t& stream, uint8_t* buffer, int size) {
    const int fd = stream.priv.get<file_priv>().fd;
    while (true) {
        if (!stream.seek) {  // a pipe may stay silent for ever
            pollfd wait{fd, POLLIN, 0};
            int ready = 0;
            while (!(ready = poll(&wait, 1, 50)) || (ready < 0 && errno == EINTR)) {
                if (stream.cancel->cancelled()) return 0;
            }
        }
        const ssize_t count = read(fd, buffer, size_t(size));
        if (count == 0 || (stream.end_pos > 0 && stream.pos + count > stream.end_pos)) note_size(stream);
        if (count >= 0) return int(count);
        if (errno == EINTR || errno == EAGAIN) continue;
        stream.error = {FailureCode::readingFailed, strerror(errno)};
        return -1;
    }
}

bool file_seek(stream_t& stream, int64_t position) {
    if (position > stream.end_pos) note_size(stream);
    return lseek(stream.priv.get<file_priv>().fd, position, SEEK_SET) == position;
}

bool file_open(stream_t& stream, int&) {
    auto& priv = stream.priv.make<file_priv>();
    if (stream.url == "-") {
        priv.fd = STDIN_FILENO;
        priv.close = false;
    } else {
        priv.fd = open(local_path(stream.url).c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
    }
    struct stat info;
    if (priv.fd < 0 || fstat(priv.fd, &info) != 0) {
        stream.error = errno == ENOENT || errno == ENOTDIR ? FailureCode::noFile
                       : errno == EACCES                   ? FailureCode::fileForbidden
                                                           : Failure(FailureCode::systemError, strerror(errno));
        return false;
    }
    if (S_ISDIR(info.st_mode)) {
        stream.error = FailureCode::isFolder;
        return false;
    }
    char first;
    if (S_ISREG(info.st_mode) && pread(priv.fd, &first, 1, 0) == 0) {
        stream.error = FailureCode::emptyFile;
        return false;
    }
    stream.fill_buffer = file_fill_buffer;
    if (const off_t end = lseek(priv.fd, 0, SEEK_END); end > 0 || S_ISREG(info.st_mode)) {
        lseek(priv.fd, 0, SEEK_SET);
        stream.end_pos = end;
        stream.flags = MP_STREAM_SEEK;
        stream.seek = file_seek;
    } else {
        stream.type = STREAMTYPE_STREAM;
        stream.keeps_head = true;
    }
    return true;
}

const char* const protocols[] = {"", "file", nullptr};

}  // namespace

const stream_info_t stream_info_file = {.info = "File", .name = "file", .protocols = protocols, .open = file_open};
