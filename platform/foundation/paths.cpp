#include "platform/foundation/paths.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QStandardPaths>
#include <QUrl>
#include <filesystem>

#include "platform/foundation/disk_names.h"
#include "platform/foundation/main_thread.h"

namespace {

QString made(const QString& folder) {
    if (!QFileInfo::exists(folder)) QDir().mkpath(folder);  // making one waits for the disk, even where there is one
    return folder;
}

}  // namespace

namespace Paths {

QString documents() {
    static const QString folder = [] {
        const QString home = qEnvironmentVariable("VESMIRA_HOME", QDir::homePath() + QStringLiteral("/Vesmira"));
        return made(QDir::cleanPath(QDir(home).absolutePath() + QStringLiteral("/Documents")));
    }();
    return folder;
}

QString caches() {
    return made(QStandardPaths::writableLocation(QStandardPaths::GenericCacheLocation) + QStringLiteral("/vesmira"));
}

QString music() {
    return QStandardPaths::writableLocation(QStandardPaths::MusicLocation);
}
QString movies() {
    return QStandardPaths::writableLocation(QStandardPaths::MoviesLocation);
}
QString pictures() {
    return QStandardPaths::writableLocation(QStandardPaths::PicturesLocation);
}

qint64 freeSpace(const QString& path) {
    MainThread::assertMayWait("Paths::freeSpace");
    std::error_code failure;  // QStorageInfo finds no disk where the table of mounts isn't the whole truth
    const std::filesystem::space_info space = std::filesystem::space(QFile::encodeName(path).toStdString(), failure);
    return failure ? 0 : qint64(space.available);
}

bool isLocal(const QString& pathOrUrl) {
    return pathOrUrl.startsWith(u'/') || pathOrUrl.startsWith(QLatin1StringView("file:/"), Qt::CaseInsensitive);
}

QString fromUrl(const QString& pathOrUrl) {
    if (pathOrUrl.startsWith(u'/') || !isLocal(pathOrUrl)) return pathOrUrl;
    const QUrl url(pathOrUrl);  // whatever host it names, "localhost" included
    const QByteArray bytes = QByteArray::fromPercentEncoding(url.path(QUrl::FullyEncoded).toLatin1());
    return bytes.isValidUtf8() ? url.path() : DiskNames::pathAsText(bytes);
}

}  // namespace Paths
