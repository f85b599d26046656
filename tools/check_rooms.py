#!/usr/bin/env python3
"""Fails when a room includes one that stands above it, asks a disk past DiskNames, or keeps for later what may have gone
by then. Run from the root."""
import pathlib
import re
import sys

# Each floor from its roof down.
FLOORS = {
    "app": "launch settings network transfer store library player playback convert shell data".split(),
    "engine": "control codecs mpegaudio video subtitles demux audio stream base".split(),
    "platform": "media net ui foundation audio smb text decoding failures".split(),
}
# What the application may ask of the engine. All other state of the engine belongs to the engine's own thread.
ENGINE_DOORS = {"engine/" + header + ".h" for header in (
    "base/cancel_token base/load_record base/player_bridge base/web_origin control/commands control/engine "
    "control/system_player_subtitles stream/address stream/stream subtitles/captions subtitles/markup "
    "subtitles/subtitles").split()}
WITHOUT_QT = ("engine/", "platform/audio/", "platform/smb/", "platform/text/", "platform/decoding/",
              "platform/failures/")

# DiskNames knows odd names and what isn't known yet, and ends a test build that asks where the screen would stand still.
# QFileInfo may take a path apart.
ASKS_DISK = re.compile(r"\bQFileInfo\b(?!>|\(([^()]|\([^()]*\))*\)\.(path|fileName|baseName|completeBaseName|suffix)\()"
                       r'|\bQFile( \w+)?[({](?!(QStringLiteral\()?":/)'
                       r"|\bQFile::exists\(|\.(exists|entryList|entryInfoList)\(|std::filesystem|\b(l?stat|access|opendir)\(")
MAY_ASK_DISK = (
    # On threads that may wait, with paths that DiskNames has given.
    "app/convert/converter.cpp", "app/data/folder_locks.cpp", "app/data/library_files.cpp",
    "app/data/library_paths.cpp", "app/library/file_entry.cpp", "app/library/files/",
    "app/network/downloads/download_file.cpp", "app/playback/engine_bridge.cpp",
    "app/playback/subtitles/subtitle_files.cpp", "app/transfer/ftp/", "app/transfer/shared_library.cpp",
    "platform/media/library/media_folders.cpp", "platform/media/pictures/picture_file.cpp",
    # For what comes with the program or the system, or is kept for it.
    "app/launch/", "app/playback/media_player_service.cpp", "app/playback/picture/video_surface.cpp",
    "app/store/feeds/response_cache.cpp", "app/transfer/http/transfer_site.cpp", "platform/foundation/",
    "platform/media/library/media_notes.cpp", "platform/net/local_network.cpp", "platform/net/web_cookies.cpp",
    "platform/smb/",
)

# A question or work in the background may outlast whom it is for, and the order of the rows.
KEEPS_ROW = re.compile(r"Alert::answered,[^\[;]*\[[^\]]*\b(row|index)\b[^\]]*\]")
BARE_THIS = re.compile(r"(^|,)\s*(this|&)\s*(,|$)")
WITHOUT_OWNER = re.compile(r"\b(singleShot\([^,;]+|connect\([^,;]+,\s*(qOverload<[^;>]*>\()?&[\w:]+\)?),"
                           r"\s*\[([^\]]*\bthis\b|[&=]\s*[,\]])")
MAY_KEEP_THIS = (
    "app/convert/conversion.cpp",  # hands it on to the main thread, which knows whether it is still there
    "app/library/file_entry.cpp",  # waits for the work
    "platform/foundation/",        # lives as long as the process
)


def may_include(floor, room, other_floor, other_room, header):
    if floor == other_floor:
        rooms = FLOORS[floor]
        return room == "main.cpp" or rooms.index(other_room) >= rooms.index(room)
    if floor == "app":
        return other_floor == "platform" or (room in ("playback", "launch") and header in ENGINE_DOORS)
    return floor == "engine" and other_floor == "platform" and other_room in ("audio", "smb", "text", "decoding", "failures")


def captures_of_background_work(text):
    given = r"runInBackground\(\s*(?:[^,()\[]+(?:\(\))?,\s*)?"
    yield from re.findall(given + r"\[([^\]]*)\]", text)
    for call in re.finditer(given + r"(\w+)[,)]", text):
        yield from re.findall(rf"\bauto {call[1]} = \[([^\]]*)\]", text[:call.start()])[-1:]


faults = []
for path in sorted(path for floor in FLOORS for path in pathlib.Path(floor).rglob("*") if path.suffix in (".h", ".cpp")):
    text = path.read_text(encoding="utf-8")
    for header, other_floor, other_room in re.findall(r'^#include "((\w+)/(\w+)/[^"]+)"', text, re.M):
        if other_floor not in FLOORS or not may_include(*path.parts[:2], other_floor, other_room, header):
            faults.append(f"{path} may not include {header}")
    if str(path).startswith(WITHOUT_QT) and re.search(r"^#include <Q", text, re.M):
        faults.append(f"{path} may not include Qt")
    if KEEPS_ROW.search(text):
        faults.append(f"{path} keeps a row's number over a question: keep what is in the row")
    if WITHOUT_OWNER.search(text):
        faults.append(f"{path} connects a function that takes `this` or everything without naming a receiver")
    if not str(path).startswith(MAY_KEEP_THIS) and any(map(BARE_THIS.search, captures_of_background_work(text))):
        faults.append(f"{path} works in the background with a bare `this`, which may have gone: see background.h")
    if path.parts[0] != "engine" and not str(path).startswith(MAY_ASK_DISK):
        faults += [f"{path} asks a disk past DiskNames: {line.strip()}" for line in text.splitlines()
                   if ASKS_DISK.search(line) and "DiskNames::" not in line]
sys.exit("\n".join(faults) or 0)
