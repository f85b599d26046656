#include "app/library/files/file_operations.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QFile>
#include <QHash>
#include <QMap>
#include <QSet>
#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <vector>

#include "app/data/file_kinds.h"
#include "app/data/file_settings_record.h"
#include "app/library/files/disk_copy.h"
#include "app/library/files/path_records.h"
#include "app/library/files/work_folder.h"
#include "app/playback/subtitles/subtitle_files.h"
#include "platform/foundation/disk_names.h"

namespace {

bool exists(const QByteArray& path) {
    struct stat status {};
    return lstat(path.constData(), &status) == 0;
}

// On some disks, names that differ in their case only are one.
bool isSameEntry(const QByteArray& one, const QByteArray& other) {
    struct stat a {
    }, b{};
    return QString(one).compare(QString(other), Qt::CaseInsensitive) == 0 && lstat(one.constData(), &a) == 0 &&
           lstat(other.constData(), &b) == 0 && a.st_dev == b.st_dev && a.st_ino == b.st_ino &&
           (a.st_nlink == 1 || S_ISDIR(a.st_mode));
}

// Not to be found is less than gone: we may not be let in, or the disk may fail.
bool isGone(const QByteArray& path) {
    return !exists(path) && (errno == ENOENT || errno == ENOTDIR);
}

// Where something new will be. Its own name is UTF-8, whatever its folder's is.
QByteArray newPlace(const QString& path) {
    const qsizetype slash = path.lastIndexOf(u'/');
    return DiskNames::pathOnDisk(path.left(slash)) + QFile::encodeName(path.mid(slash));
}

bool isIn(const QByteArray& path, const QByteArray& folder) {
    struct stat parent {
    }, status{};
    return stat(path.left(path.lastIndexOf('/')).constData(), &parent) == 0 && stat(folder.constData(), &status) == 0 &&
           parent.st_dev == status.st_dev && parent.st_ino == status.st_ino;
}

bool isOnDiskOf(const QByteArray& path, const QByteArray& folder) {
    struct stat status {
    }, there{};
    return lstat(path.constData(), &status) == 0 && stat(folder.constData(), &there) == 0 &&
           status.st_dev == there.st_dev;
}

// To be asked before the first one goes: how a name is spelled may depend on the others.
QByteArrayList placesOf(const QStringList& paths) {
    QByteArrayList places;
    for (const QString& path : paths) places.append(DiskNames::pathOnDisk(path));
    return places;
}

// The names are read before the first one is removed, since a folder that changes may skip some.
std::vector<QByteArray> namesIn(int folder) {
    std::vector<QByteArray> names;
    DIR* directory = fdopendir(dup(folder));
    if (!directory) return names;
    while (const dirent* entry = readdir(directory)) {
        const QByteArray name = entry->d_name;
        if (name != "." && name != "..") names.push_back(name);
    }
    closedir(directory);
    return names;
}

// Works from folder to folder by their open handles, so that nobody can put a link in the way meanwhile.
void removeEntry(int parent, const QByteArray& name, QStringList& settingsKeys) {
    struct stat status {};
    if (fstatat(parent, name.constData(), &status, AT_SYMLINK_NOFOLLOW) != 0) return;
    if (!S_ISDIR(status.st_mode)) {
        if (unlinkat(parent, name.constData(), 0) == 0 && S_ISREG(status.st_mode))
            settingsKeys.append(FileSettingsRecord::keyOf(QFile::decodeName(name), quint64(status.st_size)));
        return;
    }
    const int folder = openat(parent, name.constData(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
    if (folder >= 0) {
        for (const QByteArray& inside : namesIn(folder)) removeEntry(folder, inside, settingsKeys);
        close(folder);
    }
    unlinkat(parent, name.constData(), AT_REMOVEDIR);
}

bool isAnyFolder(const QString& path) {
    return DiskNames::isSurely(DiskNames::Kind::folder, path);
}

// Where something comes from.
struct Origin {
    QString path;
    PathRecords::Moves renamed = {};  // what has got another name in it on its way, by its places below both

    PathRecords::Moves movesTo(const QString& target) const {
        PathRecords::Moves moves{{path, target}};
        for (const auto& [place, now] : renamed) moves.append({path + place, target + now});
        return moves;
    }
};

// The locks of its origin go along. `place` is where `to` will be on the disk.
bool moveWithLocks(const QString& from, const QString& to, const Origin& origin, const QByteArray& place) {
    const std::optional<QStringList> locks = PathRecords::lockAhead(origin.movesTo(to));
    if (locks && FileOperations::moveBytes(DiskNames::pathOnDisk(from), place)) return true;
    const int error = locks ? errno : EIO;
    if (locks) PathRecords::unlock(*locks);
    errno = error;
    return false;
}

// What tells a file from others of its name. Behind a film's there may be more than an ending: ".en.srt".
QStringList endingsOf(const QStringList& paths) {
    QStringList endings;
    QHash<QString, qsizetype> films;  // by their names with and without an ending; how long they are without
    for (const QString& path : paths) {
        const QString ending = isAnyFolder(path) ? QString() : DiskNames::endingOf(path.section(u'/', -1));
        endings.append(ending);
        if (!FileKinds::isFilmName(ending)) continue;
        const qsizetype length = path.size() - ending.size();
        films.insert(path, length);
        films.insert(path.left(length), length);
    }
    for (qsizetype i = 0; i < paths.size(); i++) {
        const QString place = paths[i].chopped(endings[i].size());
        const qsizetype folder = place.lastIndexOf(u'/') + 1;
        qsizetype end = place.size();
        while (end > folder && !films.contains(place.left(end))) end--;
        const bool isOfFilm = end > folder && !endings[i].isEmpty() && TrackLabel::ofAddition(place.mid(end));
        if (isOfFilm) endings[i] = paths[i].mid(films.value(place.left(end)));
    }
    return endings;
}

QString arrive(const QString& folder, const QString& name, const QString& path, const Origin& origin) {
    // What isn't UTF-8 keeps its bytes, since our spelling of it is a guess.
    const QByteArray old = DiskNames::pathOnDisk(path), bytes = old.mid(old.lastIndexOf('/') + 1);
    const QByteArray place = DiskNames::pathOnDisk(folder) + '/' + bytes;
    if (!bytes.isValidUtf8() && moveWithLocks(path, folder + u'/' + name, origin, place))
        return DiskNames::pathAsText(place);
    for (QString target = folder + u'/' + name;; target = FileOperations::freePath(folder, name, isAnyFolder(path))) {
        if (moveWithLocks(path, target, origin, newPlace(target))) return target;
        if (errno != EEXIST) return {};
    }
}

QString moveFromOtherDisk(const QString& folder, const QString& name, const QString& path,
                          const PathRecords::Moves& planned, const std::function<bool(quint64)>& progress) {
    // A link to the other disk, or what holds it, is the way there: nobody would find the files again.
    if ((folder + u'/').startsWith(path + u'/')) {
        errno = EINVAL;
        return {};
    }
    DiskCopy copy(path);
    const WorkFolder work(folder);
    if (!work.isReady()) return {};
    const QByteArray old = DiskNames::pathOnDisk(path), bytes = old.mid(old.lastIndexOf('/') + 1);
    const QByteArray unseen = work.path().toUtf8() + '/' + (bytes.isValidUtf8() ? name.toUtf8() : bytes);
    if (!copy.copyTo(unseen, progress)) return {};
    const Origin origin{path, copy.renamed()};
    const QString target = arrive(folder, name, DiskNames::pathAsText(unseen), origin);
    if (target.isEmpty()) return {};
    const PathRecords::Moves moves = origin.movesTo(target);
    if (target != folder + u'/' + name || moves.size() > 1) PathRecords::announce(planned + moves);
    if (!copy.removeOriginal(target)) return {};
    PathRecords::follow(moves);  // now, since the next one may take long
    return target;
}

}  // namespace

namespace FileOperations {

QStringList freeNames(const QString& folder, const QStringList& paths, bool isOnOtherDisk) {
    // Those with Windows' rules don't tell "A" from "a" either.
    const bool hasRules = isOnOtherDisk && DiskNames::nameIn(folder, "?") != u"?";
    const auto nameThere = [&](const QString& name) { return hasRules ? DiskNames::nameIn(folder, name) : name; };
    const auto alike = [&](const QString& name) { return hasRules ? name.toCaseFolded() : name; };
    const QStringList endings = endingsOf(paths);
    const auto withoutEnding = [&](qsizetype i) { return paths[i].chopped(endings[i].size()); };
    QMap<QString, QStringList> together;
    for (qsizetype i = 0; i < paths.size(); i++) together[withoutEnding(i)].append(endings[i]);
    QMap<QString, QString> starts;
    QSet<QString> given;
    for (const auto& [path, ofThese] : together.asKeyValueRange()) {
        const QString start = path.section(u'/', -1);
        QString& free = starts[path] = start;
        const auto isTaken = [&](const QString& ending) {
            const QString name = nameThere(free + ending);
            return given.contains(alike(name)) || exists(newPlace(folder + u'/' + name));
        };
        for (int number = 2; std::ranges::any_of(ofThese, isTaken); number++)
            free = start + u' ' + QString::number(number);
        for (const QString& ending : ofThese) given.insert(alike(nameThere(free + ending)));
    }
    QStringList names;
    for (qsizetype i = 0; i < paths.size(); i++) names.append(nameThere(starts[withoutEnding(i)] + endings[i]));
    return names;
}

QString freePath(const QString& folder, const QString& name, bool isOfFolder) {
    const QString ending = isOfFolder ? QString() : DiskNames::endingOf(name);
    const QString start = folder + u'/' + name.chopped(ending.size());
    QString path = start + ending;
    for (int number = 2; exists(newPlace(path)); number++) path = start + u' ' + QString::number(number) + ending;
    return path;
}

bool move(const QString& from, const QString& to) {
    return moveWithLocks(from, to, {from}, DiskNames::pathOnDisk(to));
}

bool moveBytes(const QByteArray& from, const QByteArray& to) {
    if (renameat2(AT_FDCWD, from.constData(), AT_FDCWD, to.constData(), RENAME_NOREPLACE) == 0) return true;
    // Some file systems can't promise it. EINVAL also stands for a folder that is to go into itself.
    if (errno != EINVAL && errno != ENOSYS && errno != EEXIST) return false;
    if ((errno == EEXIST || exists(to)) && !isSameEntry(from, to)) {
        errno = EEXIST;
        return false;
    }
    return rename(from.constData(), to.constData()) == 0;
}

QString moveInto(const QString& folder, const QString& name, const QString& path) {
    return arrive(folder, name, path, {path});
}

void renameSubtitles(const QString& film, const QString& now) {
    if (!FileKinds::isFilmName(film) || !FileKinds::isFilmName(now)) return;
    const QString folder = film.section(u'/', 0, -2) + u'/', place = placeWithoutEnding(film);
    const auto hasThem = [&](const QString& name) {
        return folder + name != now && placeWithoutEnding(folder + name) == place;
    };
    if (std::ranges::any_of(DiskNames::filesIn(folder, FileKinds::isFilmName), hasThem)) return;
    const auto start = [](const QString& path) {
        return path.chopped(DiskNames::endingOf(path.section(u'/', -1)).size());
    };
    const auto composed = [](const QString& path) { return path.normalized(QString::NormalizationForm_C); };
    PathRecords::Moves moves;
    const auto follow = [&](const QString& file) {
        const QString to = start(now) + composed(file).mid(composed(start(film)).size());
        if (move(file, to)) moves.append({file, to});
    };
    for (const FilmSubtitle& subtitle : subtitlesBeside(film)) {
        const QString index = start(subtitle.file) + ".idx";  // of pictures
        const bool mayHaveOne = subtitle.file.endsWith(".sub", Qt::CaseInsensitive);
        if (mayHaveOne && DiskNames::exists(index).untilKnown(true)) follow(index);
        follow(subtitle.file);
    }
    PathRecords::follow(moves);
}

Pasted paste(const QStringList& paths, const QString& folder, const std::function<bool(double)>& progress) {
    const QByteArray folderPlace = DiskNames::pathOnDisk(folder);
    const QByteArrayList all = placesOf(paths);
    QStringList coming;
    QByteArrayList places;
    for (qsizetype i = 0; i < paths.size(); i++) {
        if (isGone(all[i]) || isIn(all[i], folderPlace)) continue;
        coming.append(paths[i]);
        places.append(all[i]);
    }
    // All at once, also where some come from this disk and others don't: what belongs together is to stay so.
    const bool isOnOtherDisk =
        std::ranges::any_of(places, [&](const QByteArray& place) { return !isOnDiskOf(place, folderPlace); });
    const QStringList names = freeNames(folder, coming, isOnOtherDisk);
    Pasted pasted;
    PathRecords::Moves planned, moves;
    for (qsizetype i = 0; i < coming.size(); i++) planned.append({coming[i], folder + u'/' + names[i]});
    PathRecords::announce(planned);
    quint64 toCopy = 0, copied = 0;
    const auto report = [&](quint64 bytes) {
        copied += bytes;
        return !progress || progress(std::min(1.0, double(copied) / double(toCopy)));
    };
    for (qsizetype i = 0; i < coming.size() && pasted.error != ECANCELED; i++) {
        const QString& path = coming[i];
        if (isGone(places[i])) continue;  // with the folder that it was in
        if (const QString target = moveInto(folder, names[i], path); !target.isEmpty()) {
            moves.append({path, target});
            continue;
        }
        if (errno == EXDEV) {
            if (toCopy == 0) {
                for (const QString& next : coming.mid(i)) toCopy += 2 * DiskCopy(next).size();
            }
            if (!moveFromOtherDisk(folder, names[i], path, planned, report).isEmpty()) continue;
        }
        if (pasted.left.isEmpty() || errno == ECANCELED) pasted.error = errno;
        pasted.left.append(path);
    }
    if (PathRecords::follow(moves)) PathRecords::announce({});
    return pasted;
}

QStringList remove(const QStringList& paths) {
    const QByteArrayList places = placesOf(paths);
    QStringList gone, left, settingsKeys;
    for (qsizetype i = 0; i < paths.size(); i++) {
        removeEntry(AT_FDCWD, places[i], settingsKeys);
        (isGone(places[i]) ? gone : left).append(paths[i]);
    }
    PathRecords::forget(gone, settingsKeys);
    return left;
}

void removeTemporary(const QByteArray& path) {
    QStringList settingsKeys;
    removeEntry(AT_FDCWD, path, settingsKeys);
}

}  // namespace FileOperations
