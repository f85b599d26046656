#include "platform/foundation/replace_file.h"

#include <unistd.h>

#include <QDir>
#include <QFileInfo>
#include <QSaveFile>
#include <cerrno>

bool replaceFile(const QString& path, QByteArrayView bytes) {
    QDir().mkpath(QFileInfo(path).path());
    QSaveFile file(path);
    if (!file.open(QIODevice::WriteOnly) || file.write(bytes.data(), bytes.size()) != bytes.size()) return false;
    // commit() does both of these too, but overlooks their failure and puts an empty file in place.
    if (!file.flush()) return false;
    if (::fdatasync(file.handle()) != 0 && errno != EINVAL && errno != ENOTSUP) return false;  // not every disk can
    return file.commit();
}
