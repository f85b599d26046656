// What the tests of this folder share.
#pragma once
#include <array>
#include <bit>
#include <string>

#include "tests/support/byte_composer.h"

using area = std::array<int, 4>;  // x, y, w, h

// Subtitle page 888 with this text in row 20, as the units in which DVB sends its lines.
inline std::vector<byte_composer> teletext_units(const std::string& subtitle) {
    const auto unit_of = [](byte_composer line, std::string text) {
        text.resize(42 - line.size(), ' ');
        for (const uint8_t letter : text) line.u8(letter | (std::popcount(letter) % 2 ? 0 : 0x80));
        auto unit = bytes().be16(0xE7E4);
        for (const uint8_t byte : line) unit.u8((byte * 0x0202020202ULL & 0x010884422010ULL) % 1023);  // reversed
        return unit;
    };
    return {unit_of({0x15, 0x15, 0xD0, 0xD0, 0x15, 0xD0, 0x15, 0xD0, 0x02, 0x15}, ""),
            unit_of({0x15, 0x8C}, subtitle.empty() ? "" : "  \x0B\x0B" + subtitle + "\x0A\x0A"),
            unit_of({0x15, 0x15, 0xEA, 0xEA, 0x15, 0x15, 0x15, 0x15, 0x15, 0x15}, "")};  // the next heading ends it
}
