// The device's libraries: the user's own folders for music, videos and pictures. Any thread.
#pragma once

#include <QList>
#include <QString>
#include <functional>

enum class MediaFolder { music, movies, pictures };

// Empty when the user has none: desktops say so by naming the home folder. It need not exist.
QString pathOf(MediaFolder folder);

struct MediaFile {
    MediaFolder folder = MediaFolder::music;
    QString place;  // below that folder, such as "Artist/Song.mp3"
    QString path;   // full
    qint64 size = 0;
    qint64 modified = 0;  // seconds since 1970
    qint64 changed = 0;   // nanoseconds since 1970; programs can't set it back, as tag editors do with the other
};

struct MediaFiles {
    QList<MediaFile> files;  // in no order, each once
    qint64 changed = 0;      // the last time that one of them or a folder did, in nanoseconds
    bool readable = false;   // at least one of the folders is
};

using Cancelled = std::function<bool()>;

// What is wanted by its name, however deep. Nothing hidden, and nothing of our own library, whose folders may be
// locked.
MediaFiles findMediaFiles(const QList<MediaFolder>& folders, bool (*wanted)(const QString& name),
                          const Cancelled& cancelled);
