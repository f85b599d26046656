#pragma once

#include <QList>
#include <QString>
#include <optional>

#include "platform/media/library/media_folders.h"

// A song or a film of the device's library.
struct DeviceSongEntry {
    QString title;   // the file's name if it has none
    QString url;     // see MediaAddress
    QString album;   // or "Unknown Album"
    QString artist;  // or "Unknown Artist"

    bool operator==(const DeviceSongEntry&) const = default;
};

// A snapshot of the user's folders for music and videos, kept from one start to the next. Songs stand album by album,
// in the order of their tracks. Any thread.
namespace DeviceSongs {

QString deviceSongsFile();

// The snapshot, made anew first if the folders have changed; nothing if that was cancelled. Not for the main thread.
// Where that takes long, `soFar` gets what is known meanwhile.
using SongsSoFar = std::function<void(const QList<DeviceSongEntry>& songs)>;
std::optional<QList<DeviceSongEntry>> renewedSnapshot(const Cancelled& cancelled, const SongsSoFar& soFar = {});
// The last one, however old; the first call reads its file.
QList<DeviceSongEntry> snapshot();
// The same if that takes no time.
std::optional<QList<DeviceSongEntry>> snapshotInMemory();

// By the snapshot in memory, so it never waits. Without one, or for an item that it doesn't know, the file's name.
QString titleOfSong(const QString& url);

}  // namespace DeviceSongs
