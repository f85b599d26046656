#pragma once

#include <sys/types.h>

#include <QList>
#include <QString>
#include <ctime>
#include <filesystem>
#include <functional>
#include <string>
#include <vector>

// Takes a file, or a folder with everything in it, to another disk, where no single step can do it. The original goes
// only when the copy is complete, correct, in its place and there for good. Any thread.
class DiskCopy {
  public:
    explicit DiskCopy(const QString& original);
    quint64 size() const;  // in bytes; copyTo() deals with each of them twice

    // Writes the copy to this path on the disk, reads it back from the disk and compares it. `progress` gets the bytes
    // that have been dealt with since its last call, and answers whether to go on. False when the copy isn't whole:
    // errno says why.
    bool copyTo(const QByteArray& path, const std::function<bool(quint64 bytes)>& progress);
    // What has another name in the copy, since that disk doesn't take its own: its places below the original and below
    // the copy.
    const QList<std::pair<QString, QString>>& renamed() const { return renamed_; }
    // The copy now has this path. What has changed since it was copied stays, and then the answer is false.
    bool removeOriginal(const QString& copy) const;

  private:
    void nameCopy(const QString& disk);

    struct Entry {
        std::string place;  // below the original, from "/" on
        mode_t type = 0;
        off_t size = 0;
        timespec date{};
        std::string copy = {};  // its place below the copy
    };

    const std::filesystem::path original_;
    std::vector<Entry> entries_;  // folders before what is in them
    QList<std::pair<QString, QString>> renamed_;
    int error_ = 0;
};
