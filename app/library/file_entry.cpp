#include "app/library/file_entry.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <QCollator>
#include <QFile>
#include <QFileInfo>
#include <algorithm>

#include "app/library/files/legacy_names.h"
#include "platform/foundation/text_order.h"

namespace {

// Calls `found` for each visible entry, until it answers false.
void eachEntry(const QString& folder, const std::function<bool(const FileEntry&)>& found) {
    const QByteArray place = DiskNames::pathOnDisk(folder);
    const DiskNames::Spellings unconverted = LegacyNames::convert(folder, place);
    DIR* directory = opendir(place.constData());
    if (!directory) return;
    const QString prefix = folder.endsWith('/') ? folder : folder + '/';
    bool more = true;
    while (const dirent* entry = more ? readdir(directory) : nullptr) {
        const QString name = unconverted.value(entry->d_name, QFile::decodeName(entry->d_name));
        if (!isShown(name)) continue;
        struct stat status {};
        // A link that leads nowhere is still an entry, which the user may want to delete.
        if (fstatat(dirfd(directory), entry->d_name, &status, 0) != 0 &&
            fstatat(dirfd(directory), entry->d_name, &status, AT_SYMLINK_NOFOLLOW) != 0) {
            continue;
        }
        more = found({prefix + name, name, quint64(status.st_size), S_ISDIR(status.st_mode), status.st_ctime});
    }
    closedir(directory);
}

bool isLink(const QString& path) {
    struct stat status {};
    return lstat(DiskNames::pathOnDisk(path).constData(), &status) == 0 && S_ISLNK(status.st_mode);
}

// A row with what its order depends on worked out once, since comparing names is slow.
struct Sortable {
    FileEntry entry;
    QCollatorSortKey name, kind;
};

}  // namespace

QStringList pathsOf(const QList<FileEntry>& files) {
    QStringList paths;
    for (const FileEntry& file : files) paths.append(file.path);
    return paths;
}

bool isShown(const QString& name) {
    return !name.startsWith(u'.') && !name.endsWith(u".plist");
}

QList<FileEntry> readFolder(const QString& folder) {
    QList<FileEntry> files;
    eachEntry(folder, [&](const FileEntry& entry) {
        files.append(entry);
        return true;
    });
    return files;
}

QList<FileEntry> searchFolder(const QString& folder, const QString& text,
                              const std::function<bool(const QString& path)>& isHidden,
                              const std::function<bool()>& cancelled) {
    QList<FileEntry> matches;
    QStringList folders{folder};
    while (!folders.isEmpty()) {
        const QString current = folders.takeFirst();
        eachEntry(current, [&](const FileEntry& entry) {
            if (cancelled && cancelled()) {
                folders.clear();
                return false;
            }
            const bool hidden = entry.isFolder && isHidden && isHidden(entry.path);
            if (entry.name.contains(text, Qt::CaseInsensitive) && (!hidden || current == folder)) matches.append(entry);
            // Links could lead in circles.
            if (entry.isFolder && !hidden && !isLink(entry.path)) folders.append(entry.path);
            return true;
        });
    }
    return matches;
}

void sortFiles(QList<FileEntry>& files, SortColumn column, bool ascending) {
    const QCollator& collator = nameCollator();
    std::vector<Sortable> rows;
    rows.reserve(size_t(files.size()));
    for (FileEntry& file : files) {
        const bool hasKind = column == SortColumn::Kind && !file.isFolder;
        QCollatorSortKey name = collator.sortKey(file.name);
        QCollatorSortKey kind = collator.sortKey(hasKind ? QFileInfo(file.name).suffix() : QString());
        rows.push_back({std::move(file), std::move(name), std::move(kind)});
    }
    const int direction = ascending ? 1 : -1;
    auto compare = [&](const Sortable& a, const Sortable& b) {
        int byName = a.name.compare(b.name);
        if (byName == 0) byName = a.entry.name.compare(b.entry.name);  // they differ in their case only
        const int foldersFirst = int(b.entry.isFolder) - int(a.entry.isFolder);
        switch (column) {
            case SortColumn::Name:
                return foldersFirst ? foldersFirst : byName * direction;
            case SortColumn::Date:
                if (a.entry.date != b.entry.date) return (a.entry.date < b.entry.date ? -1 : 1) * direction;
                return byName;
            case SortColumn::Size:
                if (foldersFirst) return -foldersFirst;
                if (a.entry.isFolder || a.entry.size == b.entry.size) return byName;
                return (a.entry.size < b.entry.size ? -1 : 1) * direction;
            case SortColumn::Kind:
                if (foldersFirst) return foldersFirst * direction;
                if (const int byKind = a.kind.compare(b.kind)) return byKind * direction;
                return byName * direction;
        }
        return 0;
    };
    std::stable_sort(rows.begin(), rows.end(), [&](const Sortable& a, const Sortable& b) { return compare(a, b) < 0; });
    for (qsizetype i = 0; i < files.size(); i++) files[i] = std::move(rows[size_t(i)].entry);
}
