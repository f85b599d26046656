#pragma once

#include <QString>
#include <chrono>

// Sticks, cards and shares come and go. Each goes by its topmost folder in the path of a file, which may also be a link
// to it. Any thread that may wait for a disk.
namespace Disks {

QString folderOf(const QString& path);  // empty for a disk that can't go, and for a file that isn't there
bool isAway(const QString& folder);     // one that folderOf() has answered
// Whether the one that this path leads to says anything, be it that there is no such thing. One that is silent is
// waited for once, however many ask.
bool answers(const QString& path, std::chrono::milliseconds patience = std::chrono::seconds(1));
bool holds(const QString& folder, const QString& path);  // by their names; never waits

}  // namespace Disks
