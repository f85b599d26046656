#include "platform/net/ftp_client.h"

#include <QUrl>

#include "platform/failures/server_answers.h"
#include "platform/net/curl_transfer.h"

namespace FtpClient {
namespace {

struct FtpSession {
    const Receiver& receiver;
    qint64 total = -1;
    QByteArray refusal;  // the last one, with all of its lines
    bool isLoggedIn = false, hasBegun = false, isEnded = false;

    bool begin() { return std::exchange(hasBegun, true) || receiver.begin(total); }
};

size_t takeReply(char* text, size_t, size_t size, FtpSession* session) {
    const QByteArray line(text, qsizetype(size)), code = line.left(3);
    if (line.startsWith("230 ") && !std::exchange(session->isLoggedIn, true)) session->receiver.loggedIn();
    if (code.startsWith('4') || code.startsWith('5'))
        session->refusal = session->refusal.startsWith(code) ? session->refusal + line : line;
    if (line.startsWith("213 ")) {  // the answer to SIZE
        bool isNumber = false;
        const qint64 total = line.mid(4).trimmed().toLongLong(&isNumber);
        if (isNumber) session->total = total;
    }
    return size;
}

size_t takeBytes(char* bytes, size_t, size_t size, FtpSession* session) {
    session->isEnded = !session->begin() || !session->receiver.take({bytes, qsizetype(size)});
    return session->isEnded ? 0 : size;
}

// These would end a command and begin another.
bool breaksLine(const QByteArray& text) {
    return text.contains('\r') || text.contains('\n') || text.contains('\0');
}

void configure(CurlTransfer& transfer, const Request& request, FtpSession& session) {
    constexpr long acceptMilliseconds = 20'000;
    transfer.set(CURLOPT_URL, request.address.constData());
    transfer.set(CURLOPT_PROTOCOLS_STR, "ftp");
    transfer.set(CURLOPT_PROXY, "");  // one would turn listings into web pages
    transfer.set(CURLOPT_USERNAME, request.user.toUtf8().constData());
    // Some servers refuse an empty one.
    const bool needsWord = request.user == "anonymous" && request.password.isEmpty();
    transfer.set(CURLOPT_PASSWORD, needsWord ? "guest@" : request.password.toUtf8().constData());
    if (request.isActive) transfer.set(CURLOPT_FTPPORT, "-");
    transfer.set(CURLOPT_RESUME_FROM_LARGE, curl_off_t(request.from));
    transfer.set(CURLOPT_TCP_KEEPALIVE, 1L);  // routers forget the control connection during a long download
    transfer.set(CURLOPT_ACCEPTTIMEOUT_MS, acceptMilliseconds);
    transfer.set(CURLOPT_HEADERFUNCTION, takeReply);
    transfer.set(CURLOPT_HEADERDATA, &session);
    transfer.set(CURLOPT_WRITEFUNCTION, takeBytes);
    transfer.set(CURLOPT_WRITEDATA, &session);
}

Failure failureOf(CURLcode code, const FtpSession& session, const QString& host) {
    const QByteArray& refusal = session.refusal;
    if (code == CURLE_OK) return {};
    if (!refusal.isEmpty() && (!session.isLoggedIn || refusal.startsWith("522")))
        return whyFtpRefuses({refusal.constData(), size_t(refusal.size())});
    if (refusal.startsWith("425")) return FailureCode::noDataConnection;
    if (refusal.startsWith("45")) return FailureCode::serverBusy;  // with that file, or its disk
    switch (code) {
        case CURLE_URL_MALFORMAT:
        case CURLE_UNSUPPORTED_PROTOCOL:
            return FailureCode::badAddress;
        case CURLE_COULDNT_RESOLVE_HOST:
            return {FailureCode::noServer, host.toStdString()};
        case CURLE_COULDNT_CONNECT:
            return session.isLoggedIn ? FailureCode::noDataConnection : FailureCode::serverUnreachable;
        case CURLE_OPERATION_TIMEDOUT:
            return FailureCode::serverSilent;
        case CURLE_LOGIN_DENIED:
        case CURLE_FTP_WEIRD_PASS_REPLY:
            return FailureCode::wrongLogin;
        case CURLE_REMOTE_ACCESS_DENIED:
        case CURLE_FTP_COULDNT_RETR_FILE:
            return FailureCode::requestRefused;
        case CURLE_REMOTE_FILE_NOT_FOUND:
            return FailureCode::notOnServer;
        case CURLE_FTP_COULDNT_USE_REST:
        case CURLE_BAD_DOWNLOAD_RESUME:
            return FailureCode::cannotResume;
        case CURLE_FTP_WEIRD_PASV_REPLY:
        case CURLE_FTP_WEIRD_227_FORMAT:
        case CURLE_FTP_CANT_GET_HOST:
        case CURLE_FTP_PORT_FAILED:
        case CURLE_FTP_ACCEPT_FAILED:
        case CURLE_FTP_ACCEPT_TIMEOUT:
            return FailureCode::noDataConnection;
        case CURLE_WEIRD_SERVER_REPLY:
            return FailureCode::senselessAnswer;
        default:
            return FailureCode::serverLost;
    }
}

}  // namespace

Failure fetch(const Request& request, const Receiver& receiver, std::stop_token stop) {
    if (breaksLine(QByteArray::fromPercentEncoding(request.address) + (request.user + request.password).toUtf8()))
        return FailureCode::badAddress;
    if (!curlLibrary()) return FailureCode::curlMissing;
    FtpSession session{receiver};
    CurlTransfer transfer(stop);
    configure(transfer, request, session);
    const CURLcode code = transfer.perform();
    if (session.isEnded || stop.stop_requested()) return {};
    if (code == CURLE_OK) session.begin();  // there may have been no bytes to send
    return failureOf(code, session, QUrl::fromEncoded(request.address).host());
}

}  // namespace FtpClient
