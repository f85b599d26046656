/*
 * Names the stores that lie in the library folder, forms the keys that records are kept under,
 * tells the kind of a file from its name, and lists and measures files. A key comes about in two
 * steps: recordKey sends a local path through iTunesPath, which settles on one spelling, and then
 * cuts off the library's own path. The kinds rest on the constant tables of endings below, so no
 * file is opened to learn what it is. No result is kept between calls, so a path outside the
 * library is looked up on its disk each time.
 */
#include "app/data/kavendor_utility.h"

#include <QDir>
#include <QFileInfo>
#include <QRegularExpression>
#include <QUrl>
#include <algorithm>
#include <initializer_list>

#include "platform/foundation/address.h"
#include "platform/foundation/decimal_text.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/localization.h"
#include "platform/foundation/paths.h"
#include "platform/foundation/text_order.h"

namespace {

using Endings = std::initializer_list<const char*>;

constexpr Endings movies = {".3g2",  ".3gp", ".amv",  ".asf", ".avi", ".divx", ".dv",  ".f4v", ".flv",  ".gxf",
                            ".h264", ".m1v", ".m2ts", ".m2v", ".m4v", ".mkv",  ".mov", ".mp4", ".mpeg", ".mpg",
                            ".mts",  ".mxf", ".nsv",  ".nut", ".ogm", ".ogv",  ".qt",  ".rm",  ".rmvb", ".swf",
                            ".tp",   ".trp", ".ts",   ".viv", ".vob", ".webm", ".wmv", ".wtv", ".xvid", ".y4m"};
constexpr Endings music = {".aac", ".aax", ".ac3",  ".aif", ".aiff", ".amr", ".ape", ".au",  ".caf",
                           ".dts", ".fla", ".flac", ".m4a", ".m4b",  ".mka", ".mp2", ".mp3", ".mpc",
                           ".oga", ".ogg", ".opus", ".ra",  ".tta",  ".wav", ".wma", ".wv"};
constexpr Endings subtitles = {".utf", ".utf8", ".srt", ".ass", ".smi", ".txt", ".ssa", ".smil", ".jss", ".rt", ".sub"};
constexpr Endings pictures = {".jpg",  ".jpeg", ".png",  ".gif",  ".bmp", ".tif",
                              ".tiff", ".webp", ".heic", ".heif", ".avif"};
constexpr Endings archives = {".rar", ".zip", ".7z"};
constexpr Endings convertible = {".mkv", ".avi", ".ts", ".m2ts", ".mts", ".vob", ".f4v"};
// These have no dot, unlike the other tables, so a bare extension such as "mp3" passes as well as
// "song.mp3".
constexpr Endings systemPlayer = {"aac", "aax", "aiff", "m4a", "mp3", "wav", "wma", "3gp", "m4v", "mp4", "mov"};
constexpr Endings systemPlayerMovies = {".mp4", ".mov", ".m4v", ".3gp"};

bool endsWith(const QString& name, Endings endings) {
    return std::any_of(endings.begin(), endings.end(), [&](const char* ending) {
        return name.endsWith(QLatin1StringView(ending), Qt::CaseInsensitive);
    });
}

// An address may go on after the extension, as in "film.mp4?session=1".
bool extensionBeginsWith(const QString& name, Endings beginnings) {
    // Only the last dot counts, and it must come after the last slash: in "/disc.mp4/film" it
    // belongs to the folder, so the name has no extension.
    const qsizetype dot = name.lastIndexOf(u'.');
    if (dot < 0 || dot < name.lastIndexOf(u'/')) return false;
    // For "film.mp4?session=1" this is "mp4?session=1", which begins with "mp4". Being a test of
    // beginnings, it also takes longer extensions that start alike.
    const QStringView extension = QStringView(name).mid(dot + 1);
    return std::any_of(beginnings.begin(), beginnings.end(), [&](const char* beginning) {
        return extension.startsWith(QLatin1StringView(beginning), Qt::CaseInsensitive);
    });
}

}  // namespace

QString KavendorUtility::newRootDocPath() {
    return Paths::documents();
}

QString KavendorUtility::newConfigFilePath(const QString& fileName) {
    return newRootDocPath() + u'/' + fileName;
}
// The names of the stores begin with a dot, so LibraryPaths::isListed and LibraryPaths::shows
// count them as hidden.
QString KavendorUtility::settingsConfigFilePath() {
    return newConfigFilePath(".Settings.plist");
}
QString KavendorUtility::newMergedConfigFilePath() {
    return newConfigFilePath(".NewMergedSettings.plist");
}
QString KavendorUtility::newPlaylistConfigFilePath() {
    return newConfigFilePath(".NewPlaylistSettings.plist");
}
QString KavendorUtility::recentPlayedFilePath() {
    return newConfigFilePath(".RecentPlayed.plist");
}
QString KavendorUtility::folderPwdConfigPath() {
    return newConfigFilePath(".folderpwdconfig.plist");
}

// Tries the cheap answers first: an address comes back as it is, a path that is in the library by
// its text is only tidied, and just the rest makes the disk resolve links. A file that doesn't
// exist can't be resolved and keeps its tidied path.
QString KavendorUtility::iTunesPath(const QString& path) {
    if (!Paths::isLocal(path)) return path;
    const QString clean = QDir::cleanPath(Paths::fromUrl(path));
    const QString root = newRootDocPath();
    // The slash matters: without it "/home/Documents2/a.mkv" would pass for a file of
    // "/home/Documents".
    if (clean == root || clean.startsWith(root + u'/')) return clean;
    // The library may be reached through a link, or be one.
    const QString real = QFileInfo(clean).canonicalFilePath(), realRoot = QFileInfo(root).canonicalFilePath();
    // The canonical path of a missing file is empty. Unchecked, it would equal that of a missing
    // library, and the file would be taken for the library itself.
    if (!real.isEmpty() && (real == realRoot || real.startsWith(realRoot + u'/'))) {
        // If "/home/Documents" is a link to "/disk/Media", the file "/disk/Media/A/b.mkv" becomes
        // "/home/Documents/A/b.mkv".
        return root + real.mid(realRoot.size());
    }
    return clean;
}

QString KavendorUtility::recordKey(const QString& pathOrUrl) {
    if (!Paths::isLocal(pathOrUrl)) return withoutPassword(pathOrUrl);
    const QString path = iTunesPath(pathOrUrl), root = newRootDocPath();
    // The library itself fails the next test, which wants a slash after the root, and would
    // otherwise be known by a file URL.
    if (path == root) return QStringLiteral("/");
    // The slash stays at the front, so "/home/Documents/Series/One.mkv" gives "/Series/One.mkv".
    // The keys of other files start with "file:", so the two can't be confused.
    if (path.startsWith(root + u'/')) return path.mid(root.size());
    return QUrl::fromLocalFile(path).toString();
}

// The table needs the name to stop at the extension. The second test lets through addresses that
// go on after it, but for these two formats only.
bool KavendorUtility::isMoviesType(const QString& name) {
    return endsWith(name, movies) || extensionBeginsWith(name, {"m4v", "mp4"});
}
bool KavendorUtility::isMusicType(const QString& name) {
    return endsWith(name, music) || extensionBeginsWith(name, {"mp3", "m4a"});
}
bool KavendorUtility::isSubtitleType(const QString& name) {
    return endsWith(name, subtitles);
}
bool KavendorUtility::isPictureType(const QString& name) {
    return endsWith(name, pictures);
}
bool KavendorUtility::isCompressType(const QString& name) {
    return endsWith(name, archives);
}
bool KavendorUtility::isSupportConvertMovie(const QString& name) {
    return endsWith(name, convertible);
}

bool KavendorUtility::quickTimeSupport(const QString& name) {
    return endsWith(name, systemPlayer) || extensionBeginsWith(name, {"m4v", "mp4", "mp3", "m4a"});
}
bool KavendorUtility::isQuickTimeSupportMovie(const QString& name) {
    return endsWith(name, systemPlayerMovies) || extensionBeginsWith(name, {"m4v", "mp4", "mov", "3gp"});
}

bool KavendorUtility::isiPodType(const QString& url) {
    // Between "item." and "?id=" there must be exactly three characters, and at least one after
    // it. The pattern isn't anchored, so whatever stands before "item" doesn't matter.
    static const QRegularExpression item(QStringLiteral("item\\..{3}\\?id=.+"));
    return item.match(url).hasMatch();
}

bool KavendorUtility::isChromecastType(const QString& url) {
    return endsWith(url, {".mp4", ".webm"}) && (Paths::isLocal(url) || url.startsWith(QLatin1StringView("http://")));
}

QStringList KavendorUtility::subFiles(const QString& folder) {
    // With an empty folder the paths below would begin at the root of the disk.
    if (folder.isEmpty()) return {};
    QStringList names = DiskNames::filesIn(folder);
    // Sorted while they are bare names, before the folder is put in front of each.
    std::sort(names.begin(), names.end(), nameComesBefore);
    for (QString& name : names) name = folder + u'/' + name;
    return names;
}

bool KavendorUtility::isStringEmpty(const QString& text) {
    // Trimming doesn't remove a null character, so text that begins with one is tested for by
    // itself, and counts as empty whatever follows.
    return text.startsWith(QChar(u'\0')) || text.trimmed().isEmpty();
}

qint64 KavendorUtility::getFreeSpace() {
    return Paths::freeSpace(newRootDocPath());
}

QString KavendorUtility::displayFileSize(quint64 bytes) {
    if (bytes == 1) return localized("1 byte");
    if (bytes < 1000) return localized("%1 bytes").arg(bytes);
    const struct {
        double unit;
        const char* name;
        int decimals;
    } units[] = {{1e3, "%1 KB", 0}, {1e6, "%1 MB", 1}, {1e9, "%1 GB", 2}};
    // Units go by thousands, not 1024. 1,500,000 bytes are divided by 1e6 and shown as MB with one
    // decimal, 1.5. Gigabytes are the last unit, so larger sizes just get larger numbers.
    const auto& unit = units[bytes < 1'000'000 ? 0 : bytes < 1'000'000'000 ? 1 : 2];
    return localized(unit.name).arg(decimalText(double(bytes) / unit.unit, unit.decimals));
}
