// The commands that another program writes into the pipe of "bmovl": a word, a blank and arguments on one line, and
// behind those that draw, their pixels. Nothing that a writer does, or leaves undone, holds up the reader.
#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

struct pixel_layout {
    const char* word;
    int bytes, red, green, blue, alpha;  // places within a pixel; -1 for none
};

struct overlay_command {
    std::string word;
    std::array<int, 6> numbers{};          // width, height, x, y, alpha, clear; 0 when missing
    const pixel_layout* layout = nullptr;  // of a command that draws
    std::vector<uint8_t> pixels;           // all of them; empty when the picture was refused
};

class overlay_pipe {
  public:
    explicit overlay_pipe(const std::string& path);  // says so when it can't be opened, and then never has a command
    ~overlay_pipe();
    overlay_pipe(const overlay_pipe&) = delete;

    std::optional<overlay_command> next();  // when all of it has come

  private:
    bool has_bytes(int patience_ms);
    void report_end();
    bool read_line();
    void begin_command();
    void expect_pixels(int w, int h);
    bool read_pixels();

    int descriptor_;
    std::string received_;
    size_t used_ = 0;
    bool at_end_ = false;  // only a plain file has one
    std::string word_;
    std::optional<std::string> arguments_;  // from the blank on
    std::optional<overlay_command> command_;
    uint64_t missing_ = 0;  // bytes of its pixels
    bool refused_ = false;
};
