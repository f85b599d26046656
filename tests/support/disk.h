// Disks that are full or may not be written to, as far as this machine lets us mount some.
#pragma once

#include <dlfcn.h>
#include <linux/magic.h>
#include <sys/mount.h>
#include <sys/statvfs.h>
#include <sys/vfs.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>
#include <climits>
#include <cstdlib>

class SmallDisk {
  public:
    // In a temporary folder, unless told where.
    explicit SmallDisk(int kilobytes, const QString& place = {}) : path_(place.isEmpty() ? folder_.path() : place) {
        QDir().mkpath(path_);
        const QByteArray options = "size=" + QByteArray::number(kilobytes) + "k";
        mounted_ = mount("vesmira", path().toLocal8Bit(), "tmpfs", 0, options) == 0;
    }
    ~SmallDisk() {
        if (mounted_) umount2(path().toLocal8Bit(), MNT_DETACH);
    }

    bool isMounted() const { return mounted_; }
    QString path() const { return path_; }
    bool protect() { return mount("", path().toLocal8Bit(), "", MS_REMOUNT | MS_RDONLY, "") == 0; }

  private:
    QTemporaryDir folder_;
    const QString path_;
    bool mounted_ = false;
};

// A card with Windows' rules: names can't have signs such as ":" and "?".
class WindowsCard {
  public:
    explicit WindowsCard(const QString& place) : path_(place) {
        QDir().mkpath(path_);
        const QString make = QStringLiteral(
            "PATH=$PATH:/usr/sbin; { truncate -s 4M '%1' && mkntfs -FQ '%1' && ntfs-3g -o windows_names '%1' '%2'; }");
        mounted_ = system(qPrintable(make.arg(image_.filePath("card"), path_) + " >/dev/null 2>&1")) == 0;
    }
    ~WindowsCard() {
        if (mounted_) umount2(path_.toLocal8Bit(), MNT_DETACH);
    }
    WindowsCard(const WindowsCard&) = delete;

    bool isMounted() const { return mounted_; }

  private:
    const QTemporaryDir image_;
    const QString path_;
    bool mounted_ = false;
};

// What lies below this path claims to be on a disk with FAT, which few machines let us mount.
inline QByteArray fatPlace;

extern "C" __attribute__((used)) inline int statfs(const char* path, struct statfs* disk) noexcept {
    static const auto ask = reinterpret_cast<int (*)(const char*, struct statfs*)>(dlsym(RTLD_NEXT, "statfs"));
    const int result = ask(path, disk);
    char place[PATH_MAX];  // folders are also found by their handles
    if (!fatPlace.isEmpty() && realpath(path, place) && QByteArrayView(place).startsWith(fatPlace))
        disk->f_type = MSDOS_SUPER_MAGIC;
    return result;
}
