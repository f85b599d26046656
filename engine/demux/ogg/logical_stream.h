// One of the streams that an Ogg file interleaves: makes packets of its pages, and gives each its time.
#pragma once
#include "engine/demux/ogg/pages.h"
#include "engine/demux/ogg/stream_format.h"

struct ogg_frame_t {
    std::span<const uint8_t> bytes;  // the stream's, until it gets its next page
    int64_t pos;                     // of the page on which it begins
    double pts;                      // MP_NOPTS_VALUE where nothing tells
    double seconds;                  // 0 where nothing tells
    bool is_key;
    int skip_start = 0, skip_end = 0;  // samples in front of the recording and behind its end
};
void queue_ogg_frame(demux_stream_t* ds, const ogg_frame_t& frame);
demux_packet_ptr packet_of(const ogg_frame_t& frame);  // null without memory

class ogg_logical_stream_t {
  public:
    ogg_logical_stream_t(int serial, int index);
    ~ogg_logical_stream_t() { ogg_stream_clear(&state_); }
    ogg_logical_stream_t(const ogg_logical_stream_t&) = delete;

    // The packets that this page completes, but for the headers: those go to `format`.
    const std::vector<ogg_frame_t>& take_page(ogg_found_page& page);
    void take_header(std::span<const uint8_t> packet);  // one that came some other way
    void restart();                                     // the next page is from elsewhere
    // Radio stations and joined files begin a new stream for each song. Its times go on from `time`; with
    // MP_NOPTS_VALUE they are its own.
    void begin_link(int serial, double time, bool has_headers);

    int serial() const { return int(state_.serialno); }
    double end_time() const { return end_time_; }  // of the packets so far
    bool has_open_packet() const { return unfinished_pos_ >= 0; }

    const int index;  // among all streams of the file
    ogg_stream_format format;

  private:
    void take_packet(std::span<const uint8_t> packet, int64_t pos);
    void give_times(const ogg_found_page& page);

    ogg_stream_state state_;
    bool is_identified_ = false;
    std::vector<ogg_frame_t> frames_;
    std::vector<double> lengths_;  // of these, in granules
    int64_t unfinished_pos_ = -1;  // where the packet began that the last page left open
    std::optional<double> next_granule_;
    double joins_at_ = MP_NOPTS_VALUE, time_offset_ = 0, end_time_ = 0;
};
