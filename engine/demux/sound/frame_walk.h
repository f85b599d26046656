// The way through frames that tell their size but not their time, as those of MPEG audio and ADTS: times come from
// counting, and every few hundredth frame is remembered so that nothing is counted twice.
#pragma once
#include <memory>

#include "engine/demux/byte_window.h"

struct frame_facts {
    int size = 0;  // 0: no frame
    int samples = 0, samplerate = 0;
};

struct frame_syntax {
    size_t header_size;
    frame_facts (*parse)(const uint8_t* header);  // of bytes that begin with 0xFF
};

class frame_walk {
  public:
    struct place {
        int64_t pos = 0, number = 0;
        double time = 0;
    };

    frame_walk(byte_window window, frame_syntax syntax);  // the first frame is at the window's position or behind it

    frame_facts find();  // passes over what is no frame; size 0 at the end
    void pass(const frame_facts& frame);
    place here() const { return {window_.tell(), number_, time_}; }
    void go_to(const place& place);
    void seek(double time);  // to the frame that holds it
    // Seconds up to `end`: counted in a small local file, else projected from parts.
    double measure(const stream_t* stream, int64_t end);
    // Opening a large local file mustn't take long, so its frames are counted while it plays, a few at each call. The
    // exact length when that is done, otherwise 0.
    double count_on();
    bool is_counting() const { return bool(counting_); }
    byte_window& window() { return window_; }

  private:
    frame_facts frame_at(size_t offset);
    bool is_followed(const frame_facts& frame);

    byte_window window_;
    frame_syntax syntax_;
    int64_t number_ = 0;
    double time_ = 0;
    int samplerate_ = 0;  // of the frame before
    std::vector<place> marks_;
    std::shared_ptr<frame_walk> counting_;  // ahead of us
};
