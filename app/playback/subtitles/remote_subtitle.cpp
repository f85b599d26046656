#include "app/playback/subtitles/remote_subtitle.h"

#include <QCryptographicHash>
#include <QDir>
#include <QRegularExpression>
#include <QUrl>
#include <stop_token>

#include "app/data/file_kinds.h"
#include "app/data/library_files.h"
#include "app/data/settings_store.h"
#include "app/data/smb_state.h"
#include "app/playback/player_log.h"
#include "app/playback/remote_file.h"
#include "app/playback/subtitles/subtitle_names.h"
#include "engine/base/cancel_token.h"
#include "engine/stream/address.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/replace_file.h"
#include "platform/net/ftp_client.h"
#include "platform/net/ftp_listing.h"
#include "platform/smb/smb_connection.h"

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

// Both hand over the names of a folder's files, as the server has them. False when it can't be listed.
using TakeName = std::function<void(const QByteArray& name)>;
using GivesUp = std::function<bool()>;

bool listShare(const address_t& folder, const TakeName& take, const GivesUp& givesUp) {
    SmbConnection connection({folder.user, folder.password, true}, givesUp);
    const auto pass = [&](const std::vector<SmbConnection::Entry>& found) {
        for (const SmbConnection::Entry& entry : found)
            if (!entry.isFolder) take(QByteArray::fromStdString(entry.name));
    };
    return connection.list("smb://" + folder.server() + folder.path, pass) == 0;
}

bool listFtp(const address_t& folder, const TakeName& take, const GivesUp& givesUp, const std::stop_token& stop) {
    const FtpClient::Request request{QByteArray::fromStdString("ftp://" + folder.server() + folder.path + '/'),
                                     QString::fromStdString(folder.has_user ? folder.user : "anonymous"),
                                     QString::fromStdString(folder.password), SettingsStore::isOn("FtpMode")};
    FtpListing listing;
    const auto pass = [&](const QList<FtpListingEntry>& found) {
        for (const FtpListingEntry& entry : found)
            if (!entry.isFolder) take(entry.name);
    };
    const auto read = [&](QByteArrayView bytes) {
        pass(listing.read(bytes));
        return !listing.isEndless() && !givesUp();
    };
    if (!FtpClient::fetch(request, {.take = read}, stop).empty() || listing.isEndless() || givesUp()) return false;
    pass(listing.finish());
    return listing.makesSense();
}

}  // namespace

std::optional<QList<FilmSubtitle>> subtitlesOnServer(const QString& film, const std::shared_ptr<cancel_token>& cancel) {
    address_t folder = address_t::parse(film.section('/', 0, -2).toStdString());
    if (folder.scheme != "smb" && folder.scheme != "ftp") return {};
    if (FileKinds::isMusicName(film)) return {};  // thousands may lie there, each a few minutes long
    folder.complete_credentials();
    // Playlists have names as they are, unless one holds a "%".
    if (folder.path.find('%') == std::string::npos)
        folder.path = QUrl::toPercentEncoding(QString::fromStdString(folder.path), "/").toStdString();

    constexpr int mostNames = 100'000;
    int count = 0;
    QStringList films, subtitles;
    const QString place = film.section('/', 0, 2) + QString::fromStdString(folder.path) + '/';
    const auto take = [&](const QByteArray& bytes) {
        const QString address = place + QString::fromLatin1(bytes.toPercentEncoding());
        if (FileKinds::isFilmName(address)) films << address;
        if (FileKinds::isSubtitleName(address)) subtitles << address;
        count++;
    };
    const auto givesUp = [&] { return count > mostNames || cancel->cancelled(); };
    std::stop_source stop;
    const cancel_token::listener wake(*cancel, [&] { stop.request_stop(); });
    if (givesUp()) return {};
    const bool isListed =
        folder.scheme == "smb" ? listShare(folder, take, givesUp) : listFtp(folder, take, givesUp, stop.get_token());
    return isListed ? std::optional(subtitlesOf(film, films, subtitles)) : std::nullopt;
}

QStringList guessedSubtitles(const QString& film) {
    const QString scheme = film.section("://", 0, 0).toLower();
    if (!QStringList{"smb", "ftp", "http", "https"}.contains(scheme)) return {};
    const QString path = film.section('?', 0, 0), question = film.mid(path.size());
    // A channel, which many servers know by its number, whatever ending stands behind it. They may allow one visitor.
    static const QRegularExpression channel("^https?://[^/]+(/live)?(/[^/]+){2}/\\d+\\.(ts|m3u8)$");
    if (path.contains(channel)) return {};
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
