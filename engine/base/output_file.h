// The files that outputs write instead of showing or sounding. Engine thread only.
#pragma once
#include <cstdio>
#include <string>
#include <string_view>

#include "platform/failures/failure.h"

// The first thing that couldn't be written for the file that plays. The play loop ends that file with it.
extern Failure output_failure;
// Records `errno` for this path there, and gives false.
bool fail_output(const std::string& path);

// Every failure is recorded in `output_failure`, and leaves `errno` for the caller's message.
class output_file {
  public:
    output_file() = default;
    output_file(const output_file&) = delete;
    ~output_file() { close(); }

    bool open(const std::string& path);  // emptied; "-" is the standard output
    bool write(const void* bytes, size_t size);
    bool write(std::string_view bytes) { return write(bytes.data(), bytes.size()); }
    bool rewind();  // false for a pipe, which is no failure
    void close();
    explicit operator bool() const { return file_; }

  private:
    FILE* file_ = nullptr;
    std::string path_;
};
