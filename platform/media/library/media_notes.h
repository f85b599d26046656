#pragma once

#include <optional>

#include "platform/media/library/media_folders.h"

// What lists tell of a file. Texts that it doesn't have are empty.
struct MediaNote {
    QString title, artist, album;
    int disc = 0, track = 0;
    qint64 recorded = 0;   // seconds since 1970
    QByteArray thumbnail;  // a JPEG picture
};

// One note for each file, in their order. They are kept in the cache of this name, so that only new and changed files
// are opened; what was read before it was cancelled is kept too, and what lies on a disk that is away. Where reading
// takes long, `soFar` gets now and then the files that have their notes already. Not for the main thread.
using NotesSoFar = std::function<void(const QList<MediaFile>& files, const QList<MediaNote>& notes)>;
std::optional<QList<MediaNote>> notesOn(const QList<MediaFile>& files, const QString& cacheName,
                                        MediaNote (*read)(const QString& path), const Cancelled& cancelled,
                                        const NotesSoFar& soFar = {});
