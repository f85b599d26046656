#!/usr/bin/env python3
"""Draws the symbols of the on-screen display and writes them, as a TrueType font, to symbol_font.cpp."""
import math
import pathlib
import struct

EM, TOP = 1000, 800


def box(x1, y1, x2, y2):
    return [(x1, y1), (x1, y2), (x2, y2), (x2, y1)]  # clockwise fills, anticlockwise cuts out


def arrow(base, tip):
    return [(base, 100), (base, 700), (tip, 400)][:: 1 if tip > base else -1]


def arc(radius, first=0, last=360, x=400, y=400):
    angles = (math.radians(angle) for angle in range(first, last + 1, 15))
    return [(round(x + radius * math.sin(angle)), round(y + radius * math.cos(angle))) for angle in angles]


def ray(degrees):
    sin, cos = math.sin(math.radians(degrees)), math.cos(math.radians(degrees))
    return [(round(400 + x * cos + y * sin), round(400 - x * sin + y * cos)) for x, y in box(-30, 230, 30, 340)]


RING = [arc(320), arc(260)[::-1]]
SYMBOLS = {  # code: width, contours
    0x01: (800, [arrow(150, 670)]),  # play
    0x02: (800, [box(170, 100, 340, 700), box(460, 100, 630, 700)]),  # pause
    0x03: (800, [box(130, 130, 670, 670)]),  # stop
    0x04: (800, [arrow(400, 60), arrow(740, 400)]),  # rewind
    0x05: (800, [arrow(60, 400), arrow(400, 740)]),  # forward
    0x06: (800, RING + [box(375, 375, 425, 610), box(425, 375, 560, 425)]),  # clock
    0x07: (800, RING + [arc(270, 0, 180)]),  # contrast
    0x08: (800, [arc(220, 60, 300, y=300) + [(400, 740)]]),  # saturation
    0x09: (800, [[(80, 130), (720, 670), (720, 130)]]),  # volume
    0x0A: (800, [arc(160)] + [ray(degrees) for degrees in range(0, 360, 45)]),  # brightness
    0x0B: (800, [arc(150, y=560), arc(150, x=220, y=250), arc(150, x=580, y=250)]),  # hue
    0x10: (300, [box(50, 50, 130, 750), box(130, 50, 250, 120), box(130, 680, 250, 750)]),  # the bar's start
    0x11: (250, [box(60, 150, 190, 650)]),  # a cell up to its value
    0x12: (300, [box(170, 50, 250, 750), box(50, 50, 170, 120), box(50, 680, 170, 750)]),  # its end
    0x13: (250, [box(75, 350, 175, 450)]),  # a cell behind its value
}


def pack(form, *values):
    return struct.pack(">" + form, *values)


def outline(contours):
    xs, ys = zip(*(point for contour in contours for point in contour))
    data = pack("5h", len(contours), min(xs), min(ys), max(xs), max(ys))
    data += b"".join(pack("H", sum(map(len, contours[: i + 1])) - 1) for i in range(len(contours)))
    data += pack("H", 0) + b"\1" * len(xs)  # no instructions; all points lie on the outline
    for axis in xs, ys:
        data += b"".join(pack("h", now - before) for before, now in zip((0,) + axis, axis))
    return data + b"\0" * (len(data) % 2), min(xs)


def font():
    glyphs, places, metrics = b"", pack("2H", 0, 0), pack("Hh", 500, 0)  # glyph 0 is empty
    for width, contours in SYMBOLS.values():
        data, left = outline(contours)
        glyphs += data
        places += pack("H", len(glyphs) // 2)
        metrics += pack("Hh", width, left)
    count = len(SYMBOLS) + 1
    indices = [list(SYMBOLS).index(code) + 1 if code in SYMBOLS else 0 for code in range(max(SYMBOLS) + 1)]
    tables = {
        b"cmap": pack("4HI", 0, 1, 3, 1, 12) + pack(f"{5 + len(indices)}H", 6, 10 + 2 * len(indices), 0, 0xE000, len(indices), *indices),
        b"glyf": glyphs,
        b"head": pack("4I2H2q4h5h", 0x10000, 0x10000, 0, 0x5F0F3CF5, 3, EM, 0, 0, 0, 0, TOP, TOP, 0, 5, 2, 0, 0),
        b"hhea": pack("I16h", 0x10000, TOP, 0, 0, TOP, 0, 0, TOP, 1, *[0] * 7, count),
        b"hmtx": metrics,
        b"loca": places,
        b"maxp": pack("I14H", 0x10000, count, 100, 10, 0, 0, 1, *[0] * 8),
    }
    directory, body = pack("I4H", 0x10000, len(tables), 64, 2, 48), b""
    for tag, data in tables.items():
        directory += tag + pack("3I", 0, 12 + 16 * len(tables) + len(body), len(data))
        body += data + b"\0" * (-len(data) % 4)
    return directory + body


data = font()
rows = "\n".join('    "' + "".join(f"\\x{byte:02x}" for byte in data[i : i + 28]) + '"' for i in range(0, len(data), 28))
(pathlib.Path(__file__).parent.parent / "engine/subtitles/osd/symbol_font.cpp").write_text(
    f"""// Written by tools/{pathlib.Path(__file__).name}, which has the shapes.
#include "engine/subtitles/osd/font.h"

constexpr char font_file[] =
{rows};

std::span<const uint8_t> symbol_font() {{
    return {{reinterpret_cast<const uint8_t*>(font_file), sizeof font_file - 1}};
}}
"""
)
