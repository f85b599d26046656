/*
 * Lists SMB folders and copies files from them, with one connection for each call. URLs are held
 * unescaped and without a login; escaping and login are added only where a URL leaves the class.
 * Both list() and fetchFromSmb() take a Turn, which gives the connection its login and stop check
 * and marks SMB as busy while data comes in. Negative results become a Failure through
 * smbFailure().
 */
#include "app/network/smb/smb_folder.h"

#include <QDeadlineTimer>
#include <QRegularExpression>
#include <QUrl>
#include <cerrno>

#include "app/data/passwords.h"
#include "app/data/smb_state.h"
#include "platform/foundation/localization.h"
#include "platform/smb/smb_connection.h"

namespace {

constexpr QLatin1StringView scheme("smb://");

QString escaped(const QString& url) {
    const QString server = url.section(u'/', 0, 2);
    return server + QString::fromLatin1(QUrl::toPercentEncoding(url.mid(server.size()), "/"));
}

// SMB is busy while a server gives something. One that is waited for keeps nobody from the films of others.
class Turn {
  public:
    explicit Turn(std::stop_token stop) : stop_(std::move(stop)) {}

    // A named login that is refused must fail, or a wrong password would pass for one that sees few shares.
    SmbConnection connectionFor(const Login& login) {
        // The callback holds this Turn's address, so the Turn must outlive the connection. Besides
        // telling whether to stop, it ends the busy state once three seconds have passed without
        // data. An empty user name asks for a guest login.
        return {{login.user.toStdString(), login.password.toStdString(), login.user.isEmpty()}, [this] {
                    if (silence_.hasExpired()) busy_.reset();
                    return stop_.stop_requested();
                }};
    }
    void hasGiven() {
        silence_.setRemainingTime(std::chrono::seconds(3));
        if (!busy_) busy_.emplace(SmbState::isTransferring);
    }

  private:
    const std::stop_token stop_;
    QDeadlineTimer silence_;
    std::optional<SmbState::Activity::Scope> busy_;
};

}  // namespace

QString SmbFolder::urlOfHost(const QString& host) {
    static const QRegularExpression prefix("^smb:", QRegularExpression::CaseInsensitiveOption);
    return scheme + host.trimmed().remove(prefix).replace(u'\\', u'/').split(u'/', Qt::SkipEmptyParts).join(u'/');
}

QString SmbFolder::withLogin(const QString& url) const {
    if (login_.user.isEmpty()) return url;
    // Encoded, because an "@", ":" or "/" in a password would otherwise be read as part of the
    // URL's structure: "a@b" goes in as "a%40b".
    QByteArray login = QUrl::toPercentEncoding(login_.user);
    if (!login_.password.isEmpty()) login += ':' + QUrl::toPercentEncoding(login_.password);
    return scheme + QString::fromLatin1(login) + u'@' + url.mid(scheme.size());
}

std::optional<RemoteFolder::Failure> SmbFolder::list(const Report& report, std::stop_token stop) const {
    Turn turn(stop);
    const auto pass = [&](const std::vector<SmbConnection::Entry>& found) {
        turn.hasGiven();
        QList<FileEntry> entries;
        for (const SmbConnection::Entry& entry : found) {
            const QString name = QString::fromStdString(entry.name);
            // Leaves out hidden files, and "." and ".." with them.
            if (name.startsWith(u'.')) continue;
            entries.append({withLogin(escaped(urlOf(name))), name, quint64(entry.size), entry.isFolder, entry.date});
        }
        report(entries, {});
    };
    const int result = turn.connectionFor(login_).list(escaped(url_).toStdString(), pass);
    if (result == 0) return {};
    // These two codes count as a connection that was never made; they only change the title of the
    // failure.
    const bool started = result != -ELIBACC && result != -ELIBBAD;
    const auto failure = smbFailure(result, url_.toStdString(), !login_.user.isEmpty());
    if (failure.code == FailureCode::wrongLogin) Passwords::noteRefusal(Passwords::accountOf(withLogin(url_)));
    return Failure{started ? localized("Network error") : localized("Failed to connect to the samba server."),
                   localized(failure), failure.code};
}

std::shared_ptr<const RemoteFolder> SmbFolder::subfolder(const FileEntry& folder) const {
    return std::make_shared<SmbFolder>(urlOf(folder.name), login_);
}

std::shared_ptr<const RemoteFolder> SmbFolder::as(const Login& login) const {
    return std::make_shared<SmbFolder>(url_, login);
}

DownloadRequest SmbFolder::downloadOf(const FileEntry& file) const {
    return {{"SMB", urlOf(file.name), qint64(file.size), login_.user}, file.name, login_.password};
}

// Names stay readable, unless the player could take them for escaped ones.
QString SmbFolder::playlistAddressOf(const FileEntry& file) const {
    const QString url = urlOf(file.name);
    // A name such as "100% Wolf.mkv" gets the escaped path instead.
    return url.contains(u'%') ? file.path : withLogin(url);
}

Failure fetchFromSmb(const DownloadRecord& record, const QString& password, DownloadFile& file, std::stop_token stop) {
    Turn turn(stop);
    const std::string url = escaped(record.fileURL).toStdString();
    SmbConnection connection = turn.connectionFor({record.remoteUsername, password});
    const int64_t size = connection.open(url);
    // size is negative when opening failed, and that error must skip goOn() and reach smbFailure()
    // below.
    if (size >= 0 && !file.goOn(record.expectedSize, size)) return {};
    const auto write = [&](const char* bytes, int64_t count) {
        turn.hasGiven();
        return file.write(bytes, count);
    };
    // Copying starts at the length that the file has after goOn(): with 300 of 1000 bytes there,
    // at offset 300.
    const int64_t result = size < 0 ? size : connection.copy(file.size(), size, write);
    return result < 0 ? smbFailure(result, url, !record.remoteUsername.isEmpty()) : Failure();
}
