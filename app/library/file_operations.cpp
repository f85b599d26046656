#include "app/library/file_operations.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QFile>
#include <QFileInfo>
#include <cerrno>
#include <cstdio>
#include <vector>

#include "app/library/path_records.h"
#include "app/player/file_settings_record.h"

namespace {

bool exists(const QString& path) {
    struct stat status {};
    return lstat(QFile::encodeName(path).constData(), &status) == 0;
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

}  // namespace

namespace FileOperations {

QString freePath(const QString& folder, const QString& name) {
    QString path = folder + u'/' + name;
    const QFileInfo file(name);
    const bool hasEnding = !file.completeBaseName().isEmpty() && !file.suffix().isEmpty();
    for (int number = 2; exists(path); ++number) {
        path = folder + u'/' + (hasEnding ? file.completeBaseName() : name) + u' ' + QString::number(number);
        if (hasEnding) path += u'.' + file.suffix();
    }
    return path;
}

bool move(const QString& from, const QString& to) {
    const QByteArray source = QFile::encodeName(from), target = QFile::encodeName(to);
    if (renameat2(AT_FDCWD, source.constData(), AT_FDCWD, target.constData(), RENAME_NOREPLACE) == 0) return true;
    if (errno != EINVAL && errno != ENOSYS) return false;
    // Some file systems can't promise it. EINVAL also stands for a folder that is to go into itself.
    if (exists(to)) {
        errno = EEXIST;
        return false;
    }
    return rename(source.constData(), target.constData()) == 0;
}

QString moveInto(const QString& folder, const QString& path) {
    for (;;) {
        const QString target = freePath(folder, QFileInfo(path).fileName());
        if (move(path, target)) return target;
        if (errno != EEXIST) return {};  // else somebody was quicker
    }
}

QStringList paste(const QStringList& paths, const QString& folder) {
    QStringList failed;
    PathRecords::Moves moves;
    for (const QString& path : paths) {
        if (!exists(path) || QFileInfo(path).path() == folder) continue;
        const QString target = moveInto(folder, path);
        if (target.isEmpty()) {
            failed.append(path);
        } else {
            moves.append({path, target});
        }
    }
    PathRecords::follow(moves);
    return failed;
}

QStringList remove(const QStringList& paths) {
    QStringList gone, left, settingsKeys;
    for (const QString& path : paths) {
        removeEntry(AT_FDCWD, QFile::encodeName(path), settingsKeys);
        (exists(path) ? left : gone).append(path);
    }
    PathRecords::forget(gone, settingsKeys);
    return left;
}

void removeTemporary(const QString& path) {
    QStringList settingsKeys;
    removeEntry(AT_FDCWD, QFile::encodeName(path), settingsKeys);
}

}  // namespace FileOperations
