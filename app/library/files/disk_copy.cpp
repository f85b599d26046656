#include "app/library/files/disk_copy.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <numeric>
#include <system_error>

#include "platform/foundation/disk_names.h"
#include "platform/foundation/disks.h"

namespace fs = std::filesystem;

namespace {

constexpr size_t blockSize = 1 << 20;

[[noreturn]] void fail(int error = errno) {
    throw std::system_error(error, std::generic_category());
}

struct stat statusOf(const fs::path& path) {
    struct stat status {};
    if (lstat(path.c_str(), &status) != 0) fail();
    return status;
}

class File {
  public:
    File(const fs::path& path, int flags) : handle_(open(path.c_str(), flags | O_CLOEXEC, 0666)) {
        if (handle_ < 0) fail();
    }
    ~File() { close(handle_); }
    File(const File&) = delete;
    File& operator=(const File&) = delete;

    int handle() const { return handle_; }

    // Less than a block only at the end.
    size_t read(std::vector<char>& block) const {
        size_t size = 0;
        while (size < block.size()) {
            const ssize_t more = ::read(handle_, block.data() + size, block.size() - size);
            if (more < 0 && errno != EINTR) fail();
            if (more == 0) break;
            if (more > 0) size += size_t(more);
        }
        return size;
    }
    void write(const char* bytes, size_t size) const {
        while (size > 0) {
            const ssize_t written = ::write(handle_, bytes, size);
            if (written < 0 && errno != EINTR) fail();
            if (written > 0) bytes += written, size -= size_t(written);
        }
    }

  private:
    const int handle_;
};

// Until everything on the disk that holds this folder has really been written.
void waitForDisk(const fs::path& folder) {
    if (syncfs(File(folder, O_RDONLY | O_DIRECTORY).handle()) != 0) fail();
}

void copyFile(const fs::path& from, const fs::path& to, const std::function<void(size_t)>& report) {
    const File source(from, O_RDONLY | O_NOFOLLOW), target(to, O_WRONLY | O_CREAT | O_EXCL);
    std::vector<char> block(blockSize);
    while (const size_t size = source.read(block)) {
        target.write(block.data(), size);
        report(size);
    }
    const struct stat status = statusOf(from);
    const timespec dates[] = {status.st_atim, status.st_mtim};
    futimens(target.handle(), dates);
}

void compareFiles(const fs::path& from, const fs::path& to, const std::function<void(size_t)>& report) {
    const File source(from, O_RDONLY | O_NOFOLLOW), target(to, O_RDONLY | O_NOFOLLOW);
    posix_fadvise(target.handle(), 0, 0, POSIX_FADV_DONTNEED);  // memory would only say what we wrote
    std::vector<char> expected(blockSize), block(blockSize);
    for (;;) {
        const size_t size = source.read(expected);
        if (target.read(block) != size || memcmp(expected.data(), block.data(), size) != 0) fail(EIO);
        if (size == 0) return;
        report(size);
    }
}

}  // namespace

DiskCopy::DiskCopy(const QString& original) : original_(DiskNames::pathOnDisk(original).toStdString()) {
    const auto add = [&](const fs::path& path) {
        const struct stat status = statusOf(path);
        const std::string place = path.native().substr(original_.native().size());
        entries_.push_back({place, status.st_mode & S_IFMT, status.st_size, status.st_mtim});
    };
    try {
        add(original_);
        if (!S_ISDIR(entries_[0].type)) return;
        for (const fs::directory_entry& entry : fs::recursive_directory_iterator(original_)) add(entry.path());
    } catch (const std::system_error& error) {
        error_ = error.code().value();
    }
}

quint64 DiskCopy::size() const {
    return std::accumulate(entries_.begin(), entries_.end(), quint64(0), [](quint64 sum, const Entry& entry) {
        return S_ISREG(entry.type) ? sum + quint64(entry.size) : sum;
    });
}

std::string DiskCopy::nameIn(const fs::path& folder, const std::string& name) {
    const QByteArray bytes = QByteArray::fromStdString(name);
    if (!bytes.isValidUtf8()) return name;
    return DiskNames::nameIn(QString::fromStdString(folder.native()), QString::fromUtf8(bytes)).toStdString();
}

bool DiskCopy::copyTo(const QByteArray& path, const std::function<bool(quint64 bytes)>& progress) {
    const fs::path copy(path.toStdString());
    const auto placeOf = [&](const Entry& entry) {
        fs::path place = copy;
        for (const fs::path& name : fs::path(entry.place).relative_path())
            place /= nameIn(copy.parent_path(), name.native());
        return place;
    };
    const auto report = [&](size_t bytes) {
        if (!progress(bytes)) fail(ECANCELED);
    };
    try {
        if (error_ != 0) fail(error_);
        if (access(original_.parent_path().c_str(), W_OK) != 0) fail();  // it couldn't be taken away afterwards
        if (quint64(Disks::roomAt(DiskNames::pathAsText(copy.parent_path().c_str()))) < size()) fail(ENOSPC);
        for (const Entry& entry : entries_) {
            const fs::path from = original_.native() + entry.place, to = placeOf(entry);
            if (S_ISDIR(entry.type)) {
                fs::create_directory(to);
            } else if (S_ISLNK(entry.type)) {
                fs::copy_symlink(from, to);
            } else if (S_ISREG(entry.type)) {
                copyFile(from, to, report);
            } else {
                fail(ENOTSUP);
            }
        }
        waitForDisk(copy.parent_path());
        for (const Entry& entry : entries_) {
            if (S_ISREG(entry.type)) compareFiles(original_.native() + entry.place, placeOf(entry), report);
        }
        return true;
    } catch (const std::system_error& error) {
        errno = error.code().value();
        return false;
    }
}

bool DiskCopy::removeOriginal(const QString& copy) const {
    try {
        waitForDisk(fs::path(DiskNames::pathOnDisk(copy).toStdString()).parent_path());
    } catch (const std::system_error&) {
        return false;
    }
    for (auto entry = entries_.rbegin(); entry != entries_.rend(); ++entry) {
        const fs::path path = original_.native() + entry->place;
        struct stat now {};
        if (lstat(path.c_str(), &now) != 0) continue;
        const bool changed = now.st_mtim.tv_sec != entry->date.tv_sec || now.st_mtim.tv_nsec != entry->date.tv_nsec;
        std::error_code failed;  // a folder with something new in it, for example
        if (!changed || S_ISDIR(entry->type)) fs::remove(path, failed);
    }
    return !fs::exists(fs::symlink_status(original_));
}
