#include "app/transfer/ftp/ftp_connection.h"

#include <poll.h>
#include <sys/socket.h>

#include <QRegularExpression>
#include <filesystem>

#include "app/data/library_files.h"
#include "app/data/library_paths.h"
#include "app/transfer/ftp/ftp_log.h"
#include "app/transfer/ftp/ftp_server.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/text_encoding.h"

namespace {

QString withoutLinks(const QString& path) {
    std::error_code error;
    const std::filesystem::path place = std::filesystem::canonical(DiskNames::pathOnDisk(path).toStdString(), error);
    return error ? path : DiskNames::pathAsText(place.c_str());
}

// Listings show names composed, whatever the disk has. Where one is missing, nobody needs to look for those below it.
QString pathOfListed(const QString& path, const QString& root) {
    const auto isThere = [](const QString& folder, const QString& name, bool untilKnown) {
        return DiskNames::exists(LibraryPaths::confine(folder, name)).untilKnown(untilKnown);
    };
    QString found = root;
    bool isMissing = false;
    for (const QString& listed : path.mid(root.size()).split(u'/', Qt::SkipEmptyParts)) {
        const QString decomposed = listed.normalized(QString::NormalizationForm_D);
        const bool isOther = !isMissing && decomposed != listed && !isThere(found, listed, true);
        isMissing = isMissing || (isOther && !isThere(found, decomposed, false));
        found += u'/' + (isOther && !isMissing ? decomposed : listed);
    }
    return found;
}

}  // namespace

FtpConnection::FtpConnection(const TcpSocket& socket, FtpServer& server, std::atomic<bool>& isLoggedIn)
    : socket_(socket),
      server_(server),
      baseDir_(LibraryFiles::libraryFolder()),
      isLoggedIn_(isLoggedIn),
      currentDir_(baseDir_) {}

// Lines

void FtpConnection::serve() {
    constexpr int longestLine = 16 << 10, patience = 120'000;  // people may have to fetch the device for its code
    sendMessage("220 Vesmira FTP server ready.");
    while (!isOver_) {
        const qsizetype end = input_.indexOf('\n');
        if (end >= 0) {
            const QByteArray line = input_.first(end);
            input_.remove(0, end + 1);
            handleLine(line.endsWith('\r') ? line.chopped(1) : line);
        } else if (input_.size() > longestLine) {
            return sendMessage("500 Line too long.");
        } else if (!isLoggedIn_ && !await(POLLIN, patience)) {
            return sendMessage("421 Nobody has logged in.");
        } else if (!readMore()) {
            return;
        }
    }
}

bool FtpConnection::await(short events, int milliseconds) const {
    pollfd waiting{socket_.handle(), events};
    return poll(&waiting, 1, milliseconds) > 0;
}

// False when the client has left.
bool FtpConnection::readMore() {
    if (!await(POLLIN)) return true;
    char bytes[4096];
    const ssize_t got = recv(socket_.handle(), bytes, sizeof bytes, 0);
    if (got > 0) input_.append(bytes, got);
    return got > 0 || (got < 0 && errno == EAGAIN);
}

void FtpConnection::handleLine(const QByteArray& bytes) {
    const QString line = TextEncodings::decode(bytes, server_.clientEncoding()).value_or(QString());
    const QString verb = line.section(u' ', 0, 0, QString::SectionSkipEmpty);
    const QString argument = line.mid(line.indexOf(verb) + verb.size() + 1);  // a name may begin or end with blanks
    const QString handlerName = server_.handlerName(verb);
    const Handler* handler = handlerNamed(handlerName);
    if (!handler && !handlerName.isEmpty()) qCDebug(ftpLog, "DONT UNDERSTAND");
    if (!handler) return sendMessage(QStringLiteral("500 '%1': command not understood.").arg(verb));
    const Needs needs = handler->needs;
    if (!isLoggedIn_ && (needs == Needs::login || needs == Needs::loginAndArgument))
        return sendMessage("530 Please log in with the code that the device shows.");
    if (argument.isEmpty() && (needs == Needs::argument || needs == Needs::loginAndArgument))
        return sendMessage(QStringLiteral("501 '%1': argument missing.").arg(verb));
    (this->*handler->run)(argument);
}

void FtpConnection::sendMessage(const QString& text) {
    QByteArray bytes = TextEncodings::encode(text, server_.clientEncoding()).value_or(text.toUtf8()) + "\r\n";
    while (!bytes.isEmpty() && !isOver_) {
        await(POLLOUT);
        const ssize_t sent = send(socket_.handle(), bytes.constData(), size_t(bytes.size()), 0);
        if (sent > 0) bytes.remove(0, sent);
        isOver_ = sent < 0 && errno != EAGAIN;
    }
}

// An upload that is broken off ends just like a whole one. Only the control connection tells them apart, and what it
// says may come a moment later.
bool FtpConnection::clientGaveUp() {
    constexpr int moment = 30;
    if (await(POLLIN, moment) && !readMore()) return true;
    // ABOR may lose a byte as urgent data, and stand behind Telnet's marks. Other lines may have words like that.
    static const QRegularExpression abort(
        "^[^!-~]*ABO", QRegularExpression::MultilineOption | QRegularExpression::CaseInsensitiveOption);
    return QString::fromLatin1(input_).contains(abort);
}

// Paths

QString FtpConnection::rootedPath(const QString& name) const {
    QString path = name.startsWith(u'/') ? baseDir_ : currentDir_;
    for (const QString& step : name.split(u'/', Qt::SkipEmptyParts)) {
        if (step == ".." && path == baseDir_) return {};
        if (step == "..")
            path = path.section(u'/', 0, -2);
        else if (step != ".")
            path += u'/' + step;
    }
    return LibraryPaths::confine(pathOfListed(path, baseDir_), {});
}

QString FtpConnection::visibleCurrentDir() const {
    return currentDir_.mid(baseDir_.size()) + u'/';
}

bool FtpConnection::changedCurrentDirectoryTo(const QString& name) {
    const QString folder = rootedPath(name);
    if (!DiskNames::isSurely(DiskNames::Kind::folder, folder)) return false;
    currentDir_ = baseDir_ + withoutLinks(folder).mid(withoutLinks(baseDir_).size());
    return true;
}
