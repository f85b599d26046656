#include "app/playback/subtitles/remote_subtitle.h"

#include <QCryptographicHash>
#include <QDir>

#include "app/data/library_files.h"
#include "app/data/smb_state.h"
#include "app/playback/player_log.h"
#include "app/playback/remote_file.h"
#include "app/playback/subtitles/subtitle_names.h"
#include "engine/base/cancel_token.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/replace_file.h"

namespace {

constexpr const char* subtitleSuffix[] = {".srt", ".smi", ".ass", ".ssa"};

QString withoutExtension(const QString& address) {
    const qsizetype slash = address.lastIndexOf('/'), point = address.lastIndexOf('.');
    return point > slash ? address.left(point) : address;
}

// Files of the same name on two servers are two files.
QString localCopy(const QString& address) {
    const QByteArray place =
        QCryptographicHash::hash(placeWithoutEnding(address).toUtf8(), QCryptographicHash::Sha1).toHex();
    return QString::fromLatin1(place) + '/' + remoteFileName(address);
}

}  // namespace

QStringList guessedSubtitles(const QString& film) {
    const QString scheme = film.section("://", 0, 0).toLower();
    if (!QStringList{"smb", "ftp", "http", "https"}.contains(scheme)) return {};
    const QString path = film.section('?', 0, 0), question = film.mid(path.size());
    const bool hasName = path.count('/') >= 3 && withoutExtension(path) != path;
    QStringList addresses;
    for (const char* suffix : subtitleSuffix)
        if (hasName) addresses << withoutExtension(path) + suffix + question;
    return addresses;
}

QString fetchSubtitle(const QStringList& addresses, const std::shared_ptr<cancel_token>& cancel, OtherCopies others,
                      const web_origin& origin) {
    QDir folder(LibraryFiles::libraryFolder() + "/.RemoteSubtitle");
    for (const QString& address : addresses) {
        if (cancel && cancel->cancelled()) break;
        const QString path = folder.filePath(localCopy(address));
        qCDebug(playerLog, "remoteName:%s remoteUrl:%s.", qUtf8Printable(path.section('/', -1)),
                loggedAddress(address).constData());
        if (address.startsWith("smb://") && DiskNames::exists(path).untilKnown(false)) return path;
        std::optional<SmbState::Activity::Scope> fetching;
        if (address.startsWith("smb://")) fetching.emplace(SmbState::isFetchingSubtitle);
        const QByteArray bytes = fetchRemoteFile(address, cancel, origin).bytes;
        if (bytes.isEmpty()) continue;
        if (others == OtherCopies::go) folder.removeRecursively();
        if (!replaceFile(path, bytes)) return {};
        if (!isVobSub(path)) return path;
        // Another file says when these pictures are shown.
        const QString set = address.section('?', 0, 0), index = withoutExtension(set) + ".idx";
        const QByteArray times = fetchRemoteFile(index + address.mid(set.size()), cancel, origin).bytes;
        return replaceFile(withoutExtension(path) + ".idx", times) ? path : QString();
    }
    return {};
}
