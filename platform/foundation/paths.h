#pragma once

#include <QString>

// Where things are on this system. Folders are made when first asked for, unless noted.
namespace Paths {

// The media library and our stores: the folder "Documents" in ~/Vesmira, or in $VESMIRA_HOME.
QString documents();
QString caches();

// The user's own folders; they need not exist.
QString music();
QString movies();
QString pictures();

// Free bytes on the file system that holds this path, 0 when that can't be told.
qint64 freeSpace(const QString& path);

// Whether a text names a file of this computer: an absolute path or a file URL.
bool isLocal(const QString& pathOrUrl);

// The plain path of a path or file URL; anything else comes back as it is.
QString fromUrl(const QString& pathOrUrl);

}  // namespace Paths
