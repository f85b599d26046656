#include "app/library/files/work_folder.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "app/library/files/file_operations.h"
#include "platform/foundation/disk_names.h"

namespace {

QByteArray workFolderIn(const QString& folder) {
    return DiskNames::pathOnDisk(folder) + "/.Unfinished";
}

// The folder's handle while nobody else has it. The lock ends with whoever holds it, however that comes.
int locked(const QByteArray& path) {
    const int handle = open(path.constData(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
    if (handle < 0 || flock(handle, LOCK_EX | LOCK_NB) == 0) return handle;
    close(handle);
    return -1;
}

}  // namespace

WorkFolder::WorkFolder(const QString& folder) : place_(workFolderIn(folder)) {
    removeLeftovers(folder);
    if (mkdir(place_.constData(), 0777) == 0) handle_ = locked(place_);
}

WorkFolder::~WorkFolder() {
    if (handle_ < 0) return;
    const int error = errno;  // the reason why somebody gives up
    FileOperations::removeTemporary(place_);
    close(handle_);
    errno = error;
}

QString WorkFolder::path() const {
    return "/proc/self/fd/" + QString::number(handle_);
}

void WorkFolder::removeLeftovers(const QString& folder) {
    const QByteArray path = workFolderIn(folder);
    const int handle = locked(path);
    if (handle < 0) return;
    FileOperations::removeTemporary(path);
    close(handle);
}
