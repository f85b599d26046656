#pragma once

#include <QImage>
#include <QString>

// What a music file says about itself. Reads the file, so not for the main thread when it may be slow.
struct KVMusicMetaInfo {
    QString title, artist, album;
    QImage artwork;

    static KVMusicMetaInfo fromPath(const QString& path);  // empty when there is nothing to find
};
