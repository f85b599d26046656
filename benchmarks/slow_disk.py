#!/usr/bin/python3
"""A folder as if it lay on a cold disk: slow_disk.py FOLDER PLACE [ANSWERS A SECOND]

What is asked for the first time takes its turn, as with a head that has to move; after that it is in memory. Ending
this program is pulling the disk out. Needs python3-fusepy and libfuse2.
"""
import os
import sys
import threading
import time

from fusepy import FUSE, FuseOSError, Operations


class SlowDisk(Operations):
    def __init__(self, folder, answers):
        self.folder, self.turn = folder, 1 / answers
        self.head, self.known = threading.Lock(), set()

    def __call__(self, name, path, *arguments):
        try:
            return super().__call__(name, self.folder + path, *arguments)
        except OSError as error:
            raise FuseOSError(error.errno)

    def ask(self, *what):
        with self.head:
            if what not in self.known:
                time.sleep(self.turn)
            self.known.add(what)

    def getattr(self, path, handle=None):
        self.ask("entry", path)
        status = os.lstat(path)
        return {key: getattr(status, key) for key in dir(status) if key.startswith("st_")}

    def readdir(self, path, handle):
        self.ask("folder", path)
        return [".", "..", *os.listdir(path)]

    def readlink(self, path):
        return os.readlink(path)

    def open(self, path, flags):
        return os.open(path, flags)

    def create(self, path, mode, info=None):
        return os.open(path, os.O_RDWR | os.O_CREAT, mode)

    def read(self, path, size, offset, handle):
        self.ask("data", path, offset >> 20)
        return os.pread(handle, size, offset)

    def write(self, path, data, offset, handle):
        return os.pwrite(handle, data, offset)

    def truncate(self, path, length, handle=None):
        os.truncate(path, length)

    def release(self, path, handle):
        os.close(handle)

    def mkdir(self, path, mode):
        os.mkdir(path, mode)

    def unlink(self, path):
        os.unlink(path)

    def rmdir(self, path):
        os.rmdir(path)

    def rename(self, old, new):
        os.rename(old, self.folder + new)

    def chmod(self, path, mode):
        os.chmod(path, mode)

    def utimens(self, path, times=None):
        os.utime(path, times)


if __name__ == "__main__":
    folder, place = os.path.abspath(sys.argv[1]), sys.argv[2]
    answers = float(sys.argv[3]) if len(sys.argv) > 3 else 100
    FUSE(SlowDisk(folder, answers), place, foreground=True, attr_timeout=3600, entry_timeout=3600)
