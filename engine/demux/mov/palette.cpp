/*
 * Builds the colour table of a picture with few bits per pixel, either from the entries in its
 * description or, when the flags ask for it, from QuickTime's default colours or a grey ramp. Both
 * ways fill the same list of 0xRRGGBB numbers, one for each value that a pixel can have, which is
 * written out as bytes at the end.
 */
#include "engine/demux/mov/palette.h"

#include "engine/base/mp_msg.h"

namespace mov {

namespace {

constexpr uint32_t qt_default_palette_4[] = {0x93655E, 0xFFFFFF, 0xDFD0AB, 0x000000};
constexpr uint32_t qt_default_palette_16[] = {0xFFFBFF, 0xEFD9BB, 0xE8C9B1, 0x93655E, 0xFCDEE8, 0x9D8891,
                                              0xFFFFFF, 0xFFFFFF, 0xFFFFFF, 0x474837, 0x7A5E55, 0xDFD0AB,
                                              0xFFFBF9, 0xE8CAC5, 0x8A7C77, 0x000000};

// A cube of colours, ramps of red, green, blue and grey, and black.
uint32_t qt_default_palette_256(uint32_t index) {
    constexpr uint32_t levels[] = {0xEE, 0xDD, 0xBB, 0xAA, 0x88, 0x77, 0x55, 0x44, 0x22, 0x11};
    constexpr uint32_t ramps[] = {0x010000, 0x000100, 0x000001, 0x010101, 0}, CUBE = 215;
    // Six levels per channel, 51 apart, counted down from white: index 1 gives 0xFFFFCC. The
    // cube's last colour, index 215, would be black; the ramps start there instead, and black ends
    // the table.
    if (index < CUBE) return 0xFFFFFF - 51 * (index / 36 << 16 | index / 6 % 6 << 8 | index % 6);
    return ramps[(index - CUBE) / 10] * levels[(index - CUBE) % 10];
}

void fill_default(std::vector<uint32_t>& colours, bool grey, uint32_t codec) {
    const auto count = uint32_t(colours.size());
    mp_msg(MSGT_DEMUX, MSGL_V, "Using default QT %s palette\n", grey ? "grayscale" : "colour");
    const bool negative = grey && count == 256 && codec == fourcc("cvid");
    if (negative)
        mp_msg(MSGT_DEMUX, MSGL_V, "MOV: greyscale cvid with default palette, enabling negative palette hack.\n");
    for (uint32_t i = 0; i < count; i++) {
        // The factor copies one level into all four bytes. Four greys come out as 255, 170, 85 and
        // 0; the negative ramp rises from 0 instead. There must be at least two colours, or this
        // divides by zero.
        if (grey)
            colours[i] = 0x01010101 * (negative ? i : 255 - i * 255 / (count - 1));
        else
            colours[i] = count == 4    ? qt_default_palette_4[i]
                         : count == 16 ? qt_default_palette_16[i]
                                       : qt_default_palette_256(i);
    }
}

}  // namespace

std::vector<uint8_t> read_palette(byte_reader bytes, int depth, bool grey, uint32_t codec) {
    constexpr unsigned DEFAULT_TABLE = 8, SEQUENTIAL = 0x8000;
    // All start at 0, so entries that the file leaves out are black.
    std::vector<uint32_t> colours(size_t(1) << depth);
    const uint32_t flags = bytes.be16(), start = bytes.be32(), count_flags = bytes.be16(), end = bytes.be16();
    mp_msg(MSGT_DEMUX, MSGL_V, "Allocated %zu entries for palette\n", colours.size());
    mp_msg(MSGT_DEMUX, MSGL_DBG2, "QT palette: start: %x, end: %x, count flag: %u, flags: %x\n", start, end,
           count_flags, flags);
    if (flags & DEFAULT_TABLE) {
        fill_default(colours, grey, codec);
    } else {
        mp_msg(MSGT_DEMUX, MSGL_V, "Loading palette from file\n");
        // An entry has 8 bytes: its number and three 16-bit parts. The loop also stops when the
        // bytes run out, whatever `end` says.
        for (uint32_t number = start; number <= end && bytes.left() >= 8; number++) {
            const uint32_t own = bytes.be16(), index = count_flags & SEQUENTIAL ? number : own;
            uint32_t colour = 0;
            // Keeps the high byte of each part: 0xFFFF, 0x8000, 0 become 0xFF8000.
            for (int part = 0; part < 3; part++) colour = colour << 8 | bytes.be16() >> 8;
            if (index < colours.size())
                colours[index] = colour;
            else
                mp_msg(MSGT_DEMUX, MSGL_V, "QT palette: skipped entry (out of count): %u of %zu\n", index,
                       colours.size());
        }
    }
    std::vector<uint8_t> palette;
    for (const uint32_t colour : colours)
        for (int shift = 0; shift < 32; shift += 8) palette.push_back(uint8_t(colour >> shift));
    return palette;
}

}  // namespace mov
