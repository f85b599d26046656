// Makes whole frames of a video stream that comes in pieces, and gives each the time at which it is shown: MPEG
// containers only tell that now and then, bare streams never.
#pragma once
#include <functional>

#include "engine/demux/demuxer.h"
#include "engine/demux/mpeg/elementary.h"

namespace mpeg {

// What the headers of a key frame tell. Zeros where they don't.
struct video_traits {
    int width = 0, height = 0;
    float fps = 0;
    int bytes_per_second = 0;
    std::vector<uint8_t> headers;  // for decoders that begin elsewhere
};

void read_setup(es_type type, byte_span setup, video_traits& traits);  // what the container keeps apart from the frames

class frame_cutter {
  public:
    // Gets the frames in the order of decoding, a few frames late. Their `pos` counts the bytes that came before.
    using frame_sink = std::function<void(demux_packet_ptr)>;

    // Fills in `traits` at the first key frame, unless they have their headers. They must outlive the cutter.
    frame_cutter(es_type type, video_traits& traits, frame_sink sink);
    ~frame_cutter();
    frame_cutter(const frame_cutter&) = delete;

    // `pts` is of the first frame that begins in these bytes. MP_INPUT_BUFFER_PADDING_SIZE more must be readable.
    void add(byte_span bytes, double pts);
    void finish();  // at the end of the stream

  private:
    struct coded_frame {
        demux_packet_ptr packet;
        int order;  // of showing, within its group
        int fields;
    };
    size_t parse(byte_span bytes, int64_t time);
    void take_frame(byte_span bytes);
    void release_group();

    es_type type_;
    video_traits& traits_;
    frame_sink sink_;
    AVCodecContext* context_ = nullptr;
    AVCodecParserContext* parser_ = nullptr;  // null: pieces are whole frames
    std::vector<coded_frame> group_;          // a frame, and those that are decoded behind it but shown before it
    bool awaits_second_field_ = false;
    double clock_ = MP_NOPTS_VALUE;  // when the next group begins
    int64_t bytes_cut_ = 0, bytes_held_ = 0;
};

}  // namespace mpeg
