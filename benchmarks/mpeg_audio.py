#!/usr/bin/env python3
"""Plays ten minutes of MP3 and of MP2 with the engine's own decoder and with FFmpeg's, and compares processor times.

Build build/release/tovarin first. Each decoder runs in turn, and its best run counts.
"""
import os
import subprocess
from pathlib import Path

root = Path(__file__).resolve().parent.parent
folder = root / "build" / "benchmark"
runs = 3
sound = "aevalsrc=.3*sin(2500*t)+.2*random(0)|.3*sin(900*t)+.2*random(1):d=10"


def make(name, bitrate):
    path = folder / name
    if not path.exists():
        folder.mkdir(parents=True, exist_ok=True)
        piece = path.with_stem("piece")
        ffmpeg = ["ffmpeg", "-nostdin", "-v", "error", "-y"]
        subprocess.run(ffmpeg + ["-f", "lavfi", "-i", sound, "-b:a", bitrate, piece], check=True)
        subprocess.run(ffmpeg + ["-stream_loop", "59", "-i", piece, "-c", "copy", path], check=True)
    return path


def seconds(codec, path):
    before = sum(os.times()[2:4])
    command = [root / "build" / "release" / "tovarin", "--fast", "-ac", codec, path]
    subprocess.run(command, stdin=subprocess.DEVNULL, capture_output=True, check=True)
    return sum(os.times()[2:4]) - before


for name, bitrate, peer in ("128.mp3", "128k", "ffmp3float"), ("320.mp3", "320k", "ffmp3float"), ("192.mp2", "192k", "ffmp2float"):
    path = make(name, bitrate)
    ours, theirs = map(min, zip(*[(seconds("mp3", path), seconds(peer, path)) for _ in range(runs)]))
    print(f"{name}: {ours:.2f} s, {peer} {theirs:.2f} s ({ours / theirs:.2f} of its time)")
