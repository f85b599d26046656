// Finds the frames of MPEG audio among other bytes.
#pragma once
#include <optional>
#include <span>

#include "engine/demux/headers/audio_headers.h"

namespace mpegaudio {

struct found_frame {
    size_t junk = 0;  // bytes at the start that begin no frame
    size_t size = 0;  // of the frame behind them; 0 when it takes more bytes to tell
    mp3_header header{};
};

// A header is believed when it goes on from `previous`, the frame that ended where the bytes begin; else when its
// frame ends with the bytes or at a header of its kind. `at_end`: no more bytes will come, so a frame may be cut short.
found_frame find_frame(std::span<const uint8_t> bytes, const std::optional<mp3_header>& previous, bool at_end);
// Whether the bytes begin with a header that names no bit rate. What is found in such a stream is there by chance.
bool is_free_format(std::span<const uint8_t> bytes);

}  // namespace mpegaudio
