/*
 * Keeps answers as files named by a hash of their address. keep() writes one and find() reads it
 * back; the file's modification time serves as the answer's time, so keeping a body again makes it
 * count as fresh for another day.
 */
#include "app/store/feeds/response_cache.h"

#include <QCryptographicHash>
#include <QDir>
#include <mutex>

#include "platform/foundation/paths.h"
#include "platform/foundation/replace_file.h"

// A file holds the entity tag on its first line, and then the body.
namespace {

constexpr int freshSeconds = 24 * 60 * 60;
constexpr int keptDays = 7;

QDir folder() {
    return QDir(Paths::caches() + "/Store");
}

// The digest in hex is 64 plain characters, so slashes and question marks of the address never
// reach the file name.
QString fileOf(const QUrl& url) {
    return folder().filePath(QCryptographicHash::hash(url.toEncoded(), QCryptographicHash::Sha256).toHex());
}

void removeOldFiles() {
    const QDateTime oldest = QDateTime::currentDateTime().addDays(-keptDays);
    for (const QFileInfo& file : folder().entryInfoList(QDir::Files)) {
        if (file.lastModified() < oldest) QFile::remove(file.filePath());
    }
}

}  // namespace

bool CachedResponse::isFresh() const {
    return std::abs(time.secsTo(QDateTime::currentDateTime())) < freshSeconds;  // the clock may have been set back
}

std::optional<CachedResponse> response_cache::find(const QUrl& url) {
    QFile file(fileOf(url));
    if (!file.open(QIODevice::ReadOnly)) return std::nullopt;
    // Without a tag this line is empty but still there, so the body keeps its own first line.
    const QByteArray entityTag = file.readLine().trimmed();
    return CachedResponse{file.readAll(), entityTag, file.fileTime(QFile::FileModificationTime)};
}

void response_cache::keep(const QUrl& url, const CachedResponse& response) {
    // The first keep() of the process tidies up; threads that come meanwhile wait for it.
    static std::once_flag tidied;
    std::call_once(tidied, removeOldFiles);
    std::ignore = replaceFile(fileOf(url), QByteArray(response.entityTag + '\n' + response.body));
}
