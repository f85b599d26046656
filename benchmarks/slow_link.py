#!/usr/bin/env python3
"""Films from a server on a slow link: when does the first picture come, or the first sound, and what does it cost?

usage: benchmarks/slow_link.py [--application] [--rate KILOBYTES] [--wait MILLISECONDS] [KIND...]

Plays each kind of film with the engine as the application sets it up, and opens the same address with ffmpeg. All
answers share the link, by default one that is a fifth faster than the film, and each of them takes a while to begin.

With --application it is the application itself, on a virtual display, counted from its first request; and when the film
begins to move, which it does once enough is there.
"""
import argparse, http.server, json, os, pathlib, re, subprocess, tempfile, threading, time

from display import Display

SECONDS, SIZE = 20, 6400  # of each film, in kilobits a second
PICTURES = f"-f lavfi -i testsrc2=s=1280x720:d={SECONDS} "
SOUND = f"-f lavfi -i anoisesrc=d={SECONDS}:a=0.1 "
RATE = f"-b:v {SIZE}k -minrate {SIZE}k -maxrate {SIZE}k -bufsize {SIZE // 4}k "
H264 = PICTURES + SOUND + "-c:v libx264 -preset ultrafast -x264-params nal-hrd=cbr -g 50 -c:a aac " + RATE
KINDS = {
    "mkv": H264 + "film.mkv",
    "mp4, index in front": H264 + "-movflags +faststart front.mp4",
    "mp4, index at the end": H264 + "end.mp4",
    "ts": H264 + "film.ts",
    "avi": PICTURES + SOUND + "-c:v mpeg4 -g 50 -c:a libmp3lame " + RATE + "film.avi",
    "hls": H264 + "-f hls -hls_time 4 -hls_playlist_type vod film.m3u8",
    "mp3": SOUND + "-c:a libmp3lame -b:a 128k song.mp3",
}
PLAYER = os.environ.get("TOVARIN", "build/release/tovarin")
APPLICATION = os.environ.get("VESMIRA", "build/release/vesmira")
AS_APPLICATION = "-cache 20480 -cache-min 50 -ao null -vo null".split()


class Link:
    """What all answers share."""

    def __init__(self, rate, wait):
        self.rate, self.wait, self.free_at, self.lock = rate * 1000, wait / 1000, 0, threading.Lock()
        self.requests = self.bytes = self.asked_at = 0

    def carry(self, size):
        with self.lock:
            self.free_at = max(self.free_at, time.monotonic()) + size / self.rate
            self.bytes += size
        time.sleep(max(self.free_at - time.monotonic(), 0))


class Handler(http.server.BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"
    link = None

    def log_message(self, *_):
        pass

    def do_GET(self):
        link = self.link
        link.requests += 1
        link.asked_at = link.asked_at or time.monotonic()
        time.sleep(link.wait)
        try:
            data = pathlib.Path(self.path[1:]).read_bytes()
        except OSError:
            return self.send_error(404)
        asked = re.match(r"bytes=(\d+)-(\d*)", self.headers.get("Range", ""))
        first, last = (int(asked[1]), int(asked[2] or len(data) - 1)) if asked else (0, len(data) - 1)
        self.send_response(206 if asked else 200)
        if asked:
            self.send_header("Content-Range", f"bytes {first}-{last}/{len(data)}")
        self.send_header("Accept-Ranges", "bytes")
        self.send_header("Content-Length", str(last + 1 - first))
        self.end_headers()
        try:
            for start in range(first, last + 1, 8192):
                piece = data[start:min(start + 8192, last + 1)]
                link.carry(len(piece))
                self.wfile.write(piece)
        except OSError:
            self.close_connection = True


def measure(link, run):
    link.requests = link.bytes = link.asked_at = 0
    seconds, *remark = run()
    time.sleep(0.3)
    return f"{seconds:7.2f} s {link.requests:4} requests {link.bytes / 1e6:6.1f} MB" + "".join(remark)


def play(url):
    done = subprocess.run([PLAYER, "--report", *AS_APPLICATION, url], capture_output=True, text=True)
    report = json.loads(done.stdout.splitlines()[-1])
    first = report["first_picture_ms"]
    return [(first if first >= 0 else report["first_sound_ms"]) / 1000]


def show(url, link, display):
    with tempfile.TemporaryDirectory() as home:
        environment = {**os.environ, "DISPLAY": display.name, "QT_QPA_PLATFORM": "xcb", "SDL_AUDIODRIVER": "dummy",
                       "VESMIRA_HOME": home, "XDG_RUNTIME_DIR": home}
        application = subprocess.Popen([APPLICATION, url], env=environment, stderr=subprocess.DEVNULL)
        while not link.asked_at:
            time.sleep(0.001)
        first = display.wait(True, link.asked_at) / 1000
        picture = display.shown()
        while display.shown() == picture:
            time.sleep(0.001)
        moves = time.monotonic() - link.asked_at
        application.terminate()
        application.wait()
        display.wait(False, time.monotonic())
    return [first, f" (moves after {moves:.2f} s)"]


def peer(url):
    start = time.monotonic()
    first = ["-frames:a", "1"] if url.endswith("mp3") else ["-an", "-frames:v", "1"]
    subprocess.run(["ffmpeg", "-v", "error", "-i", url, *first, "-f", "null", "-"], check=True)
    return [time.monotonic() - start]


def main():
    options = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    options.add_argument("--application", action="store_true")
    options.add_argument("--rate", type=float, default=SIZE / 8 * 1.2)
    options.add_argument("--wait", type=float, default=100)
    options.add_argument("kind", nargs="*", choices=[[], *KINDS])
    options = options.parse_args()
    global PLAYER, APPLICATION
    PLAYER, APPLICATION = os.path.abspath(PLAYER), os.path.abspath(APPLICATION)
    display = Display() if options.application else None
    with tempfile.TemporaryDirectory() as folder:
        os.chdir(folder)
        Handler.link = link = Link(options.rate, options.wait)
        http.server.ThreadingHTTPServer.daemon_threads = True
        server = http.server.ThreadingHTTPServer(("127.0.0.1", 0), Handler)
        threading.Thread(target=server.serve_forever, daemon=True).start()
        for kind in options.kind or KINDS:
            subprocess.run(["ffmpeg", "-v", "error", "-y", *KINDS[kind].split()], check=True)
            url = f"http://127.0.0.1:{server.server_port}/{KINDS[kind].split()[-1]}"
            has_picture = display and kind != "mp3"
            ours = measure(link, lambda: show(url, link, display) if has_picture else play(url))
            print(f"{kind:22} ours {ours}    ffmpeg {measure(link, lambda: peer(url))}", flush=True)
        os.chdir("/")
    if display:
        display.server.terminate()


main()
