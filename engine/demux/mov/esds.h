// The elementary stream descriptor of MPEG-4 Systems, as an "esds" atom holds it: which codec, and its setup.
#pragma once
#include <optional>

#include "engine/base/byte_reader.h"

struct esds_t {
    uint8_t objectTypeId = 0, streamType = 0;
    uint32_t bufferSizeDB = 0, maxBitrate = 0, avgBitrate = 0;
    std::span<const uint8_t> decoderConfig;  // in the bytes that were parsed; may be empty
};

std::optional<esds_t> mp4_parse_esds(byte_reader bytes);  // nothing when it describes no decoder
