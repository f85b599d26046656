#include "app/library/files/work_folder.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QDeadlineTimer>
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

// Between making and locking one, it looks like a leftover. And who has just opened one may lock it when it has gone
// and another has its name. So there is one at a time who makes them or looks for them in a folder. Other programs may
// lock it for hours: nobody waits for that.
class Turn {
  public:
    explicit Turn(const QString& folder)
        : handle_(open(DiskNames::pathOnDisk(folder).constData(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)) {
        const QDeadlineTimer patience(2000);
        while (flock(handle_, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK && !patience.hasExpired()) usleep(1000);
    }
    ~Turn() {
        const int error = errno;
        close(handle_);
        errno = error;
    }
    Turn(const Turn&) = delete;

  private:
    const int handle_;
};

void removeLeftover(const QByteArray& path) {
    const int handle = locked(path);
    if (handle < 0) return;
    FileOperations::removeTemporary(path);
    close(handle);
}

}  // namespace

WorkFolder::WorkFolder(const QString& folder) : place_(workFolderIn(folder)) {
    const Turn turn(folder);
    removeLeftover(place_);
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
    const Turn turn(folder);
    removeLeftover(workFolderIn(folder));
}
