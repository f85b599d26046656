#pragma once

#include <QImage>
#include <QString>

// What a music file says about itself. Reads the file, so not for the main thread when it may be slow.
struct MusicInfo {
    QString title, artist, album;
    QImage artwork;

    static MusicInfo fromPath(const QString& path);  // empty when there is nothing to find
};
