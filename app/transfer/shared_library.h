#pragma once

#include <QFileInfo>

// The library as both servers show and change it. Paths are those that LibraryPaths::confine() gives; an empty one, and
// the library itself, can't be changed. Any thread.
namespace SharedLibrary {

// What a client may reach in this folder, in the order of names.
QFileInfoList entries(const QString& folder);

// As if done on the device: locks, places and playlists follow. Nothing is replaced.
bool rename(const QString& from, const QString& to);
bool remove(const QString& path);  // a folder with all that is in it

}  // namespace SharedLibrary
