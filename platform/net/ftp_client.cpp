#include "platform/net/ftp_client.h"

#include <curl/curl.h>

#include <memory>

#include "platform/foundation/late_library.h"

// libcurl's functions are called as CURL_CALL(easy_init)().
#define CURL_CALL(function) LATE_FUNCTION(*library(), curl_##function)

namespace FtpClient {
namespace {

constexpr long connectSeconds = 20, silentSeconds = 45, bufferSize = 512 << 10;

// Null when it can't be used.
const LateLibrary* library() {
    static const LateLibrary library("libcurl.so.4");
    static const bool isStarted = library && LATE_FUNCTION(library, curl_global_init)(CURL_GLOBAL_DEFAULT) == CURLE_OK;
    return isStarted ? &library : nullptr;
}

struct Session {
    const Receiver& receiver;
    std::stop_token stop;
    qint64 total = -1;
    bool isLoggedIn = false, hasBegun = false, isEnded = false;

    bool begin() { return std::exchange(hasBegun, true) || receiver.begin(total); }
};

size_t takeReply(char* text, size_t, size_t size, Session* session) {
    const QByteArray line(text, qsizetype(size));
    if (line.startsWith("230 ") && !std::exchange(session->isLoggedIn, true)) session->receiver.loggedIn();
    if (line.startsWith("213 ")) {  // the answer to SIZE
        bool isNumber = false;
        const qint64 total = line.mid(4).trimmed().toLongLong(&isNumber);
        if (isNumber) session->total = total;
    }
    return size;
}

size_t takeBytes(char* bytes, size_t, size_t size, Session* session) {
    session->isEnded = !session->begin() || !session->receiver.take({bytes, qsizetype(size)});
    return session->isEnded ? 0 : size;
}

// The library waits for some replies by itself, and asks here meanwhile.
int isStopped(Session* session, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
    return session->stop.stop_requested();
}

// These would end a command and begin another.
bool breaksLine(const QByteArray& text) {
    return text.contains('\r') || text.contains('\n') || text.contains('\0');
}

void configure(CURL* transfer, const Request& request, Session& session) {
    const auto set = CURL_CALL(easy_setopt);
    set(transfer, CURLOPT_URL, request.address.constData());
    set(transfer, CURLOPT_PROTOCOLS_STR, "ftp");
    set(transfer, CURLOPT_PROXY, "");  // one would turn listings into web pages
    set(transfer, CURLOPT_USERNAME, request.user.toUtf8().constData());
    set(transfer, CURLOPT_PASSWORD, request.password.toUtf8().constData());
    if (request.isActive) set(transfer, CURLOPT_FTPPORT, "-");
    set(transfer, CURLOPT_RESUME_FROM_LARGE, curl_off_t(request.from));
    set(transfer, CURLOPT_BUFFERSIZE, bufferSize);
    set(transfer, CURLOPT_NOSIGNAL, 1L);
    set(transfer, CURLOPT_QUICK_EXIT, 1L);     // doesn't wait for a name that is being looked up
    set(transfer, CURLOPT_TCP_KEEPALIVE, 1L);  // routers forget the control connection during a long download
    set(transfer, CURLOPT_CONNECTTIMEOUT, connectSeconds);
    set(transfer, CURLOPT_ACCEPTTIMEOUT_MS, connectSeconds * 1000);
    set(transfer, CURLOPT_SERVER_RESPONSE_TIMEOUT, silentSeconds);
    set(transfer, CURLOPT_LOW_SPEED_LIMIT, 1L);
    set(transfer, CURLOPT_LOW_SPEED_TIME, silentSeconds);
    set(transfer, CURLOPT_HEADERFUNCTION, takeReply);
    set(transfer, CURLOPT_HEADERDATA, &session);
    set(transfer, CURLOPT_WRITEFUNCTION, takeBytes);
    set(transfer, CURLOPT_WRITEDATA, &session);
    set(transfer, CURLOPT_XFERINFOFUNCTION, isStopped);
    set(transfer, CURLOPT_XFERINFODATA, &session);
    set(transfer, CURLOPT_NOPROGRESS, 0L);
}

// As curl_easy_perform(), which would notice a stop only once a second.
CURLcode perform(CURL* transfer, const std::stop_token& stop) {
    const std::unique_ptr<CURLM, decltype(&curl_multi_cleanup)> loop(CURL_CALL(multi_init)(), CURL_CALL(multi_cleanup));
    const std::stop_callback onStop(stop, [&] { CURL_CALL(multi_wakeup)(loop.get()); });
    const auto step = CURL_CALL(multi_perform);
    const auto wait = CURL_CALL(multi_poll);
    CURL_CALL(multi_add_handle)(loop.get(), transfer);
    int running = 0;
    while (!stop.stop_requested() && step(loop.get(), &running) == CURLM_OK && running > 0)
        wait(loop.get(), nullptr, 0, 200, nullptr);
    const CURLMsg* message = CURL_CALL(multi_info_read)(loop.get(), &running);
    const CURLcode result = message ? message->data.result : CURLE_ABORTED_BY_CALLBACK;
    CURL_CALL(multi_remove_handle)(loop.get(), transfer);
    return result;
}

TransferError errorOf(CURLcode code, const Session& session) {
    switch (code) {
        case CURLE_OK:
            return TransferError::none;
        case CURLE_URL_MALFORMAT:
        case CURLE_UNSUPPORTED_PROTOCOL:
            return TransferError::badAddress;
        case CURLE_COULDNT_RESOLVE_HOST:
            return TransferError::noSuchHost;
        case CURLE_COULDNT_CONNECT:
            return session.isLoggedIn ? TransferError::noDataConnection : TransferError::unreachable;
        case CURLE_OPERATION_TIMEDOUT:
            return TransferError::silent;
        case CURLE_LOGIN_DENIED:
        case CURLE_FTP_WEIRD_PASS_REPLY:
            return TransferError::loginRefused;
        case CURLE_REMOTE_ACCESS_DENIED:
        case CURLE_FTP_COULDNT_RETR_FILE:
            return TransferError::refused;
        case CURLE_REMOTE_FILE_NOT_FOUND:
            return TransferError::notFound;
        case CURLE_FTP_COULDNT_USE_REST:
        case CURLE_BAD_DOWNLOAD_RESUME:
            return TransferError::cannotResume;
        case CURLE_FTP_WEIRD_PASV_REPLY:
        case CURLE_FTP_WEIRD_227_FORMAT:
        case CURLE_FTP_CANT_GET_HOST:
        case CURLE_FTP_PORT_FAILED:
        case CURLE_FTP_ACCEPT_FAILED:
        case CURLE_FTP_ACCEPT_TIMEOUT:
            return TransferError::noDataConnection;
        case CURLE_WEIRD_SERVER_REPLY:
            return TransferError::nonsense;
        default:
            return TransferError::lost;
    }
}

}  // namespace

TransferError fetch(const Request& request, const Receiver& receiver, std::stop_token stop) {
    if (breaksLine(QByteArray::fromPercentEncoding(request.address) + (request.user + request.password).toUtf8()))
        return TransferError::badAddress;
    if (!library()) return TransferError::noFtpLibrary;
    Session session{receiver, stop};
    const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> transfer(CURL_CALL(easy_init)(), CURL_CALL(easy_cleanup));
    configure(transfer.get(), request, session);
    const CURLcode code = perform(transfer.get(), stop);
    if (session.isEnded || stop.stop_requested()) return TransferError::none;
    if (code == CURLE_OK) session.begin();  // there may have been no bytes to send
    return errorOf(code, session);
}

}  // namespace FtpClient
