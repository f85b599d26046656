#!/usr/bin/env python3
"""Fails when a room includes one that stands above it. Run from the root."""
import pathlib
import re
import sys

# Each floor from its roof down.
FLOORS = {
    "app": "launch settings network transfer store library player playback convert shell data".split(),
    "engine": "control codecs mpegaudio video subtitles demux audio stream base".split(),
    "platform": "media net ui foundation audio smb text decoding failures".split(),
}
WITHOUT_QT = ("engine/", "platform/audio/", "platform/smb/", "platform/text/", "platform/decoding/",
              "platform/failures/")


def may_include(floor, room, other_floor, other_room):
    if floor == other_floor:
        rooms = FLOORS[floor]
        return room == "main.cpp" or rooms.index(other_room) >= rooms.index(room)
    if floor == "app":
        return other_floor == "platform" or room in ("playback", "launch")
    return floor == "engine" and other_floor == "platform" and other_room in ("audio", "smb", "text", "decoding", "failures")


faults = []
for path in sorted(path for floor in FLOORS for path in pathlib.Path(floor).rglob("*") if path.suffix in (".h", ".cpp")):
    text = path.read_text(encoding="utf-8")
    for header, other_floor, other_room in re.findall(r'^#include "((\w+)/(\w+)/[^"]+)"', text, re.M):
        if other_floor not in FLOORS or not may_include(*path.parts[:2], other_floor, other_room):
            faults.append(f"{path} may not include {header}")
    if str(path).startswith(WITHOUT_QT) and re.search(r"^#include <Q", text, re.M):
        faults.append(f"{path} may not include Qt")
sys.exit("\n".join(faults) or 0)
