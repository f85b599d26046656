/*
 * Lists folders on an FTP server and fetches files from it. Its parts meet in the escaped address:
 * list() builds one for each entry, subfolder() takes its last part for the next path, and
 * downloadOf() strips the password, which travels separately to fetchFromFtp(). Names that come
 * from the server stay bytes in these addresses and are decoded only for display. Both transports
 * go through fetchAs(), which tells a refused guest from a wrong password.
 */
#include "app/network/ftp/ftp_folder.h"

#include <QHostAddress>
#include <QUrl>

#include "app/data/passwords.h"
#include "app/data/settings_store.h"
#include "app/network/ftp/ftp_names.h"
#include "platform/foundation/address.h"
#include "platform/foundation/localization.h"
#include "platform/net/ftp_client.h"
#include "platform/net/ftp_listing.h"

namespace {

constexpr QLatin1StringView scheme("ftp://"), anonymous("anonymous");

// Keeps "/" as it is, so that whole paths can be passed.
QString escaped(const QByteArray& path) {
    return QString::fromLatin1(path.toPercentEncoding("/"));
}

FtpClient::Request requestFor(const QString& server, const QString& escapedPath, const Login& login) {
    return {(scheme + server + escapedPath).toUtf8(), login.user.isEmpty() ? anonymous : login.user, login.password};
}

// Guests are refused with the same code as a wrong password. Turning it into loginNeeded lets the
// screen ask for a login instead of blaming one that nobody typed.
Failure fetchAs(const FtpClient::Request& request, const FtpClient::Receiver& receiver, const std::stop_token& stop) {
    const Failure failure = FtpClient::fetch(request, receiver, stop);
    const bool isGuest = request.user == anonymous;
    return failure.code == FailureCode::wrongLogin && isGuest ? FailureCode::loginNeeded : failure;
}

}  // namespace

// People type "ftp://" before the host, and its port or a folder after it.
FtpFolder::FtpFolder(const ServerRecord& server)
    : login_{server.username.isEmpty() ? anonymous : server.username, server.password.value_or(QString())} {
    QString typed = server.host.trimmed();
    if (typed.startsWith(scheme, Qt::CaseInsensitive)) typed.remove(0, scheme.size());
    QString host = typed.section(u'/', 0, 0);
    // A bare IPv6 address needs brackets, or its last group could be read as a port.
    if (QHostAddress(host).protocol() == QHostAddress::IPv6Protocol && !host.startsWith(u'['))
        host = u'[' + host + u']';
    QUrl url(scheme + host);
    // A port typed after the host wins over the one in the port field.
    if (url.isValid() && url.port() < 0)
        url = QUrl(scheme + host + u':' + (server.port.isEmpty() ? "21" : server.port));
    // Otherwise server_ stays empty, and list() reports a bad address without connecting.
    if (url.isValid() && !url.host().isEmpty() && url.port() > 0)
        server_ = url.adjusted(QUrl::RemoveUserInfo).authority(QUrl::FullyEncoded);
    ftpCurrentPath_ = "/";
    for (const QString& name : typed.section(u'/', 1).split(u'/', Qt::SkipEmptyParts))
        ftpCurrentPath_ += escaped(FtpNames::bytesOfStored(name)) + u'/';
}

// User and password are escaped whole, so a "/" or "@" in them can't shift the sections that are
// cut out of the address later.
QString FtpFolder::addressOf(const QByteArray& name) const {
    QString login = QString::fromLatin1(QUrl::toPercentEncoding(login_.user));
    if (!login_.password.isEmpty()) login += u':' + QString::fromLatin1(QUrl::toPercentEncoding(login_.password));
    return scheme + login + u'@' + server_ + ftpCurrentPath_ + escaped(name);
}

std::optional<RemoteFolder::Failure> FtpFolder::list(const Report& report, std::stop_token stop) const {
    if (server_.isEmpty()) return Failure{localized("Invalid URL"), localized(FailureCode::badAddress)};
    FtpClient::Request request = requestFor(server_, ftpCurrentPath_, login_);
    request.isActive = SettingsStore::isOn("FtpMode");

    // Runs for each block of bytes, so that rows appear while the listing still arrives. A
    // negative size becomes unknownSize, and an invalid date 0.
    const auto pass = [&](const QList<FtpListingEntry>& found) {
        const QByteArray charset = FtpNames::serverCharset();
        QList<FileEntry> entries;
        for (const FtpListingEntry& entry : found) {
            entries.append({addressOf(entry.name), FtpNames::decoded(entry.name, charset),
                            entry.size < 0 ? unknownSize : quint64(entry.size), entry.isFolder,
                            entry.date.isValid() ? entry.date.toSecsSinceEpoch() : 0});
        }
        report(entries, localized("Receiving"));
    };
    FtpListing listing;
    bool hasBytes = false;
    const FtpClient::Receiver receiver{.loggedIn = [&] { report({}, localized("Succeed to connect")); },
                                       .take =
                                           [&](QByteArrayView bytes) {
                                               hasBytes = true;
                                               pass(listing.read(bytes));
                                               // Returning false gives up on a listing without end,
                                               // or once a stop was requested.
                                               return !listing.isEndless() && !stop.stop_requested();
                                           }};
    const auto failure = fetchAs(request, receiver, stop);
    // fetchAs() has already changed a guest's refusal, so only a login with a name is noted here.
    if (failure.code == FailureCode::wrongLogin) Passwords::noteRefusal(Passwords::accountOf(addressOf({})));
    if (!failure.empty())
        return Failure{hasBytes ? localized("Network error") : localized("Failed to connect"), localized(failure),
                       failure.code};
    if (!listing.isEndless()) pass(listing.finish());
    if (listing.makesSense()) return {};
    return Failure{localized("Failed to parse"), localized(FailureCode::senselessAnswer)};
}

std::shared_ptr<const RemoteFolder> FtpFolder::subfolder(const FileEntry& folder) const {
    auto below = std::make_shared<FtpFolder>(*this);
    // The last part of the entry's address is escaped already; login and server come along in the
    // copy.
    below->ftpCurrentPath_ += folder.path.section(u'/', -1) + u'/';
    return below;
}

QString FtpFolder::user() const {
    return login_.user == anonymous ? QString() : login_.user;
}

std::shared_ptr<const RemoteFolder> FtpFolder::as(const Login& login) const {
    auto same = std::make_shared<FtpFolder>(*this);
    same->login_ = login;
    return same;
}

DownloadRequest FtpFolder::downloadOf(const FileEntry& file) const {
    return {{"FTP", withoutPassword(file.path), qint64(file.size)}, file.name, login_.password};
}

Failure fetchFromFtp(const DownloadRecord& record, const QString& password, DownloadFile& file, std::stop_token stop) {
    const QUrl server(record.fileURL.section(u'/', 0, 2));
    const QString path = escaped(FtpNames::bytesOfStored(u'/' + record.fileURL.section(u'/', 3)));
    if (server.host().isEmpty() || path.endsWith(u'/')) return FailureCode::badAddress;
    FtpClient::Request request = requestFor(server.adjusted(QUrl::RemoveUserInfo).authority(QUrl::FullyEncoded), path,
                                            {server.userName(), password});
    // Asks for the part behind the bytes that are already in the file.
    request.from = file.size();
    const FtpClient::Receiver receiver{
        .begin = [&](qint64 total) { return file.goOn(record.expectedSize, total); },
        .take = [&](QByteArrayView bytes) { return file.write(bytes.data(), bytes.size()); }};
    Failure failure = fetchAs(request, receiver, stop);
    const bool isBlocked = failure.code == FailureCode::noDataConnection || failure.code == FailureCode::serverSilent;
    // The second attempt reuses request.from, so it is made only while the file hasn't grown, and
    // only where the user has turned on active mode.
    if (isBlocked && file.size() == request.from && SettingsStore::isOn("FtpMode")) {
        request.isActive = true;
        failure = fetchAs(request, receiver, stop);
    }
    return failure;
}
