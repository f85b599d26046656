#include "app/data/file_kinds.h"

#include <QRegularExpression>
#include <algorithm>
#include <initializer_list>

#include "platform/foundation/paths.h"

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
constexpr Endings pictures = {".jpg", ".jpeg", ".jpe",  ".jfif", ".mpo",  ".png", ".gif", ".bmp",
                              ".tif", ".tiff", ".webp", ".heic", ".heif", ".hif", ".avif"};
constexpr Endings archives = {".rar", ".zip", ".7z"};
// They lie beside films and songs, or name those that lie there too.
constexpr Endings texts = {".log", ".nfo",  ".diz", ".cue",  ".ini",  ".db",      ".sfv",     ".md5",  ".ffp",
                           ".lrc", ".idx",  ".vtt", ".html", ".htm",  ".url",     ".json",    ".xml",  ".csv",
                           ".md",  ".pdf",  ".rtf", ".doc",  ".docx", ".odt",     ".xls",     ".xlsx", ".ods",
                           ".ppt", ".pptx", ".odp", ".epub", ".mobi", ".accurip", ".torrent", ".par2", ".nzb",
                           ".srr", ".edl",  ".tbn", ".ifo",  ".bup",  ".mks",     ".sup"};
// Receivers, cameras in cars, camcorders and programs that save videos from the web put them beside what they record.
constexpr Endings besideRecordings = {
    ".eit",         ".ap",   ".sc",    ".cuts", ".meta", ".nmea", ".gps",  ".3gf",   ".gpx",    ".cpi",     ".moi",
    ".hmt",         ".nts",  ".hmi",   ".hjm",  ".hre",  ".inf",  ".nav",  "/index", "/info",   "/marks",   "/resume",
    ".description", ".ytdl", ".aria2", ".srv1", ".srv2", ".srv3", ".ttml", ".json3", ".webloc", ".desktop", ".mhtml"};
// Cameras put them beside their photos and clips: raw pictures, what was changed in them, and thumbnails.
constexpr Endings besidePhotos = {".dng", ".cr2", ".cr3", ".nef", ".arw", ".raf", ".orf",
                                  ".rw2", ".pef", ".srw", ".aae", ".xmp", ".thm"};
constexpr Endings lists = {".m3u", ".m3u8", ".pls", ".asx", ".xspf", ".wpl", ".ram", ".wax", ".wvx"};
constexpr Endings convertible = {".mkv", ".avi", ".ts", ".m2ts", ".mts", ".vob", ".f4v"};
constexpr Endings systemPlayer = {"aac", "aax", "aif", "aiff", "m4a", "mp3", "wav", "wma", "3gp", "m4v", "mp4", "mov"};
constexpr Endings systemPlayerMovies = {".mp4", ".mov", ".m4v", ".3gp"};

bool endsWith(const QString& name, Endings endings) {
    return std::any_of(endings.begin(), endings.end(), [&](const char* ending) {
        return name.endsWith(QLatin1StringView(ending), Qt::CaseInsensitive);
    });
}

// An address may go on after the extension, as in "film.mp4?session=1".
bool extensionBeginsWith(const QString& name, Endings beginnings) {
    const qsizetype dot = name.lastIndexOf(u'.');
    if (dot < 0 || dot < name.lastIndexOf(u'/')) return false;
    const QStringView extension = QStringView(name).mid(dot + 1);
    return std::any_of(beginnings.begin(), beginnings.end(), [&](const char* beginning) {
        return extension.startsWith(QLatin1StringView(beginning), Qt::CaseInsensitive);
    });
}

}  // namespace

bool FileKinds::isFilmName(const QString& name) {
    return endsWith(name, movies) || extensionBeginsWith(name, {"m4v", "mp4"});
}
bool FileKinds::isMusicName(const QString& name) {
    return endsWith(name, music) || extensionBeginsWith(name, {"mp3", "m4a"});
}
bool FileKinds::isSubtitleName(const QString& name) {
    return endsWith(name, subtitles);
}
bool FileKinds::isPictureName(const QString& name) {
    return endsWith(name, pictures);
}
bool FileKinds::isArchiveName(const QString& name) {
    return endsWith(name, archives);
}
bool FileKinds::isKnownName(const QString& name) {
    // The endings of recorders' notes are words: "My.desktop" is a name.
    return isFilmName(name) || isMusicName(name) || !(playsWithItsFolder(name) || endsWith(name, besideRecordings));
}
bool FileKinds::isPlayable(const QString& name) {
    return !isSubtitleName(name) && !isPictureName(name) && !isArchiveName(name);
}
bool FileKinds::playsWithItsFolder(const QString& name) {
    return isPlayable(name) && !endsWith(name, texts) && !endsWith(u'/' + name, besideRecordings) &&
           !endsWith(name, besidePhotos) && !endsWith(name, lists);
}
bool FileKinds::canBeConverted(const QString& name) {
    return endsWith(name, convertible);
}

bool FileKinds::isForSystemPlayer(const QString& name) {
    return endsWith(name, systemPlayer) || extensionBeginsWith(name, {"m4v", "mp4", "mp3", "m4a"});
}
bool FileKinds::isFurtherSong(const QString& name) {
    return endsWith(name, {".fla", ".flac", ".oga", ".ogg", ".opus"});
}
bool FileKinds::isFilmForSystemPlayer(const QString& name) {
    return endsWith(name, systemPlayerMovies) || extensionBeginsWith(name, {"m4v", "mp4", "mov", "3gp"});
}

bool FileKinds::isDeviceLibraryAddress(const QString& url) {
    static const QRegularExpression item(QStringLiteral("item\\..{3}\\?id=.+"));
    return item.match(url).hasMatch();
}

bool FileKinds::canBeCast(const QString& url) {
    return endsWith(url, {".mp4", ".webm"}) && (Paths::isLocal(url) || url.startsWith(QLatin1StringView("http://")));
}
