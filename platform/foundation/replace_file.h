#pragma once

#include <QByteArrayView>
#include <QString>

// Makes these bytes the whole content of a file, in one step: whatever happens to the disk or the process, the file is
// either as it was or holds all of them. Missing folders are made. False when the disk is full or can't be written to.
// Any thread; it waits for the disk.
[[nodiscard]] bool replaceFile(const QString& path, QByteArrayView bytes);

// Returns when the disk has all of an open file, or false when it won't. Not every disk can tell: those count as good.
[[nodiscard]] bool waitForDisk(int file);
