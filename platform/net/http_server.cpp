#include "platform/net/http_server.h"

#include "platform/net/http_server_library.h"
#include "platform/net/http_server_reply.h"
#include "platform/net/tcp_socket.h"

namespace {

constexpr size_t connectionMemory = 1 << 20;  // half of it takes the body: large pieces are written faster
constexpr unsigned mostConnections = 128, mostOfOnePeer = 32;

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

Call* begin(const HttpServer::Handler& handler, MHD_Connection* connection, const char* path, const char* method) {
    HttpServer::Request request{.method = method, .path = QString::fromUtf8(QByteArray::fromPercentEncoding(path))};
    MHD(get_connection_values)(connection, MHD_HEADER_KIND, noteValue, &request.headers);
    MHD(get_connection_values)(connection, MHD_GET_ARGUMENT_KIND, noteValue, &request.query);
    bool hasLength = false;
    request.length = request.headers.value("content-length").toLongLong(&hasLength);
    if (request.method == "POST" && (!hasLength || request.headers.contains("transfer-encoding")))
        return new Call{request, HttpServer::answerWith({.status = 400})};
    if (request.method != "GET" && request.method != "HEAD" && request.method != "POST")
        return new Call{request, HttpServer::answerWith({.status = 405, .headers = {{"Allow", "GET, HEAD, POST"}}})};
    return new Call{request, handler(request)};
}

// Called with the headers, with each piece of the body, and once more.
MHD_Result step(void* handler, MHD_Connection* connection, const char* path, const char* method, const char*,
                const char* piece, size_t* size, void** state) {
    auto* call = static_cast<Call*>(*state);
    if (!call)
        *state = begin(*static_cast<HttpServer::Handler*>(handler), connection, path, method);
    else if (*size > 0)
        call->exchange->receive({piece, qsizetype(std::exchange(*size, 0))});
    else
        return sendHttpReply(connection, call->request, call->exchange->answer());
    return MHD_YES;
}

void end(void*, MHD_Connection*, void** state, MHD_RequestTerminationCode) {
    delete static_cast<Call*>(std::exchange(*state, nullptr));
}

// The library would end a path at "%00", and so name another file.
size_t leaveEscaped(void*, MHD_Connection*, char* text) {
    return qstrlen(text);
}

}  // namespace

std::unique_ptr<HttpServer::Exchange> HttpServer::answerWith(Response response) {
    return std::make_unique<FixedAnswer>(std::move(response));
}

HttpServer::HttpServer(quint16 port, Handler handler) : handler_(std::move(handler)) {
    TcpSocket socket = TcpSocket::listening({.port = port});
    if (!socket || !MHD(start_daemon)) return;
    const quint16 chosen = socket.local().port;
    // clang-format off
    daemon_ = MHD(start_daemon)(
        MHD_USE_THREAD_PER_CONNECTION | MHD_USE_POLL_INTERNAL_THREAD | MHD_USE_ITC, 0, nullptr, nullptr, step, &handler_,
        MHD_OPTION_LISTEN_SOCKET, socket.release(),
        MHD_OPTION_NOTIFY_COMPLETED, end, nullptr,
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
