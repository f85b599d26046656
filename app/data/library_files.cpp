/*
 * Names the stores in the library folder, gives each path one canonical form, makes record keys
 * from that, and puts sizes into words. recordKey asks canonicalPath, which settles the folder
 * through canonicalFolder and puts the file's name back. Folders that are in the library by their
 * text need no disk, while others are resolved once and then remembered in a table that all
 * threads share under a mutex.
 */
#include "app/data/library_files.h"

#include <QDir>
#include <QFileInfo>
#include <QHash>
#include <QUrl>
#include <mutex>

#include "app/data/library_paths.h"
#include "platform/foundation/address.h"
#include "platform/foundation/decimal_text.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/main_thread.h"
#include "platform/foundation/paths.h"

namespace {

// As it is called in the library, if it lies there: that may be reached through a link, or be one. Empty when there is
// no such file.
QString throughLinks(const QString& path) {
    MainThread::assertMayWait("LibraryFiles");
    const QString root = LibraryFiles::libraryFolder();
    const QString real = QFileInfo(path).canonicalFilePath(), realRoot = QFileInfo(root).canonicalFilePath();
    const bool isOfLibrary = !real.isEmpty() && LibraryPaths::isAtOrIn(real, realRoot);
    // There are three outcomes: a path below the library's root, an empty one when nothing is
    // there, or the path as it was given, with its links left in.
    return isOfLibrary ? root + real.mid(realRoot.size()) : real.isEmpty() ? real : path;
}

// Lists and players want the record of every file, so each folder is only asked for once.
QString throughKnownLinks(const QString& folder) {
    static std::mutex mutex;
    static auto& known = *new QHash<QString, QString>;  // other threads may still ask while the process ends
    {
        // The lock is let go before the disk is asked, so a slow disk doesn't hold up questions
        // about other folders. Two threads may then resolve the same folder at once, and the later
        // one just writes its answer over the first.
        const std::lock_guard lock(mutex);
        if (const auto found = known.constFind(folder); found != known.cend()) return *found;
    }
    const QString path = throughLinks(folder);
    // A folder that isn't there is not remembered, so it is asked for again and found once its
    // disk is back.
    if (path.isEmpty()) return folder;
    const std::lock_guard lock(mutex);
    return *known.insert(folder, path);
}

}  // namespace

QString LibraryFiles::libraryFolder() {
    return Paths::documents();
}

QString LibraryFiles::storeFile(const QString& fileName) {
    return libraryFolder() + u'/' + fileName;
}
QString LibraryFiles::settingsFile() {
    return storeFile(".Settings.plist");
}
QString LibraryFiles::uiStateFile() {
    return storeFile(".NewMergedSettings.plist");
}
QString LibraryFiles::playlistsFile() {
    return storeFile(".NewPlaylistSettings.plist");
}
QString LibraryFiles::recentlyPlayedFile() {
    return storeFile(".RecentPlayed.plist");
}
QString LibraryFiles::lockedFoldersFile() {
    return storeFile(".folderpwdconfig.plist");
}

QString LibraryFiles::canonicalPath(const QString& path) {
    if (!Paths::isLocal(path)) return path;
    const QString clean = QDir::cleanPath(Paths::fromUrl(path));
    // Split like other paths, the library would be looked up by the folder that holds it, which
    // lies outside.
    if (clean == libraryFolder()) return clean;
    const qsizetype slash = clean.lastIndexOf(u'/');
    // Only the folder is resolved, so a file that is itself a link keeps its own name and place.
    // For "/disk/A/b.mkv" the folder is "/disk/A", and "/b.mkv" is put back after it.
    return canonicalFolder(clean.left(slash)) + clean.mid(slash);
}

QString LibraryFiles::canonicalFolder(const QString& path) {
    const QString clean = QDir::cleanPath(path);
    return LibraryPaths::isAtOrIn(clean, libraryFolder()) ? clean : throughKnownLinks(clean);
}

QString LibraryFiles::recordKey(const QString& pathOrUrl) {
    if (!Paths::isLocal(pathOrUrl)) return withoutPassword(pathOrUrl);
    const QString path = canonicalPath(pathOrUrl), root = libraryFolder();
    if (path == root) return QStringLiteral("/");
    if (path.startsWith(root + u'/')) return path.mid(root.size());
    return QUrl::fromLocalFile(path).toString();
}

bool LibraryFiles::isBlankText(const QString& text) {
    return text.startsWith(QChar(u'\0')) || text.trimmed().isEmpty();
}

qint64 LibraryFiles::freeSpaceForLibrary() {
    return Paths::freeSpace(libraryFolder());
}

QString LibraryFiles::fileSizeText(quint64 bytes) {
    if (bytes == 1) return localized("1 byte");
    if (bytes < 1000) return localized("%1 bytes").arg(bytes);
    const struct {
        double unit;
        const char* name;
        int decimals;
    } units[] = {{1e3, "%1 KB", 0}, {1e6, "%1 MB", 1}, {1e9, "%1 GB", 2}};
    // Less than 1000 bytes has been answered above, so KB is the smallest unit here: 2,340,000,000
    // bytes are divided by 1e9 and get two decimals, 2.34 GB.
    const auto& unit = units[bytes < 1'000'000 ? 0 : bytes < 1'000'000'000 ? 1 : 2];
    return localized(unit.name).arg(decimalText(double(bytes) / unit.unit, unit.decimals));
}
