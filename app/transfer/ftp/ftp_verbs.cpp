// What each verb of the FTP server does. Which handler a verb has stands in resources/transfer/ftp_commands.plist.
#include <QHostAddress>
#include <QRegularExpression>
#include <filesystem>

#include "app/transfer/ftp/ftp_connection.h"
#include "app/transfer/ftp/ftp_listing.h"
#include "app/transfer/ftp/ftp_log.h"
#include "app/transfer/ftp/ftp_server.h"
#include "app/transfer/incoming_file.h"
#include "app/transfer/shared_library.h"
#include "platform/foundation/disk_names.h"
#include "platform/foundation/text_encoding.h"

namespace fs = std::filesystem;

namespace {

QString noSuchFile(const QString& name) {
    return QStringLiteral("550 %1 No such file or directory.").arg(name);
}

QString permissionDenied(const QString& name) {
    return QStringLiteral("553 %1: Permission denied.").arg(name);
}

QString opening(const QString& name) {
    return QStringLiteral("150 Opening BINARY mode data connection for '%1'.").arg(name);
}

bool speaksUtf8(const FtpServer& server) {
    return server.clientEncoding() == TextEncodings::utf8().charset;
}

// Of an address that is written byte by byte, with the port last.
std::optional<uint16_t> portOfBytes(const QString& address, int fewest) {
    const QStringList bytes = address.split(u',');
    if (bytes.size() < fewest) return {};
    const uint high = bytes[bytes.size() - 2].toUInt(), low = bytes.last().toUInt();
    if (high > 255 || low > 255) return {};
    return high * 256 + low;
}

}  // namespace

const FtpConnection::Handler* FtpConnection::handlerNamed(const QString& name) {
    using enum Needs;
    static constexpr Handler handlers[] = {
        {"doUser:", &FtpConnection::doUser, argument},
        {"doPass:", &FtpConnection::doPass, nothing},
        {"doQuit:", &FtpConnection::doQuit, nothing},
        {"doStat:", &FtpConnection::doStat, login},
        {"doFeat:", &FtpConnection::doFeat, nothing},
        {"doSyst:", &FtpConnection::doSyst, nothing},
        {"doNoop:", &FtpConnection::doNoop, nothing},
        {"doType:", &FtpConnection::doType, loginAndArgument},
        {"doOpts:", &FtpConnection::doOpts, argument},
        {"doPwd:", &FtpConnection::doPwd, login},
        {"doCwd:", &FtpConnection::doCwd, login},
        {"doCdUp:", &FtpConnection::doCdUp, login},
        {"doMkdir:", &FtpConnection::doMkdir, loginAndArgument},
        {"doRmd:", &FtpConnection::doRmd, loginAndArgument},
        {"doDele:", &FtpConnection::doDele, loginAndArgument},
        {"doRnfr:", &FtpConnection::doRnfr, loginAndArgument},
        {"doRnto:", &FtpConnection::doRnto, loginAndArgument},
        {"doSize:", &FtpConnection::doSize, loginAndArgument},
        {"doMlst:", &FtpConnection::doMlst, login},
        {"doList:", &FtpConnection::doList, login},
        {"doNlst:", &FtpConnection::doNlst, login},
        {"doRest:", &FtpConnection::doRest, loginAndArgument},
        {"doRetr:", &FtpConnection::doRetr, loginAndArgument},
        {"doStor:", &FtpConnection::doStor, loginAndArgument},
        {"doPasv:", &FtpConnection::doPasv, login},
        {"doEpsv:", &FtpConnection::doEpsv, login},
        {"doPort:", &FtpConnection::doPort, loginAndArgument},
        {"doLprt:", &FtpConnection::doLprt, loginAndArgument},
        {"doEprt:", &FtpConnection::doEprt, loginAndArgument},
    };
    const auto found = std::ranges::find_if(handlers, [&](const Handler& handler) { return name == handler.name; });
    return found == std::end(handlers) ? nullptr : found;
}

// The session

void FtpConnection::doUser(const QString& name) {
    currentUser_ = name.trimmed();
    isLoggedIn_ = false;
    sendMessage("331 Password required for " + currentUser_);
}

void FtpConnection::doPass(const QString& password) {
    isLoggedIn_ = server_.admits(password.trimmed());
    sendMessage(isLoggedIn_ ? QStringLiteral("230 User %1 logged in.").arg(currentUser_)
                            : "530 Login incorrect. The password is the code that the device shows.");
}

void FtpConnection::doQuit(const QString&) {
    sendMessage("221- Data traffic for this session was 0 bytes in 0 files");
    sendMessage("221 Thank you for using the FTP service on localhost.");
    isOver_ = true;
}

void FtpConnection::doStat(const QString&) {
    sendMessage("211-localhost FTP server status:");
    sendMessage("211 End of Status");
}

void FtpConnection::doFeat(const QString&) {
    sendMessage("211-Features supported");
    sendMessage(" REST STREAM");
    if (speaksUtf8(server_)) sendMessage(" UTF8");
    sendMessage("211 End");
}

void FtpConnection::doSyst(const QString&) {
    sendMessage("215 UNIX Type: L8 Version: Vesmira FTP Server.");
}

void FtpConnection::doNoop(const QString&) {
    sendMessage("200 NOOP command successful.");
}

void FtpConnection::doType(const QString& type) {
    sendMessage(QStringLiteral("200 Type set to  %1.").arg(type.section(u' ', 0, 0)));  // bytes stay as they are in any
}

// Some clients leave when what FEAT has offered is refused.
void FtpConnection::doOpts(const QString& option) {
    const QString wanted = option.toUpper();
    if (speaksUtf8(server_) && (wanted == "UTF8" || wanted == "UTF8 ON")) return sendMessage("200 UTF8 is on.");
    sendMessage(QStringLiteral("502 Unknown command '%1'").arg(option.section(u' ', 0, 0)));
}

// Files and folders

void FtpConnection::doPwd(const QString&) {
    sendMessage(QStringLiteral("257 \"%1\" is the current directory.").arg(visibleCurrentDir().replace(u'"', "\"\"")));
}

void FtpConnection::doCwd(const QString& name) {
    sendMessage(changedCurrentDirectoryTo(name) ? "250 CWD command successful." : "550 CWD failed.");
}

void FtpConnection::doCdUp(const QString&) {
    const bool changed = currentDir_ == baseDir_ || changedCurrentDirectoryTo("..");
    sendMessage(changed ? "250 CDUP command successful." : "550 CDUP command failed.");
}

void FtpConnection::doMkdir(const QString& name) {
    const QString path = rootedPath(name);
    if (path.isEmpty()) return sendMessage(permissionDenied(name));
    if (DiskNames::exists(path).untilKnown(false)) return sendMessage(QStringLiteral("550 Error %1 exists").arg(name));
    std::error_code error;
    fs::create_directories(DiskNames::pathOnDisk(path).toStdString(), error);
    sendMessage(error ? "550 MKD command failed." : "250 MKD command successful.");
}

void FtpConnection::doRmd(const QString& name) {
    const QString path = rootedPath(name);
    const bool isEmpty = DiskNames::isSurely(DiskNames::Kind::folder, path) && SharedLibrary::entries(path).empty();
    sendMessage(isEmpty && SharedLibrary::remove(path) ? "250 RMD command successful." : "550 RMD command failed.");
}

void FtpConnection::doDele(const QString& name) {
    const QString path = rootedPath(name);
    if (!DiskNames::exists(path).untilKnown(true)) return sendMessage(noSuchFile(name));
    sendMessage(SharedLibrary::remove(path) ? "250 DELE command successful." : "550 DELE command unsuccessful.");
}

void FtpConnection::doRnfr(const QString& name) {
    rnfrFilename_ = rootedPath(name);
    const bool isThere = DiskNames::exists(rnfrFilename_).untilKnown(false);
    sendMessage(isThere ? "350 RNFR command successful." : "550 RNFR command failed.");
}

void FtpConnection::doRnto(const QString& name) {
    // A link on the way to it may have changed since.
    const QString from = rnfrFilename_.isEmpty() ? QString() : rootedPath(rnfrFilename_.mid(baseDir_.size()) + u'/');
    if (SharedLibrary::rename(from, rootedPath(name))) return sendMessage("250 RNTO command successful.");
    qCDebug(ftpLog, "RNTO failed %s", qPrintable(name));
    sendMessage("550 RNTO command failed.");
}

void FtpConnection::doSize(const QString& name) {
    const QString path = rootedPath(name);
    const bool isThere = DiskNames::exists(path).untilKnown(false);
    sendMessage(isThere ? "213 " + QString::number(DiskNames::sizeOf(path).untilKnown(0)) : noSuchFile(name));
}

void FtpConnection::doMlst(const QString&) {
    sendMessage("502 MLST command not implemented.");
}

// Transfers

std::optional<FtpDataConnection> FtpConnection::openData(const QString& reply) {
    std::optional<FtpDataConnection> data = std::exchange(dataConnection_, {});
    if (data) sendMessage(reply);
    if (data && data->open()) return data;
    qCDebug(ftpLog, "-- %s", data ? "The data connection didn't come about." : "No data connection was asked for.");
    sendMessage("425 Can't open data connection.");
    return {};
}

void FtpConnection::endData(std::optional<FtpDataConnection>& data, bool isComplete) {
    data.reset();
    sendMessage(isComplete ? "226 Transfer complete." : "426 Connection closed; transfer aborted.");
}

void FtpConnection::sendList(const QString& optionsAndName, QStringList (*linesOf)(const QString& folder)) {
    transferStart_ = 0;  // or a film that is fetched later would lack its beginning
    static const QRegularExpression options("^( *-\\S* ?)+");
    QByteArray listing;
    for (const QString& line : linesOf(rootedPath(QString(optionsAndName).remove(options)))) {
        // What the client's encoding can't spell, it couldn't ask for either.
        listing += TextEncodings::encode(line.normalized(QString::NormalizationForm_C), server_.clientEncoding())
                       .value_or(QByteArray());
    }
    if (auto data = openData("150 Opening ASCII mode data connection for '/bin/ls'."))
        endData(data, data->writeData(listing));
}

void FtpConnection::doList(const QString& optionsAndName) {
    sendList(optionsAndName, longListing);
}

void FtpConnection::doNlst(const QString& optionsAndName) {
    sendList(optionsAndName, nameListing);
}

// Players ask for the middle of a film, and who was cut off for the rest.
void FtpConnection::doRest(const QString& place) {
    bool isNumber = false;
    const qint64 start = place.toLongLong(&isNumber);
    if (!isNumber || start < 0) return sendMessage("501 REST needs a number of bytes.");
    transferStart_ = start;
    sendMessage(QStringLiteral("350 The next transfer begins at %1.").arg(start));
}

void FtpConnection::doRetr(const QString& name) {
    const qint64 start = std::exchange(transferStart_, 0);
    const QString path = rootedPath(name);
    if (!DiskNames::exists(path).untilKnown(true)) return sendMessage(noSuchFile(name));
    if (DiskNames::kindOf(path).untilKnown(DiskNames::Kind::file) != DiskNames::Kind::file)
        return sendMessage(QStringLiteral("550 %1: Not a plain file.").arg(name));
    const auto file = DiskNames::open(path);
    if (!file->isOpen()) return sendMessage(QStringLiteral("550 %1: Permission denied.").arg(name));
    if (lseek(file->handle(), start, SEEK_SET) < 0) return sendMessage("551 The file can't be read from there.");
    if (auto data = openData(opening(name))) endData(data, data->writeFile(file->handle()));
}

void FtpConnection::doStor(const QString& name) {
    // What has come of an upload that was cut off isn't kept.
    if (std::exchange(transferStart_, 0) > 0) return sendMessage("551 Files can only be sent from their beginning.");
    IncomingFile file(rootedPath(name), IncomingFile::IfTaken::replace);
    if (!file.isOpen()) return sendMessage(permissionDenied(name));
    file.showInList(name, 0);
    std::optional<FtpDataConnection> data = openData(opening(name));
    if (!data) return;
    const bool isWhole = data->readInto(file) && !clientGaveUp();
    if (!isWhole && file.isOpen()) return endData(data, false);
    if (file.finish() == IncomingFile::Result::stored) return endData(data, true);
    qCDebug(ftpLog, "Couldnt write data");
    if (file.isTooLarge())
        return sendMessage("552 " + QString::fromStdString(Failure(FailureCode::fileTooLarge).text()));
    sendMessage("452 The file couldn't be written. Is the device full?");
}

uint16_t FtpConnection::listenForData() {
    dataConnection_ = FtpDataConnection::passive(socket_);
    const uint16_t port = dataConnection_->passivePort();
    if (port != 0) return port;
    qCDebug(ftpLog, "-- %s", "There is no port to listen on.");
    sendMessage("425 Can't open passive connection.");
    return 0;
}

void FtpConnection::doPasv(const QString&) {
    const QString address = QHostAddress(socket_.local().address).toString().replace(u'.', u',');
    if (const uint16_t port = listenForData())
        sendMessage(
            QStringLiteral("227 Entering Passive Mode (%1,%2,%3)").arg(address).arg(port / 256).arg(port % 256));
}

void FtpConnection::doEpsv(const QString&) {
    if (const uint16_t port = listenForData())
        sendMessage(QStringLiteral("229 Entering Extended Passive Mode (|||%1|)").arg(port));
}

// The host that the client names is ignored: nobody can send us to a third one.
void FtpConnection::connectTo(std::optional<uint16_t> port, const QString& reply) {
    if (port.value_or(0) == 0) return sendMessage("501 Address not understood.");
    sendMessage(reply);
    dataConnection_ = FtpDataConnection::active(socket_, *port);
}

void FtpConnection::doPort(const QString& address) {
    connectTo(portOfBytes(address, 6), "200 PORT command successful.");
}

void FtpConnection::doLprt(const QString& address) {
    connectTo(portOfBytes(address, 9), "228 Entering Long Passive Mode\t(af, hal, h1, h2, h3,..., pal, p1, p2...)");
}

void FtpConnection::doEprt(const QString& address) {
    connectTo(address.section(u'|', 3, 3).toUShort(), "200 EPRT command successful.");
}
