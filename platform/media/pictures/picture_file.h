// Photos on the disk. All of this takes a while: not for the main thread.
#pragma once

#include <QImage>
#include <QString>

enum class PictureVersion {
    whole,
    thumbnail,  // the small copy that comes with pictures of the kinds that are slow to decode; null for all others
};

// Upright, ready to be painted, and no larger than `room`. Null for a file that is missing, damaged, or so large that
// decoding it would use up the memory.
QImage readPicture(const QString& path, QSize room, PictureVersion version = PictureVersion::whole);

// Copies the file as it is into the user's folder for pictures, under a name that is free there. False when there is
// no such folder or no room; nothing is left behind then.
bool saveToPhotoAlbum(const QString& path);
