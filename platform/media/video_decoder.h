#pragma once

#include <deque>
#include <functional>
#include <vector>

#include "platform/media/libav.h"

// One way to decode pictures.
struct DecoderChoice {
    std::function<libav::Decoder(const AVStream&)> open;  // null when it isn't there, or not for this codec
    bool forgives = false;                                // an error is the film's fault, and no other would do better
};

// VA-API, then V4L2, then software.
const std::vector<DecoderChoice>& machineDecoders();

// Decodes a track with the first choice that works. For one thread.
class VideoDecoder {
  public:
    VideoDecoder(const AVStream& stream, const std::vector<DecoderChoice>& choices);

    bool isOpen() const { return decoder_ != nullptr; }  // not when every choice has failed

    // Adds the frames that are done, with their time in `pts`; a null packet brings out the last ones. `hurry` leaves
    // out those that no other builds on. False when the choice has failed: the next one needs a key frame first.
    bool decode(const AVPacket* packet, bool hurry, std::deque<libav::Frame>& frames);
    void flush();  // after a seek
    // Adds the frames that it still holds. What comes next is a key frame, which needn't follow on them.
    void drain(std::deque<libav::Frame>& frames);

    // Frames may lie in the decoder's own memory. Null when that fails, and with it the choice.
    libav::Frame download(libav::Frame frame);

  private:
    void openFrom(size_t choice);
    int receive(std::deque<libav::Frame>& frames);

    const AVStream& stream_;
    const std::vector<DecoderChoice>& choices_;
    size_t choice_ = 0;
    libav::Decoder decoder_;
    bool hasDelivered_ = false;
    int packetsTaken_ = 0;
    // Films that came from an AVI file only tell the order of decoding; their pictures take those times in turn.
    bool tellsShowingOrder_ = false;
    std::deque<int64_t> times_;
};
