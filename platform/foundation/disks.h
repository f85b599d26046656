#pragma once

#include <QString>

// Sticks, cards and shares come and go. Each goes by its topmost folder in the path of a file, which may also be a link
// to it. Any thread that may wait for a disk.
namespace Disks {

QString folderOf(const QString& path);  // empty for a disk that can't go, and for a file that isn't there
bool isAway(const QString& folder);     // one that folderOf() has answered
bool holds(const QString& folder, const QString& path);  // by their names; never waits

// How large a new file there may be, or how much one there may grow, so that playlists, settings and places in films
// can still be saved afterwards. Not every disk tells: then there is no end to it.
qint64 roomAt(const QString& path);
inline constexpr qint64 roomForStores = 4 << 20;  // of a disk that is nearly full: half of what is left

// How long a file there can get, however much room there is: the FAT of many sticks and cards knows none of 4 GB.
qint64 longestFileAt(const QString& folder);

// Whether the one that this path leads to is there and says something, be it that it has no such file. A silent one is
// waited for once and for a moment only, however many ask.
bool answers(const QString& path);
inline constexpr char hasAnswered[] = "DiskHasAnswered";  // posted on the main thread: one that was silent then

}  // namespace Disks
