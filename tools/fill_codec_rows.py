#!/usr/bin/env python3
"""Completes rows of the built-in codec table whose driver is "ffmpeg".

A row without "info" gets FFmpeg's description of the decoder; one without "fourcc" and "format" gets the tags that FFmpeg
and engine/demux/riff/codec_tags.cpp know for its codec. Other rows stay as they are. Names that the library lacks are
reported: such rows keep their place and are never tried. Run it after adding a row. With --check it changes nothing, and
fails when a row is incomplete.
"""
import ctypes
import re
import struct
import sys
from pathlib import Path

engine = Path(__file__).resolve().parent.parent / "engine"
avformat = ctypes.CDLL("libavformat.so.59")
avcodec = ctypes.CDLL("libavcodec.so.59")


class AVCodecTag(ctypes.Structure):
    _fields_ = [("id", ctypes.c_uint), ("tag", ctypes.c_uint)]


class AVCodec(ctypes.Structure):
    _fields_ = [("name", ctypes.c_char_p), ("long_name", ctypes.c_char_p), ("type", ctypes.c_int), ("id", ctypes.c_uint)]


avcodec.avcodec_get_name.restype = ctypes.c_char_p
avcodec.avcodec_find_decoder_by_name.restype = ctypes.POINTER(AVCodec)


def ffmpeg_tags(table):
    function = getattr(avformat, table)
    function.restype = ctypes.POINTER(AVCodecTag)
    rows = function()
    i = 0
    while rows[i].id:
        yield rows[i].id, rows[i].tag
        i += 1


def own_tags():
    """Pairs of codec name and tag from codec_tags.cpp."""
    text = (engine / "demux" / "riff" / "codec_tags.cpp").read_text()
    for name, characters, number in re.findall(r"\{AV_CODEC_ID_(\w+), (?:MKTAG\((.*?)\)|(0x\w+))\}", text):
        if number:
            yield name.lower(), int(number, 16)
        else:
            yield name.lower(), struct.unpack("<I", "".join(re.findall("'(.)'", characters)).encode())[0]


def tags_of(decoder, kind):
    name = avcodec.avcodec_get_name(decoder.id).decode()
    tags = [tag for own, tag in own_tags() if own == name]
    for table in f"avformat_get_riff_{kind}_tags", f"avformat_get_mov_{kind}_tags":
        tags += [tag for codec, tag in ffmpeg_tags(table) if codec == decoder.id]
    return list(dict.fromkeys(tags))


def tag_lines(tags):
    texts, numbers = [], []
    for tag in tags:
        characters = struct.pack("<I", tag)
        if all(32 <= c < 127 and c not in b"\"',#;\\" for c in characters):
            texts.append(characters.decode())
        else:
            numbers.append(tag)
    if texts:
        listed = ",".join(texts)
        yield f'    fourcc "{listed}"' if " " in listed else f"    fourcc {listed}"
    for number in numbers:
        yield f"    format 0x{number:X}"


def complete(row):
    header = re.match(r"(video|audio)codec (\w+) driver ffmpeg dll (\S+)", row[0])
    if not header:
        return row
    kind, name, dll = header.groups()
    decoder = avcodec.avcodec_find_decoder_by_name(dll.encode())
    if not decoder:
        print(f"{name}: this library has no decoder '{dll}'")
        return row
    if " info " not in row[0]:
        row[0] += f' info "{decoder.contents.long_name.decode()}"'
    if not any(re.match(r"\s+(fourcc|format) ", line) for line in row):
        lines = list(tag_lines(tags_of(decoder.contents, kind)))
        if not lines:
            print(f"{name}: nobody knows a tag for '{dll}'")
        row[1:1] = lines
    return row


def main():
    path = engine / "codecs" / "builtin_codecs.cpp"
    rows = [[]]
    for line in path.read_text().split("\n"):
        if not line.startswith("    "):
            rows.append([])
        rows[-1].append(line)
    completed = "\n".join(line for row in rows[1:] for line in complete(row))
    if "--check" not in sys.argv:
        path.write_text(completed)
    elif completed != path.read_text():
        sys.exit("Rows of the codec table are incomplete: run tools/fill_codec_rows.py.")


main()
