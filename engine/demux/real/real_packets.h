// What RealAudio and RealVideo need before a decoder can have them, in whichever container they come.
#pragma once
#include <span>

#include "engine/demux/demuxer.h"

enum class real_interleaver {
    int4,  // 28_8
    genr,  // cook, atrc
    sipr,
};

struct real_audio_layout {
    real_interleaver interleaver;
    int sub_packet_h;      // rows of a block
    int frame_size;        // bytes of a row
    int sub_packet_size;   // pieces of genr
    int coded_frame_size;  // pieces of int4
    int block_align;       // bytes of a packet for the decoder

    bool is_valid() const;  // false when something is 0 or the pieces don't fit a block
    int row_size() const;   // bytes that a row takes from the file
};

// Sound is scattered over the rows of a block, so that a lost row leaves no hole. One of these for each stream.
class real_deinterleaver {
  public:
    explicit real_deinterleaver(const real_audio_layout& layout);
    // Takes the next row; with the last of a block, queues its packets, the first as a key frame. Those that begin
    // where a row does get that row's time, which may be MP_NOPTS_VALUE. False, and nothing happens, when the row is
    // too short or the layout isn't valid.
    bool add_row(std::span<const uint8_t> row, double pts, int64_t pos, demux_stream_t* ds);
    int rows() const { return rows_; }  // that wait for the rest of their block
    void restart() { rows_ = 0; }       // the next row begins a block: at a key packet, after a seek

  private:
    void scatter(const uint8_t* row);
    void release(demux_stream_t* ds);

    real_audio_layout layout_;
    std::vector<uint8_t> block_;
    std::vector<double> times_;
    int64_t pos_ = 0;
    int rows_ = 0;
};

// The time in seconds of a RealVideo frame (count of chunks - 1, eight bytes for each, data) whose container says
// `timestamp` milliseconds. From RV30 on, a reference frame gets the time of the one before it. `base` and `pending`
// are kept for each stream; they begin, also after a seek, as 0 and the first frame's `timestamp`. `pts_out` gets the
// result.
double real_fix_timestamp(std::span<const uint8_t> frame, uint32_t timestamp, uint32_t format, int64_t& base,
                          uint32_t& pending, double* pts_out = nullptr);
// The time at which the frame itself is shown, for decoders that carry a packet's time to its picture.
double real_presentation_time(std::span<const uint8_t> frame, uint32_t timestamp, uint32_t format, int64_t& base);
