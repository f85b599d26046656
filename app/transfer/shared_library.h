#pragma once

#include <sys/stat.h>

#include <QString>
#include <vector>

// The library as both servers show and change it. Paths are those that LibraryPaths::confine() gives; an empty one, and
// the library itself, can't be changed. Any thread.
namespace SharedLibrary {

struct Entry {
    QString name;
    QByteArray place;    // its path on the disk (see DiskNames)
    struct stat status;  // of what a link leads to

    bool isFolder() const { return S_ISDIR(status.st_mode); }
};
// The files and folders that a client may reach in this folder, in the order of names.
std::vector<Entry> entries(const QString& folder);

// As if done on the device: locks, places and playlists follow. Nothing is replaced.
bool rename(const QString& from, const QString& to);
bool remove(const QString& path);  // a folder with all that is in it

}  // namespace SharedLibrary
