/*
 * Takes commands out of a pipe piece by piece, keeping what is unfinished in members from one call
 * of next() to the following. has_bytes() refills received_ in blocks, and read_line() and
 * read_pixels() use it up through used_. A finished line becomes command_ in begin_command(),
 * which also sets how many bytes of pixels are missing_. Until these have come, all input counts
 * as pixels and no new line is begun.
 */
#include "engine/video/filters/overlays/overlay_pipe.h"

#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <sstream>
#include <utility>

#include "engine/base/globals.h"
#include "engine/base/mp_msg.h"
#include "engine/video/longest_side.h"

namespace {

// After the bytes per pixel come the places of red, green, blue and alpha: in ABGR32 alpha is byte
// 0 and red byte 3.
constexpr pixel_layout layouts[] = {
    {"RGBA32", 4, 0, 1, 2, 3}, {"ABGR32", 4, 3, 2, 1, 0}, {"RGB24", 3, 0, 1, 2, -1}, {"BGR24", 3, 2, 1, 0, -1}};
constexpr size_t longest_word = 22, longest_arguments = 100, read_at_once = 1 << 16;
constexpr int furthest = 1 << 20;
// 8192 x 8192 pixels of 4 bytes just reach this.
constexpr uint64_t most_bytes = 256 << 20;
constexpr uint32_t time_for_pixels = 8000;  // microseconds of each picture

}  // namespace

// Opened for writing too, so that a writer may leave and another come.
overlay_pipe::overlay_pipe(const std::string& path) : descriptor_(open(path.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC)) {
    if (descriptor_ < 0) {
        mp_msg(MSGT_VFILTER, MSGL_WARN, "vf_bmovl: Error! Couldn't open FIFO %s: %s\n", path.c_str(), strerror(errno));
        return;
    }
    // The result isn't looked at, because a pipe of the usual size works too, only in smaller
    // portions.
    fcntl(descriptor_, F_SETPIPE_SZ, 1 << 20);  // large pictures come sooner, where that is allowed
    mp_msg(MSGT_VFILTER, MSGL_INFO, "vf_bmovl: Opened fifo %s as FD %d\n", path.c_str(), descriptor_);
}

overlay_pipe::~overlay_pipe() {
    if (descriptor_ >= 0) close(descriptor_);
}

std::optional<overlay_command> overlay_pipe::next() {
    // A command still waiting for pixels goes first, or its pixels would be read as text.
    if (!command_ && read_line()) begin_command();
    if (!command_ || !read_pixels()) return {};
    // Leaves command_ empty, so that the next call starts on a new line.
    return std::exchange(command_, {});
}

bool overlay_pipe::has_bytes(int patience_ms) {
    // The block is only replaced once it is used up, so no unread byte is lost.
    if (used_ < received_.size()) return true;
    pollfd waiting = {descriptor_, POLLIN, 0};
    const int ready = descriptor_ < 0 ? 0 : poll(&waiting, 1, patience_ms);
    if (ready < 0 && errno != EINTR)
        mp_msg(MSGT_VFILTER, MSGL_WARN, "\nvf_bmovl: Error %d in fifo: %s\n\n", errno, strerror(errno));
    if (ready <= 0) return false;
    received_.resize(read_at_once);
    const ssize_t count = read(descriptor_, received_.data(), received_.size());
    if (count < 0 && errno != EAGAIN)
        mp_msg(MSGT_VFILTER, MSGL_WARN, "\nvf_bmovl: read error: %s\n\n", strerror(errno));
    // Reports the end once, when it is first met, and not again at each further call. A later read
    // that isn't at the end arms the message again.
    if (!std::exchange(at_end_, count == 0) && at_end_) report_end();
    // A failed read returns -1 and has to leave an empty block, not one full of stale bytes.
    received_.resize(size_t(std::max<ssize_t>(count, 0)));
    used_ = 0;
    return count > 0;
}

void overlay_pipe::report_end() {
    if (command_)
        mp_msg(MSGT_VFILTER, MSGL_WARN, "\nvf_bmovl: premature EOF...\n\n");
    else
        mp_msg(MSGT_VFILTER, MSGL_ERR, "\nvf_bmovl: Error reading commands: %s\n\n", "End of file");
}

// True when a line is complete. If the bytes run out earlier, word_ and arguments_ keep the
// beginning and the next call carries on from there.
bool overlay_pipe::read_line() {
    while (has_bytes(0)) {
        const char byte = received_[used_++];
        if (arguments_) {
            // A line feed ends the arguments, as does any other control character, a byte above
            // 127 or the 101st byte. That byte is used up and not stored.
            if (byte < ' ' || uint8_t(byte) > 127 || arguments_->size() == longest_arguments) return true;
            *arguments_ += byte;
        } else if (byte == '\n') {
            return true;
        } else if (byte == ' ') {
            arguments_.emplace();
        } else {
            // Other characters, small letters included, become '?', so such a word matches no
            // layout.
            word_ += (byte >= '0' && byte <= '9') || (byte >= 'A' && byte <= 'Z') ? byte : '?';
            if (word_.size() < longest_word) continue;
            // A word that reaches 22 bytes is dropped: the command comes out with an empty word,
            // and the bytes after it are read as a new line.
            word_.clear();
            return true;
        }
    }
    return false;
}

void overlay_pipe::begin_command() {
    overlay_command& command = command_.emplace();
    command.word = std::exchange(word_, {});
    std::istringstream arguments(std::exchange(arguments_, {}).value_or(""));
    mp_msg(MSGT_VFILTER, MSGL_DBG2, "\nDEBUG: Got: %s+%s\n", command.word.c_str(), arguments.str().c_str());
    // From the first number that is missing or unreadable on, the rest stay 0.
    for (int& number : command.numbers) arguments >> number;
    // Taken before the clamping, since the bytes to skip follow from the size the writer gave:
    // 2000000 x 1 in RGB24 means 6000000 bytes, not three times 1048576.
    const int w = command.numbers[0], h = command.numbers[1];
    for (int& number : command.numbers) number = std::clamp(number, -furthest, furthest);

    for (const pixel_layout& layout : layouts)
        if (command.word.starts_with(layout.word)) command.layout = &layout;
    if (command.layout) expect_pixels(w, h);
}

void overlay_pipe::expect_pixels(int w, int h) {
    const auto& numbers = command_->numbers;
    mp_msg(MSGT_VFILTER, MSGL_DBG2, "\nDEBUG: RAWIMG: %d %d %d %d %d %d\n\n", w, h, numbers[2], numbers[3], numbers[4],
           numbers[5]);
    // Even the largest two ints times 4 bytes stay below 2^64, so the product can't wrap.
    missing_ = w > 0 && h > 0 ? uint64_t(w) * uint64_t(h) * uint64_t(command_->layout->bytes) : 0;
    // A refused picture keeps its count in missing_, so that read_pixels() can pass over its bytes
    // and find the next command behind them.
    refused_ = !missing_ || std::max(w, h) > longest_side || missing_ > most_bytes;
    if (refused_) mp_msg(MSGT_VFILTER, MSGL_WARN, "\nvf_bmovl: An image of %d x %d can't be. Skipping...\n\n", w, h);
    if (missing_ > UINT32_MAX) missing_ = 0;  // nobody sends that: it is rubbish, and commands may follow
    try {
        // With all the room reserved here, adding the pixels later needs no further allocation.
        if (!refused_) command_->pixels.reserve(size_t(missing_));
    } catch (const std::bad_alloc&) {
        mp_msg(MSGT_VFILTER, MSGL_WARN, "\nvf_bmovl: Couldn't allocate temporary buffer! Skipping...\n\n");
        refused_ = true;
    }
}

bool overlay_pipe::read_pixels() {
    const uint32_t start = microseconds_now();
    // The clock's 32 bits may wrap, but the unsigned difference stays right: from 4294967290 to 10
    // it is 16.
    for (int patience = 0; missing_ && microseconds_now() - start < time_for_pixels && has_bytes(patience);
         patience = 1) {
        // Whatever lies behind the last pixel stays in received_ for the next line.
        const size_t count = size_t(std::min<uint64_t>(missing_, received_.size() - used_));
        if (!refused_) command_->pixels.insert(command_->pixels.end(), &received_[used_], &received_[used_] + count);
        used_ += count, missing_ -= count;
    }
    if (const size_t got = command_->pixels.size())
        mp_msg(MSGT_VFILTER, MSGL_DBG2, "Got %d bytes... (wanted %d)\n", int(got), int(got + missing_));
    // Also true at once for a command without pixels, whose missing_ is 0.
    return !missing_;
}
