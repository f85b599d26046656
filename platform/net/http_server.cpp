#include "platform/net/http_server.h"

#include <netinet/in.h>
#include <sys/socket.h>

#include <QHostAddress>
#include <QHostInfo>
#include <QUrl>
#include <mutex>

#include "platform/foundation/localization.h"
#include "platform/net/http_server_library.h"
#include "platform/net/http_server_reply.h"
#include "platform/net/tcp_socket.h"

namespace {

constexpr size_t connectionMemory = 1 << 20;  // half of it takes the body: large pieces are written faster
constexpr unsigned mostConnections = 128, mostOfOnePeer = 32, keptFree = 16;
constexpr unsigned patience = 30, forEver = 0;  // seconds of silence

// Who is connected. When it gets crowded, somebody makes room: whoever has kept us waiting for a request the longest,
// or else whoever has been silent the longest.
class Guests {
  public:
    void came(MHD_Connection* guest) {
        const std::lock_guard lock(mutex_);
        const bool isCrowded = waiting_.size() + asking_.size() >= mostConnections - keptFree;
        if (isCrowded) cut((waiting_.isEmpty() ? asking_ : waiting_).takeFirst());
        waiting_.append(guest);
    }
    void spoke(MHD_Connection* guest) { move(guest, &asking_); }
    void wasServed(MHD_Connection* guest) { move(guest, &waiting_); }
    void left(MHD_Connection* guest) { move(guest, nullptr); }

  private:
    static void cut(MHD_Connection* guest) {
        shutdown(MHD(get_connection_info)(guest, MHD_CONNECTION_INFO_CONNECTION_FD)->connect_fd, SHUT_RDWR);
    }
    void move(MHD_Connection* guest, QList<MHD_Connection*>* to) {
        const std::lock_guard lock(mutex_);
        const bool isHere = waiting_.removeOne(guest) || asking_.removeOne(guest);  // not when it was cut
        if (isHere && to) to->append(guest);
    }

    std::mutex mutex_;
    QList<MHD_Connection*> waiting_, asking_;  // in the order in which they were last heard of
};

}  // namespace

struct HttpServer::State {
    Handler handler;
    Guests guests;
};

namespace {

struct Call {
    HttpServer::Request request;
    std::unique_ptr<HttpServer::Exchange> exchange;
};

class FixedAnswer : public HttpServer::Exchange {
  public:
    explicit FixedAnswer(HttpServer::Response response) : response_(std::move(response)) {}
    HttpServer::Response answer() override { return response_; }

  private:
    const HttpServer::Response response_;
};

MHD_Result noteValue(void* values, MHD_ValueKind, const char* name, const char* value) {
    static_cast<QHash<QByteArray, QByteArray>*>(values)->insert(QByteArray(name).toLower(), value);
    return MHD_YES;
}

// A web page may give our address to a name of its own, and would then pass for ours. Names that end in ".local" belong
// to this network; which of them we have may change at any time.
bool isOurName(const QByteArray& host) {
    const QString name = QUrl::fromEncoded("http://" + host).host(), own = QHostInfo::localHostName().toLower();
    return !QHostAddress(name).isNull() || name == "localhost" || name.endsWith(".local") || name == own ||
           name == own + u'.' + QHostInfo::localDomainName().toLower();
}

// Home routers give names that nobody can tell from a stranger's. Whoever came by one is shown the way.
HttpServer::Response directions(MHD_Connection* connection) {
    sockaddr_in own{};
    socklen_t size = sizeof own;
    const int handle = MHD(get_connection_info)(connection, MHD_CONNECTION_INFO_CONNECTION_FD)->connect_fd;
    getsockname(handle, reinterpret_cast<sockaddr*>(&own), &size);
    const QString address = QStringLiteral("http://%1:%2/")
                                .arg(QHostAddress(ntohl(own.sin_addr.s_addr)).toString())
                                .arg(ntohs(own.sin_port));
    const QString page = QStringLiteral(
        "<!DOCTYPE html><meta name=\"viewport\" content=\"width=device-width\"><title>Vesmira</title>"
        "<p>%1</p><p><a href=\"%2\">%2</a></p>");
    return {.status = 403,
            .type = "text/html; charset=UTF-8",
            .body = page.arg(localized("Open this device by its address:").toHtmlEscaped(), address).toUtf8()};
}

Call* begin(const HttpServer::Handler& handler, MHD_Connection* connection, const char* path, const char* method) {
    HttpServer::Request request{
        .method = method,
        .path = QString::fromUtf8(QByteArray::fromPercentEncoding(path)),
        .peer = QHostAddress(MHD(get_connection_info)(connection, MHD_CONNECTION_INFO_CLIENT_ADDRESS)->client_addr)};
    MHD(get_connection_values)(connection, MHD_HEADER_KIND, noteValue, &request.headers);
    MHD(get_connection_values)(connection, MHD_GET_ARGUMENT_KIND, noteValue, &request.query);
    if (request.headers.contains("host") && !isOurName(request.headers["host"]))
        return new Call{request, HttpServer::answerWith(directions(connection))};
    bool hasLength = false;
    request.length = request.headers.value("content-length").toLongLong(&hasLength);
    if (request.method == "POST" && (!hasLength || request.headers.contains("transfer-encoding")))
        return new Call{request, HttpServer::answerWith({.status = 400})};
    if (request.method != "GET" && request.method != "HEAD" && request.method != "POST")
        return new Call{request, HttpServer::answerWith({.status = 405, .headers = {{"Allow", "GET, HEAD, POST"}}})};
    return new Call{request, handler(request)};
}

// Called with the headers, with each piece of the body, and once more.
MHD_Result step(void* server, MHD_Connection* connection, const char* path, const char* method, const char*,
                const char* piece, size_t* size, void** state) {
    auto& [handler, guests] = *static_cast<HttpServer::State*>(server);
    guests.spoke(connection);
    auto* call = static_cast<Call*>(*state);
    if (!call) {
        // Slow lines have their gaps, and players pause. Who has left the network is noticed all the same.
        MHD(set_connection_option)(connection, MHD_CONNECTION_OPTION_TIMEOUT, forEver);
        *state = begin(handler, connection, path, method);
    } else if (*size > 0) {
        call->exchange->receive({piece, qsizetype(std::exchange(*size, 0))});
    } else {
        return sendHttpReply(connection, call->request, call->exchange->answer());
    }
    return MHD_YES;
}

void end(void* server, MHD_Connection* connection, void** state, MHD_RequestTerminationCode) {
    delete static_cast<Call*>(std::exchange(*state, nullptr));
    static_cast<HttpServer::State*>(server)->guests.wasServed(connection);
    MHD(set_connection_option)(connection, MHD_CONNECTION_OPTION_TIMEOUT, patience);  // until the next request
}

void comeOrLeave(void* server, MHD_Connection* connection, void**, MHD_ConnectionNotificationCode what) {
    Guests& guests = static_cast<HttpServer::State*>(server)->guests;
    what == MHD_CONNECTION_NOTIFY_STARTED ? guests.came(connection) : guests.left(connection);
}

// The library would end a path at "%00", and so name another file.
size_t leaveEscaped(void*, MHD_Connection*, char* text) {
    return qstrlen(text);
}

}  // namespace

std::unique_ptr<HttpServer::Exchange> HttpServer::answerWith(Response response) {
    return std::make_unique<FixedAnswer>(std::move(response));
}

HttpServer::HttpServer(quint16 port, Handler handler) : state_(new State{std::move(handler)}) {
    TcpSocket socket = TcpSocket::listening({.port = port});
    if (!socket || !MHD(start_daemon)) return;
    const quint16 chosen = socket.local().port;
    // clang-format off
    daemon_ = MHD(start_daemon)(
        MHD_USE_THREAD_PER_CONNECTION | MHD_USE_POLL_INTERNAL_THREAD | MHD_USE_ITC, 0, nullptr, nullptr,
        step, state_.get(),
        MHD_OPTION_LISTEN_SOCKET, socket.release(),
        MHD_OPTION_NOTIFY_COMPLETED, end, state_.get(),
        MHD_OPTION_NOTIFY_CONNECTION, comeOrLeave, state_.get(),
        MHD_OPTION_CONNECTION_TIMEOUT, patience,
        MHD_OPTION_UNESCAPE_CALLBACK, leaveEscaped, nullptr,
        MHD_OPTION_CONNECTION_MEMORY_LIMIT, connectionMemory,
        MHD_OPTION_CONNECTION_LIMIT, mostConnections,
        MHD_OPTION_PER_IP_CONNECTION_LIMIT, mostOfOnePeer,
        MHD_OPTION_END);
    // clang-format on
    if (daemon_) port_ = chosen;
}

HttpServer::~HttpServer() {
    if (daemon_) MHD(stop_daemon)(daemon_);
}
