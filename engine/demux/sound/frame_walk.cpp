/*
 * Steps through audio frames and keeps time by adding up their lengths. `find` brings the window
 * to a frame and `pass` goes over it, so callers alternate the two, and position, number and time
 * stay in step. Marks left on the way let `seek` start near its goal. `measure` estimates the
 * length from samples of the file, and `count_on` later replaces that with an exact count made by
 * a copy of the walk.
 */
#include "engine/demux/sound/frame_walk.h"

#include <algorithm>

#include "engine/base/abort_flag.h"
#include "engine/demux/sound/id3.h"

namespace {
constexpr int64_t FRAMES_PER_MARK = 256;
constexpr int64_t COUNTED_LOCALLY = 2 << 20, COUNTED_REMOTELY = 16 << 10;  // bytes; opening mustn't take long
constexpr int64_t COUNTED_PLAYING = 64 << 10;                              // at a time
}  // namespace

// `marks_` is declared behind the members that `here()` reads, so they are set by then. This first
// mark means that the list isn't empty when `pass` asks for its last one.
frame_walk::frame_walk(byte_window window, frame_syntax syntax)
    : window_(std::move(window)), syntax_(syntax), marks_{here()} {}

frame_facts frame_walk::frame_at(size_t offset) {
    const auto bytes = window_.peek(offset + syntax_.header_size);
    if (bytes.size() < offset + syntax_.header_size || bytes[offset] != 0xFF) return {};
    return syntax_.parse(&bytes[offset]);
}

bool frame_walk::is_followed(const frame_facts& frame) {
    const auto size = size_t(frame.size);
    const frame_facts next = frame_at(size);
    // A frame is believed when one of the same rate follows it, or when it ends exactly where the
    // data does.
    return next.size ? next.samplerate == frame.samplerate : window_.peek(size + 1).size() == size;
}

frame_facts frame_walk::find() {
    for (bool in_step = true; may_wait(); in_step = false) {
        // Only the first try may trust a matching rate alone. Once bytes were skipped, the frame
        // must also be followed by another.
        const frame_facts frame = frame_at(0);
        // Covers and damage are full of what looks like a header.
        if (frame.size && ((in_step && frame.samplerate == samplerate_) || is_followed(frame))) return frame;
        const auto bytes = window_.peek(ID3V2_HEAD_SIZE);
        if (bytes.size() < syntax_.header_size) break;
        const int64_t tag = id3v2_tag_size(bytes);  // between songs that were joined
        const auto next = std::find_if(bytes.begin() + 1, bytes.end(), [](uint8_t c) { return c == 0xFF || c == 'I'; });
        // The search starts at the second byte, so each round moves on by at least one.
        window_.skip(tag ? tag : next - bytes.begin());
    }
    return {};
}

void frame_walk::pass(const frame_facts& frame) {
    // Marks fall on frames 0, 256, 512 and so on. Going over known ground again adds none, since
    // the number must be 256 beyond the last mark.
    if (number_ == marks_.back().number + FRAMES_PER_MARK) marks_.push_back(here());
    window_.skip(frame.size);
    number_++;
    time_ += double(frame.samples) / frame.samplerate;
    samplerate_ = frame.samplerate;
}

void frame_walk::go_to(const place& place) {
    window_.seek(place.pos);
    number_ = place.number;
    time_ = place.time;
    samplerate_ = frame_at(0).samplerate;
}

void frame_walk::seek(double time) {
    const auto later = std::ranges::upper_bound(marks_, time, {}, &place::time);
    const place mark = later == marks_.begin() ? *later : later[-1];
    // The walk continues from where it is when that lies between the mark and the goal; otherwise
    // it starts from the mark.
    if (time_ > time || time_ < mark.time) go_to(mark);
    for (frame_facts frame = find(); frame.size; frame = find()) {
        // With frames of 1152 samples at 48000 Hz, each 0.024 s long, a seek to 1.0 stops at
        // 0.984, as the next frame would end at 1.008.
        if (time_ + double(frame.samples) / frame.samplerate > time) break;
        pass(frame);
    }
}

double frame_walk::measure(const stream_t* stream, int64_t end) {
    const place start = here();
    const int64_t limit = start.pos + (is_local_file(stream) ? COUNTED_LOCALLY : COUNTED_REMOTELY);
    frame_facts frame;
    while ((frame = find()).size && window_.tell() < limit) pass(frame);
    double length = time_;
    if (frame.size) {
        // The copy must be made before the looks below move the window, so that it goes on
        // counting from here.
        if (is_local_file(stream)) counting_ = std::make_shared<frame_walk>(*this);
        const int64_t uncounted = end - window_.tell();
        double seconds = 0;
        int64_t bytes = 0;
        // Songs often begin softly, with small frames, so others are looked at too.
        const int places = is_seekable_file(stream) ? 6 : 1;
        for (int place = 1; place < places; place++) {
            window_.seek(start.pos + (end - start.pos) / places * place);
            // With no rate to match, the first frame at each place has to be followed by another.
            samplerate_ = 0;
            frame = find();
            const int64_t from = window_.tell();
            for (; frame.size && window_.tell() < from + COUNTED_REMOTELY; frame = find()) {
                seconds += double(frame.samples) / frame.samplerate;
                window_.skip(frame.size);
                samplerate_ = frame.samplerate;
            }
            bytes += window_.tell() - from;
        }
        // If 24000 sampled bytes hold 1.5 s, then 8000000 uncounted bytes add 500 s. Without
        // samples the pace of the counted part serves; `time_` still belongs to it, because the
        // looks skip frames without `pass`.
        const double pace = bytes ? seconds / double(bytes) : time_ / double(end - uncounted - start.pos);
        length += pace * double(std::max<int64_t>(uncounted, 0));
    }
    go_to(start);
    return length;
}

double frame_walk::count_on() {
    if (!counting_) return 0;
    const int64_t limit = counting_->here().pos + COUNTED_PLAYING;
    frame_facts frame;
    while ((frame = counting_->find()).size && counting_->here().pos < limit) counting_->pass(frame);
    // `find` also comes back empty when waiting is no longer allowed, which must not pass for the
    // end.
    if (frame.size || !may_wait()) return 0;
    // The copy's marks include ours and reach to the end, so later seeks can jump anywhere.
    marks_ = std::move(counting_->marks_);
    return std::exchange(counting_, nullptr)->time_;
}
