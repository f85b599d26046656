#pragma once

#include "platform/media/pictures/picture_file.h"

// What phones take (HEIC, AVIF), upright and no larger than `room`. Null for other files, and where libheif is missing;
// that is loaded by the first call. Any thread.
QImage readHeifPicture(const PictureFile& file, QSize room, PictureVersion version);
