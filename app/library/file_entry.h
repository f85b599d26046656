// The rows of file lists, and their order.
#pragma once

#include <QList>
#include <QStringList>
#include <functional>

struct FileEntry {
    QString path;  // full
    QString name;
    quint64 size = 0;
    bool isFolder = false;  // also a link to one
    qint64 date = 0;        // when it came here, in seconds since 1970
    bool isLink = false;
    bool isKnown = true;  // else it leads to a disk that is away or silent, and its name must tell what it may be
    // For whoever sees the folder that it is in: it needs the passcode, or something in it does.
    bool isLocked = false, holdsLocked = false;

    bool operator==(const FileEntry&) const = default;
};

QStringList pathsOf(const QList<FileEntry>& files);

// What a folder shows, in no order. Empty if it can't be read. Reading and searching convert LegacyNames, and may wait
// for disks: any thread but the main one.
QList<FileEntry> readFolder(const QString& folder, const std::function<bool()>& cancelled = {});

// Everything below a folder whose name contains the text, whatever the case, also behind links. A locked folder is only
// found in `folder` itself, and nothing in it. Gives up when told to, and tells of each match as it comes: one at a
// time, but on any thread.
QList<FileEntry> searchFolder(const QString& folder, const QString& text, const std::function<bool()>& cancelled = {},
                              const std::function<void(const FileEntry&)>& found = {});

enum class SortColumn { Name, Date, Size, Kind };
inline constexpr int sortColumnCount = 4;

void sortFiles(QList<FileEntry>& files, SortColumn column, bool ascending);
