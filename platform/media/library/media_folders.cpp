#include "platform/media/library/media_folders.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <QDir>
#include <set>

#include "platform/foundation/paths.h"

namespace {

qint64 changeTime(const struct stat& status) {
    return status.st_ctim.tv_sec * 1'000'000'000LL + status.st_ctim.tv_nsec;
}

struct Search {
    bool (*wanted)(const QString& name);
    const Cancelled& cancelled;
    MediaFiles found;
    std::set<std::pair<dev_t, ino_t>> seen;  // links may lead in circles, and one folder may lie in another

    bool visit(const QString& path) {
        struct stat status {};
        return stat(QFile::encodeName(path), &status) == 0 && seen.insert({status.st_dev, status.st_ino}).second;
    }

    // `place` is empty or ends in a slash, and so are the places of the folders that it answers.
    QStringList read(MediaFolder folder, const QString& root, const QString& place) {
        DIR* directory = visit(root + place) ? opendir(QFile::encodeName(root + place)) : nullptr;
        if (!directory) return {};
        found.readable = true;
        struct stat status {};
        if (fstat(dirfd(directory), &status) == 0) found.changed = std::max(found.changed, changeTime(status));
        QStringList folders;
        while (const dirent* entry = cancelled() ? nullptr : readdir(directory)) {
            if (entry->d_name[0] == '.') continue;
            const QString name = QFile::decodeName(entry->d_name);
            const bool isWanted = entry->d_type != DT_DIR && wanted(name);
            if (entry->d_type == DT_REG && !isWanted) continue;
            if (fstatat(dirfd(directory), entry->d_name, &status, 0) != 0) continue;
            if (S_ISDIR(status.st_mode)) folders.append(place + name + u'/');
            if (!S_ISREG(status.st_mode) || !isWanted) continue;
            found.files.append(
                {folder, place + name, root + place + name, status.st_size, status.st_mtime, changeTime(status)});
            found.changed = std::max(found.changed, changeTime(status));
        }
        closedir(directory);
        folders.sort();  // of two ways to one folder, the same is taken each time
        return folders;
    }
};

}  // namespace

QString pathOf(MediaFolder folder) {
    const QString path = QDir::cleanPath(folder == MediaFolder::music    ? Paths::music()
                                         : folder == MediaFolder::movies ? Paths::movies()
                                                                         : Paths::pictures());
    return QFileInfo(path) == QFileInfo(QDir::homePath()) ? QString() : path;
}

MediaFiles findMediaFiles(const QList<MediaFolder>& folders, bool (*wanted)(const QString& name),
                          const Cancelled& cancelled) {
    Search search{wanted, cancelled};
    search.visit(Paths::documents());
    for (const MediaFolder folder : folders) {
        const QString root = pathOf(folder);
        if (root.isEmpty()) continue;
        QStringList places{QString()};
        while (!places.isEmpty() && !cancelled()) places += search.read(folder, root + u'/', places.takeFirst());
    }
    return search.found;
}
