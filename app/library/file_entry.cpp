#include "app/library/file_entry.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <QCollator>
#include <QFile>
#include <QFileInfo>
#include <QHash>
#include <algorithm>
#include <latch>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>

#include "app/data/folder_locks.h"
#include "app/data/library_files.h"
#include "app/data/library_paths.h"
#include "app/library/files/legacy_names.h"
#include "platform/foundation/background.h"
#include "platform/foundation/disks.h"
#include "platform/foundation/text_order.h"

namespace {

QByteArrayList namesIn(DIR* directory) {
    QByteArrayList names;
    rewinddir(directory);
    while (const dirent* entry = readdir(directory)) names.append(entry->d_name);
    return names;
}

// Folders have several paths where links lead to them, and only one of these.
struct FolderId {
    dev_t disk;
    ino_t number;
    auto operator<=>(const FolderId&) const = default;
};

// Calls `found` for each visible entry, until it answers false.
void eachEntry(const QString& folder, const std::function<bool(const FileEntry&, const FolderId&)>& found) {
    LibraryFiles::canonicalFolder(folder);  // the rows ask for it again, and can't wait
    const QByteArray place = DiskNames::pathOnDisk(folder);
    DIR* directory = opendir(place.constData());
    if (!directory) return;
    QByteArrayList entries = namesIn(directory);
    DiskNames::Spellings unconverted;
    if (!std::ranges::all_of(entries, &QByteArray::isValidUtf8)) {
        unconverted = LegacyNames::convert(folder, place);
        entries = namesIn(directory);
    }
    const QString prefix = folder.endsWith('/') ? folder : folder + '/';
    const FolderLocks::Place here = FolderLocks::areAny() ? FolderLocks::Place::of(folder) : FolderLocks::Place();
    const FolderLocks locks;
    for (const QByteArray& entry : std::as_const(entries)) {
        const QString name = unconverted.value(entry, QFile::decodeName(entry));
        if (!LibraryPaths::isListed(name)) continue;
        struct stat status {};
        if (fstatat(dirfd(directory), entry.constData(), &status, AT_SYMLINK_NOFOLLOW) != 0) continue;
        const bool isLink = S_ISLNK(status.st_mode);
        // A link that leads nowhere is still an entry, which the user may want to delete.
        struct stat target {};
        const bool isKnown =
            !isLink || (Disks::answers(prefix + name) && fstatat(dirfd(directory), entry.constData(), &target, 0) == 0);
        if (isLink && isKnown) status = target;
        FileEntry one{.path = prefix + name,
                      .name = name,
                      .size = quint64(status.st_size),
                      .isFolder = S_ISDIR(status.st_mode),
                      .date = status.st_ctime,
                      .isLink = isLink,
                      .isKnown = isKnown};
        if (!isKnown) {
            one.size = 0;
            one.isFolder = DiskNames::endingOf(name).isEmpty();
        }
        if (!locks.isEmpty() && (one.isFolder || isLink)) {
            const FolderLocks::Place place = isLink && isKnown ? FolderLocks::Place::of(one.path) : here.entry(name);
            one.isLocked = locks.hold(place, here);
            one.holdsLocked = one.isFolder && locks.lieIn(place);
        }
        if (!found(one, {status.st_dev, status.st_ino})) break;
    }
    closedir(directory);
}

// What lies in a folder comes first, then what its links lead to. They may lead in circles, or up to the folder itself:
// what was searched already isn't searched again. Each disk behind them has a thread, since some are slow or go silent.
class FolderSearch {
  public:
    FolderSearch(const QString& folder, const QString& text, const std::function<bool()>& cancelled,
                 const std::function<void(const FileEntry&)>& found)
        : top_(folder), text_(text), cancelled_(cancelled), found_(found) {}

    QList<FileEntry> matches() {
        struct stat status {};
        if (stat(DiskNames::pathOnDisk(top_).constData(), &status) == 0) isNew({status.st_dev, status.st_ino});
        std::map<dev_t, QList<Link>> disks;
        for (const Link& link : searchHere(top_, false)) disks[link.target.disk].append(link);
        const auto searched = std::make_shared<std::latch>(std::ptrdiff_t(disks.size()));
        for (const auto& [disk, links] : disks) {
            runInBackground([this, &links, searched] {
                follow(links);
                searched->count_down();
            });
        }
        searched->wait();
        return matches_;
    }

  private:
    struct Link {
        QString path;
        FolderId target;
    };

    void follow(const QList<Link>& links) {
        for (const Link& link : links) {
            if (!isCancelled() && isNew(link.target)) follow(searchHere(link.path, true));
        }
    }

    // Answers the links to folders that it has come across.
    QList<Link> searchHere(const QString& folder, bool isBehindLink) {
        QList<Link> links;
        QStringList folders{folder};
        while (!folders.isEmpty()) {
            const QString current = folders.takeFirst();
            eachEntry(current, [&](const FileEntry& entry, const FolderId& id) {
                if (isCancelled()) {
                    folders.clear();
                    links.clear();
                    return false;
                }
                const bool isClosed = entry.isFolder && entry.isLocked;
                if (nameContains(entry.name, text_) && (!isClosed || current == top_)) add(entry);
                if (!entry.isFolder || isClosed || !entry.isKnown) return true;
                if (entry.isLink) {
                    links.append({entry.path, id});
                } else if (isNew(id) || !isBehindLink) {
                    folders.append(entry.path);
                }
                return true;
            });
        }
        return links;
    }

    bool isCancelled() const { return cancelled_ && cancelled_(); }

    bool isNew(const FolderId& folder) {
        const std::lock_guard lock(mutex_);
        return searched_.insert(folder).second;
    }

    void add(const FileEntry& match) {
        const std::lock_guard lock(mutex_);
        matches_.append(match);
        if (found_) found_(match);
    }

    const QString top_, text_;
    const std::function<bool()>& cancelled_;
    const std::function<void(const FileEntry&)>& found_;
    std::mutex mutex_;
    std::set<FolderId> searched_;
    QList<FileEntry> matches_;
};

// A row with what its order depends on worked out once, since comparing names is slow.
struct Sortable {
    FileEntry entry;
    QCollatorSortKey name;
    std::optional<QCollatorSortKey> kind;  // of a file, where the order is by kind
};

// Working that out takes longer than all the rest, and a large folder is often sorted again: when it is opened the next
// time, when something in it changes, the other way round. So what the last one needed is kept.
class NameKeys {
  public:
    using Keys = QHash<QString, QCollatorSortKey>;

    static Keys last() {
        const std::lock_guard lock(mutex);
        return last_;
    }
    static void keep(const std::vector<Sortable>& rows) {
        Keys keys;
        keys.reserve(qsizetype(rows.size()));
        for (const Sortable& row : rows) keys.insert(row.entry.name, row.name);
        const std::lock_guard lock(mutex);
        last_.swap(keys);
    }

  private:
    static inline std::mutex mutex;
    static inline Keys& last_ = *new Keys;  // other threads may still sort while the process ends
};

}  // namespace

QStringList pathsOf(const QList<FileEntry>& files) {
    QStringList paths;
    for (const FileEntry& file : files) paths.append(file.path);
    return paths;
}

QList<FileEntry> readFolder(const QString& folder, const std::function<bool()>& cancelled) {
    QList<FileEntry> files;
    eachEntry(folder, [&](const FileEntry& entry, const FolderId&) {
        files.append(entry);
        return !cancelled || !cancelled();
    });
    return files;
}

QList<FileEntry> searchFolder(const QString& folder, const QString& text, const std::function<bool()>& cancelled,
                              const std::function<void(const FileEntry&)>& found) {
    return FolderSearch(folder, text, cancelled, found).matches();
}

void sortFiles(QList<FileEntry>& files, SortColumn column, bool ascending) {
    constexpr int large = 200;
    const QCollator& collator = nameCollator();
    const NameKeys::Keys known = files.size() < large ? NameKeys::Keys() : NameKeys::last();
    int news = 0;
    std::vector<Sortable> rows;
    rows.reserve(size_t(files.size()));
    for (FileEntry& file : files) {
        const auto key = known.find(file.name);
        if (key == known.end()) news++;
        QCollatorSortKey name = key == known.end() ? collator.sortKey(file.name) : *key;
        rows.push_back({std::move(file), std::move(name), {}});
        if (const FileEntry& entry = rows.back().entry; column == SortColumn::Kind && !entry.isFolder)
            rows.back().kind = collator.sortKey(QFileInfo(entry.name).suffix());
    }
    if (news >= large) NameKeys::keep(rows);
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
                if (const int byKind = a.kind ? a.kind->compare(*b.kind) : 0) return byKind * direction;
                return byName * direction;
        }
        return 0;
    };
    std::stable_sort(rows.begin(), rows.end(), [&](const Sortable& a, const Sortable& b) { return compare(a, b) < 0; });
    for (qsizetype i = 0; i < files.size(); i++) files[i] = std::move(rows[size_t(i)].entry);
}
