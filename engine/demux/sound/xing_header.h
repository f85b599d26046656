// The silent first frame in which encoders of layer 3 describe the whole file: "Xing", "Info" or "VBRI".
#pragma once
#include <cstdint>
#include <optional>
#include <span>

#include "engine/demux/headers/audio_headers.h"

struct xing_header {
    uint32_t frames = 0, bytes = 0;  // 0 when not told; this frame isn't among the frames
    bool tells_padding = false;
    int start_padding = 0, end_padding = 0;  // samples that the encoder added
};

std::optional<xing_header> parse_xing_header(std::span<const uint8_t> frame, const mp3_header& header);
