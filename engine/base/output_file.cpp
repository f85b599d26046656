/*
 * Writes a file through stdio and keeps only the first failure in `output_failure`, until somebody
 * empties it.
 */
#include "engine/base/output_file.h"

#include <cerrno>
#include <cstring>

Failure output_failure;

bool fail_output(const std::string& path) {
    // Saved first, because building the message may change it.
    const int error = errno;
    if (output_failure.empty()) output_failure = {FailureCode::writingFailed, path + ": " + strerror(error)};
    errno = error;
    return false;
}

bool output_file::open(const std::string& path) {
    close();
    path_ = path;
    file_ = path == "-" ? stdout : fopen(path.c_str(), "wbe");
    return file_ || fail_output(path_);
}

bool output_file::write(const void* bytes, size_t size) {
    // Flushed each time, so that a full disk shows at this write and not at a later one.
    return file_ && ((fwrite(bytes, 1, size, file_) == size && fflush(file_) == 0) || fail_output(path_));
}

bool output_file::rewind() {
    return file_ && fseek(file_, 0, SEEK_SET) == 0;
}

void output_file::close() {
    if (file_ && file_ != stdout && fclose(file_) != 0) fail_output(path_);
    file_ = nullptr;
}
