// Disks that are full or may not be written to, as far as this machine lets us mount some.
#pragma once

#include <sys/mount.h>
#include <sys/statvfs.h>

#include <QFile>
#include <QTemporaryDir>

class SmallDisk {
  public:
    explicit SmallDisk(int kilobytes) {
        const QByteArray options = "size=" + QByteArray::number(kilobytes) + "k";
        mounted_ = mount("vesmira", path().toLocal8Bit(), "tmpfs", 0, options) == 0;
    }
    ~SmallDisk() {
        if (mounted_) umount2(path().toLocal8Bit(), MNT_DETACH);
    }

    bool isMounted() const { return mounted_; }
    QString path() const { return folder_.path(); }
    bool protect() { return mount("", path().toLocal8Bit(), "", MS_REMOUNT | MS_RDONLY, "") == 0; }

  private:
    QTemporaryDir folder_;
    bool mounted_ = false;
};
