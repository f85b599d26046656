#include "app/network/downloads/download_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QDir>
#include <cerrno>
#include <filesystem>

#include "app/data/library_files.h"
#include "app/data/library_paths.h"
#include "app/data/settings_store.h"
#include "platform/foundation/disk_names.h"

namespace {

int openForWriting(const QString& path, int flags) {
    return open(DiskNames::pathOnDisk(path).constData(), O_WRONLY | O_CREAT | O_CLOEXEC | flags, 0666);
}

}  // namespace

DownloadFile::DownloadFile(const QString& path, Began began) : began_(std::move(began)) {
    const int handle = path.isEmpty() ? -1 : openForWriting(path, O_APPEND);
    if (handle < 0)
        fail(path.isEmpty() ? EACCES : errno);
    else
        file_.open(handle, QIODevice::Append | QIODevice::Unbuffered, QFile::AutoCloseHandle);
    size_ = file_.size();
}

bool DownloadFile::begin(qint64 from, qint64 total, const QString& name) {
    if (from > size_ || (total >= 0 && from > total)) return failAsChanged();
    if (from < size_ && ftruncate(file_.handle(), from) != 0) return fail(errno);
    size_ = from;
    total_ = total;
    began_(total, name);
    return true;
}

bool DownloadFile::goOn(qint64 formerTotal, qint64 total) {
    if (size_ > 0 && formerTotal > 0 && total >= 0 && total != formerTotal) return failAsChanged();
    return begin(size_, total < 0 && formerTotal > 0 ? formerTotal : total);
}

bool DownloadFile::write(const char* bytes, qint64 count) {
    // Somebody has deleted what was there of it: all further bytes would vanish too, and pass for a file that arrived.
    struct stat status {};
    if (fstat(file_.handle(), &status) == 0 && status.st_nlink == 0) return fail(ENOENT);
    while (count > 0) {
        const ssize_t written = ::write(file_.handle(), bytes, size_t(count));
        if (written < 0 && errno == EINTR) continue;
        if (written <= 0) return fail(errno);
        bytes += written;
        count -= written;
        size_ += written;
    }
    return true;
}

Failure DownloadFile::finish() {
    const bool isShort = !total_ || size_ < *total_;
    return failure_.empty() && isShort ? FailureCode::connectionLost : failure_;
}

bool DownloadFile::fail(int error) {
    const bool isFull = error == ENOSPC || error == EDQUOT || error == EFBIG;
    failure_ = error == ENOENT ? FailureCode::fileDeleted
               : isFull        ? FailureCode::diskFull
                               : FailureCode::folderForbidden;
    return false;
}

bool DownloadFile::failAsChanged() {
    failure_ = FailureCode::fileChanged;
    return false;
}

QString makeFreeFile(const QString& folder, const QString& name,
                     const std::function<bool(const QString& path)>& isTaken) {
    const QString safe = LibraryPaths::safeName(name);
    const qsizetype dot = safe.endsWith(u'.') ? -1 : safe.lastIndexOf(u'.');
    const QString stem = safe.left(dot), ending = safe.mid(stem.size());
    for (int number = 0;; number++) {
        const QString candidate = number == 0 ? safe : stem + u'(' + QString::number(number) + u')' + ending;
        const QString wanted = folder + u'/' + candidate;
        struct stat status {};
        if (lstat(DiskNames::pathOnDisk(wanted).constData(), &status) == 0 || isTaken(wanted)) continue;
        const QString path = LibraryPaths::confine(folder, candidate);
        const int handle = path.isEmpty() ? -1 : openForWriting(path, O_EXCL);
        return handle >= 0 && close(handle) == 0 ? path : QString();
    }
}

QString downloadFolder(const char* setting) {
    const QString root = LibraryFiles::libraryFolder();
    QDir().mkpath(root);
    const QString folder = LibraryPaths::confine(root, SettingsStore::text(setting));
    if (folder.isEmpty()) return root;
    std::error_code failed;
    std::filesystem::create_directories(DiskNames::pathOnDisk(folder).toStdString(), failed);
    return DiskNames::kindOf(folder) == DiskNames::Kind::folder ? folder : root;
}
