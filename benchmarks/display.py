import ctypes, os, subprocess, sys, time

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

    def shown(self):
        """A part of the film where no control lies."""
        w, h = width, height // 3
        image = ctypes.c_void_p(
            self.x.XGetImage(self.connection, self.window, 0, height * 9 // 20, w, h, ctypes.c_ulong(0xFFFFFF), 2))
        data = ctypes.cast(image, ctypes.POINTER(ctypes.c_void_p))[2]  # after width, height, xoffset and format
        shown = ctypes.string_at(data, w * h * 4)
        self.x.XDestroyImage(image)
        return shown

    def pictures(self, seconds):
        """How many different pictures were there?"""
        count, last, end = 0, None, time.monotonic() + seconds
        while time.monotonic() < end:
            shown = self.shown()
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

    def wait_for_rest(self):
        last, since = self.shown(), time.monotonic()
        while time.monotonic() < since + 2:
            if self.shown() != last:
                last, since = self.shown(), time.monotonic()
            time.sleep(0.02)

    def click(self, x, y, button=1):
        self.test.XTestFakeMotionEvent(self.connection, -1, int(x), int(y), 0)
        self.test.XTestFakeButtonEvent(self.connection, button, 1, 0)
        self.test.XTestFakeButtonEvent(self.connection, button, 0, 0)
        self.x.XFlush(self.connection)
