#!/usr/bin/env python3
"""Decodes 1080p films with tovarin and with ffmpeg, at the same number of threads.

benchmarks/decoding.py [FILE...]

Without files it makes 20 seconds of H.264 and of HEVC, once. Build build/release/tovarin first. Each program runs in turn,
and its best run counts. The last row tells what a subtitle costs that is drawn into every picture.
"""
import os
import subprocess
import sys
from pathlib import Path

root = Path(__file__).resolve().parent.parent
runs = 5


def make_films():
    folder = root / "build" / "benchmark"
    folder.mkdir(parents=True, exist_ok=True)
    encoders = {
        "h264.mp4": ["-c:v", "libx264", "-b:v", "12M"],
        "hevc.mp4": ["-c:v", "libx265", "-preset", "fast", "-b:v", "8M", "-tag:v", "hvc1"],
    }
    picture = "testsrc2=size=1920x1080:rate=30:duration=20,noise=alls=12:allf=t"
    for name, options in encoders.items():
        if not (folder / name).exists():
            source = ["ffmpeg", "-v", "error", "-y", "-f", "lavfi", "-i", picture, "-pix_fmt", "yuv420p"]
            subprocess.run(source + options + [folder / name], check=True)
        yield folder / name


def measure(command):
    """Seconds, seconds of all processors together, and MiB."""
    before = os.times()
    process = subprocess.Popen(command, stdin=subprocess.DEVNULL, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
    _, status, usage = os.wait4(process.pid, 0)
    if status:
        sys.exit(f"{command[0]} failed")
    return os.times().elapsed - before.elapsed, usage.ru_utime + usage.ru_stime, usage.ru_maxrss / 1024


def main():
    threads = min(os.cpu_count(), 8)
    films = sys.argv[1:] or make_films()
    subtitle = root / "build" / "benchmark.srt"
    subtitle.write_text("1\n00:00:00,010 --> 09:00:00,000\nTwo lines that stay\nfor the whole film\n")
    print(f"{'':24}{'seconds':>10}{'cpu':>10}{'MiB':>10}")
    for film in films:
        ours = [root / "build" / "release" / "tovarin", "--fast", film]
        theirs = ["ffmpeg", "-nostdin", "-threads", str(threads), "-i", film, "-an", "-f", "null", "-"]
        drawing = ours[:-1] + ["-noass", "-sub", subtitle, film]
        results = [(measure(ours), measure(theirs), measure(drawing)) for _ in range(runs)]
        *best, drawn = [[min(run[who][i] for run in results) for i in range(3)] for who in range(3)]
        for name, values in zip(("tovarin", "ffmpeg"), best):
            print(f"{Path(film).name + ' ' + name:24}" + "".join(f"{value:10.2f}" for value in values))
        print(f"{'ratio':24}" + "".join(f"{a / b:10.2f}" for a, b in zip(*best)))
        print(f"{'with subtitle / without':24}" + "".join(f"{a / b:10.2f}" for a, b in zip(drawn, best[0])))


main()
