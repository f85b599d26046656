#pragma once

#include <QString>

// Names and paths that come from outside (servers, browsers, FTP clients), kept to what the library shows: nothing that
// is hidden, as our stores are, and nothing outside it, also not by way of a link. Nothing is made or changed here, and
// what is named need not exist. Any thread.
namespace LibraryPaths {

// A name that a file can have: the last component, without control characters and leading dots, and shortened if it
// must be. "download" when nothing is left.
QString safeName(const QString& name);
// Only shortened, to what file systems take. Its ending stays.
QString shortened(const QString& name);

// Whether this path is the folder's own, or leads into it. Both must be written in the same way.
template <class Path>
bool isAtOrIn(const Path& path, const Path& folder) {
    return path.startsWith(folder) && (path.size() == folder.size() || path.at(folder.size()) == '/');
}

// Whether this device's lists have such names. Besides what is hidden they leave out property lists and the pieces in
// which other programs download films, which mean nothing to people; other devices may send and fetch those.
bool isListed(const QString& name);

// The full path of `relative` in `folder`, which is the full path of the library or of a folder in it. Empty when it is
// refused. Nothing is mended, so that it never means another file than the one asked for: "." and ".." count as hidden,
// and a "/" in front means `folder`. Where any name will do, as for a download: confine(folder, safeName(name)).
QString confine(const QString& folder, const QString& relative);
// The same for an entry of a folder that isn't refused: its name, and its path on the disk (see DiskNames).
bool shows(const QString& name, const QByteArray& place);

}  // namespace LibraryPaths
