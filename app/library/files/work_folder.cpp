#include "app/library/files/work_folder.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QFile>
#include <cerrno>

#include "app/library/files/file_operations.h"

namespace {

QString workFolderIn(const QString& folder) {
    return folder + QStringLiteral("/.Unfinished");
}

// The folder's handle while nobody else has it. The lock ends with whoever holds it, however that comes.
int locked(const QString& path) {
    const int handle = open(QFile::encodeName(path).constData(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
    if (handle < 0 || flock(handle, LOCK_EX | LOCK_NB) == 0) return handle;
    close(handle);
    return -1;
}

}  // namespace

WorkFolder::WorkFolder(const QString& folder) : path_(workFolderIn(folder)) {
    removeLeftovers(folder);
    if (mkdir(QFile::encodeName(path_).constData(), 0777) == 0) handle_ = locked(path_);
}

WorkFolder::~WorkFolder() {
    if (handle_ < 0) return;
    const int error = errno;  // the reason why somebody gives up
    FileOperations::removeTemporary(path_);
    close(handle_);
    errno = error;
}

void WorkFolder::removeLeftovers(const QString& folder) {
    const QString path = workFolderIn(folder);
    const int handle = locked(path);
    if (handle < 0) return;
    FileOperations::removeTemporary(path);
    close(handle);
}
