#include "app/network/smb/smb_folder.h"

#include <QRegularExpression>
#include <QUrl>
#include <cerrno>

#include "app/data/smb_state.h"
#include "platform/foundation/localization.h"
#include "platform/smb/smb_connection.h"

namespace {

constexpr QLatin1StringView scheme("smb://");

QString escaped(const QString& url) {
    const QString server = url.section(u'/', 0, 2);
    return server + QString::fromLatin1(QUrl::toPercentEncoding(url.mid(server.size()), "/"));
}

// A named login that is refused must fail, or a wrong password would pass for one that sees few shares.
SmbConnection connectionFor(const Login& login, const std::stop_token& stop) {
    return {{login.user.toStdString(), login.password.toStdString(), login.user.isEmpty()},
            [stop] { return stop.stop_requested(); }};
}

QString reasonFor(int64_t result, const QString& url, const Login& login) {
    const bool isShare = url.count(u'/') == 3;
    switch (-result) {
        case EPERM:
        case EACCES:
            if (login.user.isEmpty()) return localized("The server asks for a user name and a password.");
            if (url.count(u'/') == 2) return localized("The user name or the password is wrong.");
            return smbLoginRefusal();
        case ENOENT:
            if (!isShare) return localized("There is no such file on the server.");
            [[fallthrough]];
        case ENODEV:
        case ENXIO:
            return localized("There is no such shared folder on the server.");
        case ETIMEDOUT:
            return localized("The server doesn't answer.");
        case ENETUNREACH:
            return smbLacksNetwork();
        case ECONNREFUSED:  // the library says this, or the next, of names that nobody has too
        case EINVAL:
        case EHOSTUNREACH:
            return localized("The server can't be reached.");
        case EPROTONOSUPPORT:
            return localized("This server knows only SMB 1, which is no longer safe. Switch on SMB 2 in its settings.");
        case ELIBACC:
            return localized("The SMB library isn't installed.");
        case ELIBBAD:
            return localized("The SMB library doesn't start.");
        default:
            return localized("The connection to the server was lost.");
    }
}

}  // namespace

QString SmbFolder::urlOfHost(const QString& host) {
    static const QRegularExpression prefix("^smb:", QRegularExpression::CaseInsensitiveOption);
    return scheme + host.trimmed().remove(prefix).replace(u'\\', u'/').split(u'/', Qt::SkipEmptyParts).join(u'/');
}

QString SmbFolder::withLogin(const QString& url) const {
    if (login_.user.isEmpty()) return url;
    QByteArray login = QUrl::toPercentEncoding(login_.user);
    if (!login_.password.isEmpty()) login += ':' + QUrl::toPercentEncoding(login_.password);
    return scheme + QString::fromLatin1(login) + u'@' + url.mid(scheme.size());
}

std::optional<RemoteFolder::Failure> SmbFolder::list(const Report& report, std::stop_token stop) const {
    const SmbState::Activity::Scope busy(SmbState::isTransferring);
    const auto pass = [&](const std::vector<SmbConnection::Entry>& found) {
        QList<FileEntry> entries;
        for (const SmbConnection::Entry& entry : found) {
            const QString name = QString::fromStdString(entry.name);
            if (name.startsWith(u'.')) continue;
            entries.append({withLogin(escaped(urlOf(name))), name, quint64(entry.size), entry.isFolder, entry.date});
        }
        report(entries, {});
    };
    const int result = connectionFor(login_, stop).list(escaped(url_).toStdString(), pass);
    if (result == 0) return {};
    const bool started = result != -ELIBACC && result != -ELIBBAD;
    return Failure{started ? localized("Network error") : localized("Failed to connect to the samba server."),
                   reasonFor(result, url_, login_)};
}

std::shared_ptr<const RemoteFolder> SmbFolder::subfolder(const FileEntry& folder) const {
    return std::make_shared<SmbFolder>(urlOf(folder.name), login_);
}

DownloadRequest SmbFolder::downloadOf(const FileEntry& file) const {
    return {{"SMB", urlOf(file.name), qint64(file.size), login_.user}, file.name, login_.password};
}

// Names stay readable, unless the player could take them for escaped ones.
QString SmbFolder::playlistAddressOf(const FileEntry& file) const {
    const QString url = urlOf(file.name);
    return url.contains(u'%') ? file.path : withLogin(url);
}

QString smbLoginRefusal() {
    return localized("The user name or the password is wrong, or this user isn't allowed here.");
}

QString smbLacksNetwork() {
    return localized("The network can't be reached.");
}

QString fetchFromSmb(const DownloadRecord& record, const QString& password, DownloadFile& file, std::stop_token stop) {
    const SmbState::Activity::Scope busy(SmbState::isTransferring);
    const Login login{record.remoteUsername, password};
    SmbConnection connection = connectionFor(login, stop);
    const int64_t size = connection.open(escaped(record.fileURL).toStdString());
    if (size < 0) return reasonFor(size, record.fileURL, login);
    if (!file.goOn(record.expectedSize, size)) return {};
    const auto write = [&](const char* bytes, int64_t count) { return file.write(bytes, count); };
    return connection.copy(file.size(), size, write) < 0 ? localized("The connection to the server was lost.")
                                                         : QString();
}
