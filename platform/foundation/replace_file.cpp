#include "platform/foundation/replace_file.h"

#include <unistd.h>

#include <QDir>
#include <QFileInfo>
#include <QSaveFile>
#include <cerrno>

bool waitForDisk(int file) {
    return ::fdatasync(file) == 0 || errno == EINVAL || errno == ENOTSUP;
}

bool replaceFile(const QString& path, QByteArrayView bytes) {
    QDir().mkpath(QFileInfo(path).path());
    QSaveFile file(path);
    if (!file.open(QIODevice::WriteOnly) || file.write(bytes.data(), bytes.size()) != bytes.size()) return false;
    // commit() does both of these too, but overlooks their failure and puts an empty file in place.
    return file.flush() && waitForDisk(file.handle()) && file.commit();
}
