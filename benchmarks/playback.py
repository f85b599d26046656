#!/usr/bin/env python3
"""Plays a film in Vesmira and in ffplay, one after the other, on the same virtual display, and compares
how soon the first picture is there (from the program's start, and from a tap in the library) and the processor
time and memory; then how soon a tap on the seek bar brings a new picture, wherever it lands. A film that the system
player takes is played by that and by the engine.

playback.py [--weak] FILM [SECONDS]      needs build/release/vesmira, Xvfb, xdotool and ffplay
  --weak    as on a cheap phone: on two cores, of which others take three quarters
"""
import argparse, os, pathlib, plistlib, shutil, statistics, subprocess, sys, tempfile, time

from display import Display, height, width

program = pathlib.Path(__file__).resolve().parent.parent / "build/release/vesmira"


def processor_time(process):
    fields = pathlib.Path(f"/proc/{process.pid}/stat").read_text().rsplit(")", 1)[1].split()
    return (int(fields[11]) + int(fields[12])) / os.sysconf("SC_CLK_TCK")


def end(process):
    process.terminate()
    try:
        process.wait(10)
    except subprocess.TimeoutExpired:  # ffplay sometimes hangs
        process.kill()
        process.wait()


def from_start(display, command, quiet):
    """Milliseconds from the start of a program to its first picture: the middle of seven starts."""
    times = []
    for _ in range(7):
        display.wait(False, time.monotonic())
        start = time.monotonic()
        process = subprocess.Popen(command, **quiet)
        times.append(display.wait(True, start))
        end(process)
    return statistics.median(times)


def seeking(display, tap):
    """Milliseconds from a tap on a place of the paused film to its first new picture."""
    times = []
    for place in (0.31, 0.83, 0.12, 0.57, 0.95, 0.44, 0.7):
        display.wait_for_rest()
        before, start = display.shown(), time.monotonic()
        tap(place)
        while display.shown() == before and time.monotonic() < start + 20:
            time.sleep(0.001)
        times.append(1000 * (time.monotonic() - start))
    return f"new picture {statistics.median(times):4.0f} ms after a tap on the seek bar, {max(times):4.0f} at most"


def playing(display, process, seconds):
    time.sleep(6)  # the controls go by themselves
    start = processor_time(process)
    pictures = display.pictures(seconds)
    used = processor_time(process) - start
    memory = int(pathlib.Path(f"/proc/{process.pid}/statm").read_text().split()[1]) * os.sysconf("SC_PAGESIZE")
    return f"{pictures:4.1f} pictures a second, processor {100 * used / seconds:3.0f} %, memory {memory >> 20} MiB"


def main():
    parser = argparse.ArgumentParser(usage=__doc__)
    parser.add_argument("--weak", action="store_true")
    parser.add_argument("film", type=pathlib.Path)
    parser.add_argument("seconds", type=int, nargs="?", default=20)
    arguments = parser.parse_args()
    film, seconds = arguments.film, arguments.seconds
    display = Display()
    others = []
    if arguments.weak:
        cores = sorted(os.sched_getaffinity(0))
        for core in cores[:2]:
            os.sched_setaffinity(0, {core})
            others += [subprocess.Popen([sys.executable, "-c", "while True: pass"]) for _ in range(3)]
        os.sched_setaffinity(0, cores[:2])  # for the programs that are started
    home = pathlib.Path(tempfile.mkdtemp())
    environment = {**os.environ, "DISPLAY": display.name, "VESMIRA_HOME": str(home), "SDL_AUDIODRIVER": "dummy",
                   "QT_QPA_PLATFORM": "xcb", "XDG_RUNTIME_DIR": str(home)}
    (home / "Documents").mkdir()
    os.link(film, home / "Documents" / film.name) if film.stat().st_dev == home.stat().st_dev else shutil.copy(
        film, home / "Documents")
    quiet = {"stdout": subprocess.DEVNULL, "stderr": subprocess.DEVNULL, "env": environment}
    press = lambda key: subprocess.run(["xdotool", "key", key], env=environment)
    try:
        for way in ["system", "engine"] if film.suffix in (".mp4", ".m4v", ".mov") else ["engine"]:
            settings = {"HardwareDecoding": "1" if way == "system" else "0", "VideoStartPlace": "1"}
            (home / "Documents/.Settings.plist").write_bytes(plistlib.dumps(settings))
            vesmira = subprocess.Popen([program], **quiet)
            windows = subprocess.run(["xdotool", "search", "--sync", "--onlyvisible", "--pid", str(vesmira.pid)],
                                     env=environment, capture_output=True, text=True).stdout.split()
            subprocess.run(["xdotool", "windowmove", windows[-1], "0", "0", "windowsize", windows[-1], str(width),
                            str(height)], env=environment)
            display.wait_for_rest()
            start = time.monotonic()
            display.click(800, 198)
            tapped = display.wait(True, start)
            figures = playing(display, vesmira, seconds)
            press("space")
            display.click(width * 0.48, height * 0.37)  # brings the controls
            sought = seeking(display, lambda place: display.click(width * (0.2335 + 0.533 * place), height * 0.9135))
            end(vesmira)
            started = from_start(display, [program, film], quiet)  # its window is as it was left
            print(f"{way:7} first picture {started:4.0f} ms after the start, {tapped:4.0f} after a tap; {figures}; {sought}")

        ffplay = ["ffplay", "-noborder", "-left", "0", "-top", "0", "-x", str(width), "-y", str(height), film]
        started = from_start(display, ffplay, quiet)
        process = subprocess.Popen(ffplay, **quiet)
        figures = playing(display, process, seconds)
        press("p")
        sought = seeking(display, lambda place: display.click(width * place, height * 0.9, button=3))
        end(process)
        print(f"ffplay  first picture {started:4.0f} ms after the start; {figures}; {sought}")
    finally:
        for process in [*others, display.server]:
            process.terminate()
        shutil.rmtree(home)


main()
