#!/usr/bin/env python3
"""Plays songs of several kinds one after the other in Vesmira and in mpv, and tells how many milliseconds of silence
are heard between each two.

songs.py [KIND-RATE...]      such as flac-44100 mp3-48000; needs build/release/vesmira, mpv, pulseaudio and Xvfb
"""
import array, collections, os, pathlib, plistlib, shutil, subprocess, sys, tempfile, time

from display import Display

program = pathlib.Path(__file__).resolve().parent.parent / "build/release/vesmira"
usual = ("wav-44100 wav-44100 mp3-44100 mp3-48000 wav-96000 flac-44100 flac-44100 mp3-44100 flac-48000 m4a-44100 "
         "m4a-44100 ogg-44100 opus-48000 wav-8000 mp3-44100")
rate, seconds, quiet = 48000, 4, 300


def make(path):
    sound = f"aevalsrc=0.4*sin(2500*t):d={seconds}:s={path.stem.split('-')[-1]}"
    subprocess.run(["ffmpeg", "-nostdin", "-v", "error", "-f", "lavfi", "-i", sound, path], check=True)


def record(command, songs, environment):
    recorder = subprocess.Popen(["parec", "-d", "out.monitor", "--format=s16le", f"--rate={rate}", "--channels=1",
                                 "--latency-msec=10"], env=environment, stdout=subprocess.PIPE)
    player = subprocess.Popen([*command, *songs], env=environment, stdin=subprocess.DEVNULL, stdout=subprocess.DEVNULL,
                              stderr=subprocess.DEVNULL)
    samples, silent = array.array("h"), 0
    while silent < 2 * rate:
        block = array.array("h", recorder.stdout.read(rate // 10 * 2))
        isSilent = max(block) < quiet
        silent = silent + rate // 10 if isSilent and samples else 0
        if samples or not isSilent:
            samples.extend(block)
    for process in (player, recorder):
        process.terminate()
        process.wait()
    return samples


def pauses(samples):
    """Milliseconds of silence by the number of songs heard before, and seconds of sound altogether."""
    found, heard, silent = collections.Counter(), 0, 0
    for sample in samples:
        if abs(sample) < quiet:
            silent += 1
            continue
        songs = heard / rate / seconds
        if silent < rate // 1000:
            heard += silent
        elif abs(songs - round(songs)) < 0.01:  # elsewhere the machine was busy
            found[round(songs)] += 1000 * silent / rate
        heard += 1
        silent = 0
    return found, heard / rate


def main():
    kinds = sys.argv[1:] or usual.split()
    home = pathlib.Path(tempfile.mkdtemp())
    display = Display()
    environment = {**os.environ, "DISPLAY": display.name, "VESMIRA_HOME": str(home), "QT_QPA_PLATFORM": "xcb",
                   "HOME": str(home), "XDG_RUNTIME_DIR": str(home), "PULSE_SERVER": f"unix:{home}/sound",
                   "SDL_AUDIODRIVER": "pulseaudio"}
    server = subprocess.Popen(
        ["pulseaudio", "-n", "--exit-idle-time=-1", "--use-pid-file=no", "--daemonize=no", "--log-level=error",
         "-L", f"module-native-protocol-unix socket={home}/sound auth-anonymous=1",
         "-L", f"module-null-sink sink_name=out rate={rate} format=s16le channels=2"], env=environment,
        stderr=subprocess.DEVNULL)
    (home / "Documents").mkdir()
    (home / "Documents/.NewMergedSettings.plist").write_bytes(plistlib.dumps({"RepeatModeKey": "Repeat Off"}))
    try:
        songs = []
        for number, kind in enumerate(kinds):
            name, frequency = kind.split("-")
            songs.append(home / f"{number:02}-{frequency}.{name}")
            make(songs[-1])
        while subprocess.run(["pactl", "info"], env=environment, capture_output=True).returncode:
            time.sleep(0.1)
        mpv = ["mpv", "--no-config", "--no-video", "--gapless-audio=yes", "--ao=pulse"]
        results = [pauses(record(command, songs, environment)) for command in ([program], mpv)]
        print(f"{'milliseconds of silence':26}{'vesmira':>9}{'mpv':>9}")
        for i in range(1, len(kinds)):
            print(f"{kinds[i - 1]:>11} {kinds[i]:14}" + "".join(f"{found[i]:9.0f}" for found, _ in results))
        print(f"{'seconds of sound':26}" + "".join(f"{heard:9.3f}" for _, heard in results))
    finally:
        for process in (server, display.server):
            process.terminate()
            process.wait()
        shutil.rmtree(home, ignore_errors=True)


main()
