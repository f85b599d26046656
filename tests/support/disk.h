// Disks that are full or may not be written to, as far as this machine lets us mount some.
#pragma once

#include <sys/mount.h>
#include <sys/statvfs.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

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
