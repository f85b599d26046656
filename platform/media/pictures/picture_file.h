// Photos on the disk and from servers. All of this takes a while: not for the main thread.
#pragma once

#include <QImage>
#include <QString>

struct PictureFile {
    PictureFile(const QString& path = {}, const QByteArray& bytes = {}) : path(path), bytes(bytes) {}
    QString path;      // or only its name, where there are bytes
    QByteArray bytes;  // what a server has sent
};

enum class PictureVersion {
    whole,
    thumbnail,  // the small copy that comes with pictures of the kinds that are slow to decode; null for all others
};

// Upright, ready to be painted, and no larger than `room`. Null for a file that is missing, damaged, or so large that
// decoding it would use up the memory.
QImage readPicture(const PictureFile& file, QSize room, PictureVersion version = PictureVersion::whole);

// Copies the file as it is into the user's folder for pictures, under a name that is free there. False when there is
// no such folder or no room; nothing is left behind then.
bool saveToPhotoAlbum(const PictureFile& file);
