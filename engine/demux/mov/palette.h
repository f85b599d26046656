// The colours of QuickTime pictures with 2, 4 or 8 bits.
#pragma once
#include <vector>

#include "engine/base/byte_reader.h"

namespace mov {

// Blue, green, red and a spare byte for each. `bytes` begins at the description's colour table ID.
std::vector<uint8_t> read_palette(byte_reader bytes, int depth, bool grey, uint32_t codec);

}  // namespace mov
