#!/usr/bin/env python3
"""Plays a film in Vesmira and in ffplay, one after the other, on the same virtual display, and compares
how soon the first picture is there (from the program's start, and from a tap in the library) and the processor
time and memory. A film that the system player takes is played by that and by the engine.

playback.py FILM [SECONDS]      needs build/release/vesmira, Xvfb, xdotool and ffplay
"""
import ctypes, os, pathlib, plistlib, shutil, statistics, subprocess, sys, tempfile, time

program = pathlib.Path(__file__).resolve().parent.parent / "build/release/vesmira"
width, height = 1920, 1080


class Display:
    """A virtual screen whose pixels can be read and touched without delay."""

    def __init__(self):
        read, write = os.pipe()
        self.server = subprocess.Popen(
            ["Xvfb", "-displayfd", str(write), "-screen", "0", f"{width}x{height}x24"], pass_fds=[write],
            stderr=subprocess.DEVNULL)
        self.name = ":" + os.read(read, 16).decode().strip()
        self.x = ctypes.CDLL("libX11.so.6")
        self.test = ctypes.CDLL("libXtst.so.6")
        self.x.XOpenDisplay.restype = self.x.XDefaultRootWindow.restype = self.x.XGetImage.restype = ctypes.c_void_p
        self.x.XGetPixel.restype = ctypes.c_ulong
        self.connection = ctypes.c_void_p(self.x.XOpenDisplay(self.name.encode()))
        self.window = ctypes.c_void_p(self.x.XDefaultRootWindow(self.connection))

    def colourful(self, x=width // 2 - 200, y=height // 2):
        image = ctypes.c_void_p(
            self.x.XGetImage(self.connection, self.window, x, y, 1, 1, ctypes.c_ulong(0xFFFFFF), 2))
        pixel = self.x.XGetPixel(image, 0, 0)
        self.x.XDestroyImage(image)
        channels = pixel >> 16 & 255, pixel >> 8 & 255, pixel & 255
        return max(channels) - min(channels) > 90

    def pictures(self, seconds):
        """How many different pictures were there?"""
        count, last, end = 0, None, time.monotonic() + seconds
        while time.monotonic() < end:
            image = ctypes.c_void_p(self.x.XGetImage(self.connection, self.window, 0, 0, width // 2, height // 2,
                                                     ctypes.c_ulong(0xFFFFFF), 2))
            data = ctypes.cast(image, ctypes.POINTER(ctypes.c_void_p))[2]  # after width, height, xoffset and format
            shown = ctypes.string_at(data, width // 2 * (height // 2) * 4)
            self.x.XDestroyImage(image)
            count += shown != last
            last = shown
            time.sleep(0.004)
        return count / seconds

    def wait(self, colourful, start):
        while self.colourful() != colourful:
            if time.monotonic() - start > 20:
                sys.exit("no picture")
            time.sleep(0.001)
        return 1000 * (time.monotonic() - start)

    def click(self, x, y):
        self.test.XTestFakeMotionEvent(self.connection, -1, x, y, 0)
        self.test.XTestFakeButtonEvent(self.connection, 1, 1, 0)
        self.test.XTestFakeButtonEvent(self.connection, 1, 0, 0)
        self.x.XFlush(self.connection)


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


def playing(display, process, seconds):
    time.sleep(6)  # the controls go by themselves
    start = processor_time(process)
    pictures = display.pictures(seconds)
    used = processor_time(process) - start
    memory = int(pathlib.Path(f"/proc/{process.pid}/statm").read_text().split()[1]) * os.sysconf("SC_PAGESIZE")
    end(process)
    return f"{pictures:4.1f} pictures a second, processor {100 * used / seconds:3.0f} %, memory {memory >> 20} MiB"


def main():
    film = pathlib.Path(sys.argv[1])
    seconds = int(sys.argv[2]) if len(sys.argv) > 2 else 20
    display = Display()
    home = pathlib.Path(tempfile.mkdtemp())
    environment = {**os.environ, "DISPLAY": display.name, "VESMIRA_HOME": str(home), "SDL_AUDIODRIVER": "dummy",
                   "QT_QPA_PLATFORM": "xcb", "XDG_RUNTIME_DIR": str(home)}
    (home / "Documents").mkdir()
    os.link(film, home / "Documents" / film.name) if film.stat().st_dev == home.stat().st_dev else shutil.copy(
        film, home / "Documents")
    quiet = {"stdout": subprocess.DEVNULL, "stderr": subprocess.DEVNULL, "env": environment}
    try:
        for way in ["system", "engine"] if film.suffix in (".mp4", ".m4v", ".mov") else ["engine"]:
            settings = {"HardwareDecoding": "1" if way == "system" else "0", "VideoStartPlace": "1"}
            (home / "Documents/.Settings.plist").write_bytes(plistlib.dumps(settings))
            vesmira = subprocess.Popen([program], **quiet)
            time.sleep(2)
            windows = subprocess.run(["xdotool", "search", "--onlyvisible", "--pid", str(vesmira.pid)],
                                     env=environment, capture_output=True, text=True).stdout.split()
            subprocess.run(["xdotool", "windowmove", windows[-1], "0", "0", "windowsize", windows[-1], str(width),
                            str(height)], env=environment)
            time.sleep(1)
            start = time.monotonic()
            display.click(800, 198)
            tapped = display.wait(True, start)
            figures = playing(display, vesmira, seconds)
            started = from_start(display, [program, film], quiet)  # its window is as it was left
            print(f"{way:7} first picture {started:4.0f} ms after the start, {tapped:4.0f} after a tap; {figures}")

        ffplay = ["ffplay", "-noborder", "-left", "0", "-top", "0", "-x", str(width), "-y", str(height), film]
        started = from_start(display, ffplay, quiet)
        figures = playing(display, subprocess.Popen(ffplay, **quiet), seconds)
        print(f"ffplay  first picture {started:4.0f} ms after the start; {figures}")
    finally:
        display.server.terminate()
        shutil.rmtree(home)


main()
