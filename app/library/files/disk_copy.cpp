#include "app/library/files/disk_copy.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <map>
#include <numeric>
#include <system_error>

#include "app/library/files/file_operations.h"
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

QString placeBelow(const fs::path& folder, const fs::path& path) {
    return DiskNames::pathAsText(path.c_str()).mid(DiskNames::pathAsText(folder.c_str()).size());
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

// `disk` is an empty folder there. What lies in a folder is named together, since what belongs together by its name is
// to stay so. What isn't UTF-8 keeps its bytes.
void DiskCopy::nameCopy(const QString& disk) {
    struct Folder {
        const Entry* itself = nullptr;
        std::vector<Entry*> inside;
    };
    std::map<std::string, Folder> folders;  // each before those in it
    for (Entry& entry : entries_) {
        if (S_ISDIR(entry.type)) folders[entry.place].itself = &entry;
        if (!entry.place.empty()) folders[entry.place.substr(0, entry.place.rfind('/'))].inside.push_back(&entry);
    }
    const auto nameOf = [](const Entry* entry) { return QByteArray(fs::path(entry->place).filename().c_str()); };
    for (const auto& [place, folder] : folders) {
        const QString path = DiskNames::pathAsText((original_.native() + place).c_str());
        QStringList paths;
        for (const Entry* entry : folder.inside)
            if (nameOf(entry).isValidUtf8()) paths.append(path + u'/' + QString::fromUtf8(nameOf(entry)));
        QStringList names = FileOperations::freeNames(disk, paths, true);
        for (Entry* entry : folder.inside) {
            const QByteArray name = nameOf(entry), now = name.isValidUtf8() ? names.takeFirst().toUtf8() : name;
            entry->copy = folder.itself->copy + '/' + now.toStdString();
        }
    }
}

bool DiskCopy::copyTo(const QByteArray& path, const std::function<bool(quint64 bytes)>& progress) {
    const fs::path copy(path.toStdString());
    const auto report = [&](size_t bytes) {
        if (!progress(bytes)) fail(ECANCELED);
    };
    try {
        if (error_ != 0) fail(error_);
        if (access(original_.parent_path().c_str(), W_OK) != 0) fail();  // it couldn't be taken away afterwards
        const QString folder = DiskNames::pathAsText(copy.parent_path().c_str());
        const auto isTooLarge = [longest = Disks::longestFileAt(folder)](const Entry& entry) {
            return S_ISREG(entry.type) && entry.size > longest;
        };
        if (std::ranges::any_of(entries_, isTooLarge)) fail(EFBIG);
        if (quint64(Disks::roomAt(folder)) < size()) fail(ENOSPC);
        nameCopy(folder);
        for (const Entry& entry : entries_) {
            const fs::path from = original_.native() + entry.place, to = copy.native() + entry.copy;
            if (S_ISDIR(entry.type)) {
                if (!fs::create_directory(to)) fail(EEXIST);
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
            const fs::path from = original_.native() + entry.place, to = copy.native() + entry.copy;
            if (S_ISREG(entry.type)) compareFiles(from, to, report);
            if (!entry.place.empty() && from.filename() != to.filename())
                renamed_.append({placeBelow(original_, from), placeBelow(copy, to)});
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
