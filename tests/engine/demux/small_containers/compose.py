"""Writes the containers for which ffmpeg has no muxer, from bare streams that it made.

usage: compose.py FOLDER    reads the bare streams from there, and puts the files beside them
"""
import json
import os
import random
import struct
import subprocess
import sys

FPS = 25
MPEG_AUDIO_SECONDS = 1152 / 48000


def frames(name, *options):
    """(bytes, is a key frame, time) of each frame of a stream that has nothing between them."""
    probe = subprocess.check_output(["ffprobe", "-v", "error", "-fflags", "+genpts", "-of", "json", "-show_packets",
                                     *options, name])
    with open(name, "rb") as file:
        data = file.read()
    return [(data[int(p["pos"]):][:int(p["size"])], "K" in p["flags"], float(p.get("pts_time", 0)))
            for p in json.loads(probe)["packets"]]


def timed(stream, seconds, kind):
    return [(number * seconds, kind, number, data, key) for number, (data, key, _) in enumerate(stream)]


def pieces(data, size):
    return [data[at:at + size] for at in range(0, len(data), size)]


def ogg_checksum(data):
    checksum = 0
    for byte in data:
        checksum ^= byte << 24
        for _ in range(8):
            checksum = checksum << 1 ^ 0x104C11DB7 if checksum & 1 << 31 else checksum << 1
    return checksum


class OggStream:
    def __init__(self, serial):
        self.serial, self.sequence = serial, 0

    def pages(self, granule, *packets):
        """Few segments to a page, so that packets run over."""
        segments = [part for packet in packets for part in pieces(packet, 255) + [b""] * (len(packet) % 255 == 0)]
        result, is_open = b"", False
        for page in pieces(segments, 4):
            ends_packet = any(len(part) < 255 for part in page)
            head = b"OggS" + struct.pack("<BBqII", 0, is_open | 2 * (self.sequence == 0),
                                         granule if ends_packet else -1, self.serial, self.sequence)
            rest = bytes([len(page), *map(len, page)]) + b"".join(page)
            result += head + struct.pack("<I", ogg_checksum(head + bytes(4) + rest)) + rest
            is_open = len(page[-1]) == 255
            self.sequence += 1
        return result


def comments(*lines):
    return b"\3vorbis" + struct.pack("<II", 0, len(lines)) + b"".join(struct.pack("<I", len(x)) + x for x in lines) + b"\1"


def ogm_header(kind, subtype, time_unit, samples_per_unit, rest):
    return b"\1" + struct.pack("<8s4sIqqIIHH", kind, subtype, 52, time_unit, samples_per_unit, 1, 0, 0, 0) + rest


def directshow_header(size, *fields):
    header = bytearray(b"\1Direct Show Samples embedded in Ogg".ljust(size, b"\0"))
    for offset, form, *values in fields:
        struct.pack_into(form, header, offset, *values)
    return bytes(header)


def ogm(video_header, audio_header, *audio_comments):
    video, audio, text = OggStream(7), OggStream(8), OggStream(9)
    data = video.pages(0, video_header) + audio.pages(0, audio_header)
    data += text.pages(0, ogm_header(b"text", b"", 10000, 1, bytes(8)))
    data += video.pages(0, comments(b"TITLE=Composed", b"CHAPTER01=00:00:02.000", b"CHAPTER01NAME=Two"))
    data += audio.pages(0, comments(*audio_comments)) + text.pages(0, comments(b"LANGUAGE=English"))
    packets = timed(frames("bare.m4v"), 1 / FPS, "picture") + timed(frames("bare.mp2"), MPEG_AUDIO_SECONDS, "sound")
    for _, kind, number, frame, key in sorted(packets + [(1, "text", 1000, "Привет".encode("cp1251"), True)]):
        if kind == "picture":
            data += video.pages(number, bytes([8 * key]) + frame)
        elif kind == "sound":
            data += audio.pages(number * 1152, struct.pack("<BH", 0x88, 1152) + frame)
        else:
            data += text.pages(number, struct.pack("<BH", 0x88, 2500) + frame)
    return data


def chunk(name, body):
    return name + struct.pack("<I", len(body)) + body + bytes(len(body) % 2)


def avi(tag, extra, sound):
    """`sound` is cut into as many chunks as there are pictures."""
    pictures = frames("bare.m4v")
    size = -(-len(sound) // len(pictures))

    def track(kind, scale, rate, length, sample_size, form):
        header = struct.pack("<4s16xIIII8xI8x", kind, scale, rate, 0, length, sample_size)
        return chunk(b"LIST", b"strl" + chunk(b"strh", header) + chunk(b"strf", form))

    header = chunk(b"avih", struct.pack("<I12xI4xI28x", 1000000 // FPS, len(pictures), 2))
    header += track(b"vids", 1, FPS, len(pictures), 0, struct.pack("<IiiHH4s20x", 40, 128, 96, 1, 24, b"FMP4"))
    header += track(b"auds", 1, size * FPS, len(sound), 1,
                    struct.pack("<HHIIHHH", tag, 1, 48000, size * FPS, 1, 16, len(extra)) + extra)
    film = b"".join(chunk(b"00dc", picture) + chunk(b"01wb", sound[number * size:][:size])
                    for number, (picture, _, _) in enumerate(pictures))
    return chunk(b"RIFF", b"AVI " + chunk(b"LIST", b"hdrl" + header) + chunk(b"LIST", b"movi" + film))


def vorbis_in_avi_record(song):
    headers, packet, at = [], b"", 0
    while len(headers) < 3:
        sizes = song[at + 27:][:song[at + 26]]
        at += 27 + len(sizes)
        for size in sizes:
            packet, at = packet + song[at:at + size], at + size
            if size < 255:
                headers, packet = headers + [packet], b""
    extension = bytes(6) + bytes.fromhex("6679a46b833f7841966500f0bf6292e5")
    return avi(0xFFFE, extension + struct.pack("<III", *map(len, headers)) + b"".join(headers), song[at:])


def nsv():
    pictures, sound = frames("bare.m4v"), b"".join(frame for frame, _, _ in frames("bare.mp3"))
    text = b"Title=`Composed`"
    data = b"NSVf" + struct.pack("<6I", 28 + len(text), 0xFFFFFFFF, len(pictures) * 1000 // FPS, len(text), 0, 0) + text
    for number, ((picture, key, _), block) in enumerate(zip(pictures, pieces(sound, -(-len(sound) // len(pictures))))):
        auxiliaries = [b"\3\0SUBTabc"] * (number % 3)
        body = b"".join(auxiliaries) + picture
        data += b"NSVsDIVXMP3 " + struct.pack("<HHBh", 128, 96, 0x82, 0) if key else b"\xEF\xBE"
        data += (len(body) << 4 | len(auxiliaries)).to_bytes(3, "little") + struct.pack("<H", len(block)) + body + block
    return data


def lmlm4():
    data = b""
    packets = timed(frames("bare.m4v"), 1 / FPS, "picture") + timed(frames("bare.mp2"), MPEG_AUDIO_SECONDS, "sound")
    for _, kind, _, frame, key in sorted(packets):
        data += struct.pack(">HHI", 0, 4 if kind == "sound" else not key, len(frame) + 8) + frame
        data += bytes(-len(data) % 512)
    return data


def pva():
    def packet(stream, flags, payload):
        return b"AV" + struct.pack(">BBBBH", stream, 0, 0x55, flags, len(payload)) + payload

    pictures, data, held = frames("bare.m2v"), b"", b""
    packets = timed(pictures, 1 / FPS, "picture") + timed(frames("bare.mp2"), MPEG_AUDIO_SECONDS, "sound")
    for time, kind, number, frame, _ in sorted(packets):
        ticks = round((10 + time) * 90000)
        if kind == "sound":
            stamp = struct.pack(">BHH", 0x21, ticks >> 14 | 1, ticks << 1 & 0xFFFF | 1)
            data += packet(2, 0x10, b"\0\0\1\xC0" + struct.pack(">HBBB", 8 + len(frame), 0x80, 0x80, 5) + stamp + frame)
            continue
        kept = len(frame) - number % 4  # the rest comes as the pre-bytes of the next picture
        first, *others = pieces(frame[:kept], 700)
        data += packet(1, 0x10 | len(held), struct.pack(">I", ticks) + held + first)
        data += b"".join(packet(1, 0, piece) for piece in others)
        held = frame[kept:]
    return data + packet(1, 0, held)


def vivo():
    def text(*lines):
        block = b"\r\n" + b"".join(line + b"\r\n" for line in lines)
        return bytes([0, *([0x80 | len(block) >> 7] if len(block) > 127 else []), len(block) & 127]) + block

    data = text(b"Version:Vivo/1.00", b"FPS:25.0", b"Duration:4000", b"TimeUnitNumerator:40000", b"TimeUnitDenominator:1000")
    data += text(b"Width:128", b"Height:96", b"Title:Composed", b"Copyright:" + b"long " * 30)
    with open("bare.g723", "rb") as file:
        sound = [(block, True, 0) for block in pieces(file.read(), 24)]
    for _, kind, number, frame, _ in sorted(timed(frames("bare.h263"), 1 / FPS, "picture") + timed(sound, 0.03, "sound")):
        if kind == "sound":
            data += bytes([0x40 | number & 15]) + frame
            continue
        for piece in pieces(frame, 128):
            data += bytes([0x10 | number & 15] if len(piece) == 128 else [0x20 | number & 15, len(piece)]) + piece
    return data


def vqf():
    """Any bits make a sound, once the kind of window at the start of each frame is one that exists."""
    frame_bits, count, noise = 20000 * 1024 // 22050, 80, random.Random(1)
    sound = int("".join(f"{noise.getrandbits(frame_bits - 4):0{frame_bits}b}" for _ in range(count)), 2)
    header = b"COMM" + struct.pack(">5I", 16, 0, 20, 22, 0) + b"DSIZ" + struct.pack(">II", 4, frame_bits * count // 8)
    header += b"NAME" + struct.pack(">I", 8) + b"Composed"
    return b"TWIN97012000" + struct.pack(">I", len(header)) + header + b"DATA" + sound.to_bytes(frame_bits * count // 8, "big")


def flc():
    def part(kind, body):
        return struct.pack("<IH", len(body) + 6, kind) + body

    palette = part(4, struct.pack("<HBB", 1, 0, 0) + bytes(value * 7 % 256 for value in range(768)))
    film = part(0xF100, bytes(10))
    for number in range(50):
        parts = [palette] * (number == 0) + [part(16, bytes((number + at) % 256 for at in range(32 * 16)))]
        film += part(0xF1FA, struct.pack("<H8x", len(parts)) + b"".join(parts))
    return struct.pack("<I6HI", 128 + len(film), 0xAF12, 50, 32, 16, 8, 0, 40).ljust(128, b"\0") + film


def main():
    os.chdir(sys.argv[1])
    with open("song.ogg", "rb") as first, open("other.ogg", "rb") as second:
        song, other = first.read(), second.read()
    files = {
        "film.ogm": ogm(ogm_header(b"video", b"FMP4", 400000, 1, struct.pack("<II", 128, 96)),
                        ogm_header(b"audio", b"0050", 10000000, 48000, struct.pack("<HHI", 1, 1, 4000)),
                        b"LANGUAGE=German"),
        "directshow.ogm": ogm(
            directshow_header(184, (68, "4s", b"FMP4"), (96, "<I", 0x05589F80), (164, "<q4xII", 400000, 128, 96)),
            directshow_header(142, (96, "<I", 0x05589F81), (124, "<HHIIHHH", 0x50, 1, 48000, 4000, 1, 0, 0))),
        "chained.ogg": song + other,
        "ogg_in_chunks.avi": avi(0x674F, b"", song),
        "ogg_in_record.avi": vorbis_in_avi_record(song),
        "film.nsv": nsv(),
        "card.lmlm4": lmlm4(),
        "card.pva": pva(),
        "film.viv": vivo(),
        "song.vqf": vqf(),
        "cartoon.flc": flc(),
    }
    for name, data in files.items():
        with open(name, "wb") as file:
            file.write(data)


main()
