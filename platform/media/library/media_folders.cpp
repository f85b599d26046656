#include "platform/media/library/media_folders.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <QDir>
#include <set>

#include "platform/foundation/disk_names.h"
#include "platform/foundation/paths.h"

namespace {

qint64 changeTime(const struct stat& status) {
    return status.st_ctim.tv_sec * 1'000'000'000LL + status.st_ctim.tv_nsec;
}

struct Folder {
    QString place;      // both are empty or end in a slash
    QByteArray onDisk;  // full
};

struct Search {
    bool (*wanted)(const QString& name);
    const Cancelled& cancelled;
    MediaFiles found;
    std::set<std::pair<dev_t, ino_t>> seen;  // links may lead in circles, and one folder may lie in another

    bool visit(const QByteArray& path) {
        struct stat status {};
        return stat(path.constData(), &status) == 0 && seen.insert({status.st_dev, status.st_ino}).second;
    }

    // Answers the folders in this one.
    QList<Folder> read(MediaFolder folder, const QString& root, const Folder& from) {
        DIR* directory = visit(from.onDisk) ? opendir(from.onDisk.constData()) : nullptr;
        if (!directory) return {};
        std::optional<DiskNames::Spellings> spellings;
        const auto textOf = [&](const QByteArray& name) {
            if (name.isValidUtf8()) return QString::fromUtf8(name);
            if (!spellings) spellings = DiskNames::spellingsIn(from.onDisk);
            return spellings->value(name);
        };
        found.readable = true;
        struct stat status {};
        if (fstat(dirfd(directory), &status) == 0) found.changed = std::max(found.changed, changeTime(status));
        QList<Folder> folders;
        while (const dirent* entry = cancelled() ? nullptr : readdir(directory)) {
            if (entry->d_name[0] == '.') continue;
            const QString name = textOf(entry->d_name);
            const bool isWanted = entry->d_type != DT_DIR && wanted(name);
            if (entry->d_type == DT_REG && !isWanted) continue;
            if (fstatat(dirfd(directory), entry->d_name, &status, 0) != 0) continue;
            if (S_ISDIR(status.st_mode)) folders.append({from.place + name + u'/', from.onDisk + entry->d_name + '/'});
            if (!S_ISREG(status.st_mode) || !isWanted) continue;
            found.files.append({folder, from.place + name, root + from.place + name, status.st_size, status.st_mtime,
                                changeTime(status)});
            found.changed = std::max(found.changed, changeTime(status));
        }
        closedir(directory);
        std::ranges::sort(folders, {}, &Folder::place);  // of two ways to one folder, the same is taken each time
        return folders;
    }
};

}  // namespace

QString pathOf(MediaFolder folder) {
    const QString path = QDir::cleanPath(folder == MediaFolder::music    ? Paths::music()
                                         : folder == MediaFolder::movies ? Paths::movies()
                                                                         : Paths::pictures());
    return path == QDir::homePath() ? QString() : path;
}

MediaFiles findMediaFiles(const QList<MediaFolder>& folders, bool (*wanted)(const QString& name),
                          const Cancelled& cancelled) {
    Search search{wanted, cancelled};
    search.visit(DiskNames::pathOnDisk(Paths::documents()));
    for (const MediaFolder folder : folders) {
        const QString root = pathOf(folder);
        if (root.isEmpty()) continue;
        QList<Folder> folders{{{}, DiskNames::pathOnDisk(root) + '/'}};
        while (!folders.isEmpty() && !cancelled()) folders += search.read(folder, root + u'/', folders.takeFirst());
    }
    return search.found;
}
